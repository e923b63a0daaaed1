/*
 * Feeds synthetic attitudes and lens shifts through the stabilisation core and checks the matrices
 * it returns, one for each band of 32 output rows. Bench::frame() advances the clock, collects the
 * samples, lets GVSGetPicIn() prepare them and then has GVSProcessOneFrame() write the bands. The
 * core keeps its motion history and virtual camera between frames, so the order and number of
 * frames matter in each test. correction() and eachRowEnd() turn the bands into pixel positions
 * that the tests can bound.
 */
#include "camfirm/drivers/VIS/Gvs.h"

#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <numbers>
#include <random>

#include "camfirm/drivers/VIS/AdaptiveBandwidth.h"
#include "camfirm/drivers/VIS/Rotations.h"

namespace {

struct Point {
  double x, y;
};

// Applies a row-major 3 x 3 matrix to a point and divides by the third coordinate. The matrix
// leads from an output position to the input position that is shown there.
Point Map(const GvsMatrix& m, Point p) {
  const double depth = m[6] * p.x + m[7] * p.y + m[8];
  return {(m[0] * p.x + m[1] * p.y + m[2]) / depth, (m[3] * p.x + m[4] * p.y + m[5]) / depth};
}

// Builds a quaternion from a rotation vector, whose length is the angle in radians: Turn(0.5, 0,
// 0) has w = cos(0.25) and x = sin(0.25). A zero vector would divide 0 by 0, so its scale is set
// to 0 and the identity results.
_sQuaternion Turn(double x, double y, double z) {
  const double angle = std::sqrt(x * x + y * y + z * z), scale = angle > 0 ? std::sin(angle / 2) / angle : 0;
  return {std::cos(angle / 2), x * scale, y * scale, z * scale};
}

struct Camera {
  std::int32_t width, height, outWidth, outHeight;
  std::uint32_t slices;
};

// A camera with 30 frames per second whose attitude is sampled every 5 ms.
class Bench {
 public:
  explicit Bench(const Camera& camera) : camera_(camera) {
    const _sGVSOptionIn options = {.marginsGiven = false,
                                   .optByte1 = 0,
                                   .halfScale = false,
                                   .optByte3 = 0,
                                   .optByte4 = 0,
                                   .clampEnable = true,
                                   .optByte6 = 0,
                                   .smoothingPercent = 80,
                                   .timeOffsetMs = 0,
                                   .noCaptureDelay = 1,
                                   .pixelScale = 1,
                                   .slices = camera.slices,
                                   .bandRows = 32,
                                   .bypass = false,
                                   .cosLimitWord = ~0u,
                                   .outWidth = static_cast<std::uint32_t>(camera.width),
                                   .outHeight = static_cast<std::uint32_t>(camera.height),
                                   .marginRatio = 0.05f,
                                   .cropMode = 1,
                                   .cropWidth = static_cast<std::uint32_t>(camera.outWidth),
                                   .cropHeight = static_cast<std::uint32_t>(camera.outHeight),
                                   .lensShiftEnable = false};
    EXPECT_EQ(GVSProessInitCore(*core, options), 0);
    EXPECT_EQ(GVSProessInitCore2(*core, options), 0);
    core->camera.principalX = (camera.width - 1) / 2.0;
    core->camera.principalY = (camera.height - 1) / 2.0;
    GVSSetupValidInputRect(*core, {0, 0, camera.width, camera.height});
    in->characterisation.focalNear0 = in->characterisation.focalFar0 = kFocal;
    in->characterisation.pixelScale = 1;
    in->width = camera.width;
    in->height = camera.height;
    // The zoom includes the reduction to the output size: 1.1 for equal sizes, but 1.1 * 640 /
    // 4032 = 0.175 for the largest camera.
    in->zoom = 1.1f * camera.outWidth / camera.width;
    in->exposure = 0.01;
    in->readoutUs = 20000;
    in->readoutRows = in->imageRows = in->sensorRows = camera.height;
  }

  // Attitude is called once for each sample, in the order of time, so it may carry state from one
  // call to the next. Without motion the sample clock still runs on, and the skipped samples are
  // lost rather than delivered late.
  template <class Attitude>
  void frame(const Attitude& attitude, bool hasMotion = true) {
    constexpr double kPeriod = 1.0 / 30, kSample = 0.005;
    in->frameTime = (time += kPeriod);
    in->motionCount = 0;
    // Sampling runs 50 ms past the frame's time, beyond the 10 ms of exposure and 20 ms of
    // readout. The first frame gets a longer run that starts at -50 ms.
    for (; sampled < time + 0.05; sampled += kSample)
      if (hasMotion) in->motion[in->motionCount++] = {attitude(sampled), sampled, 1};
    GVSGetPicIn(*in, *pic);
    EXPECT_EQ(GVSProcessOneFrame(*core, *pic, bands), 0);
  }

