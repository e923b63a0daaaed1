/*
 * Checks the drivers of the image processor's blocks by the register words that they leave in an
 * image of the registers in memory. No test here starts a job. A test passes its body to
 * withImage, which supplies the engine, the firmware context and a fresh image. The body makes a
 * driver, calls its setters and compares the words at known offsets; drivers that compute a table
 * or stream return it in a buffer instead. Where a driver reads results, the test first plants
 * them in the image, or in a second image that plays the finished job.
 */
#include <array>
#include <cmath>
#include <memory>
#include <vector>

#include "camfirm/IspEngine/Tq11/CIspFDRegConfigTq11.h"
#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/IspEngine/driver/CISPGOCDrv.h"
#include "camfirm/IspEngine/driver/CISPPDPDrv.h"
#include "camfirm/IspEngine/driver/GdcTypes.h"
#include "camfirm/IspEngine/driver/Tq11/CISPAHFD1p4Drv.h"
#include "camfirm/IspEngine/driver/Tq11/CISPBEIFDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPBESProcDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPCLRProcDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPFEStatsDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPHueMapDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPVisionDetKeyDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPVisionResDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPVisionStatsDrvTq11.h"
#include "camfirm/bases/KeypointRecords.h"
#include "camfirm/common/AlgoMisc/AlgoMisc.h"
#include "camfirm/common/misc/sGdcCfg.h"
#include "camfirm/drivers/FE/FEStats.h"
#include "tests/camfirm/IspTest.h"

namespace {

class BlockDriversTest : public EngineTest {
 protected:
  using Image = CIspHWRegConfigTq11;

  // The engine has to exist before firmware code runs, and the image before a driver that is built
  // on it. Drivers are locals of the body, so they are gone before AlgoMisc and then the image are
  // destroyed. An ASSERT that fails in the body returns from the body alone, and the clean-up
  // after it still runs.
  template <typename Body>
  void withImage(Body body) {
    createEngine();
    firmware([&] {
      const auto image = std::make_unique<Image>("Image", board, 0, false);
      AlgoMisc::CreateInstance();
      body(*image);
      // The pointer is cleared before the object is deleted, so the next test does not find a
      // pointer to a deleted instance.
      delete std::exchange(AlgoMisc::mpInstance, nullptr);
    });
  }

