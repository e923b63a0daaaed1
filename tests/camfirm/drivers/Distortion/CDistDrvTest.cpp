#include "camfirm/drivers/Distortion/CDistDrv.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <memory>
#include <numbers>
#include <random>

#include "camfirm/common/math/Quaternion.h"
#include "tests/camfirm/NativeHeap.h"

namespace {

using Record = sDistortionCalData;
using Pose = sExtBaseCalData::Pose<double>;
using Table = std::array<std::int16_t, CDistDrv::kTableEntries>;

constexpr std::uint16_t kWidth = 4032, kHeight = 3024;
constexpr std::uint32_t kSource = DIST_LENS_SOURCE, kDestination = DIST_LENS_DESTINATION;

// A lens that images a point at the corrected radius r, in mm, at r * (1 - bend * r^2).
struct Optics {
  double efl, pixelUm, bend;

  double ImageDistance() const { return 1000 * efl / (1000 - efl); }
  double Imaged(double radius) const { return radius * (1 - bend * radius * radius); }
};
constexpr Optics kTele = {6.6, 1.0, 0.002}, kWide = {4.0, 1.22, -0.003};

// The model divides by 1 + D / 100, and D is the geometric series of 1 / (1 - bend r^2) - 1. A focus at 1 m makes the
// dynamic half as large as the base.
std::unique_ptr<Record> MakeRecord(std::uint32_t version, const Optics& lens) {
  auto record = std::make_unique<Record>();
  record->version = version;
  double base[8] = {}, dynamic[8] = {};
  for (int k = 1; k < 8; ++k) {
    base[k] = 100 * std::pow(lens.bend, k) * 2 / 3;
    dynamic[k] = base[k] / 2 / lens.ImageDistance();
  }
  record->charts.pixSize_um = lens.pixelUm;
  const auto common = [&](auto& layout) {
    layout.efl = lens.efl;
    layout.radius = 4;
  };
  if (version == Record::kPolynomialVersion) {
    record->polynomial.pixSize_um = lens.pixelUm;
    common(record->polynomial);
    for (int k = 0; k < 8; ++k) {
      record->polynomial.baseInverseCoef[k] = base[k];
      record->polynomial.dynInverseCoef[k] = dynamic[k];
    }
  } else if (version == Record::kFloatVersion) {
    common(record->floats);
    for (int k = 0; k < 8; ++k) {
      record->floats.baseInverse[k] = static_cast<float>(base[k]);
      record->floats.dynamicInverse[k] = static_cast<float>(dynamic[k]);
    }
  } else {
    common(record->charts);
    for (int k = 1; k < 8; ++k) {
      record->charts.base_approx_inverse_coef[k - 1] = base[k];
      record->charts.dynamic_approx_inverse_coef[k - 1] = dynamic[k];
    }
  }
  for (int pair = 0; pair < 2; ++pair) {
    record->outputWindowWidth[pair] = 640;
    record->outputWindowHeight4x3[pair] = 480;
    record->outputWindowHeightWide[pair] = 360;
  }
  return record;
}

std::unique_ptr<sExtBaseCalData> MakePose(std::uint32_t version, const Pose& pose) {
  auto record = std::make_unique<sExtBaseCalData>();
  record->version = version;
  if (version == sExtBaseCalData::kFloatPoseVersion) {
    record->floatPose = {static_cast<float>(pose.transX), static_cast<float>(pose.transY),
                         static_cast<float>(pose.transZ), static_cast<float>(pose.rotX),
                         static_cast<float>(pose.rotY),   static_cast<float>(pose.rotZ)};
  } else if (version == sExtBaseCalData::kCameraPairsVersion) {
    for (int pair = 0; pair < 2; ++pair) {
      record->cameraPairs.setPresent[pair] = 1;
      record->cameraPairs.pose.transX[pair] = pose.transX;
      record->cameraPairs.pose.transY[pair] = pose.transY;
      record->cameraPairs.pose.transZ[pair] = pose.transZ;
      record->cameraPairs.pose.rotX[pair] = pose.rotX;
      record->cameraPairs.pose.rotY[pair] = pose.rotY;
      record->cameraPairs.pose.rotZ[pair] = pose.rotZ;
    }
  } else {
    record->singleSet.pose = pose;
  }
  return record;
}

class CDistDrvTest : public testing::Test {
 protected:
  static constexpr Pose kNone = {};

