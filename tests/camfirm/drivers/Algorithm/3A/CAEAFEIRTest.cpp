/*
 * Checks how exposure control for infrared frames picks time, gain and illuminator. Frame
 * describes a captured frame and has it measured, after which Decide asks for the next settings or
 * Illuminators for a whole sequence; both leave their answer in out. Face supplies the region to
 * meter and the distance on which the projector's pattern depends. The mode must be set before the
 * frame is measured, and the expected numbers follow from a wanted brightness of 48 under flood
 * light.
 */
#include "camfirm/drivers/Algorithm/3A/AEProperties.h"
#include "camfirm/drivers/Algorithm/3A/CAEAFEIR.h"

#include "tests/camfirm/drivers/Algorithm/3A/ExposureTest.h"

namespace {

class IRExposureTest : public ExposureTest {
 protected:
  static constexpr std::uint32_t kLimitUs = 9000;
  // Rounds to the nearest tick. The product needs 64 bits: 4000 us times the clock is already far
  // above 32 bits, though the result is only 186800.
  static std::uint32_t Ticks(std::uint32_t us) { return (std::uint64_t{us} * kClock + 500'000) / 1'000'000; }

  IRExposureTest() {
    // The base class owns the object through ae and deletes it; ir is a second pointer to it for
    // the members of the derived type.
    ae.reset(ir = new CAEAFEIR("IR", nullptr));
    ir->Initialize();
    meta.floodExposureLimit = kLimitUs;
    _FE_3A_Stats_Tq11& header = stats->header;
    // With 16 tiles a side each one spans 32 pixels, so the face of 64 x 32 set in Face covers
    // exactly tiles 0 and 1.
    header.tileRegionWidth = header.tileRegionHeight = 512;
    header.scaleX = header.scaleY = 1 << 16;
  }

  // Measures a frame of 4 ms at unity gain.
  void Frame(std::uint32_t illuminator, std::uint32_t brightness) {
    meta.ae.exposure = Ticks(4000);
    meta.ae.strobe.type = illuminator;
    // A brightness of 0 keeps the tiles that the test has set itself. Otherwise the luma is a
    // quarter of the value, so 48 is stored as 12.
    if (brightness != 0) SetAllTiles(brightness / 4.0);
    ir->SetCurrentEITUpdateParam(&meta.ae);
    Measure();
  }
  void Decide() {
    *out = {};
    ir->SetParamsToMeetTargetEIT(0, &ir->eitUpdate, 0);
    ir->GetMetaData(&meta, out.get(), &host, nullptr, nullptr);
  }
  void Face(std::uint32_t distance) {
    sCIspFDProcDescr header = {};
    header.faceCount = 1;
    header.irDistance = distance;
    sCIspFDProcFaceDescr found = {};
    found.rect = {0, 0, 64, 32};
    ir->SetFaceData(&header, &found, &host);
  }
  std::vector<std::uint32_t> Illuminators(const sAEBracketingParams& params) {
    *out = {};
    // The frame count in the result decides the length of the list, so a refused sequence gives an
    // empty one.
    ir->GetMetaDataBracketing({ir->currentEIT(), 0, params.settings.count, meta, *out, &host}, params);
    std::vector<std::uint32_t> types;
    for (int i = 0; i < out->bktCount; ++i) types.push_back(out->bktStrobe[i].type);
    return types;
  }

  CAEAFEIR* ir;
  std::unique_ptr<sAEMetaDataIR> out = std::make_unique<sAEMetaDataIR>();
};

TEST_F(IRExposureTest, HeedsAMeasurementOnlyIfTheNextFrameIsLitAlike) {
  // Under flood light 4 ms at 32 needs 4 * 48 / 32 = 6 ms. At 12 it needs 16 ms, which stops at
  // the 9 ms limit, with a gain of 16 / 9 * 256 = 455 for the rest; at 480 the time stops at 1.8
  // ms. Where the measured and the next frame are lit differently, the 4 ms stay.
  const struct {
    eAEIRMode mode;
    std::uint32_t lit, brightness, timeUs, gain, nextLit;
  } kCases[] = {
      {AE_IR_FACE, 3, 32, 6000, 256, 3},    {AE_IR_FACE, 3, 12, kLimitUs, 455, 3}, {AE_IR_FACE, 3, 480, 1800, 256, 3},
      {AE_IR_FACE, 0, 12, 4000, 256, 3},    {AE_IR_IDLE, 3, 12, 4000, 256, 0},     {AE_IR_IDLE, 0, 12, 16000, 256, 0},
      {AE_IR_HOLD, 3, 12, 4000, 256, 0},    {AE_IR_REPEAT, 3, 32, 6000, 256, 3},   {AE_IR_NORMAL, 0, 8, 16666, 368, 0},
      {AE_IR_NORMAL, 3, 480, 4000, 256, 0},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(&c - kCases);
    ir->SetOperationMode(c.mode);
    Frame(c.lit, c.brightness);
    Decide();
    EXPECT_NEAR(out->exposure, Ticks(c.timeUs), Ticks(c.timeUs) / 100);
    EXPECT_NEAR(out->analogGain, c.gain, 4);
    EXPECT_EQ(out->strobe.type, c.nextLit);
  }
}

TEST_F(IRExposureTest, MetersTheFaceAndLetsTheIlluminatorRest) {
  ir->SetVirtualFrameSize(kLine, Ticks(10'000) / kLine, 2000, kClock);
  ir->SetOperationMode(AE_IR_FACE);
  SetAllTiles(2);
  SetTile(0, 20);
  SetTile(1, 12);
  // The face's tiles, 20 and 12, average 16, a brightness of 64, so the time becomes 4 * 48 / 64 =
  // 3 ms. The dark background would ask for far more if it counted.
  Face(300);
  Frame(STROBE_FLOOD, 0);
  Decide();
  EXPECT_NEAR(out->exposure, Ticks(3000), Ticks(30));
  EXPECT_NEAR(out->vFrameSize * kLine, Ticks(16'500), 2 * kLine);  // The frame may repeat.
}

TEST_F(IRExposureTest, IsStableOnlyIfTheFaceIsAsBrightAsWanted) {
  ir->SetOperationMode(AE_IR_FACE);
  SetAllTiles(12);
  Face(300);
  for (const bool isTooBright : {false, true}) {
    // Only the two tiles of the face change. At 12 they are at the wanted 48, at 32 they reach
    // 128.
    for (const std::uint32_t tile : {0, 1}) SetTile(tile, isTooBright ? 32 : 12);
    for (int i = 0; i < 2; ++i, ++meta.frameNumber) {
      Frame(STROBE_FLOOD, 0);
      ir->Process(mains, &meta, nullptr, 0, false, false);
    }
    EXPECT_EQ(ir->convergence.isStable, !isTooBright);
  }
}

TEST_F(IRExposureTest, CoachingPutsAProjectorFrameFirst) {
  ir->SetOperationMode(AE_IR_COACHING);
  Frame(0, 48);
  Decide();
  ASSERT_EQ(out->aeSequenceMode, kAESequenceList);
  // The projector's frame has a time of its own, 2940 us, while the flood frame after it keeps the
  // measured 4 ms.
  EXPECT_EQ(out->bktPrimary[0].exposure, Ticks(2940));
  EXPECT_EQ(out->bktStrobe[0].type, 6u);
  EXPECT_EQ(out->bktPrimary[1].exposure, Ticks(4000));
  EXPECT_EQ(out->bktStrobe[1].type, STROBE_FLOOD);
}

TEST_F(IRExposureTest, ChoosesThePatternsOfProbePairs) {
  using Types = std::vector<std::uint32_t>;
  ir->SetOperationMode(AE_IR_FACE);
  Frame(STROBE_FLOOD, 32);
  sAEBracketingParams params;
  params.settings = {.mode = kBracketVukProbePairs, .count = 4};
  // The reference is bound to the cleared structure inside params, so later changes through light
  // affect the next request.
  sAEBracketingIllumination& light = params.projector.illumination = {};
  // Swaps the order within the second pair only: flood, dots, then dots, flood.
  light.projectorFirst[1] = 1;
  Face(400);
  EXPECT_EQ(Illuminators(params), (Types{3, 5, 5, 3}));
  EXPECT_NEAR(out->bktPrimary[0].exposure, Ticks(6000), Ticks(60));
  EXPECT_EQ(out->bktPrimary[1].exposure, Ticks(2940));
  // One unit of distance past 400 changes the pattern from 5 to 4. The property below brings back
  // 5 at this same distance.
  Face(401);
  EXPECT_EQ(Illuminators(params), (Types{3, 4, 4, 3}));
  ir->PropertyWrite(AE_PROPERTY_PATTERN_FOUR_OFF, 1);
  EXPECT_EQ(Illuminators(params), (Types{3, 5, 5, 3}));

  // The calibration frame takes the place of the last pair of a full sequence.
  light.powerProfile = 3;
  params.settings = {.mode = kBracketVukCalibrationAndPairs, .count = 12};
  // Twelve frames are asked for and eleven come: one for calibration and five pairs, the second of
  // them again swapped. The last frame is therefore at index 10.
  EXPECT_EQ(Illuminators(params), (Types{7, 3, 6, 7, 3, 3, 6, 3, 7, 3, 6}));
  EXPECT_TRUE(out->bktPrimary[10].bktLast);
  EXPECT_EQ(out->bktPrimary[10].bktMode, kBracketVukProbePairs);
  params.settings = {.mode = kBracketVukSecret, .count = 3};
  EXPECT_EQ(Illuminators(params), Types{});
}

// Seven pulses may have come before the sequence, and the emitter allows no more without a rest.
TEST_F(IRExposureTest, EachFloodFrameOfASequenceBeginsARun) {
  ir->SetVirtualFrameSize(kLine, Ticks(10'000) / kLine, 2000, kClock);
  ir->SetOperationMode(AE_IR_FACE);
  sAEBracketingParams params;
  params.settings = {.mode = kBracketVukProbePairs, .count = 4};
  sAEBracketingIllumination& light = params.projector.illumination = {};
  for (const std::uint8_t dotsFirst : {0, 1}) {
    light.projectorFirst[0] = dotsFirst;
    Frame(STROBE_FLOOD, 48);
    // The loop below reads four entries, so a shorter sequence has to end the test here.
    ASSERT_EQ(Illuminators(params).size(), 4u);
    for (std::uint32_t i = 0; i < 4; ++i)
      EXPECT_NEAR(out->bktPrimary[i].vFrameSize * kLine, Ticks(i == 2 * dotsFirst ? 17'700 : 10'000), 2 * kLine);
  }
}

}  // namespace
