/*
 * Checks the drivers of two LED flash chips, mostly by the exact sequence of register writes they
 * make. Recorders stand in for the chips and note each write as text; a helper clears them, runs
 * the work in a firmware task and returns what one of them noted. A few cases use the board's own
 * flash chips instead and compare currents. The expected sequences depend on the platform number
 * given at power-on and on overrides set earlier in the same case, so steps cannot be reordered
 * freely.
 */
#include <gmock/gmock.h>

#include "camfirm/drivers/STROBE/CStrobeLM3566.h"
#include "camfirm/drivers/STROBE/CStrobeLM3567.h"
#include "tests/camfirm/BoardTest.h"

namespace {

using testing::HasSubstr;

// A chip that notes its writes as "register=value ".
struct Recorder : machine::I2CRegisters {
  // An entry takes six characters and the terminator, which fits the eight bytes. The value is
  // stored as well, so the driver reads back what it wrote.
  void writeRegister(std::uint8_t number, std::uint8_t value) override {
    char text[8];
    std::snprintf(text, sizeof text, "%02x=%02x ", number, value);
    writes += text;
    registers_[number] = value;
  }
  // Hands over the notes and empties them, so the next call returns later writes only.
  std::string take() { return std::exchange(writes, {}); }

  using I2CRegisters::registers_;
  std::string writes;
};

class FlashTest : public BoardTest {
 protected:
  ~FlashTest() override {
    if (flash) inTask([this] { delete flash; });  // while its bus exists
    powerOff();
  }

  void Run(std::function<void()> work) {
    inTask(std::move(work));
    machine.run(5 * kMillisecond);
  }

  // Attaches two recorders wherever the platform may look for its LM3566 chips.
  void FindLM3566(std::uint32_t platform) {
    // Each recorder sits on all four buses at once, so its notes come in one sequence whichever
    // bus the driver picks. This has to be done before the power comes on.
    for (unsigned i = 0; i < 2; ++i) {
      chips[i].registers_[0x01] = 0x80;
      chips[i].registers_[0x0C] = 3;
      for (unsigned bus = 0; bus < 4; ++bus) board.bus(bus).attach(camhw::FlashChip::kAddresses[i], chips[i]);
    }
    powerOn(platform);
    Run([&] { flash = CStrobeLM3566::IsAttached(configurator->SMBInstanceGet(0), "Flash", configurator, 0); });
    ASSERT_TRUE(flash);
  }

  void FindLM3567(std::uint32_t platform, std::uint8_t revision) {
    chips[0].registers_[0x00] = 0x80;
    chips[0].registers_[0x1B] = revision;
    for (unsigned bus = 0; bus < 4; ++bus) board.bus(bus).attach(0x65, chips[0]);
    powerOn(platform);
    Run([&] { flash = CStrobeLM3567::IsAttached(configurator->SMBInstanceGet(0), "Flash", configurator, 0); });
    ASSERT_TRUE(flash);
  }

  // Both recorders are cleared but only one is read, so a case can still take the other chip's
  // notes of the same work.
  std::string Writes(std::function<void()> work, unsigned chip = 0) {
    for (Recorder& each : chips) each.take();
    Run(std::move(work));
    return chips[chip].take();
  }

  std::pair<int, int> TorchCurrents() {
    std::uint16_t cool = 0, warm = 0;
    flash->LEDTorchCurrentsGet(&cool, &warm);
    return {cool, warm};
  }

