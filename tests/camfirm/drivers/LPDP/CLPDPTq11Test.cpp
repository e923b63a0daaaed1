#include "camfirm/drivers/LPDP/CLPDPTq11.h"

#include <algorithm>

#include "tests/camfirm/IspTest.h"

namespace {

using namespace LPDPRegisters;

class CLPDPTq11Test : public IspTest {
 protected:
  // Channel 0 has link 2 with a lane group; channel 1 has link 1 without one.
  CLPDPTq11Test() {
    firmware([this] {
      wire(0, 2, 3, 4, {5, 6, 1}).linkRate = 2'700'000'000;
      wire(1, 1, 0, -2, {0, 2, 3, 7}).linkRate = 1'000'000'000;
      receiver = new CLPDPTq11("LPDP", nullptr, kReceiver, 0);
    });
  }
  ~CLPDPTq11Test() override {
    firmware([this] { delete receiver; });
  }

  sConnectivity& wire(std::uint64_t channel, int link, int backEnd, int group, std::vector<int> lanes) {
    sConnectivity& wiring = Board::Wiring(channel);
    wiring = {.link = link,
              .backEnd = backEnd,
              .sideBandIn = 1,
              .sideBandOut = {2, -1},
              .AUX = group,
              .linkTraining = {1, 12, 10, 7}};
    lanes.resize(kLanes, -1);
    std::ranges::copy(lanes, wiring.lpdpLanes);
    return wiring;
  }
  std::uint32_t at(std::uint32_t offset) { return read(kReceiver + offset); }

