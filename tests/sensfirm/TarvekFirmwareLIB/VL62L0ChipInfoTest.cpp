#include "sensfirm/TarvekFirmwareLIB/VL62L0ChipInfo.h"

#include <gtest/gtest.h>

#include <string_view>

namespace {

// A chip whose fuses hold their own address.
VL62L0ChipInfo::Fuses numbered(std::uint8_t revision) {
  VL62L0ChipInfo::Fuses fuses;
  for (std::uint8_t i = 0; i < fuses.size(); ++i) fuses[i] = i;
  fuses[10] = revision;
  return fuses;
}

TEST(VL62L0ChipInfoTest, RevisionsKeepTheirTrimsInDifferentPlaces) {
  using Bytes = VL62L0ChipInfo::ChannelBytes;
  const struct {
    std::uint8_t revision;
    Bytes trims, deviations;
    float secondFrequency;
  } kCases[] = {
      {36, {64, 64, 64, 64}, {65, 65, 65, 65}, 12.83f},
      {37, {74, 76, 78, 64}, {75, 77, 79, 65}, 12.83f},
      {38, {74, 70, 76, 64}, {75, 71, 77, 65}, 12.09f},
  };
  for (const auto& each : kCases) {
    const VL62L0ChipInfo info = VL62L0ChipInfo::from(numbered(each.revision));
    EXPECT_EQ(info.trims, each.trims) << int{each.revision};
    EXPECT_EQ(info.deviations, each.deviations) << int{each.revision};
    EXPECT_EQ(info.frequencies[1], each.secondFrequency) << int{each.revision};
    EXPECT_EQ(info.rates[0], 127'040'000u);
  }
}

TEST(VL62L0ChipInfoTest, TakesTheBestCellsThatWork) {
  VL62L0ChipInfo::Fuses fuses = numbered(39);
  fuses[67] = 2 << 6;  // the bank with cells 48 to 95
  fuses[69] = 3;
  std::fill_n(&fuses[54], 6, 0xff);
  fuses[58] = static_cast<std::uint8_t>(~(1 << 4 | 1 << 6 | 1 << 0));  // 80, 84, 86
  fuses[59] = static_cast<std::uint8_t>(~(1 << 0));                    // 88
  VL62L0ChipInfo info = VL62L0ChipInfo::from(fuses);
  EXPECT_EQ(info.cellCount, 3);
  EXPECT_EQ(info.cells[10], 1 << 4 | 1 << 6 | 1 << 0);
  EXPECT_EQ(info.cells[11], 0);

  fuses[67] = 0;
  info = VL62L0ChipInfo::from(fuses);
  EXPECT_EQ(info.cellCount, 0);
}

TEST(VL62L0ChipInfoTest, SerialNumbersHaveOnlyPrintableCharacters) {
  VL62L0ChipInfo::Fuses fuses = numbered(40);
  for (std::uint8_t i = 0; i < 17; ++i) fuses[92 + i] = static_cast<std::uint8_t>(i * 4);
  const auto text = [&] {
    const auto number = VL62L0ChipInfo::from(fuses).serialNumber;
    return std::string(number.begin(), number.end());
  };
  EXPECT_EQ(text(), "048CGLQUYZZZZZZZ0");
  fuses[10] = 32;
  EXPECT_EQ(text(), " $(,048<@DHLPTX\\ ");
}

}  // namespace
