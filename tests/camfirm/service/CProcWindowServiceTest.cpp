#include "camfirm/service/CProcWindowService.h"

#include "tests/camfirm/service/ServiceTest.h"

namespace {

class CProcWindowServiceTest : public ServiceTest {
 protected:
  static CProcWindowService& service() { return *CProcWindowService::instance; }

  // The front end halves the image. Every later stage crops at an origin of its own and halves again.
  CProcWindowServiceTest() {
    crops.crop[PROC_CROP_SENSOR] = {16, 8, 4000, 3000};
    crops.crop[PROC_CROP_FES_ALIGN] = {4, 2, 3900, 2900};
    crops.crop[PROC_CROP_FES] = {100, 50, 3600, 2800};
    sizes.size[PROC_SIZE_SENSOR] = {4096, 4096};
    sizes.size[PROC_SIZE_FES] = {1800, 1400};
    for (std::uint32_t i = PROC_CROP_MAIN; i <= PROC_CROP_KEYPOINT; ++i) {
      crops.crop[i] = {i, 2 * i, 1600, 1200};
      sizes.size[i - 1] = {800, 600};
    }
    firmware([] { service().FsclEnableSet(1, true, false); });
  }

  void set(std::uint32_t frame, bool byFrame, std::uint32_t cropMask = ~0u, std::uint32_t sizeMask = ~0u) {
    service().ProcWindowSet(1, frame, &crops, &sizes, byFrame, cropMask, sizeMask, vision, depth,
                            {sbs, doubleWidth, true, true});
  }
  static sBTRect map(std::uint32_t from, std::uint32_t to, sBTRect rect, bool still = false) {
    service().MapAbsoluteRect(1, eProcWindowDomain{from}, eProcWindowDomain{to}, &rect, &rect, 0, still);
    return rect;
  }
  static sBTRect crop(eProcWindowCrop which, std::uint32_t frame) {
    return *service().ProcWindowAbsoluteCropGet(1, which, frame);
  }