  // The largest distance in pixels between where the bands put the output's corners and where the pure zoom does.
  double correction() const {
    double most = 0;
    eachRowEnd([&](const GvsMatrix& band, Point p) {
      const double zoom = pic->zoom, x = core->camera.principalX, y = core->camera.principalY;
      const Point to = Map(band, p);
      // The axes are compared separately, so an offset of 3 and 4 pixels counts as 4.
      most = std::max({most, std::abs(to.x - x - (p.x - x) / zoom), std::abs(to.y - y - (p.y - y) / zoom)});
    });
    return most;
  }

  // Visits the left and then the right end of each band's first row, in the coordinates of the
  // input frame; the margins inset the output. Callers rely on this alternation.
  template <class Visit>
  void eachRowEnd(const Visit& visit) const {
    for (std::int32_t band = 0; band < core->bandCount; ++band)
      for (const double x : {core->marginX + 0.0, camera_.width - 1.0 - core->marginX})
        visit(bands[band], Point{x, core->marginY + 32.0 * band});
  }

  static constexpr float kFocal = 2700;

  std::unique_ptr<_sGVSStorageCore> core = std::make_unique<_sGVSStorageCore>();
  std::unique_ptr<_sGVSFrameIn> in = std::make_unique<_sGVSFrameIn>();
  std::unique_ptr<_sGVSPicInData> pic = std::make_unique<_sGVSPicInData>();
  std::array<GvsMatrix, kGvsBandsMax> bands;
  double time = 0;
  double sampled = -0.05;

