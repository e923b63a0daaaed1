// The driver's debug commands. Everything is printed through the object's outputter.

#include "camfirm/common/math/Quaternion.h"
#include "camfirm/drivers/Distortion/CDistDrv.h"

namespace {

enum eCommand : std::uint64_t { kCropDeNoiseSet = 0, kPrint = 1, kSelfTest = 12 };
enum ePrint : std::uint64_t { kPoses = 0, kCentres = 1, kCalibration = 2 };
enum eSelfTest : std::uint64_t { kCropFullSize = 0, kCropSmall = 1, kTables = 10 };

}  // namespace

// A self-test replaces the sizes of both sensors and images.
std::uint64_t CDistDrv::SpecialFn(std::uint64_t command, std::uint64_t sub, std::uint64_t a, std::uint64_t b) {
  const int sourceFocus = static_cast<int>(a), destinationFocus = static_cast<int>(b);
  if (command == kCropDeNoiseSet) {
    bCropWinDeNoise_ = sub != 0;
    outputter_("bCropWinDeNoise : %d\n", bCropWinDeNoise_);
  } else if (command == kPrint) {
    if (sub == kPoses) PosesPrint();
    if (sub == kCentres) CentresPrint();
    if (sub == kCalibration) CalibrationPrint();
  } else if (command == kSelfTest && sub == kTables) {
    SelfTestPrepare(1440, 1080);
    TablePrint("SRC GDM Mem Table:\n", DIST_LENS_SOURCE, sourceFocus);
    TablePrint("DST GDM Mem Table:\n", DIST_LENS_DESTINATION, destinationFocus);
  } else if (command == kSelfTest && (sub == kCropFullSize || sub == kCropSmall)) {
    sub == kCropFullSize ? SelfTestPrepare(4032, 3024) : SelfTestPrepare(1440, 1080);
    const _sVector3d weightless;
    CenterXYAdjust(nullptr, nullptr, &weightless);
    sBTRect window, secondWindow;
    GetCropWindow(&window, &secondWindow, destinationFocus, sourceFocus, nullptr, 0);
    outputter_("GetCropWindow: {%d, %d, %d, %d}\n", window.x, window.y, window.width, window.height);
  }
  return 0;
}

void CDistDrv::SelfTestPrepare(std::uint16_t width, std::uint16_t height) {
  for (const std::uint32_t lens : {DIST_LENS_SOURCE, DIST_LENS_DESTINATION}) SetSensorSize(lens, width, height);
  for (const std::uint32_t lens : {DIST_LENS_SOURCE, DIST_LENS_DESTINATION}) SetImageSize(lens, width, height);
}

void CDistDrv::PosesPrint() const {
  for (const Lens& lens : lenses_) {
    const double(&m)[3][4] = lens.optics.extrinsic;
    for (const auto& row : m) outputter_("rMat:    %f, %f, %f\n", row[0], row[1], row[2]);
    outputter_(&lens == lenses_ ? "tVec:    %f, %f, %f\n\n" : "tVec:    %f, %f, %f\n", m[0][3], m[1][3], m[2][3]);
  }
}

void CDistDrv::CentresPrint() const {
  for (const Lens& lens : lenses_) {
    const sDistortion& frame = lens.frame;
    const double pixelMm = lens.optics.pixelSizeMm;
    outputter_("%s:    %d, %d, %f\n", frame.name, frame.sensorWidth, frame.sensorHeight, double{frame.pflPixels});
    outputter_("%s:    %f, %f, %f\n\n", frame.name, pixelMm, double{frame.finalX}, double{frame.finalY});
    outputter_("%s:    %f, %f, %f\n\n", frame.name, pixelMm, double{frame.finalDistX}, double{frame.finalDistY});
  }
}

void CDistDrv::CalibrationPrint() const {
  const auto& pose = extCal_.pose;
  outputter_("ext:    %f, %f, %f\n", pose.transX, pose.transY, pose.transZ);
  outputter_("ext:    %f, %f, %f\n", pose.rotX, pose.rotY, pose.rotZ);
  for (const eDistLens lens : {DIST_LENS_SOURCE, DIST_LENS_DESTINATION}) {
    const sDistortionCalData* record = RecordOf(lens);
    if (!record) continue;
    const LensModel model = LensModel::Of(*record);
    outputter_("%s:    %f, %f, %f, %f, %f, %f, %f, %f\n\n", lenses_[lens].frame.name, model.efl, model.radius,
               model.opticalCentre[0], model.opticalCentre[1], model.distortionCentre[0], model.distortionCentre[1],
               record->calSensorTemp, record->projectFactor);
  }
}

void CDistDrv::TablePrint(const char* title, eDistLens lens, int focusWord) {
  constexpr std::size_t kColumns = 8;
  GetGDCMemTable(scratchTable_, lens, focusWord, nullptr, true);
  outputter_("%s", title);
  for (std::size_t i = 0; i < kTableEntries; i += kColumns) {
    const std::int16_t* row = scratchTable_ + i;
    outputter_("#%03d:    %04d, %04d, %04d, %04d, %04d, %04d, %04d, %04d\n", static_cast<int>(i), row[0], row[1],
               row[2], row[3], row[4], row[5], row[6], row[7]);
  }
}