  void Calibrate(CDistDrv& driver, const Pose& pose = kNone) {
    driver.SetCalibrationData(kSource, tele.get(), nullptr);
    driver.SetCalibrationData(kDestination, wide.get(), MakePose(sExtBaseCalData::kCameraPairsVersion, pose).get());
  }
  static void Size(CDistDrv& driver) {
    for (const std::uint32_t lens : {kSource, kDestination}) driver.SetSensorSize(lens, kWidth, kHeight);
    for (const std::uint32_t lens : {kSource, kDestination}) driver.SetImageSize(lens, kWidth, kHeight);
  }

  std::unique_ptr<Record> tele = MakeRecord(Record::kPolynomialVersion, kTele);
  std::unique_ptr<Record> wide = MakeRecord(Record::kPolynomialVersion, kWide);
};

TEST_F(CDistDrvTest, TheTablesUndoTheLensesDistortionInEveryLayout) {
  constexpr std::uint32_t kFormats[][3] = {{Record::kPolynomialVersion, sExtBaseCalData::kCameraPairsVersion, 0},
                                           {Record::kPolynomialVersion, sExtBaseCalData::kCameraPairsVersion, 1},
                                           {Record::kFloatVersion, sExtBaseCalData::kFloatPoseVersion, 1},
                                           {Record::kDrumkaV2Version, sExtBaseCalData::kSingleSetVersion2, 0}};
  constexpr double kReduction = 2;
  // The images have half of the pixels in each direction: some sensors bin them, and some images are scaled.
  for (const auto& [version, poseVersion, binning] : kFormats) {
    SCOPED_TRACE(version);
    CDistDrv driver("Dist", nullptr, LENS_PAIR_TELE_WIDE);
    driver.SetCalibrationData(kSource, MakeRecord(version, kTele).get(), MakePose(poseVersion, kNone).get());
    driver.SetCalibrationData(kDestination, MakeRecord(version, kWide).get(), nullptr);
    for (const std::uint32_t lens : {kSource, kDestination})
      driver.SetSensorSize(lens, kWidth >> binning, kHeight >> binning, binning);
    driver.SetImageSize(kDestination, kWidth / 2, kHeight / 2);

    for (const auto& [lens, optics] : {std::pair{kSource, kTele}, std::pair{kDestination, kWide}}) {
      Table table, focused;
      std::uint32_t radius = 0;
      ASSERT_EQ(driver.GetStaticGDCMemTable(table.data(), lens, &radius), 0);
      EXPECT_EQ(radius, 2520u >> binning);
      EXPECT_EQ(table[0], 0);
      const int nearer = static_cast<int>(2 * optics.ImageDistance() * CDistDrv::kPerMm);
      ASSERT_EQ(driver.GetGDCMemTable(focused.data(), lens, nearer, nullptr, false), 0);
      for (int i = 15; i < 256; i += 15) {
        const double pixel = i * 2040.0 / 255;
        if (pixel > 2520 / kReduction) break;
        const double corrected = pixel * kReduction * optics.pixelUm / 1000;
        const double moved = (optics.Imaged(corrected) / corrected - 1) * pixel * 256;
        EXPECT_NEAR(table[i], moved, 1.5) << i;
        // Twice the distance makes the dynamic part twice as strong.
        EXPECT_NEAR(focused[i], moved * 4 / 3, 2 + std::abs(moved) * 0.03) << i;
      }
    }
  }
}

TEST_F(CDistDrvTest, TablesAppearWithTheLastInputInAnyOrder) {
  const auto pose = MakePose(sExtBaseCalData::kCameraPairsVersion, kNone);
  Table expected = {};
  std::array<int, 5> order = {0, 1, 2, 3, 4};
  do {
    CDistDrv driver("Dist", nullptr, LENS_PAIR_TELE_WIDE);
    int needed = 4;
    for (const int input : order) {
      EXPECT_FALSE(driver.NewStaticGDCTable(kDestination)) << needed;
      Table table;
      EXPECT_EQ(driver.GetGDCMemTable(table.data(), kDestination, 0, nullptr, false), -1);
      if (input == 0) driver.SetCalibrationData(kSource, tele.get(), pose.get());
      if (input == 1) driver.SetCalibrationData(kDestination, wide.get(), nullptr);
      if (input == 2) driver.SetSensorSize(kSource, kWidth / 2, kHeight / 2, 1);
      if (input == 3) driver.SetSensorSize(kDestination, kWidth / 2, kHeight / 2, 1);
      if (input == 4) driver.SetImageSize(kDestination, 1440, 1080);
      if (input != 4 && --needed == 0) break;
    }
    EXPECT_TRUE(driver.NewStaticGDCTable(kDestination) && driver.NewStaticGDCTable(kSource));
    driver.SetImageSize(kDestination, 1440, 1080);
    Table table = {};
    EXPECT_EQ(driver.GetStaticGDCMemTable(table.data(), kDestination, nullptr), 0);
    driver.StaticGDCTableDone(kDestination);
    driver.SetImageSize(kDestination, 1440, 1080);
    EXPECT_FALSE(driver.NewStaticGDCTable(kDestination));
    if (expected == Table{}) expected = table;
    EXPECT_EQ(table, expected);
  } while (std::ranges::next_permutation(order).found);
  EXPECT_NE(expected, Table{});
}

TEST_F(CDistDrvTest, AnIncompleteLensHasNoTableAndAnIncompletePairAnEmptyOne) {
  CDistDrv driver("Dist", nullptr, LENS_PAIR_TELE_WIDE);
  Table table;
  std::uint32_t radius = 1;
  EXPECT_EQ(driver.GetStaticGDCMemTable(table.data(), kDestination, &radius), -1);
  driver.SetCalibrationData(kDestination, wide.get(), nullptr);
  driver.SetSensorSize(kDestination, kWidth, kHeight);
  table.fill(1);
  EXPECT_EQ(driver.GetStaticGDCMemTable(table.data(), kDestination, &radius), 0);
  EXPECT_EQ(table, Table{});
  EXPECT_EQ(radius, 0u);
}

// What the calibration of a module without content, or with the wrong one, may do to the arithmetic.
TEST_F(CDistDrvTest, ABlankOrRandomCalibrationGivesNoTable) {
  std::mt19937 random(5);
  for (int round = 0; round < 300; ++round) {
    const auto pose = std::make_unique<sExtBaseCalData>();
    for (Record* record : {tele.get(), wide.get()}) {
      auto* bytes = reinterpret_cast<std::uint8_t*>(record);
      std::generate_n(bytes, sizeof *record, [&] { return round == 0 ? 0 : round == 1 ? 0xFF : random(); });
      record->version = Record::kFirstChartVersion + round % 6;
    }
    if (round > 1) std::ranges::generate(pose->bytes, [&] { return random(); });
    pose->version = round % 6 == 5 ? 0x9030 : 0x9020;
    pose->cameraPairs.setPresent[0] |= pose->version == 0x9030;

    CDistDrv driver("Dist", nullptr, round % 2 ? LENS_PAIR_TELE_WIDE : LENS_PAIR_WIDE_SUPER_WIDE);
    driver.SetCalibrationData(kSource, tele.get(), pose.get());
    driver.SetCalibrationData(kDestination, wide.get(), nullptr);
    Size(driver);
    driver.CenterXYAdjust(nullptr, nullptr, nullptr);
    sBTRect window, second;
    driver.GetCropWindow(&window, &second, 0, 0, nullptr, 0);
    Table table;
    EXPECT_EQ(driver.GetGDCMemTable(table.data(), kDestination, 1'000'000, nullptr, true), -1) << round;
    EXPECT_FALSE(driver.NewStaticGDCTable(kDestination)) << round;
  }
}

// The axes of the modules' frames run against those of the pixels.
struct Projected {
  double x, y;
};
Projected ShownAt(const Optics& source, const Optics& destination, const Pose& pose, Projected pixel, int axes) {
  const double sourceFocal = source.efl / source.pixelUm * 1000, depth = 1000;
  const double x = axes * (pixel.x - kWidth / 2.0) / sourceFocal * depth + pose.transX;
  const double y = axes * (pixel.y - kHeight / 2.0) / sourceFocal * depth + pose.transY, z = depth + pose.transZ;
  const double angle = pose.rotY * std::numbers::pi / 180;  // The test's poses turn about y alone.
  const double turnedX = std::cos(angle) * x + std::sin(angle) * z, turnedZ = std::cos(angle) * z - std::sin(angle) * x;
  const double focal = destination.efl / destination.pixelUm * 1000;
  return {kWidth / 2.0 + axes * focal * turnedX / turnedZ, kHeight / 2.0 + axes * focal * y / turnedZ};
}

TEST_F(CDistDrvTest, TheCropOfTheWideCameraShowsWhatTheTeleCameraShows) {
  constexpr Pose kPose = {.transX = 12, .transY = -3, .transZ = 0.5, .rotX = 0, .rotY = 0.8, .rotZ = 0};
  CDistDrv driver("Dist", nullptr, LENS_PAIR_TELE_WIDE);
  Calibrate(driver, kPose);
  Size(driver);
  driver.CenterXYAdjust(nullptr, nullptr, nullptr);
  sBTRect window, second;
  driver.GetCropWindow(&window, &second, 0, 0, nullptr, 0);
  EXPECT_EQ(second, (sBTRect{0, 0, kWidth, kHeight}));
  const Projected topLeft = ShownAt(kTele, kWide, kPose, {0, 0}, -1);
  const Projected bottomRight = ShownAt(kTele, kWide, kPose, {kWidth, kHeight}, -1);
  constexpr double kPixels = 25;  // The window is level, and the picture is slightly oblique.
  EXPECT_NEAR(window.x, topLeft.x, kPixels);
  EXPECT_NEAR(window.y, topLeft.y, kPixels);
  EXPECT_NEAR(window.x + window.width, bottomRight.x, kPixels);
  EXPECT_NEAR(window.y + window.height, bottomRight.y, kPixels);

  // The other side of the device: the parallax is the other way round.
  CDistDrv other("Dist", nullptr, LENS_PAIR_TELE_WIDE);
  Calibrate(other, {.transX = -12, .transY = -3, .transZ = 0.5, .rotX = 0, .rotY = 0.8, .rotZ = 0});
  Size(other);
  other.CenterXYAdjust(nullptr, nullptr, nullptr);
  sBTRect opposite;
  other.GetCropWindow(&opposite, nullptr, 0, 0, nullptr, 0);
  const double parallax = 2 * 12 * kWide.efl / kWide.pixelUm;
  EXPECT_NEAR(static_cast<double>(opposite.x) - window.x, parallax, 3);
}

TEST_F(CDistDrvTest, TheSecondPairCropsToTheZoomWindow) {
  constexpr Pose kPose = {.transX = 10, .transY = 4, .transZ = 0, .rotX = 0, .rotY = 0.5, .rotZ = 0};
  CDistDrv driver("Dist", nullptr, LENS_PAIR_WIDE_SUPER_WIDE);
  Calibrate(driver, kPose);
  Size(driver);
  driver.CenterXYAdjust(nullptr, nullptr, nullptr);
  constexpr sBTRect kZoom = {1008, 756, 2016, 1512};
  sBTRect window, second;
  driver.GetCropWindow(&window, &second, 0, 0, &kZoom, 0);
  EXPECT_EQ(second, kZoom);
  const Projected topLeft = ShownAt(kTele, kWide, kPose, {1008, 756}, 1);
  const Projected bottomRight = ShownAt(kTele, kWide, kPose, {3024, 2268}, 1);
  EXPECT_NEAR(window.x, topLeft.x, 15);
  EXPECT_NEAR(window.y, topLeft.y, 15);
  EXPECT_NEAR(window.x + window.width, bottomRight.x, 15);
  EXPECT_NEAR(window.y + window.height, bottomRight.y, 15);

  // Without one, all of the source's sensor counts.
  driver.GetCropWindow(&window, &second, 0, 0, nullptr, 0);
  EXPECT_EQ(second, (sBTRect{0, 0, kWidth, kHeight}));
}

TEST_F(CDistDrvTest, SmallVerticalMovesOfTheCropAreHeldBack) {
  CDistDrv driver("Dist", nullptr, LENS_PAIR_TELE_WIDE);
  Calibrate(driver);
  Size(driver);
  const auto topWith = [&](float shiftPixels) {
    const sCenterCorrection source = {}, destination = {0, shiftPixels * static_cast<float>(kWide.pixelUm)};
    driver.CenterXYAdjust(&source, &destination, nullptr);
    sBTRect window;
    driver.GetCropWindow(&window, nullptr, 0, 0, nullptr, 0);
    return static_cast<std::int32_t>(window.y);
  };
  const std::int32_t top = topWith(0);
  EXPECT_EQ(topWith(2), top);
  EXPECT_EQ(topWith(5), top + 3);
  driver.SpecialFn(0, 0, 0, 0);
  EXPECT_EQ(topWith(6), top + 6);
}

TEST_F(CDistDrvTest, GravityMovesTheCentresUnlessItIsThatOfTheCalibration) {
  CDistDrv driver("Dist", nullptr, LENS_PAIR_TELE_WIDE);
  Calibrate(driver);
  Size(driver);
  const _sVector3d upright = {-1, 0, 0}, up = {0, 0, 1};
  sDistortion lens;
  driver.CenterXYAdjust(nullptr, nullptr, &upright);
  ASSERT_EQ(driver.GetDistortionParams(kSource, &lens), 0);
  EXPECT_EQ(lens.postureDx, 0);
  EXPECT_EQ(lens.finalDistY, kHeight / 2);
  driver.CenterXYAdjust(nullptr, nullptr, &up);
  ASSERT_EQ(driver.GetDistortionParams(kSource, &lens), 0);
  // -(1.034 sin 90) - 0 in x, 0 - 2.510 in y, in micrometres and pixels of one.
  EXPECT_NEAR(lens.postureDx, -1.034, 0.001);
  EXPECT_NEAR(lens.postureDy, -2.510, 0.001);
  EXPECT_NEAR(lens.finalX, kWidth / 2 + 1.034, 0.001);
}

TEST_F(CDistDrvTest, WithoutCalibrationTheCropIsCentredAndADebugWindowReplacesIt) {
  CDistDrv driver("Dist", nullptr, LENS_PAIR_TELE_WIDE);
  driver.SetCalibrationData(kSource, tele.get(), nullptr);
  driver.SetCalibrationData(kDestination, wide.get(), nullptr);
  driver.SetSensorSize(kDestination, kWidth, kHeight);
  sBTRect window;
  driver.GetCropWindow(&window, nullptr, 0, 0, nullptr, 0);
  EXPECT_EQ(window, (sBTRect{(kWidth - 640) / 2, (kHeight - 480) / 2, 640, 480}));
  driver.DbgFixedCropWindow(0x00100020, ~0u);
  driver.DbgFixedCropWindow(~0u, 0x01000080);
  driver.GetCropWindow(&window, nullptr, 0, 0, nullptr, 0);
  EXPECT_EQ(window, (sBTRect{16, 32, 256, 128}));
}

}  // namespace
