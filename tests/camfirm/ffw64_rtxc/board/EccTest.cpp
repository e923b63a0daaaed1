/*
 * Checks two error-correcting codes, with 8 and 16 check bits, against an encoder of the test's
 * own. Message numbers the bits from 1 as in a Hamming code: powers of two are parities, the rest
 * data, and one more bit holds the parity of everything. A test flips bits by position and expects
 * check to return 0, the position of the one wrong bit or kEccUncorrectable, and fix to return 1
 * after a repair and 0 without. The typed tests run once for Code8 and once for Code16.
 */
#include "camfirm/ffw64_rtxc/board/Ecc.h"

#include <gtest/gtest.h>

#include <map>
#include <vector>

namespace {

struct Code8 {
  using Word = std::uint8_t;
  // Also the index of the overall parity bit in the word, just above the position parities.
  static constexpr int kParityBits = 7;
  static constexpr std::size_t kMaxLength = kEcc8MaxLength;
  static constexpr auto check = eccCheck8;
  static constexpr auto fix = eccFix8;
};

struct Code16 {
  using Word = std::uint16_t;
  static constexpr int kParityBits = 15;
  static constexpr std::size_t kMaxLength = kEcc16MaxLength;
  static constexpr auto check = eccCheck16;
  static constexpr auto fix = eccFix16;
};

// A protected message whose bits can be reached by their position in the code.
template <typename Code>
class Message {
 public:
  explicit Message(std::size_t length) : data_(length) {
    for (std::size_t i = 0; i < length; ++i) data_[i] = 0x5B + 37 * i;
    // Positions 1, 2 and 4 are parities 0, 1 and 2, so data bits 0 to 3 land on 3, 5, 6 and 7. The
    // loop ends with the last data bit, so no parity lies beyond it.
    int position = 1;
    for (std::size_t bit = 0; bit < 8 * length; ++position) {
      if (const int parity = parityAt(position); parity >= 0) {
        parities_[position] = parity;
      } else {
        dataBits_[position] = bit++;
      }
    }
    encode();
  }

  int check() const { return Code::check(data_.data(), data_.size(), word_); }
  int fix(int position) { return Code::fix(data_.data(), data_.size(), &word_, position); }
  int lastPosition() const { return dataBits_.rbegin()->first; }
  void flipOverallParity() { word_ ^= 1 << Code::kParityBits; }
  void flip(int position) {
    if (const auto parity = parities_.find(position); parity != parities_.end()) {
      word_ ^= 1 << parity->second;
    } else {
      const int bit = dataBits_.at(position);
      data_[bit / 8] ^= 1 << bit % 8;
    }
  }
  bool operator==(const Message& other) const { return data_ == other.data_ && word_ == other.word_; }

 private:
  static int parityAt(int position) {
    for (int k = 0; k < Code::kParityBits; ++k) {
      if (position == 1 << k) return k;
    }
    return -1;
  }
  bool dataBit(int bit) const { return data_[bit / 8] >> bit % 8 & 1; }
  void encode() {
    bool overall = false;
    for (const auto& [position, k] : parities_) {
      bool parity = false;
      // Parity k covers the data whose position has bit k set: position 6, binary 110, counts in
      // parities 1 and 2.
      for (const auto& [at, bit] : dataBits_) parity ^= (at >> k & 1) && dataBit(bit);
      // Bits are set here but not cleared, so this relies on word_ starting at zero.
      word_ |= parity << k;
      overall ^= parity;
    }
    for (const auto& [at, bit] : dataBits_) overall ^= dataBit(bit);
    word_ |= overall << Code::kParityBits;
  }

  std::vector<std::uint8_t> data_;
  typename Code::Word word_ = 0;
  std::map<int, int> parities_;  // position to parity bit
  std::map<int, int> dataBits_;  // position to data bit
};

template <typename Code>
class EccTest : public testing::Test {};
using Codes = testing::Types<Code8, Code16>;
TYPED_TEST_SUITE(EccTest, Codes);

TYPED_TEST(EccTest, FindsAndRepairsEverySingleWrongBit) {
  for (const std::size_t length : {std::size_t{1}, std::size_t{4}, std::size_t{15}, TypeParam::kMaxLength}) {
    const Message<TypeParam> good(length);
    ASSERT_EQ(good.check(), 0);
    Message<TypeParam> message = good;
    // Long messages are sampled at up to 500 positions; below 500 every position is tried.
    const int step = 1 + good.lastPosition() / 500;
    for (int position = 1; position <= good.lastPosition(); position += step) {
      message.flip(position);
      ASSERT_EQ(message.check(), position) << length;
      ASSERT_EQ(message.fix(position), 1);
      ASSERT_TRUE(message == good) << position;
    }
  }
}

TYPED_TEST(EccTest, NoticesEveryPairOfWrongBits) {
  const Message<TypeParam> good(15);
  for (int first = 1; first <= good.lastPosition(); ++first) {
    Message<TypeParam> bad = good;
    bad.flip(first);
    // One wrong bit plus a wrong overall parity makes two errors, which must not pass for a single
    // one.
    bad.flipOverallParity();
    ASSERT_EQ(bad.check(), kEccUncorrectable) << first;
    bad.flipOverallParity();
    for (int second = first + 1; second <= good.lastPosition(); ++second) {
      bad.flip(second);
      ASSERT_EQ(bad.check(), kEccUncorrectable) << first << " " << second;
      bad.flip(second);
    }
  }
}

TYPED_TEST(EccTest, IgnoresAWrongOverallParityAlone) {
  Message<TypeParam> message(3);
  message.flipOverallParity();
  EXPECT_EQ(message.check(), 0);
}

TYPED_TEST(EccTest, RepairsNothingOutsideTheMessage) {
  const Message<TypeParam> good(2);
  Message<TypeParam> message = good;
  // With two bytes the last data bit is at 21, so 64 is a parity position past the message.
  for (const int position : {-1, 0, good.lastPosition() + 1, 64, 1 << 30}) EXPECT_EQ(message.fix(position), 0);
  EXPECT_TRUE(message == good);
}

TYPED_TEST(EccTest, RefusesMoreDataThanItCovers) {
  std::vector<std::uint8_t> data(TypeParam::kMaxLength + 1);
  // Zero is the right word for zero data, so only the length can be the reason to refuse.
  typename TypeParam::Word word = 0;
  EXPECT_EQ(TypeParam::check(data.data(), data.size(), word), kEccUncorrectable);
  EXPECT_EQ(TypeParam::fix(data.data(), data.size(), &word, 3), 0);
  EXPECT_EQ(data[0], 0);
}

}  // namespace
