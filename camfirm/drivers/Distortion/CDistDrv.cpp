/*
 * Derives the distortion data of a pair of lenses, source and destination, from their calibration
 * records, their relative pose and the sizes of their sensors and images. These inputs may come in
 * different orders; `ready_` notes which have arrived, and the setters end by trying to rebuild
 * the static correction tables, which happens once all inputs are there and something has made the
 * tables stale. A lens's `optics` holds what the calibration gives, and its `frame` the same in
 * units of the current picture. CenterXYAdjust moves the centres for gravity and corrections, and
 * GetGDCMemTable can build a table around the moved ones.
 */
#include "camfirm/drivers/Distortion/CDistDrv.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/common/misc/Platform.h"
#include "camfirm/common/misc/Records.h"
#include "camfirm/drivers/Distortion/LensPosture.h"
#include "camfirm/drivers/NVMParser/Pose.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/service/CMotionService.h"

namespace {

constexpr char kLogSource[] = "drivers/Distortion/CDistDrv";

constexpr float kWideAspect = 1.4f;
constexpr float kUsualAspect = 1.333f;

// The sizes at which the owner shows the two pictures of a pair.
struct Windows {
  sPictureSizes destination, source;
};

// An incomplete destination window means that the board is not supported. The callers test that
// one alone, since the source window is a constant.
Windows BoardWindows(eLensPair pair) {
  const sBoard& board = ThisBoard();
  if (pair == LENS_PAIR_WIDE_SUPER_WIDE && board.hasLargeSuperWideWindow) return {{1224, 936, 720}, {1152, 864, 648}};
  return {board.distortionWindow, {640, 480, 360}};
}

// The windows that a module brings itself. They are empty if it has none.
sPictureSizes ModuleWindow(const sDistortionCalData& record, eLensPair pair) {
  // Index 1 holds the windows for the wide and super-wide pair, and index 0 those for other pairs.
  const int set = pair == LENS_PAIR_WIDE_SUPER_WIDE;
  return {record.outputWindowWidth[set], record.outputWindowHeight4x3[set], record.outputWindowHeightWide[set]};
}
bool IsComplete(const sPictureSizes& window) { return window.width && window.height4x3 && window.heightWide; }

// The distance from the lens to the image of an object 1 m away, in mm.
template <std::floating_point T>
T ImageDistance(T efl) {
  constexpr T kObject = 1000;
  return Quotient(efl * kObject, kObject - efl);
}

// Modules pair their pose and distortion formats.
bool BelongTogether(std::uint32_t poseVersion, std::uint32_t recordVersion) {
  const bool polynomial = recordVersion == sDistortionCalData::kPolynomialVersion;
  const bool floats = recordVersion == sDistortionCalData::kFloatVersion;
  if (poseVersion == sExtBaseCalData::kCameraPairsVersion) return polynomial;
  if (poseVersion == sExtBaseCalData::kFloatPoseVersion) return floats;
  return !polynomial && !floats;
}

}  // namespace

// One value serves all instances. The constructor sets it to the largest radius, and
// SampleRadiiChoose fits it to the destination's image.
constinit float CDistDrv::sampleRadiusMax = 0;

// Sets up defaults that last until the calibration arrives, among them the pixel sizes of 1 and
// 1.4 micrometres. Reset comes last because it derives the units of the frames from them.
CDistDrv::CDistDrv(const char* name, CObject* parent, eLensPair pair) : CObject(name, parent), pair_(pair) {
  constexpr float kSourcePixelMm = 0.001f, kDestinationPixelMm = 0.0014f;
  sampleRadiusMax = kLargestRadius;
  Lens& source = lenses_[DIST_LENS_SOURCE];
  Lens& destination = lenses_[DIST_LENS_DESTINATION];
  source.optics.pixelSizeMm = kSourcePixelMm;
  destination.optics.pixelSizeMm = kDestinationPixelMm;
  std::strcpy(source.frame.name, "src");
  std::strcpy(destination.frame.name, "dst");
  // The source is the frame of reference, so its rotation is the identity and is valid from the
  // start. The destination's becomes valid in PoseTake.
  source.optics.extrinsicValid = 1;
  for (int i = 0; i < 3; ++i) source.optics.extrinsic[i][i] = 1;
  for (Lens& lens : lenses_) {
    lens.frame.recordVersion = sDistortion::kVersion;
    lens.frame.sizeRatio = 1;
  }

  if (const Windows windows = BoardWindows(pair); IsComplete(windows.destination)) {
    destinationWindow_ = {windows.destination.width, windows.destination.height4x3};
    sourceWindow_ = {windows.source.width, windows.source.height4x3};
  } else if (LogsErrors()) {
    FFW_ERROR("Unsurpported platform %d! Please update the OUTPUT WINDOW CONFIG.\n", PlatformId());
  }
  Reset();
}

