/*
 * Builds blocks of tagged records and checks which bytes the loader fills, and that it throws on
 * unknown tags, a truncated block or an image without parameters.
 */
#include "standins/senshost/Loader.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <string>

namespace {

using senshost::Loader;

// Four tag bytes, one length byte, three zeros and a zeroed value: length 2 makes 10 bytes.
std::string record(const std::string& reversedTag, std::uint8_t length) {
  return reversedTag + static_cast<char>(length) + std::string(3 + length, 0);
}

std::span<std::uint8_t> bytesOf(std::string& block) {
  return {reinterpret_cast<std::uint8_t*>(block.data()), block.size()};
}

const std::string kNeeded = record("DICE", 8) + record("GNRP", 4) + record("CNON", 8);

TEST(LoaderTest, FillsAParameterAndNothingBesideIt) {
  std::string block = kNeeded + record("tQWX", 2) + record("1FRP", 4);
  // Only the value's two low bytes fit, lowest first: 0x11, then 0x22. The record behind must stay
  // zero.
  Loader(bytesOf(block)).set("XWQt", 0x44332211);
  EXPECT_EQ(block.substr(kNeeded.size()), std::string("tQWX\2\0\0\0\x11\x22", 10) + record("1FRP", 4));
  EXPECT_NE(block.substr(0, kNeeded.size()), kNeeded) << "no start does without these";
}

TEST(LoaderTest, RefusesWhatTheFirmwareLacks) {
  std::string block = kNeeded;
  Loader loader(bytesOf(block));
  for (const char* tag : {"XWQt", "ECI", ""}) EXPECT_THROW(loader.set(tag, 1), std::runtime_error) << tag;

  // One byte short, the last record's declared length runs past the block's end.
  std::string cut = kNeeded.substr(0, kNeeded.size() - 1);
  EXPECT_THROW(Loader{bytesOf(cut)}, std::runtime_error);
}

TEST(LoaderTest, RefusesAnImageWithoutParameters) {
  constexpr std::uint64_t kImage = 0x100'0000;
  machine::Memory memory;
  memory.map(kImage, 0x1000);
  EXPECT_THROW(Loader{memory}, std::runtime_error);
  *reinterpret_cast<std::uint32_t*>(memory.at(kImage + 0x224, 4)) = 0xffff'ffff;
  EXPECT_THROW(Loader{memory}, std::runtime_error);
}

}  // namespace
