/*
 * Checks how packed calibration bits become gain and crosstalk grids, and how the PDP and PDC
 * generators turn them into register values. Packed builds a table, SensorUnit::Decode spreads it
 * over the grids of a unit, and Sensor joins the unit with its description for Gen. Most table
 * values encode their own index, so a wrong place in a grid shows up as a wrong number.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <vector>

#include "camfirm/bases/PDAF/PDC.h"
#include "camfirm/bases/PDAF/PDP.h"
#include "camfirm/bases/PDAF/SensorDescr.h"

namespace PDAF {
namespace {

// Writes the entries without gaps, most significant bit first; a negative value keeps only its
// lowest bits. The 768 bytes just hold the largest table here, 768 entries of 8 bits.
std::vector<std::uint8_t> Packed(int bits, int count, auto valueAt) {
  std::vector<std::uint8_t> bytes(768);
  for (int bit = 0; bit < count * bits; ++bit)
    bytes[bit / 8] |= (valueAt(bit / bits) >> (bits - 1 - bit % bits) & 1) << (7 - bit % 8);
  return bytes;
}

TEST(PDAFCalibrationTest, PairsAreSeparatedAndHeldLevelOutsideTheirNodes) {
  // Even entries start at 5000, odd ones at 2000, and both rise by 33 per node. Nodes lie half a
  // column in, so column 2 is at node 1.5 and gets 2000 + 49. Column 16 is past the last node and
  // keeps 5000 + 15 x 33 = 5495.
  const auto gains = Packed(13, 192, [](int i) { return (i % 2 ? 2000 : 5000) + 264 * (i / 2 % 16) / 8; });
  const auto xtalk = Packed(8, 384, [](int i) { return -1 - i / 48; });
  SensorUnit unit;
  SensorUnit::Decode(*SensorDescr::Get(GXD_IMX405_2x1HHC), gains.data(), 0, xtalk.data(), 0, unit);
  EXPECT_EQ(unit.nvm.gain[kH0][3][0], 2000);
  EXPECT_EQ(unit.nvm.gain[kH0][3][2], 2049);
  EXPECT_EQ(unit.nvm.gain[kH1][16][16], 5495);
  EXPECT_EQ(unit.nvm.gain[kV0][3][2], 0);
  EXPECT_EQ(unit.nvm.xtalk[kH0][kAbove][4][4], -3);
  EXPECT_EQ(unit.nvm.xtalk[kH1][kRight][0][8], -6);
  EXPECT_EQ(unit.scratch[0], 0);
}

TEST(PDAFCalibrationTest, RunsOfFiveBitsReachTheirNeighbours) {
  const auto gains = Packed(12, 384, [](int i) { return 100 + i % 2 + 10 * (i / 192); });
  // Sixteen runs of twelve entries count from -8 to 7, so -7 marks run 1 and 7 marks run 15.
  const auto xtalk = Packed(5, 192, [](int i) { return i / 12 - 8; });
  SensorUnit unit;
  SensorUnit::Decode(*SensorDescr::Get(XKQ_IMX403_1x1HVD), gains.data(), 0, xtalk.data(), 0, unit);
  EXPECT_EQ(unit.nvm.gain[kV1][8][8], 111);
  EXPECT_EQ(unit.nvm.xtalk[kH1][kLeft][2][5], -7);
  EXPECT_EQ(unit.nvm.xtalk[kV0][kBelow][8][8], 7);
}

TEST(PDAFCalibrationTest, CrossedPairsAreStoredLastNodeFirst) {
  const auto gains = Packed(13, 384, [](int i) { return 1000 + i; });
  const auto xtalk = Packed(8, 768, [](int i) { return i / 48 == 13 ? i % 48 : 0; });
  SensorUnit unit;
  SensorUnit::Decode(*SensorDescr::Get(JQV_IMX714_2x1HVC), gains.data(), 0, xtalk.data(), 0, unit);
  // Entry 190 belongs to the last pair of the first 192, yet it fills the first corner; in the
  // second half, entry 193 of the first pair fills the last corner.
  EXPECT_EQ(unit.nvm.gain[kH0][0][0], 1190);
  EXPECT_EQ(unit.nvm.gain[kV1][16][16], 1193);
  EXPECT_EQ(unit.nvm.xtalk[kV0][kLeft][0][0], 47);
}

TEST(PDAFCalibrationTest, TheUnitAndThePresetAddTheBases) {
  std::uint8_t gains[384] = {}, xtalk[72] = {};
  xtalk[64] = 64;
  xtalk[68] = 0x24;
  SensorUnit unit;
  SensorUnit::Decode(*SensorDescr::Get(QWJ_VD56G0_1x1HV), gains, 0, xtalk, 0, unit);
  // The packed gain is zero, so 1024 is the base that the decoding adds.
  EXPECT_EQ(unit.nvm.gain[kH0][5][5], 1024);
  EXPECT_EQ(unit.nvm.xtalk[kV0][kAbove][4][4], 10);
  EXPECT_EQ(unit.nvm.xtalk[kV1][kBelow][4][4], 21);

  std::int16_t scratch[64];
  ISP::PDP pdp;
  GetPDPPreset_QWJ_VD56G0_1x1HV(gains, 0, xtalk, 0, 0, scratch, &pdp);
  EXPECT_EQ(pdp.gainTables[0][20], 256u << 10 | 256);
  EXPECT_EQ(pdp.gainTables[3][20], 260u << 10);
  EXPECT_EQ(pdp.nodeStepX, 0x1DAE60u);
  EXPECT_EQ(pdp.windowB[1], 7u << 16 | 9);
  EXPECT_EQ(pdp.windowA[14], 0u);
}

struct PDAFGeneratorTest : testing::Test {
  SensorUnit unit = {};
  Sensor sensor = {SensorDescr::Get(GXD_IMX405_2x1HHC), &unit};
};

TEST_F(PDAFGeneratorTest, BinningDilutesTheGainsAndUnnamedBitsStay) {
  unit.nvm.gain[kH0][0][0] = 2048;
  unit.nvm.gain[kH1][0][0] = 5000;
  ISP::PDP pdp;
  std::memset(&pdp, 0xA5, sizeof pdp);
  ISP::PDP::Input input = {96, 76, 4032, 3024};
  input.enable = true;
  pdp.Gen(sensor, input);
  EXPECT_EQ(pdp.control, 0xA5A5A5A4u);
  // Gains are divided by 4 to fit 10 bits: 2048 gives 512, while 5000 would give 1250 and is held
  // at 1023.
  EXPECT_EQ(pdp.gainTables[0][0], 1023u << 10 | 512);
  EXPECT_EQ(pdp.windowB[1] & 0x1FFF1FFF, 3u << 16 | 3);
  EXPECT_EQ(pdp.windowA[2], 0u);
  input.binX = input.binY = 2;
  pdp.Gen(sensor, input);
  // One pixel of gain 2 is mixed with three of gain 1: (3 + 1/2) / 4 = 0.875, and 256 / 0.875 is
  // 293.
  EXPECT_EQ(pdp.gainTables[0][0] & 1023, 293u);
}

TEST_F(PDAFGeneratorTest, KernelsAreBalancedAndTheWindowIsLimited) {
  const auto pdc = std::make_unique<ISP::PDC>();
  ISP::PDC::Input input = {.x = 96, .y = 76, .width = 4032, .height = 3024, .roi = {}};
  input.gainR = 7333, input.gainG = 4096, input.gainB = 6111, input.level = 4096;
  input.fpcEnable = input.fpcStreams = input.afeOn = input.afeExtract = input.afeStreams = true;
  pdc->Gen(sensor, input);
  for (const std::uint32_t* kernel : {pdc->fpc.kernelG, pdc->fpc.kernelB}) {
    int sums[2][2] = {};
    // The shifts extend the sign from 28 bits. Sorting by odd and even row and column splits the
    // weights into four groups; one diagonal pair must add up to 256 and the other must cancel.
    for (int i = 0; i < 25; ++i) sums[i / 5 % 2][i % 5 % 2] += static_cast<std::int16_t>(kernel[i] << 4) >> 4;
    EXPECT_EQ(sums[0][0] + sums[1][1], 256);
    EXPECT_EQ(sums[0][1] + sums[1][0], 0);
  }
  const ISP::StreamLayout& stream = pdc->afe.streamLayout;
  EXPECT_EQ(pdc->fpc.streamLayout.size, 504u * 378 * 2 * 4);
  // The other stream covers the whole window with 504 x 378; this one is held at 320 x 240.
  EXPECT_EQ(stream.size, 320u * 240 * 2 * 6);
  EXPECT_EQ((96 + stream.x0 - 18) % 8, 0);
  EXPECT_EQ(pdc->afe.control & 3, 1u);

  input.binX = input.binY = 2;
  pdc->Gen(sensor, input);
  EXPECT_EQ(stream.size, 0u);
}

TEST_F(PDAFGeneratorTest, AWindowBeyondTheSensorHasNoPhasePixels) {
  // The sum of x and width does not fit into a signed 32-bit integer, and y + height is 0, so the
  // window ends before the first row.
  constexpr std::int32_t kFar = 0x7FFF'FFF0;
  const auto pdp = std::make_unique<ISP::PDP>();
  pdp->Gen(sensor, {.x = kFar, .y = -kFar, .width = kFar, .height = kFar});
  EXPECT_EQ(pdp->windowA[0], 0u);
  const auto pdc = std::make_unique<ISP::PDC>();
  pdc->Gen(sensor,
           {.x = kFar, .y = -kFar, .width = kFar, .height = kFar, .fpcStreams = true, .afeOn = true, .roi = {}});
  EXPECT_EQ(pdc->fpc.streamLayout.size, 0u);
}

TEST(PDAFDistanceTest, TheModelFollowsTheAttitude) {
  const FocusDistanceModel& model = SensorDescr::Get(GXD_IMX405_2x1HHC)->distanceModels[0];
  EXPECT_EQ(model.PositionToDistance(90, 41), 32767);
  EXPECT_EQ(model.PositionToDistance(90, 141), 133);
  EXPECT_EQ(model.PositionToDistance(200, 0), -1252);
}

}  // namespace
}  // namespace PDAF
