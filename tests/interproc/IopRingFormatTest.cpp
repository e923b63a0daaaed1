#include "interproc/IopRingFormat.h"

#include <gtest/gtest.h>

#include <cstring>
#include <deque>
#include <random>
#include <vector>

namespace {

TEST(IopRingFormatTest, WritesBehindTheLastItemOrAtTheStart) {
  const struct {
    std::uint32_t read, write;
    std::uint64_t payload;
    IopWriteStep step;
  } kCases[] = {
      {0, 0, 48, {true, 0, 64, false}},         {0, 0, 49, {true, 0, 128, false}},
      {0, 896, 112, {false, 0, 0, false}},    // would catch up with the reader
      {64, 896, 112, {true, 896, 0, false}},  // ends on the end
      {512, 960, 100, {true, 0, 128, true}},    {128, 960, 100, {false, 0, 0, false}},
      {512, 256, 176, {true, 256, 448, false}}, {512, 256, 240, {false, 0, 0, false}},
      {1024, 0, 48, {false, 0, 0, false}},  // no offsets of this ring
      {0, 1024, 48, {false, 0, 0, false}},      {512, 256, ~std::uint64_t{0} - 79, {false, 0, 0, false}},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(testing::Message() << c.read << ' ' << c.write << ' ' << c.payload);
    const IopWriteStep step = IopNextWrite(1024, c.read, c.write, c.payload);
    EXPECT_EQ(step.fits, c.step.fits);
    if (!c.step.fits) continue;
    EXPECT_EQ(step.at, c.step.at);
    EXPECT_EQ(step.next, c.step.next);
    EXPECT_EQ(step.leavesHeader, c.step.leavesHeader);
  }
}

// An item area that a writer and a reader share.
struct Ring {
  explicit Ring(std::uint32_t length) : area(length) {}

  bool put(std::uint32_t payload, std::uint32_t tag) {
    const auto size = static_cast<std::uint32_t>(area.size());
    const IopWriteStep step = IopNextWrite(size, read, write, payload);
    if (!step.fits) return false;
    const IopRingItem item{tag, payload, 0, 0};
    if (step.leavesHeader) std::memcpy(&area.at(write), &item, sizeof item);
    std::memset(&area.at(step.at), 0xee, IopItemSize(payload));
    std::memcpy(&area.at(step.at), &item, sizeof item);
    write = step.next;
    return true;
  }
  IopReadStep next(std::uint32_t format = IopRingHeader::kFormat) const {
    return IopNextRead(static_cast<std::uint32_t>(area.size()), read, write, format, [this](std::uint32_t at) {
      IopRingItem item;
      EXPECT_LE(at + sizeof item, area.size());
      std::memcpy(&item, &area.at(at), sizeof item);
      return item;
    });
  }

  std::vector<std::uint8_t> area;
  std::uint32_t read = 0;
  std::uint32_t write = 0;
};

TEST(IopRingFormatTest, TheReaderFindsWhatWasWritten) {
  for (const std::uint32_t length : {1024u, 1000u, 4096u}) {
    SCOPED_TRACE(length);
    Ring ring(length);
    std::deque<std::pair<std::uint32_t, std::uint32_t>> model;
    std::mt19937 random(length);
    std::uint32_t tag = 0;
    for (int turn = 0; turn < 20'000; ++turn) {
      if (random() % 2) {
        const std::uint32_t payload = random() % 300;
        if (ring.put(payload, ++tag)) model.emplace_back(payload, tag);
        continue;
      }
      const IopReadStep step = ring.next();
      ASSERT_EQ(step.found, !model.empty());
      if (model.empty()) continue;
      ASSERT_EQ(std::pair(step.length, step.item.tag), model.front());
      model.pop_front();
      ring.read = step.next;
    }
  }
}

TEST(IopRingFormatTest, TheOlderFormatStartsWithTheLength) {
  Ring ring(1024);
  ring.put(48, 40);
  EXPECT_EQ(ring.next().length, 48u);
  EXPECT_EQ(ring.next(IopRingHeader::kOlderFormat).length, 40u);
}

TEST(IopRingFormatTest, NothingIsFoundOutsideOfWhatWasWritten) {
  const struct {
    std::uint32_t read, write, payload;
  } kCases[] = {{0, 64, 49}, {0, 64, ~0u}, {0, 8, 0}, {960, 64, 49}, {1024, 64, 0}, {64, 4096, 0}, {~0u, 0, 0}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(testing::Message() << c.read << ' ' << c.write << ' ' << c.payload);
    Ring ring(1024);
    for (std::uint32_t at = 0; at < 1024; at += kIopItemAlignment) std::memcpy(&ring.area[at + 4], &c.payload, 4);
    ring.read = c.read;
    ring.write = c.write;
    EXPECT_FALSE(ring.next().found);
  }
}

}  // namespace
