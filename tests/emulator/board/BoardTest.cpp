#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <lz4.h>

#include <bit>
#include <cmath>
#include <cstring>
#include <numbers>
#include <string>
#include <vector>

#include "camfirm/ffw64_rtxc/board/Exceptions.h"
#include "standins/machine/EmulatedProcessor.h"
#include "tests/emulator/board/Orders.h"

namespace {

using testing::ElementsAre;

// The board's test image, which starts anew for each order.
class BoardTest : public testing::Test, protected machine::Device {
 protected:
  static constexpr std::uint64_t kHostRegister7 = 0x2'2BAA'411C;

  BoardTest() {
    machine.bus.attach(board::kOrder, 0x1000, *this);
    machine.attach(processor);
  }

  // What the image reports when power comes on.
  std::vector<std::uint64_t> start(board::Order given) {
    order = given;
    reports.clear();
    processor.restart();
    machine.run(machine::Clock::kHz);
    return reports;
  }

  std::uint64_t read(std::uint64_t, unsigned) override { return order; }
  void write(std::uint64_t offset, unsigned, std::uint64_t value) override {
    if (offset == board::kInterrupt - board::kOrder) machine.setInterruptLine(value);
    if (offset == board::kReport - board::kOrder) reports.push_back(value);
  }

  template <typename Value>
  Value inImage(std::uint64_t address) {
    return *reinterpret_cast<const Value*>(machine.memory.at(address, sizeof(Value)));
  }
  std::string textInImage(std::uint64_t address) {
    return reinterpret_cast<const char*>(machine.memory.at(address, 1));
  }

  machine::Machine machine{machine::EmulatedProcessor::createMemory()};
  machine::EmulatedProcessor processor{machine, IMAGES_DIR "/board.elf"};
  board::Order order = board::kBoot;
  std::vector<std::uint64_t> reports;
};

TEST_F(BoardTest, TheHostFindsTheEntryAndTheBuildInformation) {
  constexpr std::uint32_t kBranchTo0x4000 = 0x14001000;
  EXPECT_EQ(inImage<std::uint32_t>(0), kBranchTo0x4000);
  const std::uint32_t memory[] = {0, 0x0100'0000, 0x0100'0000, 0x9f00'0000};
  for (int i = 0; i < 4; ++i) EXPECT_EQ(inImage<std::uint32_t>(0x4010 + 4 * i), memory[i]) << i;
  for (const auto& [address, text] : {std::pair{0x4050, "camfirm"},
                                      {0x4060, "release"},
                                      {0x4090, "parvo"},
                                      {0x40b0, "tq10isp"},
                                      {0x40b8, "ffw64_rtxc"},
                                      {0x40d0, ""},
                                      {0x40f0, "13.4"}})
    EXPECT_EQ(textInImage(address), text);
  EXPECT_EQ(inImage<std::uint32_t>(0x4110), 0x03b0'0000u);
}

TEST_F(BoardTest, ColdStartsClearTheDataAndAreCounted) {
  const std::vector<std::uint64_t> first = start(board::kBoot);
  ASSERT_THAT(first, ElementsAre(1, 1, testing::Gt(0xf0'0000)));
  for (std::uint64_t count : {2, 3}) EXPECT_THAT(start(board::kBoot), ElementsAre(count, 1, first[2]));
}

TEST_F(BoardTest, EveryWayToAllocateUsesTheFrameworkHeap) {
  EXPECT_THAT(start(board::kAllocate), ElementsAre(3 * 64, 0));
}

TEST_F(BoardTest, SharedMemoryHasACachedAndAnUncachedView) { EXPECT_THAT(start(board::kMapMemory), ElementsAre(5, 6)); }

TEST_F(BoardTest, AnUnexpectedExceptionIsReportedWithItsFrame) {
  start(board::kFault);
  ASSERT_EQ(reports.size(), 3 + std::size_t{ExceptionFrame::Words});
  const auto word = [&](unsigned index) { return reports[2 + index]; };
  EXPECT_EQ(reports[1], std::uint64_t{SynchronousException});
  EXPECT_EQ(word(ExceptionFrame::Esr) >> 26, 0x25u);  // a data abort at its own exception level
  EXPECT_EQ(word(ExceptionFrame::Far), 8u);
  EXPECT_EQ(inImage<std::uint32_t>(word(ExceptionFrame::Elr)), 0xf9400420u);  // ldr x0, [x1, #8]
  EXPECT_EQ(word(ExceptionFrame::Lr), 130u);
  for (const auto& [number, value] : {std::pair{0, 100}, {1, 0}, {2, 102}, {17, 117}, {28, 128}})
    EXPECT_EQ(word(ExceptionFrame::X0 + number), static_cast<std::uint64_t>(value)) << number;
  EXPECT_EQ(reports.back(), reports.front()) << "the caller of the function that failed";
}

TEST_F(BoardTest, SuspendedFirmwareGoesOnWhenTheHostSaysSo) {
  machine.bus.write(kHostRegister7, 4, 1);
  EXPECT_THAT(start(board::kSuspend), ElementsAre(1));
  EXPECT_THAT(start(board::kSuspend), ElementsAre(0, 1, 11, 1));
  EXPECT_THAT(start(board::kSuspend), ElementsAre(0, 2, 11, 1));
  machine.bus.write(kHostRegister7, 4, 0);
  EXPECT_THAT(start(board::kSuspend), ElementsAre(2));
}

TEST_F(BoardTest, TheKernelRunsOnTheVectors) { EXPECT_THAT(start(board::kRunKernel), ElementsAre(0)); }

// The library itself decodes the small block, and the firmware the large one.
TEST_F(BoardTest, DecodesWhatTheLibraryCompressed) {
  for (const unsigned bytes : {200u, 60'000u}) {
    std::string text;
    while (text.size() < bytes) text += "line " + std::to_string(text.size() * 7 % 1000) + "; ";
    auto* block = reinterpret_cast<char*>(machine.memory.at(board::kBlock, board::kDecodedMax));
    const int compressed =
        LZ4_compress_default(text.data(), block + 4, static_cast<int>(text.size()), board::kDecodedMax - 4);
    ASSERT_GT(compressed, 0);
    EXPECT_EQ(compressed < 256, bytes < 256);
    std::memcpy(block, &compressed, 4);
    EXPECT_THAT(start(board::kDecode), ElementsAre(text.size()));
    EXPECT_EQ(std::memcmp(machine.memory.at(board::kDecoded, text.size()), text.data(), text.size()), 0);
  }
}

TEST_F(BoardTest, DecomposesAMatrix) {
  ASSERT_EQ(start(board::kDecompose).size(), 6u);
  for (int k = 0; k < 5; ++k)
    EXPECT_NEAR(std::bit_cast<double>(reports[k]), 2 - 2 * std::cos((5 - k) * std::numbers::pi / 6), 1e-14);
  EXPECT_LT(std::bit_cast<double>(reports[5]), 1e-14);
}

}  // namespace
