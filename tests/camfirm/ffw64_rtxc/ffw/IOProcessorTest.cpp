#include "camfirm/ffw64_rtxc/ffw/IOProcessor.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <random>

#include "standins/camhost/HostRing.h"

namespace {

using camhost::RingMessage;

int lock(void*) { return 0; }
void unlock(void*, int) {}

RingMessage numbered(std::uint32_t number) { return {4 * number, number + 1, number + 2}; }

void expectNumber(const RingMessage& message, std::uint32_t number) {
  EXPECT_EQ(message.address, 4 * number);
  EXPECT_EQ(message.first, number + 1);
  EXPECT_EQ(message.second, number + 2);
}

// The firmware's and the host's end of one ring. Entries go round in order, so four counts tell what each may do next;
// every step checks that exactly that is possible.
class Ends {
 public:
  Ends(std::uint32_t type, std::uint32_t entries) : type_(type), entries_(entries), host_(ring_, entries, type) {
    if (hostStarts()) host_.initialise();
    channel_ = IOProcessorChannelCreate(sRingEntry::Flags(type), ring_, entries, countDoorbell, this);
  }
  ~Ends() { IOProcessorChannelDelete(channel_); }

  void firmwareSends() {
    const bool possible = hostStarts() ? sent_ < received_ : sent_ - (oneWay() ? given_ : received_) < entries_;
    const auto send = oneWay() ? IOProcessorChannelUnidirectionalSend : IOProcessorChannelSend;
    const RingMessage message = numbered(sent_);
    ASSERT_EQ(send(channel_, message.address, message.first, message.second), possible ? 0 : ~0);
    sent_ += possible;
    ASSERT_EQ(doorbells_, sent_);
  }

  void hostTakes() {
    const auto message = host_.take();
    ASSERT_EQ(message.has_value(), taken_ < sent_);
    if (!message) return;
    expectNumber(*message, taken_);
    EXPECT_EQ(message->entry, taken_ % entries_);
    ++taken_;
  }

  void hostGives() {
    const bool possible = hostStarts() ? given_ - taken_ < entries_ : given_ < taken_;
    ASSERT_EQ(host_.give(numbered(given_)), possible);
    given_ += possible;
  }

  void firmwareReceives() {
    if (oneWay()) return;
    const bool possible = received_ < given_;
    ASSERT_EQ(IOProcessorChannelMessageAvailable(channel_), possible);
    std::uint64_t address;
    std::uint32_t first, second;
    ASSERT_EQ(IOProcessorChannelReceive(channel_, &address, &first, &second), possible ? 0 : ~0);
    if (!possible) return;
    expectNumber({static_cast<std::uint32_t>(address), first, second}, received_);
    ++received_;
  }

 private:
  static void countDoorbell(void* ends) { ++static_cast<Ends*>(ends)->doorbells_; }
  bool hostStarts() const { return type_ == sChannelDescriptor::HostToFirmware; }
  bool oneWay() const { return type_ == sChannelDescriptor::OneWay; }

  std::uint32_t type_;
  std::uint32_t entries_;
  alignas(64) sRingEntry ring_[8] = {};
  camhost::HostRing host_;
  IOProcessorChannel* channel_;
  std::uint32_t doorbells_ = 0;
  std::uint32_t sent_ = 0, taken_ = 0, given_ = 0, received_ = 0;
};

void init() { IOProcessorInit(std::calloc, std::free, lock, unlock, nullptr, nullptr, nullptr); }

class IOProcessorTest : public testing::TestWithParam<std::uint32_t> {
 protected:
  IOProcessorTest() { init(); }
};

TEST_P(IOProcessorTest, BothEndsAgreeOnEveryEntry) {
  constexpr void (Ends::*kSteps[])() = {&Ends::firmwareSends, &Ends::hostTakes, &Ends::hostGives,
                                        &Ends::firmwareReceives};
  std::minstd_rand random;
  for (std::uint32_t entries = 1; entries <= 8; ++entries) {
    Ends ends(GetParam(), entries);
    // Several steps of a kind in a row, so that rings run full and empty.
    for (int round = 0; round < 2000 && !HasFatalFailure(); ++round) {
      const auto step = kSteps[random() / 8 % 4];
      for (auto times = random() / 8 % 10; times; --times) (ends.*step)();
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Types, IOProcessorTest,
                         testing::Values(sChannelDescriptor::HostToFirmware, sChannelDescriptor::FirmwareToHost,
                                         sChannelDescriptor::OneWay));

TEST(IOProcessorOneWayTest, AReceivedEntryIsFreeAtOnce) {
  init();
  alignas(64) sRingEntry ring[2] = {};
  camhost::HostRing host(ring, 2, sChannelDescriptor::HostToFirmware);
  host.initialise();
  IOProcessorChannel* channel =
      IOProcessorChannelCreate(sRingEntry::Flags(sChannelDescriptor::HostToFirmware), ring, 2, nullptr, nullptr);
  std::uint64_t address;
  std::uint32_t first, second;
  for (std::uint32_t number = 0; number < 5; ++number) {
    ASSERT_TRUE(host.give(numbered(number)));
    ASSERT_EQ(IOProcessorChannelUnidirectionalReceive(channel, &address, &first, &second), 0);
    expectNumber({static_cast<std::uint32_t>(address), first, second}, number);
    EXPECT_EQ(IOProcessorChannelUnidirectionalReceive(channel, &address, &first, &second), ~0);
    ASSERT_TRUE(host.take());
  }
  IOProcessorChannelDelete(channel);
}

}  // namespace