void CDistDrv::Reset() { UpdatePrincipalOffsetAndPFLScale(0, 0, 1, 0); }

// Offset and scale apply to the destination alone, while the source's scale stays 1. The parameter
// is noted for both, and both need their scaled focal length computed again.
void CDistDrv::UpdatePrincipalOffsetAndPFLScale(float offsetX, float offsetY, float pflScale, std::uint16_t param) {
  sDistortion& source = lenses_[DIST_LENS_SOURCE].frame;
  sDistortion& destination = lenses_[DIST_LENS_DESTINATION].frame;
  source.pflScale = 1;
  destination.principalOffsetX = offsetX;
  destination.principalOffsetY = offsetY;
  destination.pflScale = pflScale;
  for (Lens& lens : lenses_) {
    lens.frame.pflParam = param;
    PixelUnitsUpdate(lens);
  }
}

// Calibration

void CDistDrv::SetCalibrationData(std::uint32_t lens, const sDistortionCalData* cal, const sExtBaseCalData* ext) {
  // The first pose is kept, and later ones are ignored. It is taken before the record, so that the
  // rebuild at the end sees both.
  if (ext && !Has(kPose)) PoseTake(lens, *ext);
  RecordTake(lens, cal);
  StaticTablesUpdate();
}

void CDistDrv::PoseTake(std::uint32_t lens, const sExtBaseCalData& ext) {
  sExtBaseCalData::Pose<double>& pose = extCal_.pose;
  extCal_.version = ext.version;
  switch (ext.version) {
    case sExtBaseCalData::kFloatPoseVersion: {
      // The fields are copied one by one because the stored floats have to become doubles.
      const auto& from = ext.floatPose;
      pose = {from.transX, from.transY, from.transZ, from.rotX, from.rotY, from.rotZ};
      break;
    }
    case sExtBaseCalData::kSensorVersion:
      pose = ext.sensor.pose;
      extCal_.postureFlag = ext.sensor.vasku_calibration_posture;
      break;
    case sExtBaseCalData::kSingleSetVersion1:
    case sExtBaseCalData::kSingleSetVersion2:
    case sExtBaseCalData::kWideAndTeleVersion:
      pose = ext.singleSet.pose;  // Both layouts begin with it.
      break;
    default:
      // Without a pose for this pair, kPose stays unset, so a later call can still supply one.
      if (!CameraPairPoseRead(lens, ext)) return;
  }

  sDistStatic& destination = lenses_[DIST_LENS_DESTINATION].optics;
  CalcExtrinsicMatrix(pose, destination.extrinsic);
  destination.extrinsicValid = 1;
  ready_ |= kPose;
}

// Returns false if the module has no pose for the pair.
bool CDistDrv::CameraPairPoseRead(std::uint32_t lens, const sExtBaseCalData& ext) {
  if (lens > DIST_LENS_SECOND_PAIR) {
    if (LogsWarnings()) FFW_WARNING("%s: ERROR - unsupported lens type!\n", "SetCalibrationData");
    return true;
  }
  const auto& pairs = ext.cameraPairs;
  // A module can hold two poses. The second belongs to the second pair, and also to a driver that
  // was made for the wide and super-wide pair.
  const bool second = lens == DIST_LENS_SECOND_PAIR || pair_ == LENS_PAIR_WIDE_SUPER_WIDE;
  if (!pairs.setPresent[second]) {
    if (LogsWarnings())
      FFW_WARNING("%s: %s: Extrinsic missing from lens %u calibration", Name(), "SetCalibrationData", lens);
    return false;
  }
  const auto& from = pairs.pose;
  extCal_.pose = {from.transX[second], from.transY[second], from.transZ[second],
                  from.rotX[second],   from.rotY[second],   from.rotZ[second]};
  return true;
}

