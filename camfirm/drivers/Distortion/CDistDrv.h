#pragma once

#include <array>
#include <cstdint>

#include "camfirm/drivers/Distortion/LensModel.h"
#include "camfirm/drivers/Distortion/LensPairRecords.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

struct LensShift;
struct _sVector3d;

// The optics of a pair of cameras that see the same scene. From the calibration of both modules it makes the tables
// with which the back-end scaler corrects a picture's distortion, and finds the window of the destination camera that
// shows what the source camera shows.
//
// The owner delivers each lens's calibration record, the pose between the cameras, and the sizes of the sensors, in any
// order. Nothing is computed before all of that is there. Records and pose are taken once. Operations take an
// eDistLens, and return 0 on success. There is no lock: a driver belongs to one task.
class CDistDrv : public CObject {
 public:
  static constexpr std::size_t kTableEntries = 256;
  static constexpr float kPerMm = 256000;  // the unit of a focus word, the distance from lens to image

  CDistDrv(const char* name, CObject* parent, eLensPair pair);
  std::uint64_t SpecialFn(std::uint64_t command, std::uint64_t sub, std::uint64_t a, std::uint64_t b) override;

  void Reset();  // Drops the host's correction of the optics.
  // Either record may be null; a missing lens record is logged as an error.
  void SetCalibrationData(std::uint32_t lens, const sDistortionCalData* cal, const sExtBaseCalData* ext);
  // `binning` is the logarithm of how many pixels of the sensor are read as one in each direction.
  void SetSensorSize(std::uint32_t lens, std::uint16_t width, std::uint16_t height, std::uint32_t binning = 0);
  void SetImageSize(std::uint32_t lens, std::uint16_t width, std::uint16_t height);
  void UpdatePrincipalOffsetAndPFLScale(float offsetX, float offsetY, float pflScale, std::uint16_t param);
  // Moves the centres with the lenses. Of two corrections, one may be null: that lens's centres then stay. Without
  // `gravity` the motion service's is taken.
  void CenterXYAdjust(const sCenterCorrection* source, const sCenterCorrection* destination, const _sVector3d* gravity);
  // Finds `window` on the destination's sensor, and what the source shows of it, `secondWindow`. The focus words are
  // the lenses'. A zoom window is the part of the source's sensor that is shown; without one it is all of it. A focal
  // length above 0, in mm, replaces that of the source in the second pair. `secondWindow` and `zoomWindow` may be null.
  // Returns false if inputs are missing: `window` is then only centred, and the other stays.
  bool GetCropWindow(sBTRect* window, sBTRect* secondWindow, int destinationFocus, int sourceFocus,
                     const sBTRect* zoomWindow, float focalOverride);

  // A table has the displacements, in 1/256 pixel of the image, of 256 radii from the distortion's centre outwards.
  // They reach to the radius for which SetImageSize has last been called in any driver. `radius` (may be null) receives
  // the sensor's farthest corner, in its pixels. Returns -1 and leaves the table alone if the inputs are incomplete or
  // the calibration makes no sense, and -2 for an unknown lens.
  int GetGDCMemTable(std::int16_t* table, std::uint32_t lens, int focusWord, std::uint32_t* radius, bool dynamicCentre);
  // The same for an object at 1 m, kept until a size changes. It is all 0 until the inputs are complete. Returns -1 if
  // the lens itself is not ready, and -2 without a table.
  int GetStaticGDCMemTable(std::int16_t* table, std::uint32_t lens, std::uint32_t* radius);
  bool NewStaticGDCTable(std::uint32_t lens) const;
  void StaticGDCTableDone(std::uint32_t lens);

  int GetDistortionStatic(std::uint32_t lens, sDistStatic* out) const;
  int GetDistortionParams(std::uint32_t lens, sDistortion* out) const;
  // Fills what is given. A record without a pixel size leaves those of the outputs as they are.
  static void InitalizeDistortionData(const sDistortionCalData* cal, sDistStatic* optics, sDistortion* frame,
                                      std::int32_t* focusWord, float* pixelSizeMm);