 private:
  Camera camera_;
};

constexpr Camera kVideo = {1920, 1080, 1920, 1080, 6};
// The same video with 6, 2 and 1 slices, then a frame somewhat larger than its output, and last a
// strong reduction with another aspect ratio.
constexpr Camera kCameras[] = {kVideo,
                               {1920, 1080, 1920, 1080, 2},
                               {1920, 1080, 1920, 1080, 1},
                               {2112, 1188, 1920, 1080, 6},
                               {4032, 3024, 640, 480, 6}};

TEST(GvsTest, TheOutputStaysInsideTheFrameHoweverTheCameraMoves) {
  // The fixed seed makes a failure repeatable. The generator runs on from camera to camera, so
  // their order affects the motion.
  std::mt19937 random(7);
  std::normal_distribution<double> noise;
  for (const Camera& camera : kCameras) {
    Bench bench(camera);
    double rate[3] = {}, limit = 0.05;
    _sQuaternion attitude = {1};
    const auto move = [&](double) {
      // Each rate decays by 3 % per sample and takes a new push, which settles near 4.1 times
      // limit: about 0.2 rad/s for the trembling hand, and 4 rad/s for the fall if it lasted.
      for (double& axis : rate) axis = 0.97 * axis + limit * noise(random);
      const _sQuaternion step = Turn(rate[0] * 0.005, rate[1] * 0.005, rate[2] * 0.005);
      return attitude = QuaternionProduct(attitude, step);
    };
    for (int frame = 0; frame < 600; ++frame) {
      limit = frame % 200 < 150 ? 0.05 : 1;  // from a trembling hand to a fall
      bench.frame(move);
      double rowOfLeftEnd = 0;
      bool isLeft = false;
      bench.eachRowEnd([&](const GvsMatrix& band, Point p) {
        const Point to = Map(band, p);
        // A NaN fails these comparisons too, so a broken matrix cannot pass.
        ASSERT_TRUE(to.x >= 0 && to.x <= camera.width - 1 && to.y >= 0 && to.y <= camera.height - 1)
            << camera.width << " " << camera.slices << " frame " << frame << ": " << to.x << " " << to.y;
        isLeft = !isLeft;
        if (isLeft) rowOfLeftEnd = to.y;
        if (camera.slices == 1 && &band != &bench.bands[0]) return;  // the others copy the first
        // At the left end the difference is 0; at the right end it bounds the tilt of the row, in
        // input rows.
        ASSERT_LE(std::abs(to.y - rowOfLeftEnd), camera.width <= 2048 ? 21 : 9);
      });
      // A failed ASSERT leaves just the lambda, so the test has to stop here itself.
      if (HasFatalFailure()) return;
    }
  }
}

// A distant point is seen by the real camera, and found again in the output through the warp.
TEST(GvsTest, AShakeDisappearsFromThePicture) {
  // At 2700 pixels of focal length, 0.004 rad moves a distant point by 10.8 pixels, and the other
  // axis by 0.7 of that.
  constexpr double kShake = 0.004, kHertz = 5;
  for (const std::uint32_t slices : {1, 2, 6}) {
    Camera camera = kVideo;
    camera.slices = slices;
    Bench bench(camera);
    const auto attitude = [&](double t) {
      const double phase = 2 * std::numbers::pi * kHertz * t;
      // The shake rides on a fixed, arbitrary attitude, so the result must not depend on the
      // camera starting upright.
      const _sQuaternion shake = Turn(kShake * std::sin(phase), 0.7 * kShake * std::cos(phase), 0),
                         still = Turn(1, 2, 3);
      return QuaternionProduct(still, shake);
    };
    double inputShake = 0, outputShake = 0;
    for (int frame = 0; frame < 120; ++frame) {
      bench.frame(attitude);
      // The first second is left out, while the virtual camera settles.
      if (frame < 30) continue;
      // The picture's axes are the attitude's y and x.
      const _sQuaternion now = attitude(bench.pic->midTime), still = Turn(1, 2, 3);
      const _sQuaternion turn = GVSMultiplyByInverseOfQuaternion(&now, &still);
      // For small turns 2 * sin(angle / 2) is nearly the angle, so 2 * turn.x * kFocal is the
      // shift in pixels.
      const Point seen = {bench.core->camera.principalX + 2 * turn.x * Bench::kFocal,
                          bench.core->camera.principalY - 2 * turn.y * Bench::kFocal};
      // The middle band belongs to the middle of the readout, which is why the attitude above is
      // taken at midTime. The nearer from follows seen, the stiller the point stands in the
      // output.
      const Point from = Map(bench.bands[bench.core->bandCount / 2], {959.5, 539.5});
      inputShake = std::max(inputShake, std::hypot(seen.x - 959.5, seen.y - 539.5));
      outputShake = std::max(outputShake, std::hypot(seen.x - from.x, seen.y - from.y));
    }
    EXPECT_GT(inputShake, 7);
    EXPECT_LT(outputShake, inputShake / 3) << slices;
  }
}

TEST(GvsTest, AStillCameraIsOnlyZoomed) {
  for (const Camera& camera : kCameras) {
    Bench bench(camera);
    for (int frame = 0; frame < 5; ++frame) {
      bench.frame([](double) { return Turn(0.3, -1, 0.5); });
      EXPECT_LT(bench.correction(), 0.02);
    }
    EXPECT_TRUE(bench.core->steady);
  }
}

// Wherever the camera points when the samples come back, the virtual camera starts from there.
TEST(GvsTest, LostSamplesGiveThePureZoomAndThenAFreshStart) {
  const auto shaking = [](double t) { return Turn(0.01 * std::sin(20 * t), 0, 0); };
  Bench bench(kVideo);
  for (int frame = 0; frame < 20; ++frame) bench.frame(shaking);
  EXPECT_GT(bench.correction(), 5);
  // After these 40 frames, about 1.3 s without samples, nothing but the zoom may be left.
  for (int frame = 0; frame < 40; ++frame) bench.frame(shaking, false);
  EXPECT_LT(bench.correction(), 0.01);
  EXPECT_FALSE(bench.core->motion.found);
  // The attitude jumps by a whole radian. A virtual camera that kept its old direction would show
  // a large correction here.
  bench.frame([](double) { return Turn(0, 1, 0); });
  EXPECT_TRUE(bench.core->motion.found);
  EXPECT_LT(bench.correction(), 0.01);

  Bench late(kVideo);  // the first frame has no samples either
  late.frame(shaking, false);
  late.frame([](double) { return Turn(0, 1, 0); });
  EXPECT_TRUE(late.core->motion.found);
  EXPECT_LT(late.correction(), 0.01);
}

// The virtual camera follows a pan at a distance, and the smoothing gives way.
TEST(GvsTest, APanIsFollowed) {
  Bench bench(kVideo);
  for (int frame = 0; frame < 90; ++frame) bench.frame([](double t) { return Turn(0, 0.05 * t, 0); });
  EXPECT_TRUE(bench.core->panning);
  const double lag = bench.correction();
  // The pan covers 0.05 * 2700 = 135 pixels a second. A virtual camera that stood still would fall
  // that much further behind during these 30 frames, while a following one keeps its lag.
  for (int frame = 0; frame < 30; ++frame) bench.frame([](double t) { return Turn(0, 0.05 * t, 0); });
  EXPECT_NEAR(bench.correction(), lag, 1);
  EXPECT_GT(lag, 2);
}

TEST(GvsTest, ALensShiftMovesThePictureWithoutItsMean) {
  Bench bench(kVideo);
  bench.core->lensShiftEnable = true;
  const auto frame = [&](float shift) {
    bench.in->hallCount = 0;
    // The 66 samples, 1 ms apart, start at the previous frame's time and so reach about 32 ms past
    // the new one, enough for its exposure and readout.
    for (int i = 0; i < 66; ++i) {
      const double time = bench.time + i * 0.001;
      bench.in->hall[bench.in->hallCount++] = {shift, 0, time};
    }
    bench.frame([](double) { return _sQuaternion{1}; });
  };
  GVSUpdateHallContext(*bench.core, true, false);
  // A constant shift of 50 becomes the mean and leaves no correction.
  for (int i = 0; i < 3; ++i) frame(50);
  EXPECT_LT(bench.correction(), 0.1);
  frame(64);
  // What counts is the step from the mean, 64 - 50 = 14; 1.4 units of shift make one pixel, so 10
  // pixels.
  EXPECT_NEAR(bench.correction(), 14 / 1.4, 2);
  // With the last argument set the mean is no longer taken off, and the full 28 counts, or 20
  // pixels.
  GVSUpdateHallContext(*bench.core, true, true);
  frame(28);
  EXPECT_NEAR(bench.correction(), 28 / 1.4, 1.5);
}

TEST(GvsTest, LooksUpAttitudesByTime) {
  const auto ring = std::make_unique<_sMotionDataContext>();
  // Unused slots get a time far in the past, so that they are not taken for neighbours of the real
  // samples. These run from the last slot over into the first, which tests the wrap of the ring.
  for (std::uint32_t i = 0; i < kGvsRingSamples; ++i) ring->timestamp[i] = -10;
  const auto set = [&](std::uint32_t slot, double time, double angle) {
    ring->timestamp[slot] = time;
    ring->attitude[slot] = Turn(angle, 0, 0);
  };
  set(255, 5, 0.1);
  set(0, 5.005, 0.2);
  set(1, 5.05, 0.3);
  const auto angleAt = [&](double time) { return 2 * std::asin(GVSComputeQuaternionForTimeStamp(*ring, time).x); };
  EXPECT_NEAR(angleAt(5.0025), 0.15, 1e-6);
  // The neighbours at 5.005 and 5.05 are 45 ms apart, so the nearer one is taken as it is.
  EXPECT_NEAR(angleAt(5.02), 0.2, 1e-6);  // the gap is too long to interpolate
  EXPECT_NEAR(angleAt(4.5), 0.1, 1e-6);
  EXPECT_TRUE(ring->found);
  // Almost 2 s after the newest sample there is no usable attitude: the identity comes back and
  // found is cleared. found describes the latest lookup, so it is checked right after it.
  EXPECT_EQ(angleAt(7), 0);
  EXPECT_FALSE(ring->found);
}

TEST(GvsTest, RefusesImpossibleOptions) {
  const auto core = std::make_unique<_sGVSStorageCore>();
  _sGVSOptionIn options{};
  options.lensShiftEnable = true;
  options.bandRows = 32;
  options.slices = 7;
  EXPECT_EQ(GVSProessInitCore(*core, options), -1);
  options.slices = 6;
  options.bandRows = 0;
  EXPECT_EQ(GVSProessInitCore(*core, options), -1);
  // A refused set of options leaves the core's switch untouched, although the options ask for it.
  EXPECT_FALSE(core->lensShiftEnable);

  // No blend brings an output inside an input that is smaller than the pure zoom.
  GvsMatrix transform = {1, 0, 0, 0, 1, 0, 0, 0, 1};
  EXPECT_EQ(GVSFindBestPerspectiveTransform(transform, 100, 100, 10, 10, {30, 30, 40, 40}, false, 1, nullptr), -1);
  // The valid area is now the whole input, so it is the NaN that causes the refusal.
  transform[2] = std::nanf("");
  EXPECT_EQ(GVSFindBestPerspectiveTransform(transform, 100, 100, 10, 10, {0, 0, 100, 100}, false, 1, nullptr), -1);
}

TEST(RotationsTest, MatricesTurnAboutTheirAxes) {
  double m[9];
  RotationMatrixFromAngles(m, 0, 0, 90);  // x becomes -y
  const _sQuaternion aligned = GVSAlignQuaternion(Turn(0.5, 0, 0), m);
  EXPECT_NEAR(aligned.y, -std::sin(0.25), 1e-6);
  EXPECT_NEAR(aligned.x, 0, 1e-6);
  const _sQuaternion q = Turn(0.3, 0, 0);
  GVSRotationMatrixFromQuaternion(m, q.w, q.x, q.y, q.z);
  // The signs are those of the transpose of the usual matrix for column vectors, which has -sin at
  // m[5].
  EXPECT_NEAR(m[5], std::sin(0.3), 1e-6);
  EXPECT_NEAR(m[7], -std::sin(0.3), 1e-6);
  EXPECT_NEAR(m[8], std::cos(0.3), 1e-6);
}

}  // namespace