// The matrix [R | R t] of the pose, seen with x and y mirrored, as the sensors' pixels are.
void CDistDrv::CalcExtrinsicMatrix(const sExtBaseCalData::Pose<double>& pose, double (&matrix)[3][4]) {
  constexpr double kDegree = std::numbers::pi / 180;
  double r[3][3];
  Nvm::Euler2Rot({pose.rotX * kDegree, pose.rotY * kDegree, pose.rotZ * kDegree}, r);
  for (int row = 0; row < 3; ++row) {
    const int sign = row < 2 ? -1 : 1;
    matrix[row][0] = -sign * r[row][0];
    matrix[row][1] = -sign * r[row][1];
    matrix[row][2] = sign * r[row][2];
    matrix[row][3] = sign * (r[row][0] * pose.transX + r[row][1] * pose.transY + r[row][2] * pose.transZ);
  }
}

// The record is stored once for each side, and both lens numbers other than the source share the
// destination's place. A repeated call leaves the stored record alone but computes the centres and
// windows again.
void CDistDrv::RecordTake(std::uint32_t lens, const sDistortionCalData* cal) {
  if (lens > DIST_LENS_SECOND_PAIR) {
    if (LogsWarnings()) FFW_WARNING("%s: ERROR - unsupported lens type!\n", "SetCalibrationData");
    return;
  }
  if (!cal) {
    if (LogsErrors()) FFW_ERROR("%s: %s: Invalid NULL distorition calibration param", Name(), "SetCalibrationData");
    return;
  }
  if (!LensModel::Knows(cal->version)) {
    if (LogsWarnings()) FFW_WARNING("NVM Distortion data version unsupported - %x please fix it!!!\n", cal->version);
    return;
  }

  const eDistLens side = lens == DIST_LENS_SOURCE ? DIST_LENS_SOURCE : DIST_LENS_DESTINATION;
  if (!Has(kRecord << side)) {
    Lens& own = lenses_[side];
    InitalizeDistortionData(cal, &own.optics, &own.frame, &own.staticFocusWord, nullptr);
    // InitalizeDistortionData has just written the size of a single pixel and a size ratio of 1
    // into the frame, so the binning and then the ratio have to be applied again.
    PixelUnitsUpdate(own);
    ready_ |= kRecord << side;
    SizeRatioUpdate();
  }
  UpdateMiscStaticData(side);
  UpdateOutputSize(0);
}

// Each output may be null and is then skipped.
void CDistDrv::InitalizeDistortionData(const sDistortionCalData* cal, sDistStatic* optics, sDistortion* frame,
                                       std::int32_t* focusWord, float* pixelSizeMm) {
  const LensModel lens = LensModel::Of(*cal);
  const auto pixelMm = static_cast<float>(lens.pixelSizeUm / 1000);
  const bool hasPixelSize = pixelMm > 0;
  // Without a valid pixel size the outputs keep the one they had, and the focal length is
  // converted with that.
  if (!hasPixelSize) CLogger::Print("BAD NVM data for pixSize_um field, USING DEFAULTS\n");

  if (optics) {
    if (hasPixelSize) optics->pixelSizeMm = pixelMm;
    // In single sensor pixels: 4 mm with pixels of 0.001 mm gives 4000.
    optics->eflPixels = Quotient(static_cast<float>(lens.efl), optics->pixelSizeMm);
    optics->cal = *cal;
  }
  if (frame) {
    if (hasPixelSize) frame->pixelSizeMm = pixelMm;
    frame->calRadius = static_cast<float>(lens.radius);
    frame->sizeRatio = 1;
  }
  // The focus position for an object 1 m away, which the static tables are made for.
  if (focusWord) *focusWord = Saturate<std::int32_t>(ImageDistance(lens.efl) * double{kPerMm});
  if (pixelSizeMm && hasPixelSize) *pixelSizeMm = pixelMm;
}

