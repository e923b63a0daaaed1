#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "camfirm/common/math/Quaternion.h"
#include "camfirm/drivers/VIS/Panning.h"

// The records of the gyro video-stabilisation library. The host receives images of them, so their layout is fixed, and
// a double may lie on a 4-byte boundary: copy such a member, and never take its address.
// Times are seconds of the ISP's clock, rotations are in radians, and coordinates are pixels of the frame on which the
// warp works, from the centre of the top left pixel.

// A 3x3 perspective transform, row by row. It maps a pixel of the output to one of the input.
using GvsMatrix = std::array<float, 9>;

constexpr std::uint32_t kGvsSamplesPerFrame = 128;
constexpr std::uint32_t kGvsRingSamples = 256;
constexpr std::uint32_t kGvsFocusHistory = 20;
constexpr std::uint32_t kGvsSlicesMax = 6;
constexpr std::uint32_t kGvsSlices = kGvsSlicesMax + 1;  // with an entry for the middle of the frame
constexpr std::uint32_t kGvsBandShifts = 48;
constexpr std::uint32_t kGvsBandsMax = 256;

#pragma pack(push, 4)

// A rotation within these records, where it need not be aligned.
struct sGvsQuaternion {
  sGvsQuaternion() = default;
  sGvsQuaternion(const _sQuaternion& q) : w(q.w), x(q.x), y(q.y), z(q.z) {}
  operator _sQuaternion() const { return {w, x, y, z}; }

  double w, x, y, z;
};

struct _sGvsRect {
  std::int32_t x, y, width, height;
};

struct sGvsMotionSample {
  sGvsQuaternion attitude;
  double time;
  std::uint32_t sampleFlag;
};
static_assert(sizeof(sGvsMotionSample) == 44);

struct sGvsHallSample {
  float x, y;
  double time;
};

struct _sMotionDataContext {
  std::uint32_t writeIndex;
  double timestamp[kGvsRingSamples];
  sGvsQuaternion attitude[kGvsRingSamples];
  std::uint8_t reserved;
  std::uint8_t found;  // the last look-up found a sample
};

struct _sHallDataContext {
  std::uint32_t writeIndex;
  double timestamp[kGvsRingSamples];
  _sPosition position[kGvsRingSamples];  // without the mean
};

// How the focal length in sensor pixels follows the focus position: two lines that meet at the threshold.
struct _sCameraCharacterizationData {
  double principalX, principalY;
  std::uint32_t charType;
  std::uint16_t charFlags;
  float focusThreshold;
  float focalNear0, focalNear1;
  float focalFar0, focalFar1;
  float pixelScale;  // output pixels per sensor pixel
  float sagGain;     // how far gravity along the optical axis moves the lens, in focus positions per g
  std::uint8_t mirror;
};
static_assert(sizeof(_sCameraCharacterizationData) == 56);

struct _sTransformContext {
  enum eWarpMode : std::int32_t { kLimitedSkew = 5 };  // 0, 2 and 3 are affine

  bool IsAffine() const { return warpMode == 0 || warpMode == 2 || warpMode == 3; }

  std::int32_t inWidth, inHeight;
  std::int32_t marginX, marginY;
  std::int32_t warpMode;
  std::int32_t reserved;
  std::int32_t slices;    // for each of which the rolling shutter gets an attitude of its own
  std::int32_t bandRows;  // output rows that share a matrix
  float clampAlpha;       // how much of the correction the input's margins allow
  std::uint8_t clampEnable;
  std::uint8_t identity;  // the frame is only zoomed
  _sGvsRect validInput;
};
static_assert(sizeof(_sTransformContext) == 56);

struct _sGVSOptionIn {
  std::uint8_t marginsGiven;
  std::uint8_t optByte1;
  std::uint8_t halfScale;  // the read-out is binned
  std::uint8_t optByte3;
  std::uint8_t optByte4;
  std::uint8_t clampEnable;
  std::uint8_t optByte6;
  std::int32_t smoothingPercent;
  std::int32_t timeOffsetMs;
  std::uint32_t noCaptureDelay;
  float pixelScale;
  std::uint32_t slices;
  std::uint32_t bandRows;
  std::uint8_t bypass;
  std::uint32_t cosLimitWord;
  std::uint32_t outWidth, outHeight;  // of the frame on which the warp works
  float marginRatio;                  // of each margin to the cropped size; 0 selects the default
  std::uint32_t cropMode;
  std::uint32_t cropWidth, cropHeight;
  std::uint8_t lensShiftEnable;
};
static_assert(sizeof(_sGVSOptionIn) == 68);

