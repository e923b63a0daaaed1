/*
 * Checks which channels a host command is carried out for. MultiChannelCommandCheck gets the
 * command's code and channel word, fills a list of channels and returns how many there are. The
 * low half of the word names one camera, the top bit asks for several, and the bits between can
 * pick them one by one. The answer also depends on the board's master channels, the
 * synchronisation switch and what each camera is equipped with.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "camfirm/common/misc/CSystemConfigurator.h"
#include "tests/camfirm/common/controller/target/GenerationTest.h"

namespace {

// The rear cameras follow the wide one, the front cameras nobody.
struct Board : CSystemConfigurator {
  Board() : CSystemConfigurator("Board", nullptr) {}
  std::uint32_t MasterChannelGet(std::uint64_t channel) const override {
    return channel == 1 ? 0 : static_cast<std::uint32_t>(channel);
  }
  std::uint32_t StatsMasterModeGet() const override { return wideServesOthers; }
  std::uint32_t StatsMasterGet() const override { return 0; }

  bool wideServesOthers = false;
};

class FanOutTest : public GenerationTest {
 protected:
  using Channels = std::vector<std::uint16_t>;
  static constexpr std::uint32_t kSeveral = 1u << 31;

  struct Case {
    std::uint16_t code;
    std::uint32_t channelWord;
    Channels channels;
  };

  FanOutTest() {
    firmware([this] {
      board = new Board;
      // Channel 3 lacks focus and, below, channel 1 lacks white balance, so commands for either
      // have a camera to leave out.
      for (std::uint64_t number = 0; number < 4; ++number) channel(number).module.hasFocus = number != 3;
      channel(1).awb = nullptr;
      generation->switches_.masterSlaveSync = true;
    });
  }
  ~FanOutTest() override {
    firmware([this] { delete board; });
  }

  void check(std::initializer_list<Case> cases) {
    firmware([&] {
      for (const Case& test : cases)
        EXPECT_EQ(channelsFor(test.code, test.channelWord, 0), test.channels)
            << std::hex << test.code << ' ' << test.channelWord;
    });
  }

  // The code, channel word and argument are the second to fourth words of the record. Only the
  // first count entries of the array are filled in, so nothing beyond them is copied.
  Channels channelsFor(std::uint16_t code, std::uint32_t channelWord, std::uint32_t argument) {
    std::uint32_t record[] = {0, code, channelWord, argument};
    std::uint32_t unused = 0;
    const CHostCommand command(reinterpret_cast<uCIspCmd*>(record), sizeof record, &unused, &unused);
    std::uint16_t channels[CDSControllerBase::kChannelsPerCommand];
    const std::uint32_t count = generation->MultiChannelCommandCheck(command, channels);
    return {channels, channels + count};
  }

  Board* board;
};

TEST_F(FanOutTest, GroupsOfCameras) {
  // The order counts: the rear pair lists its master 0 first even when 1 is addressed, while the
  // front pair starts with the camera addressed. In the second row 4 << 16 has bit 2 of the mask
  // set, which adds channel 2 to master 0 and leaves out channel 1.
  check({
      {0x8206, kSeveral | 1, {0, 1}},               // the rear pair
      {0x8206, kSeveral | 4 << 16 | 1, {0, 2}},     // the host's own choice
      {0x8206, kSeveral | 0x7fff'0001, {0, 1, 2}},  // as many as a command can be for, and none that doesn't exist
      {0x8206, 1, {1}},
      {0x0200, kSeveral | 1, {0}},  // not for the others
      {0x8206, kSeveral | 2, {2, 3}},
      {0x8206, kSeveral | 3, {3, 2}},
      {0x0200, kSeveral | 3, {3}},
      {0x8401, kSeveral | 1, {0}},
  });
}

TEST_F(FanOutTest, OnlyCamerasThatCanDoIt) {
  check({
      {0x8303, kSeveral | 0, {0}},                // the other rear camera has no white balance
      {0x8403, kSeveral | 0xf << 16, {0, 1, 2}},  // the last one has no focus device
  });
  // With both rear cameras lacking white balance, 0x0300 is left with no channel, whereas 0x0302
  // does not need it and still reaches channel 0.
  channel(0).awb = nullptr;
  check({{0x0300, kSeveral | 0, {}}, {0x0302, kSeveral | 0, {0}}});
}

TEST_F(FanOutTest, ChannelsThatDoNotExist) {
  check({{0x8206, 4, {}}, {0x8206, kSeveral | 4, {}}, {0x8206, kSeveral | 0xffff, {}}});
  // Without synchronisation the top bit no longer brings in the partner: channel 2 stays alone.
  generation->switches_.masterSlaveSync = false;
  check({{0x8206, 4, {}}, {0x8206, kSeveral | 2, {2}}});
}

TEST_F(FanOutTest, TheWideCamerasStatisticsServeTheOthers) {
  board->wideServesOthers = true;
  // 0x0222 for channel 1 is sent to the wide camera instead, but not for channel 2, which has its
  // own master. 0x0221 is not redirected at all.
  check({{0x0222, 1, {0}}, {0x0222, 2, {2}}, {0x0221, 1, {1}}});
  firmware([this] {
    // For 0x0135 the argument decides: 1 redirects the command, 0 leaves it with channel 1.
    EXPECT_EQ(channelsFor(0x0135, 1, 1), Channels{0});
    EXPECT_EQ(channelsFor(0x0135, 1, 0), Channels{1});
  });
}

}  // namespace