  CLPDPTq11* receiver = nullptr;
};

TEST_F(CLPDPTq11Test, TwoLinksTrainAndThePhyGoesOffWithTheLast) {
  firmware([this] {
    receiver->ResolSet(4224, 3176);
    EXPECT_EQ(receiver->LinkTraining(0, 0, 0), 0);
    receiver->LinkRateSet(1'101'000'000);
    EXPECT_EQ(receiver->LinkTraining(1, 0, 0), 0);
  });
  const std::pair<std::uint32_t, std::uint32_t> expected[] = {
      {kPowerControl, 0x20'0101},
      {kBackEndLinks, 0x2001},
      {kGroupLinks, 0x2'0000},
      {kLaneLinks, 0x1220'1121},
      {LaneMap(2), 0x165},
      {LaneMap(1), 0x7320},
      {Link(0) + kLaneDisable, 63},
      {Link(2) + kLaneDisable, 8},
      {Link(1) + kLaneDisable, 0},
      {Link(2) + kLinkRate, 10},
      {Link(1) + kLinkRate, 0},
      {Link(2) + kLaneCount, 0},
      {Link(1) + kLaneCount, 0x84},
      {Link(2) + kBackEndSelect, 8},
      {Link(2) + kAlpm, 1},
      {BackEnd(3) + kWidth, 0x10},
      {BackEnd(3) + kHeight + 4, 0x68},
      {0x14'4060, 1},
      {0x14'409C, 0x2'0001},
      {0x14'40A0, 0x3C},
      {Lane(4) + kLaneGroup, 0x4'0001},
      {Lane(5) + kLaneRate, 5},
      {Lane(0) + kLaneRate, 3},
      {Lane(5) + kLaneControl, 0x202'F000},
      {Lane(0) + kLaneControl, 0x202'E000},
      {Lane(5) + kEqualizerTunables, 0x403'401F},
      {Lane(5) + 0x600, 0x11'BC0C},
      {Lane(5) + kDfeMode, 2},
  };
  for (const auto& [offset, value] : expected) EXPECT_EQ(at(offset), value) << std::hex << offset;

  firmware([this] {
    receiver->LinkTraining(0, 0, 0);  // again, as after a change of the sensor's clock
    for (int twice = 0; twice < 2; ++twice) receiver->PowerOnOff(false, 0, 0);
    EXPECT_EQ(at(0x14'4060), 0x2'0400u);
    EXPECT_TRUE(at(kPowerControl) & kPowerRequest);
    receiver->PowerOnOff(false, 1, 0);
    EXPECT_FALSE(at(kPowerControl) & kPowerRequest);
  });
}

TEST_F(CLPDPTq11Test, ASilentPhyFailsTheTrainingAndASilentLaneOnlyLogs) {
  isp.link.phyAnswers = false;
  firmware([this] { EXPECT_EQ(receiver->LinkTraining(0, 0, 0), 2); });
  EXPECT_TRUE(logged("PowerOnOff: PowerCtrl APB_RESET_N_STS not triggered on time"));
  EXPECT_EQ(at(Link(2) + kAlpm), 0u);

  isp.link.phyAnswers = true;
  isp.link.lanesAnswer = false;
  firmware([this] { EXPECT_EQ(receiver->LinkTraining(0, 0, 0), 0); });
  EXPECT_TRUE(logged("PHYLaneConfig: IRQ ACK_STS not triggered on time"));
  EXPECT_EQ(at(Link(2) + kAlpm), 1u);

  firmware([this] {
    wire(1, -1, 0, -1, {});
    EXPECT_NE(receiver->LinkTraining(1, 0, 0), 0);
  });
}

TEST_F(CLPDPTq11Test, TheHostsEqualisationReplacesTheBoardsAndIsReadBackAtPowerOff) {
  firmware([this] {
    receiver->PHYAdaptiveEqualization(2, 3, 4, 0, 0, 0, 5);
    receiver->LinkTraining(0, 0, 0);
    EXPECT_EQ(at(Lane(6) + kEqualizerTunables), 0x400'C002u);
    EXPECT_EQ(at(Lane(6) + kDfeMode), 292u);
    receiver->PHYCheckEqualizationBypass(0);
    EXPECT_EQ(at(Lane(6) + kEqualizerControl), kEqualizerBypass.Mask());

    write(kReceiver + Lane(6) + kErrorCount, 0x1'0003);
    write(kReceiver + Lane(1) + kErrorCount, 4);
    write(kReceiver + Lane(0) + kErrorCount, 100);
    EXPECT_EQ(receiver->ErrorCheck(0, 0, 0), 7u);

    write(kReceiver + Lane(6) + kAdaptationResult, 33 | 17 << 6 | 9 << 11 | 10 << 15);
    receiver->PowerOnOff(false, 0, 0);
    CLPDPTq11::Coefficients c[6];
    receiver->GetAdaptiveEqualizationCoefficients(c[0], c[1], c[2], c[3], c[4], c[5]);
    EXPECT_EQ((std::vector{c[2][6], c[3][6], c[4][6], c[5][6], c[2][5]}), (std::vector{33u, 17u, 9u, 10u, 0u}));

    const std::uint32_t trims[] = {5, 16};
    EXPECT_EQ(receiver->ReceiverTuningSet(trims, 2), 0);
    EXPECT_EQ(receiver->ReceiverTuningSet(trims + 1, 1), 1);
    EXPECT_EQ(receiver->CurrentTrim(), 5u);
  });
}

TEST_F(CLPDPTq11Test, EmbeddedDataIsRoutedByTheBoardsRecord) {
  constexpr eImageSensorSideBandDataType kWired{0}, kUnwired{1};
  constexpr std::uint32_t kInput = 0x1'825C, kOutput = 0x1'8298, kDma = 0x7'8870;
  firmware([&] {
    const sStreamIDSel streams[] = {{1, 0x2A, 1}, {2, 0x2B, 0}};
    receiver->SidebandDataConfigure(0, true, kWired, streams, 2);
    receiver->SidebandDataConfigure(0, 0, kUnwired, 0x12, true);
    EXPECT_EQ(receiver->SidebandDMAConfig(0, 0, kWired, 4096, reinterpret_cast<void*>(0x2000'0040), 33, 5, 127),
              eSBDataDestination{2});
    EXPECT_EQ(receiver->SidebandDMAConfig(0, 0, kUnwired, 64, nullptr, 0, 0, 0), eSBDataDestination::None);
    receiver->SidebandDMAEnable(0, kWired, true);
    receiver->SidebandDataGo(0, 0);
  });
  const std::pair<std::uint32_t, std::uint32_t> expected[] = {
      {kInput + 8, 0x555}, {kInput + 12, 0x574},     {0x2CC, 0x41},         {0x444, 0xFF}, {0x46C, 0x1F},
      {kOutput + 8, 2},    {kOutput + 0x28, 0x7F05}, {kOutput + 0x30, 256}, {kDma, 1},     {kDma + 0x10, 0x2000'0040},
      {kDma + 0x14, 512},
  };
  for (const auto& [offset, value] : expected) EXPECT_EQ(read(kIspRegisterBase + offset), value) << std::hex << offset;
}

}  // namespace