  sProcWindowRect crops;
  sProcWindowSize sizes;
  eVisionPipe0Config vision = VISION_PIPE_DEFAULT;
  ePDEPipelineConfig depth = PDE_PIPELINE_DEFAULT;
  bool sbs = false;
  bool doubleWidth = false;
};

TEST_F(CProcWindowServiceTest, FramesFindTheirRecordOrTheNearestEnd) {
  firmware([this] {
    set(0, false);
    for (std::uint32_t frame = 100; frame < 140; ++frame) {
      crops.crop[PROC_CROP_SENSOR].x = frame;
      set(frame, true, 1, 0);
      EXPECT_EQ(crop(PROC_CROP_SENSOR, 50).x, std::max(100u, frame - 31));
    }
    set(0, false);  // ignored from now on
    EXPECT_EQ(crop(PROC_CROP_SENSOR, 120).x, 120u);
    EXPECT_EQ(crop(PROC_CROP_SENSOR, 200).x, 139u);
    EXPECT_EQ(crop(PROC_CROP_MAIN, 139), crops.crop[PROC_CROP_MAIN]);  // inherited all the way

    crops.crop[PROC_CROP_YCC] = {0, 0, 640, 480};
    set(120, true, 1 << PROC_CROP_YCC, 0);
    EXPECT_EQ(service().ProcWindowOutputSizeGet(1, PROC_SIZE_YCC, 120)->width, 640u);
    EXPECT_EQ(service().ProcWindowOutputSizeGet(1, PROC_SIZE_YCC, 121)->width, 800u);
    EXPECT_EQ(crop(PROC_CROPS, 120), sBTRect{});
    service().FlushData(1);
    EXPECT_EQ(crop(PROC_CROP_MAIN, 120), sBTRect{});
  });
}

TEST_F(CProcWindowServiceTest, EveryDomainMapsToTheSensorAndBack) {
  firmware([this] {
    set(0, false);
    const sBTRect rect{10, 20, 30, 40};
    const sBTRect inSensor[] = {{10, 20, 30, 40},
                                {26, 28, 30, 40},
                                {30, 30, 30, 40},
                                {30, 30, 30, 40},
                                {140, 100, 60, 80},
                                {140, 100, 60, 80},
                                {166, 152, 120, 160},
                                {168, 156, 120, 160},
                                {170, 160, 120, 160},
                                {152, 124, 60, 80},
                                {154, 128, 60, 80},
                                {176, 172, 120, 160},
                                {178, 176, 120, 160},
                                {180, 180, 120, 160},
                                {250, 320, 240, 320},
                                {},
                                {254, 328, 240, 320},
                                {438, 696, 480, 640},
                                {}};
    for (std::uint32_t domain = 0; domain < std::size(inSensor); ++domain) {
      EXPECT_EQ(map(domain, 0, rect), inSensor[domain]) << domain;
      EXPECT_EQ(map(0, domain, inSensor[domain]), inSensor[domain].width ? rect : sBTRect{}) << domain;
      EXPECT_EQ(map(domain, domain, rect), rect);
    }
  });
}

TEST_F(CProcWindowServiceTest, SwitchesChangeTheChain) {
  firmware([this] {
    const sBTRect rect{10, 20, 30, 40};
    const sBTRect input{40, 60, 9999, 9999};
    depth = PDE_PIPELINE_FROM_VISION;
    service().AuxSclCascadeEn(1, true);
    set(0, false);
    EXPECT_EQ(map(PROC_DOMAIN_SCL1, PROC_DOMAIN_MAIN, rect), (sBTRect{24, 48, 60, 80}));
    EXPECT_EQ(map(PROC_DOMAIN_VISION, PROC_DOMAIN_MAIN, rect), (sBTRect{30, 60, 60, 80}));
    EXPECT_EQ(map(PROC_DOMAIN_DEPTH, PROC_DOMAIN_VISION, rect), (sBTRect{31, 62, 60, 80}));

    sbs = doubleWidth = true;
    service().ISPInputCropSet(1, &input);
    set(0, false);
    EXPECT_EQ(map(PROC_DOMAIN_FES, PROC_DOMAIN_FES_SBS, rect), (sBTRect{5, 10, 15, 20}));
    EXPECT_EQ(map(PROC_DOMAIN_FES_INPUT, 0, rect), (sBTRect{80, 90, 60, 40}));
    EXPECT_EQ(map(PROC_DOMAIN_FES, 0, rect, true), (sBTRect{76, 88, 60, 40}));  // stills pass no scaler
  });
}

TEST_F(CProcWindowServiceTest, ClipsAndRounds) {
  firmware([this] {
    EXPECT_EQ(map(0, PROC_DOMAIN_MAIN, {1, 2, 3, 4}), sBTRect{});  // no geometry yet
    set(0, false);
    EXPECT_EQ(map(PROC_DOMAIN_FES, PROC_DOMAIN_MAIN, {0, 27, 100, 1300}), (sBTRect{0, 11, 50, 590}));
    EXPECT_EQ(map(PROC_DOMAIN_FES, PROC_DOMAIN_MAIN, {1700, 6, 10, 10}).width, 0u);
  });
}

TEST_F(CProcWindowServiceTest, FieldsOfView) {
  firmware([this] {
    set(0, false);
    crops.crop[PROC_CROP_MAIN] = {403, 306, 800, 600};
    service().ProcWindowSet(0, 0, &crops, &sizes, false, ~0u, ~0u, vision, depth,
                            {.setVision = true, .setDepth = true});
    float corners[4][2];
    service().GetRelativeFOV(0, 1, PROC_CROP_MAIN, 0, 0, 1, corners);
    EXPECT_EQ(std::tuple(corners[1][0], corners[1][1], corners[2][0], corners[2][1]),
              std::tuple(0.75f, 0.25f, 0.25f, 0.75f));
    service().GetRelativeFOV(1, 1, PROC_CROP_MAIN, 0, 0, 0.5f, corners);
    EXPECT_FLOAT_EQ(corners[0][0], (1024 + 126 / 2 - 126) / 3200.0f);

    const std::pair<sCIspRectNormalized, sCIspRectNormalized> zoomed[] = {
        {{250, 250, 500, 500}, {0, 0, 1000, 1000}}, {{125, 500, 250, 500}, {0, 500, 250, 500}}, {{0, 0, 200, 900}, {}}};
    for (const auto& [in, expected] : zoomed) {
      sCIspRectNormalized out;
      CProcWindowService::MapRawNormalizedRect(0.5f, &in, &out);
      EXPECT_EQ(out, expected);
    }
  });
}

}  // namespace
