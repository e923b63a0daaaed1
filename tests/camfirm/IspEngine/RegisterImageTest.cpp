/*
 * These tests cover the register images, which hold the ISP's registers and tables in memory, and
 * their way to and from the two hardware banks. A test changes an image through registers, table
 * windows or AccessTable, commits a section to a bank with CopySectionFrom, and looks at the
 * memory of the modelled bank. Images share table storage until one of them writes, and commits
 * leave out what the bank already has, so many checks look for data that leaked or was wrongly
 * skipped. The later tests follow the transfers below this: suspension, generated packets, the
 * face detection registers and the packet headers.
 */
#include <array>
#include <map>
#include <random>

#include "camfirm/IspEngine/FaceDetectionRegisters.h"
#include "camfirm/IspEngine/Tq11/CIspFDRegConfigTq11.h"
#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/IspEngine/driver/CPIODMA.h"
#include "camfirm/ffw64_rtxc/ffw/CISRManager.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "tests/camfirm/IspTest.h"

namespace {

using Image = CIspHWRegConfigTq11;
using RegisterImageTest = EngineTest;

constexpr std::uint32_t kGamma = 105;  // three components, in the colour section
constexpr std::uint32_t kGammaWindow = kIspTableMap[kGamma].window;
constexpr std::uint32_t kHistogram = 106;  // a result

// Reads by way of ReadRegValue, which for a table's window gives the address that the window
// holds.
std::uint32_t Read(CIspHWRegConfig& image, std::uint32_t offset) {
  std::uint32_t value = 0;
  image.ReadRegValue(offset, value);
  return value;
}

// Fetches all entries up to the wanted one, since the read starts at entry 0. Components count
// from 1 here but from 0 in the bank model's table(), so component 3 is table(id, 2).
std::uint32_t Entry(CIspHWRegConfig& image, std::uint32_t table, std::uint32_t component, std::uint32_t index) {
  std::vector<std::uint32_t> entries(index + 1);
  image.AccessTable(table, entries.data(), index + 1, 0, component, false);
  return entries[index];
}

TEST_F(RegisterImageTest, ANewImageHoldsWhatBank0HeldWithTheTunablesOnTop) {
  // The bank is filled before the engine and the image exist, because the test is about what a new
  // image takes over.
  isp.banks[0].word(0x5'0248) = 4096;
  isp.banks[0].word(0x7'8004) = 0xFFFF'FFFF;
  isp.banks[0].table(kGamma, 2)[256] = 77;
  write(kIspRegisterBase + kPipeSelOffsets[8], 5);
  createEngine();
  firmware([] {
    Image image("image", nullptr, 0, false);
    EXPECT_EQ(image.Register(0x5'0248), 4096u);
    // The bank held all ones, so the bits that are clear here come from the tunables.
    EXPECT_EQ(image.Register(0x7'8004), 0xF800'F817u);
    EXPECT_EQ(Entry(image, kGamma, 3, 256), 77u);
    EXPECT_EQ(image.PipeSelGet(8), 5u);
  });
}

TEST_F(RegisterImageTest, AWindowWritesItsOwnCopyOfASharedTable) {
  createEngine();
  firmware([] {
    Image a("a", nullptr, 0, false), b("b", nullptr, 0, false);
    // Both images start on the same storage; a's first write to the table has to part them.
    EXPECT_EQ(a.GetTableBaseAddress(kGamma), b.GetTableBaseAddress(kGamma));
    a.WriteRegValue(kGammaWindow, 0x00FF'0100);  // the last entry of all components
    // Of the byte above the index only the lowest bit is kept, so 0xFF reads back as 1.
    EXPECT_EQ(Read(a, kGammaWindow), 0x0001'0100u);
    // The window moves on after a write: 11 lands in entry 256, the last, and 12 wraps around to
    // entry 0. The component byte is zero, so both go to all three components.
    a.WriteRegValue(kGammaWindow + 4, 11);
    a.WriteRegValue(kGammaWindow + 4, 12);
    for (const std::uint32_t component : {1, 2, 3}) {
      EXPECT_EQ(Entry(a, kGamma, component, 256), 11u);
      EXPECT_EQ(Entry(a, kGamma, component, 0), 12u);
      EXPECT_EQ(Entry(b, kGamma, component, 0), 0u);
    }

    // A component has 257 entries. The call still reports success, but the surplus must not run
    // into component 2, whose entry 0 keeps its 12. A fourth component doesn't exist, so asking
    // for it fails.
    std::vector<std::uint16_t> tooMany(300, 9);
    EXPECT_EQ(a.AccessTable(kGamma, tooMany.data(), 300, 0, 1, true), 0);
    EXPECT_EQ(Entry(a, kGamma, 2, 0), 12u);
    EXPECT_EQ(a.AccessTable(kGamma, tooMany.data(), 1, 0, 4, true), kFailed);
  });
}

// Three images and both banks against plain maps, which share nothing and skip nothing.
TEST_F(RegisterImageTest, RandomWritesCopiesAndCommitsMatchAPlainModel) {
  struct Place {
    std::uint32_t section;
    std::uint32_t offsetOrTable;
    std::uint32_t component;  // 0 for a register
    std::uint32_t index;
  };
  // Few places in only two sections make the random steps meet often, and having two sections
  // shows whether a copy or reset of one spills into the other.
  static constexpr Place kPlaces[] = {
      {IspSection::RawScale0, 0x3'0004, 0, 0},
      {IspSection::RawScale0, 0x3'00EC, 0, 0},
      {IspSection::RawScale0, 24, 1, 0},
      {IspSection::RawScale0, 24, 4, 256},
      {IspSection::RawScale0, 39, 1, 7},
      {IspSection::Rsm, 0x3'C04C, 0, 0},
      {IspSection::Rsm, 69, 2, 0},
      {IspSection::Rsm, 73, 1, 31},
  };
  using Model = std::array<std::uint32_t, std::size(kPlaces)>;
  createEngine();
  firmware([] {
    Image a("a", nullptr, 0, false), b("b", nullptr, 0, false), c("c", nullptr, 0, false);
    // The three shadow images come first, so an index below 3 never picks a bank, while one below
    // 5 may. The models start at zero, as these places do in a fresh engine.
    Image* images[] = {&a, &b, &c, &Image::Bank(0), &Image::Bank(1)};
    Model models[5] = {};
    // The fixed seed repeats the same steps on every run. Each write stores its step number, so a
    // wrong value tells which write was lost or leaked.
    std::mt19937 random(1);
    for (std::uint32_t step = 1; step <= 1000; ++step) {
      const std::uint32_t at = random() % std::size(kPlaces), shadow = random() % 3, other = random() % 5;
      const Place& place = kPlaces[at];
      const auto copyModel = [&](Model& to, const Model& from) {
        for (std::size_t i = 0; i < to.size(); ++i)
          if (kPlaces[i].section == place.section) to[i] = from[i];
      };
      // Of the 16 values, seven write to a shadow, seven copy a section out of it, one copies a
      // section into it and one resets a section.
      const std::uint32_t action = random() % 16;
      if (action < 7 && place.component == 0) {
        images[shadow]->RegisterStore(place.offsetOrTable, models[shadow][at] = step);
      } else if (action < 7) {
        const sIspTableDesc& table = kIspTableMap[place.offsetOrTable];
        // The window needs its address before the data port is written, with the component from
        // bit 24 and the index in the low bits.
        images[shadow]->WriteRegValue(table.window, place.component << 24 | place.index);
        images[shadow]->WriteRegValue(table.DataPort(), models[shadow][at] = step);
      } else if (action < 14) {
        // The target may be a bank, another shadow or the source itself, which must then stay as
        // it is.
        images[other]->CopySectionFrom(images[shadow], place.section, kCopyLast | kCopyResultTables);
        copyModel(models[other], models[shadow]);
      } else if (action == 14) {
        images[shadow]->CopySectionFrom(images[other], place.section, kCopyWhole);
        copyModel(models[shadow], models[other]);
      } else {
        images[shadow]->ResetSection(place.section);
        copyModel(models[shadow], {});
      }
      // All five are compared after each step, because an error in sharing shows up in an image
      // that the step didn't touch.
      for (std::uint32_t i = 0; i < 5; ++i) {
        for (std::size_t k = 0; k < std::size(kPlaces); ++k) {
          const Place& p = kPlaces[k];
          ASSERT_EQ(p.component ? Entry(*images[i], p.offsetOrTable, p.component, p.index)
                                : Read(*images[i], p.offsetOrTable),
                    models[i][k])
              << "step " << step << ", image " << i << ", place " << k;
        }
      }
    }
  });
}

TEST_F(RegisterImageTest, ACommitSparesCriticalRegistersResultsAndUnchangedTables) {
  createEngine();
  firmware([this] {
    Image image("image", nullptr, 0, false);
    camhw::TableMemory& bank = isp.banks[1];
    const auto commit = [&](std::uint32_t section) { Image::Bank(1).CopySectionFrom(&image, section, kCopyWhole); };
    for (const std::uint32_t offset : {0x5EC, 0x630, 0x7'C3EC, 0x7'C3F0, 0x7'C400, 0x7'C404})
      image.RegisterStore(offset, 1);
    // The histogram is a result, so the commits below must leave the 55 alone; reading the results
    // back later proves it.
    bank.table(kHistogram)[5] = 55;
    commit(IspSection::RawMerge);
    commit(IspSection::Color);
    // The inner two of these four registers are results, which a commit skips although the image
    // holds 1 for them.
    EXPECT_EQ((std::array{bank.word(0x7'C3EC), bank.word(0x7'C3F0), bank.word(0x7'C400), bank.word(0x7'C404)}),
              (std::array{1u, 0u, 0u, 1u}));
    EXPECT_EQ(bank.word(0x5EC) + bank.word(0x630), 0u);
    // Critical registers are left out of an ordinary commit and reach the bank only by this call.
    // The sum is 2 when both have arrived.
    Image::Bank(1).HWCriticalPathCopy(&image, IspSection::RawMerge);
    EXPECT_EQ(bank.word(0x5EC) + bank.word(0x630), 2u);

    constexpr std::uint32_t kDefectCount = 0x3'08F8;
    bank.word(kDefectCount) = 123;
    bank.word(0x7'C96C) = 456;
    for (const std::uint32_t section : {IspSection::RawScale0, IspSection::Color}) image.ReadResultFromHW(section, 1);
    EXPECT_EQ(Entry(image, kHistogram, 0, 5), 55u);
    EXPECT_EQ(image.Register(kDefectCount), 123u);
    EXPECT_EQ(image.Register(0x7'C96C), 456u);

    bank.table(kGamma)[9] = 99;  // as after a loss of power
    std::array<std::uint16_t, 257> unchanged = {};
    // The zeros equal what the image already holds, so the table doesn't count as changed and the
    // commit leaves the bank's 99 in place.
    EXPECT_EQ(image.AccessTable(kGamma, unchanged.data(), unchanged.size(), 0, 0, true), 0);
    commit(IspSection::Color);
    EXPECT_EQ(bank.table(kGamma)[9], 99u);
    // After a power off the bank's contents no longer count as known, so the next commit writes
    // the table again even though the image hasn't changed.
    Image::Bank(1).PowerOffSection(IspSection::Color);
    commit(IspSection::Color);
    EXPECT_EQ(bank.table(kGamma)[9], 0u);

    constexpr std::uint32_t kLinearisation = 0;
    // This table is the exception: it is written by each commit, changed or not, because the
    // driver also writes it directly and the image can't notice that.
    commit(IspSection::Stats0FrontEnd);
    bank.table(kLinearisation)[9] = 99;  // as the front end's driver does
    commit(IspSection::Stats0FrontEnd);
    EXPECT_EQ(bank.table(kLinearisation)[9], 0u);
  });
}

TEST_F(RegisterImageTest, ACommitOutlastsAnEngineWithoutFreeSlots) {
  createEngine();
  isp.registerDma[0].slots = 0;
  // The slots come back after 10 ms of virtual time. Until then the commit has to wait; if it gave
  // up, the 7 would be missing below.
  machine.clock.after(machine::Clock::kHz / 100, [this] { isp.registerDma[0].slots = 2; });
  firmware([] {
    Image image("image", nullptr, 0, false);
    image.RegisterStore(0x3'8004, 7);
    Image::Bank(0).CopySectionFrom(&image, IspSection::Bayer, kCopyWhole);
  });
  EXPECT_EQ(isp.banks[0].word(0x3'8004), 7u);
}

TEST_F(RegisterImageTest, BothBanksSurviveASuspension) {
  createEngine();
  isp.banks[1].word(0x4'0004) = 8;
  isp.banks[1].table(kGamma, 1)[3] = 9;
  firmware([this] { board->SaveHWRegConfigs(); });
  // Clearing the bank stands for the loss of power between saving and loading.
  isp.banks[1].word(0x4'0004) = isp.banks[1].table(kGamma, 1)[3] = 0;
  firmware([this] { board->LoadHWRegConfigs(); });
  EXPECT_EQ(isp.banks[1].word(0x4'0004), 8u);
  EXPECT_EQ(isp.banks[1].table(kGamma, 1)[3], 9u);
  // The register was set in bank 1 only, so a value here would mean that the banks got mixed up.
  EXPECT_EQ(isp.banks[0].word(0x4'0004), 0u);
}

TEST_F(RegisterImageTest, ASuspensionAndTheEngineServerShareABank) {
  createEngine();
  inTask([this] {
    Image job("job", nullptr, 0, false);
    bool resumed = false, finished = false;
    // Keeps committing the Bayer section to bank 1 while the test body saves and restores the same
    // bank. The finished flag is set before the task ends itself, since the body waits for it.
    std::function<void()> server = [&] {
      for (; !resumed; KS_delay(0, 1)) Image::Bank(1).CopySectionFrom(&job, IspSection::Bayer, kCopyWhole);
      finished = true;
      CTaskPool::instance->Terminate(0);
    };
    const auto entry = [] { (*static_cast<std::function<void()>*>(KS_inqtask_arg(0)))(); };
    CTaskPool::instance->Spawn("Server", 46, 4096, entry, &server, true);

    const auto isWindow = [](std::uint32_t offset) {  // to a table, so that it keeps no value
      // The subtraction is unsigned, so offsets below the window wrap to huge values. For a window
      // at 0x100, 0x104 gives 4 and matches, while 0xFC gives 0xFFFFFFFC and doesn't.
      return std::ranges::any_of(kIspTableMap, [=](const auto& table) { return offset - table.window < 8; });
    };
    // Calls word for the plain registers of two sections. Bayer isn't among them because the
    // server writes it all the time.
    const auto visit = [&](auto&& word) {
      for (const std::uint32_t section : {IspSection::MultiScaleSynthesis, IspSection::Color})
        for (const sIspRegRange& segment : IspRegMap::Section(section).pioSegments)
          for (std::uint32_t offset = segment.first; offset < segment.End(); offset += 4)
            if (!isWindow(offset)) word(isp.banks[1].word(offset), offset);
    };
    std::uint32_t& gamma = isp.banks[1].table(kGamma, 1)[3];
    for (std::uint32_t round = 1; round <= 20; ++round) {
      gamma = round;
      // The value depends on both offset and round, so a misplaced word or one left from an
      // earlier round counts as lost.
      visit([&](std::uint32_t& word, std::uint32_t offset) { word = offset + round; });
      board->SaveHWRegConfigs();
      gamma = 0;
      visit([](std::uint32_t& word, std::uint32_t) { word = 0; });
      // The transfer engine is set up again before the banks are loaded, even if the server has a
      // transfer under way.
      CPIODMA::pInstance->Init(true);
      board->LoadHWRegConfigs();
      std::uint32_t lost = 0;
      visit([&](std::uint32_t& word, std::uint32_t offset) { lost += word != offset + round; });
      EXPECT_EQ(lost, 0u);
      EXPECT_EQ(gamma, round);
    }
    // The server uses job, the flags and its function object on this stack, so the body may not
    // return before the server has left its loop.
    resumed = true;
    while (!finished) KS_delay(0, 1);
  });
}

TEST_F(RegisterImageTest, ATransferThatEndsDuringASuspensionIsReportedAfterIt) {
  createEngine();
  inTask([] {
    int reports[2] = {};
    const auto report = [](void* count) { ++*static_cast<int*>(count); };
    // With its interrupt masked, the transfer ends without a report, as it would in the middle of
    // a suspension.
    CISRManager::instance->Mask(PIODMARegisters::Interrupt(0));
    CPIODMA::pInstance->UpdatePIO(nullptr, 0, &reports[0], report, false);
    KS_delay(0, 2);
    EXPECT_EQ(reports[0], 0);
    // Init has to deliver the outstanding report itself and open the interrupt again, which the
    // second transfer relies on.
    CPIODMA::pInstance->Init(true);
    EXPECT_EQ(reports[0], 1);
    CPIODMA::pInstance->UpdatePIO(nullptr, 0, &reports[1], report, false);
    KS_delay(0, 2);
    // One report each makes 1 + 10. A second report of the first transfer would give 12.
    EXPECT_EQ(reports[0] + 10 * reports[1], 11);
  });
}

TEST_F(RegisterImageTest, GeneratedPacketsCarryASectionAndRespectTheirRoom) {
  constexpr std::uint32_t kRoom = 0x8000;
  createEngine();
  firmware([this] {
    Image image("image", nullptr, 0, false);
    // The second half of the block is the target of the copy at the end. kRoom counts bytes, hence
    // kRoom / 4 in word pointers.
    auto* packets = static_cast<std::uint32_t*>(CSharedMemory::Malloc(2 * kRoom, 0, nullptr, nullptr, {}, "", 0));
    std::uint16_t ramp[257] = {4, 5, 6};
    image.RegisterStore(0x1'C004, 2);
    image.AccessTable(0, ramp, 257, 0, 3, true);
    std::uint32_t count = 0;
    const std::uint32_t bytes = image.GenSectionPIOCfg(IspSection::Stats0FrontEnd, count, packets, kRoom);
    EXPECT_EQ(count, 6u + 2 * 10);  // segments, and two for each component of five tables
    // Replaying the packets into a bank shows that they carry the section's values, not just the
    // right number of headers.
    Image::Bank(0).WriteRegisterFromPIOPackets(packets, bytes / 4);
    EXPECT_EQ(isp.banks[0].word(0x1'C004), 2u);
    EXPECT_EQ(isp.banks[0].table(0, 2)[2], 6u);
    EXPECT_LE(image.GenSectionPIOCfg(IspSection::Stats0FrontEnd, count, packets, 5000), 5000u);

    packets[0] = 0x1234;
    // The count of 1 stands for a whole word: 0x1234 wouldn't arrive with a single byte.
    EXPECT_EQ(CPIODMA::pInstance2->Memcpy(packets, packets + kRoom / 4, 1, nullptr, nullptr, true, true, true), 0);
    EXPECT_EQ(packets[kRoom / 4], 0x1234u);
    CSharedMemory::Free(packets);
  });
}

TEST_F(RegisterImageTest, TheWindowSelfTestPassesOnABank) {
  createEngine();
  firmware([] { Image::Bank(1).CheckTableInfo(); });
  EXPECT_FALSE(logged("item"));
  // The self test leaves its pattern behind, which proves that it really wrote through the window;
  // a silent log alone would not.
  EXPECT_EQ(isp.banks[1].table(kGamma, 2)[0], 165u);
}

TEST_F(RegisterImageTest, FaceDetectionGetsItsBankPartAndItsControlPartApart) {
  using namespace FaceDetectionRegisters;
  createEngine();
  machine.bus.attach(kControl, BankTable(1) + 0x100 - kControl, recorder);
  firmware([this] {
    CIspFDRegConfigTq11 image("image", nullptr, 0, false);
    // Each register holds its own offset, so a recorded write shows both its target and the
    // register that it came from.
    for (std::uint32_t offset = 0; offset < image.kBytes; offset += 4) *image.RegisterWindow(offset) = offset;
    CIspFDRegConfig::pHWBank[1]->CopySectionFrom(&image, image.kJobSection, kCopyPlain);
    // Taking the writes also empties the recorder, so the two copies can be checked apart.
    const Recorder::Writes bankPart = recorder.take();
    ASSERT_EQ(bankPart.size(), 24u + 64);
    // The order matters as well: 0x8000 has the lowest address of the 24 registers compared here
    // but is written last, just before the table.
    EXPECT_EQ((Recorder::Writes{bankPart[0], bankPart[22], bankPart[23], bankPart[24]}),
              (Recorder::Writes{{0x8004, 0x22C}, {0x8108, 0x284}, {0x8000, 0x228}, {0x6'9400, 0x100}}));

    CIspFDRegConfig::pHWBank[1]->CopySectionFrom(&image, image.kJobSection, kCopyControl);
    const Recorder::Writes control = recorder.take();
    ASSERT_EQ(control.size(), 10u);
    // The last value, 2, is no multiple of 4, so it can't be an offset copied from the image; the
    // copy supplies it itself, after the other registers.
    EXPECT_EQ((Recorder::Writes{control[7], control[8], control[9]}),
              (Recorder::Writes{{0x1C, 0x21C}, {0x34, 0x224}, {0x30, 2}}));
  });
}

TEST(PIOPacketTest, HeadersHaveTheHardwaresLayout) {
  PIODMA_PacketHeader_u header;
  CPIODMA::GeneratebackPIO(0, 1, 0x10'0004, true, false, header);
  EXPECT_EQ(header.word, 0x4000'0005u);
  CPIODMA::GeneratebackPIO(0, 4096, 0x20'0004, false, false, header);
  // The count is stored less one from bit 18: 4096 gives 0xFFF << 18, which is 0x3FFC0000, and a
  // count of 1 gives 0.
  EXPECT_EQ(header.word, 0x3FFC'0000u);

  PIODMA_Generic_PacketHeader_u packet;
  CPIODMA::GeneratebackGenericPIO(&packet, CPIODMA::kFirst | CPIODMA::kIncrements | CPIODMA::kToRegister, 0x8765'4320,
                                  0x10'0014, 64);
  EXPECT_EQ(packet.low, 0x4087'6543'2032'C007u);
  EXPECT_EQ(packet.high, 0x40'0000'0001u);

  // A packet carries at most 4096 words, so 4097 words need two headers and 4099 words of room.
  // With one word less nothing is generated and the result is 0.
  std::vector<std::uint32_t> data(4097), out(4099);
  EXPECT_EQ(CPIODMA::GenPIOOneWrite(out.data(), 4098, data.data(), 4097, kIspRegisterBase + 8), 0u);
  EXPECT_EQ(CPIODMA::GenPIOOneWrite(out.data(), 4099, data.data(), 4097, kIspRegisterBase + 8), 4099u);
  // The second header follows the first and its 4096 words. Its address is 8 + 4096 * 4 = 0x4008,
  // with bit 0 set, and its count of one is stored as 0.
  EXPECT_EQ(out[4097], 0x4009u);
}

}  // namespace