  Recorder chips[2];
  CStrobeDriver* flash = nullptr;
};

TEST_F(FlashTest, TheBoardsLedsLightAndGoDark) {
  powerOn();
  // Sums both chips, as the light may be shared between them.
  const auto milliamps = [&](bool strobe) {
    return board.flash[0].milliamps(strobe) + board.flash[1].milliamps(strobe);
  };
  Run([&] { flash = configurator->StrobeConfiguratorGet(configurator->DummyInstanceGet(), "Flash", 0x405, 0); });
  ASSERT_TRUE(flash);
  EXPECT_EQ(flash->GetLEDType(), LED_TYPE_TWO_COLOR);
  EXPECT_EQ(milliamps(true), 0);

  Run([&] { flash->SetCCT(4000, 100), flash->LEDTorchControl(128); });
  EXPECT_NEAR(milliamps(false), 50, 6);
  // The colour is requested while the torch is lit, so only the level changes.
  Run([&] { flash->SetCCT(3500, 100), flash->LEDTorchControl(255); });
  EXPECT_NEAR(milliamps(false), 100, 6);
  EXPECT_EQ(flash->PreFlashCCTEstimateGet(), 4000);  // A lit torch keeps its colour.
  Run([&] { flash->SetColorMode(2, 150); });
  EXPECT_EQ(board.flash[0].registers_[camhw::FlashChip::kTorchCodes], 0);

  Run([&] { flash->SetStrobe(0x460A); });
  EXPECT_EQ(milliamps(false), 0);
  EXPECT_NEAR(milliamps(true), 1920, 1);
  Run([&] { flash->PowerOff(); });
  EXPECT_EQ(milliamps(true), 0);
}

TEST_F(FlashTest, AnAbsentOrOldChipIsNotTakenAndCountsAsNoError) {
  powerOn();
  CSMBusController* bus = configurator->SMBInstanceGet(3);
  // Revision 3 is the lowest that is taken.
  board.flash[0].registers_[camhw::FlashChip::kRevision] = 2;
  Run([&] { EXPECT_FALSE(CStrobeLM3566::IsAttached(bus, "Flash", configurator, 0)); });
  EXPECT_THAT(takeLog(), HasSubstr("Revision < 3 Error. REV: 2"));
  Run([&] { EXPECT_FALSE(CStrobeLM3567::IsAttached(bus, "Flash", configurator, 0)); });
  // Looking for a chip that is not there must not leave errors counted on the bus.
  EXPECT_EQ(bus->ErrorCountGet(), 0u);
}

TEST_F(FlashTest, LM3566Sequences) {
  FindLM3566(164);
  EXPECT_EQ(chips[0].take(), "01=00 01=00 02=69 08=0e 09=47 01=20 07=0d 01=20 ");
  EXPECT_EQ(Writes([&] { flash->Reset(); }), "");

  // The high byte goes to register 05 and the low byte to 06. Their sum, 25 + 9, is 34 and passes
  // unchanged; 0x3030 below asks for 48 + 48 and is cut to 17 + 17, again 34.
  EXPECT_EQ(Writes([&] { flash->SetTorch(0x1909); }), "05=19 06=09 09=00 02=69 01=1b 09=47 ");
  EXPECT_EQ(chips[1].take(), "05=19 06=09 09=00 02=69 01=1b 09=01 09=47 ");
  EXPECT_EQ(TorchCurrents(), std::pair(72, 28));
  EXPECT_EQ(Writes([&] { flash->SetTorch(0x3030); }), "05=11 06=11 09=00 02=69 01=1b 09=47 ");

  // The overrides stay in force for the sequences that follow: register 02 now gets 0x51 instead
  // of 0x69, and 09 ends on 0x4f instead of 0x47.
  flash->NtcOverrideSet(9);
  flash->IvfmOverrideSet(2);
  flash->LEDTotalStrobeOverrideSet(0x0080'0080, 0);
  EXPECT_EQ(Writes([&] { flash->SetPreFlash(0x1909); }), "05=00 06=00 09=00 02=51 01=20 09=01 09=4f ");

  // 0xFFFE is not a level: registers 03 and 04 are left alone and the strobe is just enabled.
  EXPECT_EQ(Writes([&] { flash->SetStrobe(0xFFFE); }), "07=0d 01=30 01=33 02=51 ");
  // The second limit is refused, and the log shows it moved up a byte: 16 becomes 0x1000.
  Run([&] { flash->LEDMainFlashCurrentLimitSet(1, 128), flash->LEDMainFlashCurrentLimitSet(1, 16); });
  EXPECT_THAT(takeLog(), HasSubstr("level too low: 0x1000"));
  // The bytes 70 and 10 reach this chip as 34 and 4, one less than half of each.
  EXPECT_EQ(Writes([&] { flash->SetStrobe(0x460A); }), "07=0d 03=22 04=04 01=30 01=33 02=51 ");
  flash->LEDTotalStrobeOverrideSet(0, 0x0100'0000);
  EXPECT_EQ(Writes([&] { flash->SetStrobe(0x460A); }), "07=0d 03=54 04=00 01=30 01=31 02=51 ");

  // The top byte drives register 05 of the first chip and the bottom byte register 06 of the
  // second; 0x96 becomes 0x46 in both. The last write enables just the lit output, bit 0 here and
  // bit 1 there.
  EXPECT_EQ(Writes([&] { flash->LEDIndividualFlashlightControl(0x9600'0096); }),
            "09=00 05=46 06=00 09=01 09=47 01=19 ");
  EXPECT_EQ(chips[1].take(), "09=00 05=00 06=46 09=01 09=47 01=1a ");

  // Register 0A forms the high byte of the logged error and 0B the low byte, so 1 and 4 read as
  // 0x0104.
  chips[0].registers_[0x0A] = 0x01;
  chips[0].registers_[0x0B] = 0x04;
  chips[1].registers_[0x0B] = 0x01;
  Run([&] { EXPECT_EQ(flash->StrobeNTCStatusGet(), 0x05); });
  EXPECT_THAT(takeLog(), testing::AllOf(HasSubstr("Strobe Error: 0x0104 StrobeTimeout IVFM_Trip\n"),
                                        HasSubstr("Strobe2 Error: 0x0001  ThermalFault\n")));
}

TEST_F(FlashTest, LM3566GivesEachChipOneColourOnSplitBoards) {
  FindLM3566(172);
  // The first chip puts the high byte's colour on both of its outputs, so 0x22 appears twice and
  // the low byte not at all.
  EXPECT_EQ(Writes([&] { flash->SetTorch(0x2200); }), "05=22 06=22 09=00 02=69 01=1b 09=01 09=45 ");
  EXPECT_EQ(Writes([&] { flash->SetTorch(0x3030); }), "05=11 06=11 01=1b 09=00 02=69 09=01 09=45 ");
  EXPECT_EQ(Writes([&] { flash->SetStrobe(0x460A); }), "03=46 04=46 01=30 01=33 02=69 ");
  // The first chip's share of this value is zero, so neither output is enabled: 0x18 has bits 0
  // and 1 clear.
  EXPECT_EQ(Writes([&] { flash->LEDIndividualFlashlightControl(0xFFFF'00FF); }),
            "09=00 05=00 06=00 09=01 09=45 01=18 ");
}

TEST_F(FlashTest, LM3567Sequences) {
  script("bootargs 0 0 0 0 0 0 0 0 0 0 0 0 0 10\n");
  FindLM3567(173, 65);
  EXPECT_THAT(chips[0].take(), testing::EndsWith("11=92 12=39 13=0b 11=a2 00=62 "));

  // The same level gives the same light, however often it is set.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(Writes([&] { flash->LEDTorchControl(128); }), "09=11 0a=11 0b=00 0c=00 01=53 02=aa 03=0f ");
    EXPECT_EQ(Writes([&] { flash->LEDTorchControl(255); }), "09=31 0a=31 0b=00 0c=00 01=5f 02=aa 03=0f ");
  }
  EXPECT_EQ(TorchCurrents(), std::pair(140, 2));

  flash->IvfmOverrideSet(3);
  flash->NtcOverrideSet(2);
  flash->LEDTotalStrobeOverrideSet(0x0000'1400, 0);
  // The low byte 0x0E goes to both 0b and 0c. The high byte's registers get 0 under the override,
  // and 0x5c enables the other pair only.
  EXPECT_EQ(Writes([&] { flash->SetPreFlash(0x150E); }),
            "0e=0f 0f=00 11=8e 09=00 0a=00 0b=0e 0c=0e 01=5c 02=aa 03=0f ");
  EXPECT_EQ(TorchCurrents(), std::pair(0, 40));

  // An override of 1200 is out of range and is logged as improper when the light is next set.
  flash->NtcOverrideSet(1200);
  flash->TxPinForceDisableSet(1);
  EXPECT_EQ(Writes([&] { flash->LEDIndividualFlashlightControl(0x8000'0000); }),
            "0e=0f 0f=03 11=8e 09=33 0a=33 0b=00 0c=00 01=13 02=aa 03=0f ");
  EXPECT_THAT(takeLog(), HasSubstr("Improper NTC Override value: 1200"));

  // Unlike the pair of LM3566 chips, this one takes both bytes unchanged, each in two registers.
  EXPECT_EQ(Writes([&] { flash->SetStrobe(0x910E); }), "05=91 06=91 07=0e 08=0e 01=5f 02=ff ");
  EXPECT_EQ(Writes([&] { flash->SetStrobe(0xFFFE); }), "01=50 02=ff ");
  // The 0xFFFE request does not count towards the maximum.
  EXPECT_EQ(flash->GetCStrMax(), 0x910Eu);

  // A status of 0x08 alone is returned but not logged. Once register 15 holds 0x11 as well, the
  // two are logged together as 0x1108.
  chips[0].registers_[0x16] = 0x08;
  Run([&] { EXPECT_EQ(flash->StrobeNTCStatusGet(), 0x08); });
  EXPECT_EQ(takeLog(), "");
  chips[0].registers_[0x15] = 0x11;
  Run([&] { flash->StrobeNTCStatusGet(); });
  EXPECT_THAT(takeLog(), HasSubstr("Strobe Error: 0x001108  IVFM_Trip LED1Short\n"));
  EXPECT_EQ(flash->IvfmTripCountGet(), 1u);
}

}  // namespace