// What the driver knows of a frame.
struct _sGVSFrameIn {
  std::uint32_t width, height;
  float zoom;  // 0 stands for none
  std::int32_t focusPosition;
  _sCameraCharacterizationData characterisation;
  double exposure;
  std::uint32_t readoutUs;  // of readoutRows
  std::uint16_t readoutRows;
  std::uint16_t imageRows;
  std::uint16_t sensorRows;
  std::uint16_t firstRow;
  float gravityAlongAxis;
  double frameTime;
  std::int32_t frameTimeNs;  // is added to frameTime
  std::uint32_t motionCount;
  sGvsMotionSample motion[kGvsSamplesPerFrame];
  std::int32_t historyCount;
  std::uint32_t historyPosition[kGvsFocusHistory];
  std::uint32_t historyValue[kGvsFocusHistory];
  std::uint32_t hallCount;
  sGvsHallSample hall[kGvsSamplesPerFrame];
  std::uint32_t extraInsetX, extraInsetY;
};
static_assert(sizeof(_sGVSFrameIn) == 7968);

struct _sPicMetadata {
  std::int32_t focusPosition;  // after the sag correction
  std::int32_t focusPositionRaw;
  float focalPx;  // 0 selects the model of the storage core
  float zoom;
  double frameTime;
  double exposure;
  double readout;
  double midTime;
  double firstTime;
  float focalRatio;
};

// What the library works on while it processes a frame.
struct _sGVSPicInData : _sPicMetadata {
  sGvsMotionSample motion[kGvsSamplesPerFrame];
  float sagA, sagB;
  float gravityAlongAxis;
  std::int32_t motionCount;
  std::int32_t historyCount;
  std::int32_t historyPosition[kGvsFocusHistory];
  std::int32_t historyValue[kGvsFocusHistory];
  sGvsQuaternion sliceAttitude[kGvsSlices];
  std::uint32_t width, height;
  std::uint32_t extraInsetX, extraInsetY;
  sGvsHallSample hall[kGvsSamplesPerFrame];
  std::int32_t hallCount;
  _sPosition sliceShift[kGvsSlices];
  std::uint32_t unscaledShift;
};
static_assert(sizeof(_sGVSPicInData) == 8224);

struct sGvsCaptureTimes {
  double frame, mid, first, last;
};

// Copies of options for the host, which the library doesn't read.
struct sGvsConfigurationCopies {
  std::uint8_t optByte1, optByte3, optByte6;
  std::uint8_t halfScale;
  std::uint32_t cosLimitWord;
  std::uint32_t cosLimitGiven;
  std::int32_t auxCropWord;
  std::uint32_t timingMode;
  float pixelScale;
  std::uint32_t unused[25];
};

struct _sGVSStorageCore {
  std::uint8_t firstFrame;
  std::int32_t marginX, marginY;
  float marginRatio;
  std::int32_t setupDone;
  float smoothing;
  sGvsQuaternion unusedAttitude, virtualAttitude;
  double cosLimit;  // of the largest step of a frame's correction
  std::uint8_t bypass;
  std::int32_t cropMode;
  std::int32_t inputMode;
  std::int32_t frameCounter;
  _sTransformContext transform;
  _sCameraCharacterizationData camera;
  _sMotionDataContext motion;
  std::uint8_t foundBefore;  // motion.found of the previous frame
  _sHallDataContext hall;
  double hallTimeOffset;
  std::uint8_t hallFirst;  // the next sample restarts the mean
  std::uint8_t hallRaw;    // the mean is left in
  _sPosition hallDc;
  std::uint8_t lensShiftEnable;
  _sPosition shiftReference;  // the mean of the first frame
  std::int32_t outWidth, outHeight;
  sGvsCaptureTimes captureHistory[3];
  std::int32_t historyIndex;
  std::uint8_t historyFilled;
  std::uint8_t captureTimesGiven;
  std::uint8_t marginsGiven;
  double timeOffset;
  std::int32_t bandCount;
  GvsMatrix sliceMatrix[kGvsSlices];
  sGvsQuaternion smoothAttitude[kGvsSlices];  // the virtual camera
  sGvsQuaternion trackAttitude[kGvsSlices];   // follows the camera closely, to measure its motion
  sGvsQuaternion sliceCorrection[kGvsSlices];
  std::uint8_t singleCamera;
  std::uint8_t adaptive;
  std::uint8_t stillSmooth, stillTrack;
  std::uint8_t panning;
  std::uint8_t steady;
  std::int32_t calmFrames;
  float boost;
  float activeSmoothing;
  float smoothingFloor;
  float adaptiveSmoothing;
  float panNormaliser;
  float smoothingCap;
  double largeMotionLimit;
  std::uint8_t stillHistory[60];
  std::int32_t stillIndex, stillCount;
  _sPosition shiftRing[10];
  std::int32_t shiftIndex, shiftCount;
  float appliedSmoothing;
  double rateRatio;  // of the frame rate to 30 frames per second
  double lastFrameTime;
  _sPosition hallShift[kGvsBandShifts];
  sGvsConfigurationCopies configuration;
};
static_assert(sizeof(_sGVSStorageCore) == 16384);

#pragma pack(pop)
