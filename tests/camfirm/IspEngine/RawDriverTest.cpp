#include <memory>

#include "camfirm/IspEngine/driver/Tq11/BlockTables.h"
#include "camfirm/IspEngine/driver/Tq11/CISPRawProcDrvTq11.h"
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
    drv->SetPictureSize(0, 0, 2000, 1080, 1200, 200, false);
    EXPECT_EQ(image->Register(0x3C274) & 6, 2u);
    EXPECT_EQ(image->Register(0x3CB94), 109227u);
    EXPECT_EQ(image->Register(0x3CB98), 0x40000u);
    drv->FHSConfig(1, 2, 1);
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

}  // namespace