// The calibration counts single pixels of the sensor, and the frame those of its picture, which may be binned.
void CDistDrv::PixelUnitsUpdate(Lens& lens) {
  // Binning is an exponent of two. At 1 a pixel of 0.001 mm becomes 0.002 mm, and a focal length
  // of 4000 pixels becomes 2000.
  const auto binning = static_cast<int>(lens.binning);
  lens.frame.pixelSizeMm = std::ldexp(lens.optics.pixelSizeMm, binning);
  lens.frame.pflScaled = std::ldexp(lens.optics.eflPixels * lens.frame.pflScale, -binning);
}

// The centres of the lens as it was calibrated.
void CDistDrv::UpdateMiscStaticData(eDistLens lens) {
  if (!Has(LensBits(lens))) return;
  Lens& own = lenses_[lens];
  const LensModel model = LensModel::Of(own.optics.cal);
  const auto pixel = [&](double offset, std::uint32_t size) {
    // The division by 2 is one of integers, so a width of 4032 puts the middle at 2016. An offset
    // of 0.01 mm with pixels of 0.002 mm then gives 2021. It needs the sensor size and the pixel
    // size of the current binning, so it has to run after both have been set.
    return static_cast<float>(Quotient(offset, double{own.frame.pixelSizeMm}) + (size + 1) / 2);
  };
  own.frame.ocX = pixel(model.opticalCentre[0], own.sensorSize.width);
  own.frame.ocY = pixel(model.opticalCentre[1], own.sensorSize.height);
  own.frame.disOcX = pixel(model.distortionCentre[0], own.sensorSize.width);
  own.frame.disOcY = pixel(model.distortionCentre[1], own.sensorSize.height);
  ready_ |= kCentres << lens;
}

// Sizes

// An aspect of 0 stands for that of the source's image.
void CDistDrv::UpdateOutputSize(float aspect) {
  const sRectSize& image = lenses_[DIST_LENS_SOURCE].imageSize;
  const bool hasImage = image.width && image.height;
  if (!(aspect > 0)) aspect = hasImage ? static_cast<float>(image.width) / image.height : kUsualAspect;

  const auto choose = [&](const Windows& windows) {
    // 16:9 is about 1.78 and takes the wide height; 4:3 is about 1.33 and takes the other.
    const auto sized = [wide = aspect > kWideAspect](const sPictureSizes& picture) {
      return Window{picture.width, wide ? picture.heightWide : picture.height4x3};
    };
    destinationWindow_ = sized(windows.destination);
    sourceWindow_ = sized(windows.source);
  };
  if (Has(kRecord | kRecord << 1)) {
    const Windows own = {ModuleWindow(lenses_[DIST_LENS_DESTINATION].optics.cal, pair_),
                         ModuleWindow(lenses_[DIST_LENS_SOURCE].optics.cal, pair_)};
    if (IsComplete(own.destination) && IsComplete(own.source)) return choose(own);
  }
  if (!hasImage) return;
  if (const Windows windows = BoardWindows(pair_); IsComplete(windows.destination)) return choose(windows);
  if (LogsErrors()) FFW_ERROR("Unsurpported platform! Please update the OUTPUT WINDOW CONFIG.\n");
}

// The binning is stored before PixelUnitsUpdate uses it, and the centres follow once the pixel
// size, the sensor size and its ready bit are in place.
void CDistDrv::SetSensorSize(std::uint32_t lens, std::uint16_t width, std::uint16_t height, std::uint32_t binning) {
  if (lens > DIST_LENS_DESTINATION) {
    if (LogsErrors()) FFW_ERROR("%s: ERROR - unsupported lens type!\n", "SetSensorSize");
    return;
  }
  Lens& own = lenses_[lens];
  const sRectSize size = {width, height};
  if (own.sensorSize != size) ready_ |= kTablesStale;
  own.sensorSize = size;
  own.binning = binning;
  PixelUnitsUpdate(own);
  // Makes GetStaticGDCMemTable build the table again, even if only the binning changed and the
  // tables were not marked stale.
  own.staticRadius = 0;
  own.frame.sensorWidth = width;
  own.frame.sensorHeight = height;
  if (lens == DIST_LENS_SOURCE) {
    own.frame.crop.width = width;
    own.frame.crop.height = height;
  }
  ready_ |= kSensorSize << lens;
  SizeRatioUpdate();
  UpdateMiscStaticData(eDistLens{lens});
  StaticTablesUpdate();
}

