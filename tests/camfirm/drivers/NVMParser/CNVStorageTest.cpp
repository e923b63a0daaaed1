/*
 * Checks storage sections that carry their own checksum, and the EEPROM access beneath such
 * storage. Sealed pads the given bytes to a size and adds a checksum of the given type; a section
 * is built over the result, and Validate decides whether it holds and repairs it where it can. The
 * EEPROM test replaces the bus with one that notes the address and length of each transfer.
 */
#include "camfirm/drivers/I2C/CSMBusControllerDummy.h"
#include "camfirm/drivers/NVMParser/CNVStorageKinds.h"
#include "camfirm/drivers/NVMParser/CNVStorageON24LS128_256.h"
#include "tests/camfirm/FrameworkTest.h"
#include "tests/camfirm/drivers/NVMParser/SealedSection.h"

namespace {

using CNVStorageTest = FrameworkTest;

TEST_F(CNVStorageTest, OneWrongBitIsRepairedAndMoreAreRefused) {
  const auto intact = Sealed<std::uint32_t>({0x11, 2, 0, 0x34, 0x56}, 40);
  // The masks flip no bit, one, two and three bits of the same byte. One is repaired by Validate,
  // checksum included; with more, the data stays as it was stored.
  const struct {
    std::uint8_t flipped;
    bool valid;
  } cases[] = {{0x00, true}, {0x20, true}, {0x21, false}, {0x23, false}};
  for (const auto& c : cases) {
    auto stored = intact;
    stored[3] ^= c.flipped;
    CNVStorageDpc section("Dpc", nullptr, stored.data(), 40, 1);
    EXPECT_EQ(section.Validate(), c.valid);
    EXPECT_EQ(std::vector(section.GetDataPointer(), section.GetDataPointer() + 40), c.valid ? intact : stored);
    if (!c.valid) continue;
    EXPECT_EQ(section.GetCount(), 2);
    EXPECT_EQ(section.GetPixelArray()[0], 0x34);
  }
  // Blank memory is refused both as zeros and as ones.
  for (const std::uint8_t fill : {0x00, 0xff})
    EXPECT_FALSE(CNVStorageLscCal("Blank", nullptr, std::vector(40, fill).data(), 40, 1).Validate());
}

TEST_F(CNVStorageTest, EachBankHasItsOwnFormat) {
  // The sealed bytes are a temporary that is gone after this statement, so the section has to keep
  // a copy of its own.
  CNVStorageDpc section("Dpc", nullptr, Sealed<std::uint32_t>({0x11}, 40).data(), 40, 2);
  ASSERT_TRUE(section.SetBank(1));
  EXPECT_FALSE(section.Write(1, Sealed<std::uint32_t>({0x21}, 40).data(), 40));
  // Bank 1 was selected above, and its data starts with 0x21 where that of bank 0 starts with
  // 0x11.
  EXPECT_TRUE(section.Write(0, Sealed<std::uint32_t>({0x21}, 40).data(), 40));
  EXPECT_TRUE(section.Validate());
  EXPECT_FALSE(section.SetBank(2));
}

TEST_F(CNVStorageTest, TheFirstFormatStoresDateAndModuleAsFields) {
  std::vector<std::uint8_t> data = {1, 9, 3, 0x50};
  // The padding puts the date at offset 18. The module number follows it with its lowest byte
  // first, so 56 34 12 reads as 0x123456, and the lens is the upper half of 0x50.
  data.resize(18);
  data.insert(data.end(), {0xf4, 0xe1, 0xfd, 0x56, 0x34, 0x12});
  CNVStorageSerialNumber section("Serial", nullptr, Sealed<std::uint8_t>(data, 30).data(), 30, 1);
  ASSERT_TRUE(section.Validate());
  CNVStorageSerialNumber::stDate date;
  CNVStorageSerialNumber::stModuleConfig config;
  ASSERT_TRUE(section.GetDate(&date) && section.GetModuleConfig(&config));
  EXPECT_EQ(std::tuple(date.year, date.week, date.day), std::tuple(2014, 33, 5));
  EXPECT_EQ(std::tuple(config.project, config.plant, config.lens), std::tuple(9, 3, 5));
  EXPECT_EQ(section.GetModuleID(), 0x123456);
  // This format has no serial number text, so callers must be ready for a null pointer.
  EXPECT_EQ(section.GetSerialNumString(), nullptr);
}

TEST_F(CNVStorageTest, TheIndicatorsCorrectionIsTheReciprocalOfItsLimitedBrightness) {
  // The factor is 16384 * 1024 / brightness, rounded: 800 gives 20971.52, so 20972. Brightness is
  // held between 512 and 1280, which is why 100 gives 32768 and 2000 gives 13107. The blank values
  // 0 and 0xffff give the neutral 16384.
  for (const auto& [stored, factor] :
       {std::pair(0, 16384), {0xffff, 16384}, {800, 20972}, {100, 32768}, {2000, 13107}}) {
    std::uint8_t data[18] = {};
    std::memcpy(data + 9, &stored, 2);
    EXPECT_EQ(CNVStorageColorCal("Color", nullptr, data, 18, 1).GetIndicatorLEDCorrectionFactor(), factor);
  }
}

TEST_F(CNVStorageTest, TheEepromIsAccessedInPiecesThatTheBusAndItsPagesAllowAndNotBeyondItsEnd) {
  struct Bus : CSMBusControllerDummy {
    Bus() : CSMBusControllerDummy("Bus", nullptr) {}
    int Read(std::uint16_t, const std::uint8_t* at, std::size_t, std::uint8_t* to, std::size_t length,
             std::uint32_t) override {
      reads.emplace_back(at[0] << 8 | at[1], length);
      std::memset(to, 64, length);
      return present ? 0 : 1;
    }
    using CSMBusControllerDummy::Write;
    int Write(std::uint16_t, const std::uint8_t* at, std::size_t, const std::uint8_t*, std::size_t length,
              std::uint32_t) override {
      writes.emplace_back(at[0] << 8 | at[1], length);
      return 0;
    }
    std::vector<std::pair<int, std::size_t>> reads, writes;
    bool present = false;
  } bus;
  EXPECT_EQ(CNVStorageON24LS128_256::IsAttached(&bus, "Eeprom", &bus), nullptr);
  bus.present = true;
  CNVStorage* memory = CNVStorageON24LS128_256::IsAttached(&bus, "Eeprom", &bus);
  ASSERT_EQ(memory->GetSize(), 0x4000u);

  std::uint8_t data[100];
  // Drops the reads made while looking for the device, so that the list below holds just those of
  // the calls under test.
  bus.reads.clear();
  EXPECT_TRUE(memory->Read(0x4000 - 70, data, sizeof data));
  EXPECT_FALSE(memory->Read(-1, data, sizeof data));
  // Of the 100 bytes asked for, 70 lie before the end; they are read as 59 and 11, and the call
  // still succeeds. The negative address causes no transfer.
  EXPECT_EQ(bus.reads, (decltype(bus.reads){{0x4000 - 70, 59}, {0x4000 - 11, 11}}));
  EXPECT_TRUE(memory->Write(60, data, sizeof data));
  // Writes stop at 64-byte pages as well as at 59 bytes: 4 bytes reach address 64, 59 reach 123, 5
  // reach the page at 128 and 32 remain, 100 in all.
  EXPECT_EQ(bus.writes, (decltype(bus.writes){{60, 4}, {64, 59}, {123, 5}, {128, 32}}));
}

}  // namespace
