/*
 * These tests run the raw processing driver against a register image of its own and check which
 * words and table entries its setters leave there. A setter takes sizes, gains or a settings
 * block, converts them to the registers' fixed-point and packed forms, and stores them in the
 * image, which the test then reads back. The driver keeps a pointer to the image, so the image is
 * created first and destroyed last.
 */
#include <memory>

#include "camfirm/IspEngine/driver/Tq11/BlockTables.h"
#include "camfirm/IspEngine/driver/Tq11/CISPRawProcDrvTq11.h"
#include "camfirm/bases/DefectRecords.h"
#include "tests/camfirm/IspTest.h"

namespace {

using RawDriverTest = EngineTest;

TEST_F(RawDriverTest, ScalersGetRoundedAndLimitedRatios) {
  createEngine();
  firmware([] {
    const auto image = std::make_unique<CIspHWRegConfigTq11>("image", nullptr, 0, false);
    const auto drv = std::make_unique<CISPRawProcDrvTq11>("raw", nullptr, image.get());
    drv->SetPictureSize(0, 0, 1920, 1080, 1920, 1080, false);
    EXPECT_EQ(image->Register(0x3C274) & 6, 0u);
    // The ratios have 16 fraction bits: 2000 / 1200 * 65536 is 109226.67 and gets rounded to
    // 109227, while 1080 / 200 would be 5.4 and is limited to 4, which is 0x40000.
    drv->SetPictureSize(0, 0, 2000, 1080, 1200, 200, false);
    EXPECT_EQ(image->Register(0x3C274) & 6, 2u);
    EXPECT_EQ(image->Register(0x3CB94), 109227u);
    EXPECT_EQ(image->Register(0x3CB98), 0x40000u);
    drv->FHSConfig(1, 2, 1);
    // One half is 0x8000. The same register of the first scaler lies 0x4000 lower and must stay
    // untouched.
    EXPECT_EQ(image->Register(0x34A80), 0x8000u);
    EXPECT_EQ(image->Register(0x30A80), 0u);

    // Without strength the noise filter passes the picture, but its parameters still follow the gain.
    drv->RNFProcess({.noise = {.analogGain = 6399}, .gain = 4096});
    drv->RNFApply(false);
    sRNFSTSParam sts;
    drv->GetSTSParam(&sts);
    EXPECT_EQ(sts.gainCode, 10);
    EXPECT_EQ(sts.gainWord, 133);
    EXPECT_EQ(sts.gainMixHigh, 166);
    EXPECT_EQ(image->Register(0x380F4), 49u << 16 | 49);
    EXPECT_EQ(image->Register(0x38058 + 36 * 3 + 16), 16384u);
    std::uint32_t inverses[33];
    drv->RNFInverseNoiseDevGet(2, inverses);
    EXPECT_EQ(inverses[32], 0x01F0FFFFu);

    // With first pixel 2, phase 0 leans towards the bottom left.
    const sHRDConfig tableKernels = {0, 1, {}};
    drv->HRDConfig(&tableKernels, nullptr, static_cast<eFEFirstPixelType>(2), false);
    EXPECT_EQ(image->Register(0x38274 + 4 * 20), 1u);
    EXPECT_EQ(image->Register(0x38274 + 4 * 12), 49u);
    EXPECT_EQ(image->Register(0x38268), 0x7F81Eu);
  });
}

TEST_F(RawDriverTest, DefectAndFocusPixelSettingsLandInTheirScaler) {
  createEngine();
  firmware([] {
    const auto image = std::make_unique<CIspHWRegConfigTq11>("image", nullptr, 0, false);
    const auto drv = std::make_unique<CISPRawProcDrvTq11>("raw", nullptr, image.get());
    CISPRawScaleDrv& second = *drv->RawScaleGet(1);
    const auto settings = std::make_unique<sRawProcDPCTq8Settings>();
    settings->edgeLimit[1] = 5;
    settings->cornerLimit[1] = 7;
    settings->centerLimit[1] = 3;
    settings->coefficients[1][2] = -1;
    settings->highlight[2][5] = 77;
    settings->highlightLimits[1][0] = 1;
    settings->highlightLimits[1][1] = 2;
    settings->highlightLimits[1][2] = 3;
    settings->config.flags = 1 << 10 | 1 << 19 | 1 << 4;
    second.DPCConfigSettings(settings.get());
    second.DPCConfig(&settings->config);
    // Centre 3, edge 5 and corner 7 share a register, a nibble each.
    EXPECT_EQ(image->Register(0x34420), 0x357u);
    // The coefficient -1 becomes a two's complement field of twelve bits.
    EXPECT_EQ(image->Register(0x34304), 0xFFFu);
    // The limits don't keep their order: the first takes the top nibble, the third the middle one
    // and the second the lowest.
    EXPECT_EQ(image->Register(0x3446C), 0x132u);
    // The flags change places: bits 4, 10 and 19 of the settings turn into bits 4, 6 and 21.
    EXPECT_EQ(image->Register(0x34288), 1u << 6 | 1 << 21 | 1 << 4);
    std::uint16_t highlight[33];
    // Components count from 1 here, so component 3 is highlight[2].
    image->AccessTable(51, highlight, 33, 0, 3, false);
    EXPECT_EQ(highlight[5], 77);
    second.DPCInputStaticTableConfig(0x1000);
    // A zero address leaves bits 1 and 2 clear but keeps the previous address in its register.
    second.DPCInputStaticTableConfig(0);
    EXPECT_EQ(image->Register(0x34294), 0x1000u);
    EXPECT_EQ(image->Register(0x34288) & 6, 0u);

    const auto params = std::make_unique<PDAF::ISP::PDP>();
    params->windowB[1] = 10 << 16 | 20;
    params->gainTables[0][3] = 99;
    drv->PDPSetParams(*params, 4, -2);
    // The offsets apply to the halves separately: 20 + 4 in the low one, 10 - 2 in the high one.
    EXPECT_EQ(image->Register(0x300EC + 0x88), 8u << 16 | 24);
    std::uint32_t gains[4];
    image->AccessTable(28, gains, 4, 0, 0, false);
    EXPECT_EQ(gains[3], 99u);
  });
}

}  // namespace