// The source's image influences the choice of windows alone. The destination's sets the size ratio
// and the sampling radius, both of which go into the tables, so it makes them stale.
void CDistDrv::SetImageSize(std::uint32_t lens, std::uint16_t width, std::uint16_t height) {
  const sRectSize size = {width, height};
  if (lens == DIST_LENS_SOURCE && lenses_[lens].imageSize != size) {
    lenses_[lens].imageSize = size;
    UpdateOutputSize(0);
  } else if (lens == DIST_LENS_DESTINATION && lenses_[lens].imageSize.width != width) {
    lenses_[lens].imageSize = size;
    SizeRatioUpdate();
    SampleRadiiChoose(width, height);
    ready_ |= kTablesStale;
  }
  StaticTablesUpdate();
}

// Both lenses' tables serve pictures of the destination's size.
void CDistDrv::SizeRatioUpdate() {
  const Lens& destination = lenses_[DIST_LENS_DESTINATION];
  // Called from several setters, so it waits until both widths are known. A sensor width of 4032
  // and an image width of 2016 give a ratio of 2.
  if (!destination.imageSize.width || !destination.sensorSize.width) return;
  const float ratio = static_cast<float>(destination.sensorSize.width) / destination.imageSize.width;
  for (Lens& lens : lenses_) lens.frame.sizeRatio = ratio;
}

// Tries a quarter, a half and the whole of the largest radius in that order. The number of table
// entries is fixed, so a smaller radius places them closer together. An image of 4032 by 3024 has
// its corner at 2520. A corner beyond the largest radius is logged and leaves the radius as it
// was.
void CDistDrv::SampleRadiiChoose(std::uint32_t width, std::uint32_t height) {
  const float corner = std::hypot(static_cast<float>(width), static_cast<float>(height)) / 2;
  for (const float radius : {kLargestRadius / 4, kLargestRadius / 2, kLargestRadius}) {
    if (corner < radius) sampleRadiusMax = radius;
    if (corner <= radius) return;
  }
  if (LogsErrors()) FFW_ERROR("Not supported size radius %f\n", double{corner});
}

// Tables

int CDistDrv::GetGDCMemTable(std::int16_t* table, std::uint32_t lens, int focusWord, std::uint32_t* radius,
                             bool dynamicCentre) {
  constexpr int kUnknownLens = -2;
  constexpr double kStrongest = 100;  // percent; no lens moves a point by more, so the record is blank or damaged
  if (!table || !Has(kAllInputs)) {
    if (LogsErrors()) FFW_ERROR("%s: ERROR - data not ready or null input.\n", "GetGDCMemTable");
    return kFailed;
  }
  if (lens > DIST_LENS_DESTINATION) {
    if (LogsErrors()) FFW_ERROR("%s: ERROR - invalid lens type %d.\n", "GetGDCMemTable", lens);
    return kUnknownLens;
  }
  const Lens& own = lenses_[lens];
  const sDistortion& frame = own.frame;
  if (!BelongTogether(extCal_.version, own.optics.cal.version)) return kFailed;

  // The moved centre is the one that CentresUpdate stored, so CenterXYAdjust has to run before a
  // table with `dynamicCentre` is asked for.
  const float centreX = dynamicCentre ? frame.finalDistX : frame.ocX;
  const float centreY = dynamicCentre ? frame.finalDistY : frame.ocY;
  // Pixels count from 1, so the edges are at 1 and at the size. Taking the farther edge on each
  // axis gives the corner that lies farthest from the centre.
  const auto reach = [](float centre, std::uint32_t size) {
    return std::max(std::abs(centre - 1), std::abs(static_cast<float>(size) - centre));
  };
  const float corner = std::trunc(std::hypot(reach(centreX, frame.sensorWidth), reach(centreY, frame.sensorHeight)));
  // Millimetres on the sensor for each pixel of the output picture, which may be smaller than the
  // sensor's.
  const float mmPerPixel = frame.pixelSizeMm * frame.sizeRatio;
  const float measured = Quotient(frame.calRadius, mmPerPixel);
  // The table stops at the picture's corner or at the radius covered by the calibration, whichever
  // is nearer, so the polynomial is not used outside its measured range.
  const float largest = std::min(std::trunc(Quotient(corner, frame.sizeRatio)), measured);
  // Written as a negation so that a NaN is refused as well.
  if (!(largest >= 1)) return kFailed;

  const LensModel::Polynomial distortion = LensModel::Of(own.optics.cal).inverse;
  std::int16_t entries[kTableEntries];
  for (std::size_t i = 0; i < kTableEntries; ++i) {
    // Points past the limit repeat the last valid radius, and so the entry that belongs to it.
    const float at = std::min(i * sampleRadiusMax / (kTableEntries - 1), largest);
    const double percent = distortion.At(double{at} * mmPerPixel, focusWord / kPerMm);
    // A magnitude below 100 percent keeps the divisor in the next line above 0. The negation also
    // refuses a NaN.
    if (!(std::abs(percent) < kStrongest)) return kFailed;
    // The movement is in 1/256 of a pixel. At a radius of 1000 and 2 percent it is 1000 * (1 /
    // 1.02 - 1) = -19.61 pixels, stored as -5020.
    entries[i] = RoundAway<std::int16_t>(at * (1 / (percent / 100 + 1) - 1) * 256);
  }
  std::ranges::copy(entries, table);
  // In pixels of the sensor, unlike the radii of the entries, which are in pixels of the picture.
  if (radius) *radius = Saturate<std::uint32_t>(corner);
  return 0;
}