  static void expectWords(const Image& image, std::initializer_list<BlockRegisters::Setting> words) {
    // EXPECT instead of ASSERT, so that one wrong word does not hide the others. The offset is
    // printed in hex to match the lists in the tests.
    for (const auto& [offset, value] : words) EXPECT_EQ(image.Register(offset), value) << std::hex << offset;
  }
};

TEST_F(BlockDriversTest, ColourSettingsAreCutToTheirFields) {
  withImage([&](Image& image) {
    CISPCLRProcDrvTq11 drv("Colour", board, &image);
    const std::int32_t low[] = {-1, 2, 3};
    // The first elements are wider than their fields on purpose: the gain 0x11234 loses bit 16 and
    // is stored as 0x1234.
    const std::uint32_t high[] = {0x1FFFF, 5, 6}, gains[] = {0x11234, 7, 8};
    drv.GOC1ClipSet(low, high);
    drv.GOC1GainsSet(gains);
    drv.HistRegionSet(1, 1, 10, 10);
    // The expected 1 << 24 at 0x50094 is 2^32 / 256. For a divisor of 1, 2^32 would not fit into
    // 32 bits, which agrees with the 0 expected at 0x50090.
    drv.LTMGridConfig(-1, 2, 1, 256);
    drv.TileBypass(false);
    // The first and third values are 1024 apart, which is 8 times 128, and 2^32 / 128 is the 1 <<
    // 25 expected at 0x5404C. The second and fourth run backwards, from 20 to 10, and 0x54050 is
    // expected to be 0.
    const sBTRegion region = {8, 20, 1032, 10};
    drv.HPPConfig(8, 6, &region, true);
    expectWords(image, {{0x50030, 0x2CA200},
                        {0x50248, 0x1234},
                        {0x5026C, 0x1FFFF},
                        {0x50278, 0xFFFF},
                        {0x503FC, 0x40004},
                        {0x50400, 0x80008},
                        {0x50088, 0x3FFFFFF},
                        {0x50090, 0},
                        {0x50094, 1 << 24},
                        {0x5425C, 0xE},
                        {0x54048, 0xD2},
                        {0x5404C, 1 << 25},
                        {0x54050, 0}});
    EXPECT_EQ(image.PipeSelGet(13) & 0x30, 0x10u);
    std::int32_t lowRead[3];
    std::uint32_t highRead[3];
    // The low limit was cut to its field when it was stored, so the getter has to extend the sign
    // to give -1 again and not a large positive number.
    drv.GOC1ClipGet(lowRead, highRead);
    EXPECT_EQ(lowRead[0], -1);
  });
}

TEST_F(BlockDriversTest, VisionSettingsKeepTheBitsAroundTheirFields) {
  withImage([&](Image& image) {
    constexpr std::uint32_t kDetector = 0x64018, kPipeResizer = 0x5C3B0, kKeyResizer = 0x64124;
    // These registers start with all bits set, so a setter that clears bits outside its field is
    // noticed.
    for (const std::uint32_t offset : {0x5C000u, 0x5C1F8u, 0x5C200u, kDetector, kDetector + 20, kDetector + 24,
                                       0x790F4u, 0x79104u, kPipeResizer + 4, kPipeResizer + 12})
      image.RegisterStore(offset, ~0u);

    CISPVisionStatsDrvTq11 front("Vision", board, &image);
    // 4224 is 0x1080 and 3176 is 0xC68. In 0x5C000 they become 0xD080 and 0xEC68, because the two
    // bits above the width and the three above the height stay set.
    const sVisionDrvIOConfig input = {.width = 4224, .height = 3176, .inputSelect = 2};
    front.InputConfig(&input);
    front.PreProcessingConfig(VISION_PIXELS_MONO, VISION_DOWNSIZE_BAYER, false);
    front.PreProcessingScaleFactorSet(1, 2);
    front.PreProcessingLumaCoeffSet(1, 2, 3);
    front.PDPEnable(false);
    front.MMSEnable(true);

    front.PipeResizer()->SetSrcSize(1920, 1080);
    // The step is source over output, 1920 / 640 = 3, which is 0x30000 with 16 fraction bits. The
    // word at +32 is its inverse, 65536 / 3 = 21845 after truncation.
    front.PipeResizer()->SetupRes(0.5f, 0.25f, 1920, 1080, 640, 360);
    front.KeyResizer()->SetResMode(CISPVisionResDrv::kUpscale, CISPVisionResDrv::kDownscale);

    CISPVisionDetKeyDrv& detector = *front.Detector();
    detector.Enable(true);
    detector.SetSubSample(eDetKeyDrvDecSubSampFactor{2});
    detector.SetSubSample(eDetKeyDrvDecSubSampFactor{7});
    detector.KeyDetectionConfig(eDetKeyDrvKeyMode{5}, eDetKeyDrvKeyNonMaxSuppressMode{2}, 3);
    detector.SrcFrameSet(960, 540);
    // The four fields have different widths. For example, 190 is 0xBE and reads back as 0xFEBE,
    // with bits 9 to 15 untouched, while 100 is 0x64 and reads back as 0xFC64, with bits 10 to 15
    // untouched.
    detector.DetectRegionSet(16, 8, 190, 100);
    // The registers hold the table transposed: element [1][3] lies at 28 + 20 * 3 + 4 * 1 from the
    // detector's base. In the output it is entry 5 * 1 + 3 = 8.
    const std::uint16_t thresholds[5][5] = {{}, {0, 0, 0, 77}};
    detector.DetectThresholdSet(thresholds);
    detector.KeyOutDMAEnable(false);
    // Bit 32 of the address is dropped and so are its low six bits, in whose place the register
    // keeps its own: 0x50 is cut to 0x40, and with the six ones this gives 0x7F.
    detector.KeyOutDMAConfig(reinterpret_cast<void*>(0x1'2000'0050));

    expectWords(image, {{0x5C000, 0xEC68D080},
                        {0x5C004, 2},
                        {0x5C1F8, 0xFFFFF9E9},
                        {0x5C200, 0xFF030201},
                        {0x5C02C, 1},
                        {0x5C3D8, 1},
                        {kPipeResizer + 4, 0xE438E780},
                        {kPipeResizer + 8, 360 << 16 | 640},
                        {kPipeResizer + 12, 4},
                        {kPipeResizer + 16, 2},
                        {kPipeResizer + 20, 0x30000},
                        {kPipeResizer + 32, 21845},
                        {kKeyResizer, 0x20},
                        {kDetector, 0xFFF5F3FE},
                        {kDetector + 8, 540 << 16 | 960},
                        {0x64000, 540 << 16 | 960},
                        {kDetector + 20, 0xF008F810},
                        {kDetector + 24, 0xFC64FEBE},
                        {kDetector + 28 + 20 * 3 + 4, 77},
                        {0x790F4, ~1u},
                        {0x79104, 0x2000007F}});
    // Unlike InputConfig, this replaces the whole word, so the ones around the two fields
    // disappear.
    front.SetPipe0SrcFrame(4224, 3176);
    EXPECT_EQ(image.Register(0x5C000), 3176u << 16 | 4224);

    // A finished job's registers hold what the detector has found, and the settings that it had there.
    image.RegisterStore(kDetector + 128 + 20 * 3 + 4, 70'000);
    // The counts are larger than the output can take: 5000 keys are reported as 4096, and the
    // 70000 of the block as 65535, the limit of 16 bits.
    image.RegisterStore(kDetector + 228, 5000);
    image.RegisterStore(kDetector + 248, 6);
    sVisionKeypointOutput output{};
    // The region, the thresholds and the shift come back from the image passed in, so they
    // describe the job that ran.
    detector.OutputGet(image, output);
    EXPECT_EQ(std::tuple(output.clipCount, output.keyCount, output.blockCounts[8], output.thresholds[8]),
              std::tuple(6u, 4096u, 65535, 77));
    EXPECT_EQ(std::tuple(output.startX, output.startY, output.blkX, output.blkY), std::tuple(16, 8, 190, 100));
    EXPECT_EQ(std::tuple(output.responseShift, output.level), std::tuple(3, 2));
  });
}

TEST_F(BlockDriversTest, SharpeningFollowsKernelWidthAndGain) {
  withImage([&](Image& image) {
    CISPCLRProcDrvTq11 drv("Colour", board, &image);
    std::uint32_t response[129];
    // Entry 64 is the middle of the 129 entries. With the slope of 192 seen at entry 63, the last
    // entry would be 64 * 192 = 12288, but it is expected to be held at three quarters of that,
    // 9216.
    drv.YSHProcess({.strength = 128, .gain = 8 * 256, .sigma = 256});
    image.AccessTable(111, response, 129, 0, 0, false);
    EXPECT_EQ(response[128], 12288u * 3 / 4);
    EXPECT_EQ(static_cast<std::int32_t>(response[63]), -192);
    expectWords(image, {{0x540B0, 0x5C}, {0x54134, 256}, {0x54138, 0x102}, {0x54150, 0x127}, {0x54168, 0x100}});
    // A sigma of zero is the edge case: it must still lead to a defined word, 25600 at 0x540B4.
    drv.YSHProcess({.sigma = 0});
    drv.LCEProcess(128, 1024, 512, 256, 1);
    expectWords(image, {{0x540B4, 25600}, {0x505C8, 24 << 16}});
  });
}

TEST_F(BlockDriversTest, FaceDetectionChoosesSizesAndPlacesItsMaps) {
  withImage([&](Image& image) {
    // Face detection has a register image of its own, so its words are read from faces and not
    // from image.
    CIspFDRegConfigTq11 faces("Faces", board, 0, false);
    CISPAHFD1p4Drv drv("FD", board, &faces);
    const sBTRect tiny = {5, 3, 40, 30}, crop = {0, 0, 1920, 1440};
    // Each word holds a first and a last position, both inclusive: 4 to 67 and 3 to 66 are 64
    // pixels each. The rectangle is smaller than that and has to be enlarged.
    drv.SetInputPictureSize(1920, 1440, &tiny);
    EXPECT_EQ(*faces.RegisterWindow(0x228), 4u | 67 << 16);
    EXPECT_EQ(*faces.RegisterWindow(0x254), 3u | 66 << 16);
    drv.SetInputPictureSize(1920, 1440, &crop);
    using Sizes = std::array<std::uint16_t, 4>;
    const auto choose = [&](std::uint16_t width, std::uint16_t height, std::uint16_t maxWidth) {
      // The array is left uninitialised, so the driver must write each of the four sizes, also for
      // a width of zero, where zeros are expected.
      Sizes sizes;
      drv.SetPREOutputSize(width, height, maxWidth, 0, &sizes[0], &sizes[1], &sizes[2], &sizes[3]);
      return sizes;
    };
    EXPECT_EQ(choose(0, 750, 1000), Sizes{});
    EXPECT_EQ(choose(2000, 1500, 4000), (Sizes{1280, 960, 1920, 1440}));
    // The height 750 is cut to 748, a multiple of 4. The second size keeps the ratio of the first:
    // 960 * 748 / 1000 = 718.08, stored as 718.
    EXPECT_EQ(choose(1000, 750, 1000), (Sizes{1000, 748, 960, 718}));
    std::uint32_t offsets[7], sizes[7];
    std::uint16_t strides[7];
    bool enabled[7];
    // The call takes no sizes, only buffers to fill, so it depends on the setters called before
    // it. The last map ends 192 beyond the reported map size, which does not count that offset.
    drv.ComputePREMapsInfo(offsets, sizes, strides, enabled);
    EXPECT_EQ(offsets[6] + sizes[6], 192 + drv.GetPREMapSize());

    CISPBEIFDrvTq11("BEIF", board, &image).BEIFConfig(0, 3, true);
    EXPECT_EQ(image.Register(0x70004) & 0x610, 0x600u);
  });
}

TEST_F(BlockDriversTest, ScalerStepsAreRoundedAndLimited) {
  withImage([&](Image& image) {
    CISPBESProcDrvTq11 drv("BES", board, &image, nullptr);
    // The height 600 is stored as 608, but the vertical step still uses 600: 1000 / 600 * 65536
    // rounds to 109227. The horizontal step would be 4000 / 640 = 6.25 and is limited to 4, which
    // is 0x40000.
    drv.SetOutputPictureSizeFormat({4000, 1000, 640, 600, 8, eBESProcOutputFormat{4}}, 1);
    expectWords(image, {{0x58008, 640 | 608 << 16}, {0x58010, 0x40000}, {0x58018, 109227}, {0x58000, 0xFCB}});
  });
}

TEST_F(BlockDriversTest, CoprocessorsRunWhileAnyScalerDriverExists) {
  constexpr std::uint64_t kWarpControl = 0x2'2BA5'0008, kSensorControl = 0x2'2BA7'0008;
  withImage([&](Image& image) {
    auto first = std::make_unique<CISPBESProcDrvTq11>("First", board, &image, nullptr);
    auto second = std::make_unique<CISPBESProcDrvTq11>("Second", board, &image, nullptr);
    // One driver is left, so both programs must still be in place and the control word must still
    // be 1. Only the end of the last driver changes it to 14.
    first.reset();
    for (const std::uint64_t code : {0x2'2BA4'0000, 0x2'2BA6'0000}) {
      EXPECT_EQ(HwRead32(code), 0x1000'1000u) << "the stack";
      EXPECT_EQ(HwRead32(code + 4), 0x125u) << "the reset entry";
    }
    EXPECT_EQ(HwRead32(kWarpControl), 1u);
    second.reset();
    EXPECT_EQ(HwRead32(kWarpControl), 14u);
    EXPECT_EQ(HwRead32(kSensorControl), 14u);
  });
}

TEST_F(BlockDriversTest, AWarpStreamHoldsTheStripsCornersOrNothing) {
  withImage([&](Image& image) {
    CISPBESProcDrvTq11 drv("BES", board, &image, nullptr);
    // The second matrix has a depth of 1.5. The stream stores depth less 1 with 16 fraction bits,
    // so this becomes 32768, and the first matrix gives 0.
    const float matrices[2][9] = {{2, 0, 1, 0, 2, 3, 0, 0, 1}, {1, 0, 5, 0, 1, 7, 0, 0, 1.5f}};
    sBESProcWarpStrips strips = {matrices, 2, 32, {200, 128}, {100, 64}, 1, 2, 3};
    std::vector<std::int32_t> stream(20);
    std::uint32_t words = 0;
    // The stream is two header words and six corners of three words, exactly 20. Coordinates are
    // in 1/16 pixel: the corner (128, 0) of the first strip maps to x = 2 * 128 + 1 = 257, stored
    // as 4112. A strip gives its two top corners, and only the last one adds its bottom corners,
    // here at row 64.
    drv.SetWarperM3DmaBuffer(strips, stream.data(), stream.size(), &words);
    EXPECT_EQ(words, 20u);
    EXPECT_EQ(stream, (std::vector{0x02040003, 0x02010104, 16,  48,    0,  4112, 48,    0,    80,   624,
                                   32768,      2128,       624, 32768, 80, 1136, 32768, 2128, 1136, 32768}));
    // One word too few yields no stream at all instead of a truncated one.
    drv.SetWarperM3DmaBuffer(strips, stream.data(), 19, &words);
    EXPECT_EQ(words, 0u);
    // Two strips of 16 rows end at row 32 of 64, and strips that do not cover the output give no
    // stream either.
    strips.rows = 16;
    drv.SetWarperM3DmaBuffer(strips, stream.data(), stream.size(), &words);
    EXPECT_EQ(words, 0u);
  });
}

TEST_F(BlockDriversTest, TheDistortionTableInvertsTheLensModel) {
  withImage([&](Image& image) {
    CISPBESProcDrvTq11 drv("BES", board, &image, nullptr);
    sGdcCfg lens;
    lens.pitch = 1;
    lens.model[0].polynomial[1][1] = 0.5;  // percent at 1 mm
    sGdcMetaInfo geometry;
    // The input is half the sensor's size, so an input pixel is two sensor pixels, or 0.002 mm in
    // the check below. The centre of 4000 sensor pixels is at 1999.5, which is 999.75 in the input
    // and 15996 in 1/16 pixel.
    geometry.sensorW = geometry.cropW = 4000;
    geometry.sensorH = geometry.cropH = 3000;
    geometry.inW = geometry.regionW = geometry.outW = 2000;
    geometry.inH = geometry.regionH = geometry.outH = 1500;
    GDCHeader header;
    GDCTable table;
    drv.GetM3GDCParamters(&lens, &geometry, &header, &table, 2);
    EXPECT_EQ(header.centreX, 15996);
    // The rest relies on this shift, with which an entry stands for 8 pixels of radius and entry
    // 100 for 800.
    ASSERT_EQ(header.radiusShift, 18);
    // The table gives the way from the corrected radius to the source radius, about 810.5 here.
    // Applying the lens model to that must lead back to 800.
    const double source = 800 + std::ldexp(table.displacement[100], 4 - header.fracBits);
    EXPECT_NEAR(source / (1 + 0.005 * std::pow(source * 0.002, 2)), 800, 0.02);
    EXPECT_EQ(geometry.validX, 20u);
    EXPECT_EQ(geometry.pass[1].outW, 1032u);
    // The second pass starts at input column 848, so the centre moves left by 848 * 16.
    EXPECT_EQ(header.secondPassCentreX, 15996 - 16 * (2000 - 1024 - 128));
  });
}

TEST_F(BlockDriversTest, StatisticsSettingsLandInTheirUnit) {
  withImage([&](Image& image) {
    CISPFEStatsDrvTq11 drv("Stats", board, &image, 0x28000);
    const std::int32_t offsets[] = {-5, 0, 0};
    // Both intervals are stored less 2: 6 becomes 4 and 30 becomes 28.
    drv.TileIntervalSet(6, 30);
    drv.AFTileIntervalSet(16, 4);
    // These corners are rounded down to multiples of 4, so 7, 9, 103 and 50 become 4, 8, 100 and
    // 48. The focus window below gets the same corners and keeps them exactly.
    drv.AWBAEWindowCongfig(1, 7, 9, 103, 50);
    drv.AFWindowCongfig(15, 7, 9, 103, 50);
    drv.AFHorzFiltSumModeSet(5, true, false, false, true);
    drv.AFBayerYSumModeSet(3, 2, 1);
    drv.ThumbnailDownsampleFactorSet(4, 4);
    drv.CCMOffsetSet(offsets, offsets);
    // The level is stored negated in 17 bits: 0x20000 - 64 = 0x1FFC0.
    drv.PDPDrvGet()->PDPSetBlackLevel(64);
    drv.BLCDrvGet()->GainSet(eColorChannel{2}, 0x100);
    // Gain and shift share a word, so setting the shift must keep the gain that was set before: 3
    // << 20 | 0x100.
    drv.BLCDrvGet()->GainShiftSet(eColorChannel{2}, 3);
    expectWords(image, {{0x2C488, 0x4001C},
                        {0x2C840, 0x100008},
                        {0x2C440, 0x80004},
                        {0x2C460, 0x300064},
                        {0x2C514, 0x90007},
                        {0x2C554, 0x320067},
                        {0x2C49C, 0},
                        {0x2C4A0, 9},
                        {0x2C4A4, 0x20},
                        {0x2E190, 0x20002},
                        {0x2E194, 0x40004},
                        {0x2E198, 0x40000000},
                        {0x2C080, 0xFFFB},
                        {0x280B8, 0x1FFC0},
                        {0x28290, 0x300100}});
  });
}

TEST_F(BlockDriversTest, StatisticsAreDescribedFromTheSettingsAndReadFromTheFinishedJob) {
  withImage([&](Image& image) {
    CISPFEStatsDrvTq11 drv("Stats", board, &image, 0x1C000);
    drv.TileRegisonSet(0, 0, 20, 16);
    // An interval of zero must not be divided by and gives zero rows. The other direction rounds
    // up: 20 / 8 gives 3 columns.
    drv.TileIntervalSet(0, 8);
    // Window 0 is enabled but gets no area, and window 1 gets an area but is not enabled, so the
    // header must report no exposure statistics.
    drv.AWBAECongfig(0, true);
    drv.AWBAEWindowCongfig(1, 0, 0, 8, 8);
    drv.AFWindowCongfig(2, 7, 9, 107, 59);
    drv.AFCongfig(2, true);
    drv.AFCountCamYValidPixEnableSet(true);
    const auto header = std::make_unique<_FE_3A_Stats_Tq11>();
    drv.StatsHdrGet(header.get());
    EXPECT_EQ(header->tileCols, 3);
    EXPECT_EQ(header->tileRows, 0);
    EXPECT_FALSE(header->aePresent);
    EXPECT_TRUE(header->afPresent);
    EXPECT_EQ(header->afWindowSize[2], sFEStatsSize::Of(100, 50));
    EXPECT_EQ(header->afWindowX[2], 7u);
    EXPECT_EQ(header->afExtCMask, 0xFFFF);

    // Each register holds its own offset in the unit, so a value that is read tells which register
    // it came from.
    const auto finished = std::make_unique<Image>("Finished", board, 0, false);
    for (std::uint32_t offset = 0x4A00; offset < 0x60C0; offset += 4)
      *finished->RegisterWindow(0x1C000 + offset) = offset;
    // This has to come before the getters, which then read the finished job's image and not the
    // one that the settings went to.
    drv.SetReadRegConfig(finished.get());
    _AEAWB_Stat_Elem exposure;
    drv.AWBAEStatsGet(&exposure, 2);
    EXPECT_EQ(exposure.wide[5], 0x4E24u);
    // Cleared first, so that the zero expected in base[25] shows an entry that the driver leaves
    // alone.
    _AF_Stat_Elem_Tq10 focus = {};
    drv.AFStatsGet(&focus, 2);
    EXPECT_EQ(focus.base[23], 0x5D94u);
    EXPECT_EQ(focus.base[25], 0u);
    EXPECT_EQ(focus.base[30], 0x5E94u);
    EXPECT_EQ(focus.extC[4], 0x5F4Cu);
  });
}

TEST_F(BlockDriversTest, TheHueMapsWeightsAreStoredWithTheirInverses) {
  withImage([&](Image& image) {
    CISPHueMapDrvTq11 drv("HueMap", board, image.RegisterWindow(0x4000));
    // Weights have 12 fraction bits: 0.5 is stored as 2048 at 0x4028 and 2 as 8192 at 0x4040. The
    // factor 1.5 has 10 and becomes 1536.
    const float weights[] = {0.5f, 0.01f, 2};
    drv.Config(1.5f, weights, 3, 4, 1);
    drv.Enable(true);
    expectWords(image, {{0x4014, 0x200B},
                        {0x4020, 3},
                        {0x4024, 4},
                        {0x4028, 2048},
                        {0x402C, 36864},
                        {0x4030, 512},
                        {0x4040, 8192},
                        {0x4048, 32768},
                        {0x404C, 1536}});
  });
}

}  // namespace
