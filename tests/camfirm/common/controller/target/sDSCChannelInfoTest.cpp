#include "camfirm/common/controller/target/sDSCChannelInfo.h"

#include <gtest/gtest.h>

#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/sDSCSession.h"

namespace {

TEST(ChannelInfoTest, ResetKeepsWhatTheChannelHas) {
  sDSCChannelInfo info;
  info.channel = 2;
  info.module.hasFocus = true;
  info.overrides.flowType = 3;
  info.configuration.selected = 5;
  info.exposure.maxGain = 1;
  info.flow.type = 1;
  info.whiteBalance.ideal[2] = 9000;

  info.Reset();
  EXPECT_EQ(info.channel, 2u);
  EXPECT_TRUE(info.module.hasFocus);
  EXPECT_EQ(info.overrides.flowType, 3);
  EXPECT_EQ(info.whiteBalance.ideal[2], 9000);
  EXPECT_FALSE(info.IsConfigured());
  EXPECT_EQ(info.exposure.maxGain, kExposureGain1x);
  EXPECT_EQ(info.flow.type, sDSCFlow::kUndetermined);
}

TEST(ChannelInfoTest, CurrentCropFollowsItsOutput) {
  sDSCChannelInfo info;
  info.output[OUTPUT_MAIN].crop.x = 1;
  info.output[OUTPUT_SCL1].crop.x = 2;
  info.ycc.crop.x = 3;
  EXPECT_EQ(info.CurrentCrop().x, 1u);
  info.cropInUse = CROP_SCL1;
  EXPECT_EQ(info.CurrentCrop().x, 2u);
  info.cropInUse = CROP_YCC;
  const sDSCChannelInfo copy = info;
  info.ycc.crop.x = 4;
  EXPECT_EQ(copy.CurrentCrop().x, 3u);
}

TEST(SessionTest, ChannelsOutsideGroupsHaveNoMask) {
  sDSCSession session;
  session.groupMask[1] = 0xc;
  session.group[2] = 1;
  EXPECT_EQ(session.GroupMask(2), 0xcu);
  EXPECT_EQ(session.GroupMask(0), 0u);
  EXPECT_EQ(session.GroupMask(0xffff), 0u);
}

TEST(WindowTest, MustLieInItsFrame) {
  struct Case {
    sCIspRectNormalized window;
    int result;
  };
  for (const auto& [window, result] : {Case{{0, 0, 1000, 1000}, 0},
                                       {{999, 999, 1, 1}, 0},
                                       {{1, 0, 1000, 1000}, 1},
                                       {{0, 1, 1, 1000}, 1},
                                       {{0, 0, 0, 10}, 1},
                                       {{0, 0, 10, 0}, 1},
                                       {{0xffff, 0, 1, 1}, 1}}) {
    EXPECT_EQ(CDSControllerBase::WindowParamsValidate(window), result)
        << window.x << ' ' << window.y << ' ' << window.width << ' ' << window.height;
  }
}

}  // namespace