// Uses the centre from the calibration and the focus position for 1 m, so neither gravity nor the
// current focus changes a static table.
int CDistDrv::StaticTableMake(eDistLens lens) {
  Lens& own = lenses_[lens];
  return GetGDCMemTable(own.staticTable, lens, own.staticFocusWord, &own.staticRadius, false);
}

void CDistDrv::StaticTablesUpdate() {
  if (!Has(kAllInputs | kTablesStale)) return;
  // Cleared before the attempt, so a table that fails is not tried again here until a setter marks
  // the tables stale once more.
  ready_ &= ~kTablesStale;
  for (const eDistLens lens : {DIST_LENS_DESTINATION, DIST_LENS_SOURCE})
    if (StaticTableMake(lens) == 0) ready_ |= kNewTable << lens;
}

int CDistDrv::GetStaticGDCMemTable(std::int16_t* table, std::uint32_t lens, std::uint32_t* radius) {
  constexpr int kNoTable = -2;
  if (!table) {
    if (LogsErrors()) FFW_ERROR("%s: ERROR - data not ready or null input.\n", "GetStaticGDCMemTable");
    return kNoTable;
  }
  if (lens > DIST_LENS_DESTINATION) return 0;
  if (!Has(LensBits(lens))) return kFailed;
  const Lens& own = lenses_[lens];
  // A radius of 0 means that no table has been made since SetSensorSize last ran, so it is made
  // now, on demand.
  if (own.staticRadius == 0) StaticTableMake(eDistLens{lens});
  std::ranges::copy(own.staticTable, table);
  if (radius) *radius = own.staticRadius;
  return 0;
}

// The flag stays set until the user of the table calls StaticGDCTableDone. Any number other than
// the destination's stands for the source.
bool CDistDrv::NewStaticGDCTable(std::uint32_t lens) const { return Has(kNewTable << (lens == DIST_LENS_DESTINATION)); }

void CDistDrv::StaticGDCTableDone(std::uint32_t lens) { ready_ &= ~(kNewTable << (lens == DIST_LENS_DESTINATION)); }

// The lenses' positions