  // Each word holds two 16-bit values, x or the width in the upper half. All ones leaves it as it is. A window with a
  // width and a height replaces all others.
  void DbgFixedCropWindow(std::uint32_t xy, std::uint32_t wh);

 private:
  // What has been delivered. The bits of the destination are those of the source, shifted by one. Logs show the word.
  enum eReady : std::uint16_t {
    kPose = 0x0001,
    kRecord = 0x0002,
    kSensorSize = 0x0028,
    kTablesStale = 0x0080,
    kCentres = 0x0100,
    kNewTable = 0x4000,
  };
  static constexpr std::uint16_t kAllInputs = 0x007F;
  static constexpr float kLargestRadius = 4080;  // of a table, in the image's pixels

  using Matrix3 = std::array<float, 9>;
  struct Point {
    float x, y;
  };
  struct Lens {
    sDistStatic optics;  // with the calibration record
    sDistortion frame;
    sRectSize sensorSize;
    sRectSize imageSize;
    std::uint32_t binning;
    std::int32_t staticFocusWord;
    std::uint32_t staticRadius;  // 0: the table is stale
    std::int16_t staticTable[kTableEntries];
  };
  struct Window {
    std::uint32_t width, height;
  };
  using RadiusTable = float[kTableEntries];

  bool Has(std::uint32_t bits) const { return (ready_ & bits) == bits; }
  static std::uint32_t LensBits(std::uint32_t lens) { return (kRecord | kSensorSize) << lens; }
  const sDistortionCalData* RecordOf(eDistLens lens) const {
    return Has(kRecord << lens) ? &lenses_[lens].optics.cal : nullptr;
  }

  // CDistDrv.cpp
  void PoseTake(std::uint32_t lens, const sExtBaseCalData& ext);
  bool CameraPairPoseRead(std::uint32_t lens, const sExtBaseCalData& ext);
  static void CalcExtrinsicMatrix(const sExtBaseCalData::Pose<double>& pose, double (&matrix)[3][4]);
  void RecordTake(std::uint32_t lens, const sDistortionCalData* cal);
  static void PixelUnitsUpdate(Lens& lens);
  void UpdateMiscStaticData(eDistLens lens);
  void UpdateOutputSize(float aspect);
  void SizeRatioUpdate();
  void SampleRadiiChoose(std::uint32_t width, std::uint32_t height);
  int StaticTableMake(eDistLens lens);
  void StaticTablesUpdate();
  void CentresUpdate(eDistLens lens, const sCenterCorrection& correction);

  // CropWindow.cpp
  Matrix3 CalcHomographyNew(std::uint32_t distance) const;
  void CalcDstROINew2(sBTRect& window, sBTRect* secondWindow);
  Point ApplyHomgraphyBetweenCams(float distance, const _sVector3d& normal, Point source, float focalOverride) const;
  void AdjustCropForZoom(sBTRect* secondWindow, sBTRect& window, const sBTRect* zoomWindow, Point centre) const;
  void SourceRadiiMake();

  // Debug.cpp
  void PosesPrint() const;
  void CentresPrint() const;
  void CalibrationPrint() const;
  void SelfTestPrepare(std::uint16_t width, std::uint16_t height);
  void TablePrint(const char* title, eDistLens lens, int focusWord);

  static float sampleRadiusMax;  // of the tables of all drivers

  const eLensPair pair_;
  std::uint16_t ready_ = kTablesStale;
  Lens lenses_[2] = {};
  sDistExtCalData extCal_;

  // What the owner makes of the crop windows: the sizes of both pictures.
  Window destinationWindow_ = {};
  Window sourceWindow_ = {};
  sBTRect fixedCropWindow_;
  bool bCropWinDeNoise_ = true;  // The crop follows vertically only by what exceeds two rows.
  float prevCropTop_ = 0;

  // The second pair: radii on the source's sensor and where its distortion has moved them, in mm.
  bool sourceRadiiMade_ = false;
  RadiusTable sourceRadii_[2] = {};
  std::int16_t scratchTable_[kTableEntries] = {};
};
