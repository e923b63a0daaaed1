#pragma once

#include <cstdint>

#include "camfirm/bases/PDAF/FocusTuning.h"

// The records that pass between the parts of phase detection.
namespace PDAF {

// The bits of the logging mask, which all parts share.
enum LogBits : std::uint32_t {
  kLogFlow = 1 << 1,
  kLogScene = 1 << 2,
  kLogWindows = 1 << 3,
  kLogOutput = 1 << 4,
  kLogResult = 1 << 5,
  kLogController = 1 << 6,
  kLogCorrection = 1 << 7,
  kLogGainError = 1 << 8,
  kLogFocusMap = 1 << 9,
};

// The high nibble is the class, and the low one an object's category.
enum RoiType : std::uint8_t { NOTSET = 0, DEFAULT = 15, TAP = 31, HUMAN_FACE = 32, HUMAN, PET, SALIENCY };
enum RoiClass { kClassDefault, kClassTap, kClassObject, kRoiClasses };

constexpr int ClassOf(std::uint8_t type) { return type >> 4; }
constexpr int CategoryOf(std::uint8_t type) { return type & 15; }
const char* NameOf(RoiType type);

enum FocusingMode : std::uint32_t { CONTINUOUS, LOCK_WHEN_DONE };
enum FocusMethod : std::uint32_t { kMethodNone, kMethodPdaf, CBAF_ONESHOT, CBAF_PEAKTRACKING };
enum class FlashState : std::uint8_t { OFF, TORCH, PREFLASH, STROBE };

const char* NameOf(Status status);
const char* NameOf(FocusMethod method);

inline constexpr int kLensPositionMax = 255;

struct PDAFCommandFocusNow {
  static constexpr std::uint32_t kDefaultTag = 0xDEADBEEF;

  void print() const;

  std::uint32_t commandTag = kDefaultTag;
  FocusingMode focusingMode = CONTINUOUS;
  FocusMethod focusMethods[2] = {kMethodPdaf, CBAF_ONESHOT};
  std::uint32_t lensMotionSpeedHint = 9;
  std::uint32_t timeLimit = 0;                       // ms; this and the next are for LOCK_WHEN_DONE
  std::uint32_t minScanCoverage = 0;                 // percent
  std::uint32_t minOnTargetDurationToBeStable = 66;  // ms
};

struct PDAFCommand {
  std::uint32_t valid = 0;
  PDAFCommandFocusNow focusNow;
};

// What phase detection needs to know about a frame.
struct FrameInfo {
  struct AFE {
    Rect windows[2];  // what each raw scaler extracted
    std::uint32_t verticalMode = 0;
    Rect dataWindow;  // both together
    Rect regionRect;  // all that could be extracted
  };
  struct FPC {
    Rect streams[2];  // the read-out of each raw scaler
  };
  struct ShiftMap {
    bool HasSamples() const { return columns >= 1 && rows >= 1; }

    std::uint16_t stride = 0;  // bytes
    Rect area;
    std::uint32_t columns = 0;
    std::uint32_t rows = 0;
    std::int16_t zeroValue = 0;
    std::uint16_t scale = 0;  // in 1/32768
  };
  struct Noise {
    float readAtUnitGain = 1;
    float readAtHighGain = 1;
    float conversionGain = 0.1;
  };

  float NoiseGain() const { return noise.conversionGain * sensorGain * ispGain; }
  bool IsContrastRunning() const { return focusMethod > kMethodPdaf; }

  std::uint8_t channel = 0;
  std::uint32_t frameNumber = 0;
  std::uint32_t frameIndex = 0;
  Rect readoutWindow;
  std::uint64_t timeMs = 0;
  bool afAllowed = false;
  bool focusMapRequest = false;
  std::uint16_t focusPos = 0;
  std::uint16_t focusPosTarget = 0;
  bool lensStateFlag = false;  // the lens moved during the exposure
  FlashState flashState = FlashState::OFF;
  bool flashFocusCanStart = false;
  bool shiftMapAvailable = false;
  bool pdpEnabled = false;
  FocusMethod focusMethod = kMethodNone;  // of the focus filter
  Noise noise;
  float sensorGain = 0;
  float ispGain = 0;
  float shift[2] = {};  // of the stabiliser, in micrometres
  std::uint16_t lux = 0;
  std::uint16_t brightness = 0;  // the frame rate, 8.8, which falls with the light
  float gravity[3] = {};         // degrees from each axis
  AFE afe;
  FPC fpc;
  ShiftMap shiftMap;
};

// Weights over a part of the sensor, which favour some tiles over others.
struct MiniMap {
  struct Header {
    std::uint16_t identifier = 0;
    std::uint32_t frameNumber = 0;
    std::int32_t width = 0;
    std::int32_t height = 0;
    std::uint64_t stride = 0;
    Rect area;
    std::uint8_t low = 0;
    std::uint8_t high = 0;
  };

  void clear(bool full);  // the header, and with `full` the samples too

  Header header;
  std::uint8_t map[6144];
};

}  // namespace PDAF