void CDistDrv::CenterXYAdjust(const sCenterCorrection* source, const sCenterCorrection* destination,
                              const _sVector3d* gravity) {
  _sVector3d current;
  if (!gravity && CMotionService::instance && CMotionService::instance->GetGravityByTs(0, &current, false) == 0)
    gravity = &current;

  for (const eDistLens lens : {DIST_LENS_SOURCE, DIST_LENS_DESTINATION}) {
    sDistortion& frame = lenses_[lens].frame;
    const Lens& own = lenses_[lens];
    const LensShift shift =
        gravity ? PostureCorrection(lens, RecordOf(lens), extCal_, *gravity, own.optics.pixelSizeMm) : LensShift{};
    // The shift was computed in single sensor pixels, while the frame counts binned ones: 6 pixels
    // at a binning of 1 become 3.
    frame.postureDx = std::ldexp(shift.x, -static_cast<int>(own.binning));
    frame.postureDy = std::ldexp(shift.y, -static_cast<int>(own.binning));
    const _sVector3d g = gravity ? *gravity : _sVector3d{};
    frame.gravity[0] = g.x;
    frame.gravity[1] = g.y;
    frame.gravity[2] = g.z;
  }

  const sCenterCorrection none;
  // Without any correction both centres are still updated, so that the new posture reaches them.
  // If one is given, the other lens keeps its final centres.
  if (!source && !destination) source = destination = &none;
  if (source) CentresUpdate(DIST_LENS_SOURCE, *source);
  if (destination) CentresUpdate(DIST_LENS_DESTINATION, *destination);
}

// Starts from the calibrated centres each time, so repeated calls do not add up. The posture must
// already be stored in the frame. A correction of 10 with pixels of 2 micrometres moves a centre
// by 5 pixels, and the optical and the distortion centre move alike.
void CDistDrv::CentresUpdate(eDistLens lens, const sCenterCorrection& correction) {
  sDistortion& frame = lenses_[lens].frame;
  const float pixelUm = frame.pixelSizeMm * 1000;
  const float offsetX = Quotient(correction.x, pixelUm), offsetY = Quotient(correction.y, pixelUm);
  frame.postureOcX = frame.ocX - frame.postureDx;
  frame.postureOcY = frame.ocY - frame.postureDy;
  frame.finalX = offsetX + frame.postureOcX;
  frame.finalY = offsetY + frame.postureOcY;
  frame.finalDistX = frame.disOcX + offsetX - frame.postureDx;
  frame.finalDistY = frame.disOcY + offsetY - frame.postureDy;
}

// Records for others

int CDistDrv::GetDistortionStatic(std::uint32_t lens, sDistStatic* out) const {
  constexpr std::uint32_t kCalibration = kPose | kRecord | kRecord << 1;
  if (!out) {
    if (LogsErrors()) FFW_ERROR("%s: %s: NULL input!", Name(), "GetDistortionStatic");
    return 1;
  }
  // One of the three pieces is enough to go on. With none, the output is marked as having no valid
  // pose and is otherwise left alone.
  if (!(ready_ & kCalibration)) {
    if (LogsErrors())
      FFW_ERROR("%s: %s: None of pair calibration data set %#x!", Name(), "GetDistortionStatic", ready_);
    out->extrinsicValid = 0;
    return 1;
  }
  if (lens > DIST_LENS_SECOND_PAIR) {
    if (LogsErrors()) FFW_ERROR("%s: %s: Unsupported lens type!", Name(), "GetDistortionStatic");
    return 1;
  }
  const eDistLens side = lens == DIST_LENS_SOURCE ? DIST_LENS_SOURCE : DIST_LENS_DESTINATION;
  const bool complete = Has(kRecord << side);
  if (!complete && LogsWarnings())
    FFW_WARNING("%s: %s: Lens %u cal data not set %#x!", Name(), "GetDistortionStatic", lens, ready_);
  // A pose without a record is still copied, but the result is 1, so the caller can use the
  // extrinsic matrix and knows that the rest is not calibrated.
  if (complete || Has(kPose)) *out = lenses_[side].optics;
  return complete ? 0 : 1;
}

// The frame is copied for every supported lens, even when the result is 1 because none of the
// lens's inputs has arrived; it then holds the defaults.
int CDistDrv::GetDistortionParams(std::uint32_t lens, sDistortion* out) const {
  if (!out) {
    if (LogsErrors()) FFW_ERROR("%s: %s: NULL input!", Name(), "GetDistortionParams");
    return 1;
  }
  if (lens > DIST_LENS_SECOND_PAIR) {
    if (LogsErrors()) FFW_ERROR("%s: %s: Unsupported lens type!", Name(), "GetDistortionParams");
    return 1;
  }
  const eDistLens side = lens == DIST_LENS_SOURCE ? DIST_LENS_SOURCE : DIST_LENS_DESTINATION;
  *out = lenses_[side].frame;
  return ready_ & LensBits(side) ? 0 : 1;
}
