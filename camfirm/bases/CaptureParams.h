#pragma once

#include <cstddef>
#include <cstdint>

// Modes and records of the capture filter's commands.

enum eStreamingMode : std::uint32_t {
  STREAMING_STANDBY = 0,
  STREAMING_DMA = 1,  // raw frames are written to memory
  STREAMING_OTF = 2,  // frames are processed on the fly
  STREAMING_OTF_ALT = 3,
  STREAMING_DMA_OTF = 4,
  STREAMING_HOST_RAW = 5,  // this mode and the next process the host's frames and leave the sensor off
  STREAMING_HOST_YUV = 6,
  STREAMING_SIF_DMA = 7,  // the sensor interface writes the frames to memory
};

enum eBankOpMode : std::uint32_t { BANK_OP_SINGLE = 0, BANK_OP_ALTERNATE = 1 };

enum eCICDevice : std::uint32_t {
  CIC_DEVICE_SENSOR = 0,
  CIC_DEVICE_FOCUS = 1,
  CIC_DEVICE_STROBE = 2,
  CIC_DEVICE_STORAGE = 4,  // the module's memory chip; its sections follow
  CIC_DEVICE_SERIAL_NUMBER = 5,
  CIC_DEVICE_COLOR_CAL = 6,
  CIC_DEVICE_LENS_SHADING_CAL = 7,
  CIC_DEVICE_DEFECT_LIST = 8,
  CIC_DEVICE_DISPLAY_ALS_CAL = 9,
  CIC_DEVICE_STROBE_NVM_1 = 10,
  CIC_DEVICE_STROBE_NVM_0 = 11,
};

enum eCICErrorSource : std::uint32_t {
  CIC_ERROR_MIPI = 0,
  CIC_ERROR_I2C = 1,
  CIC_ERROR_SIF = 2,
  CIC_ERROR_MOTION = 3,
  CIC_ERROR_LPDP = 4,
  CIC_ERROR_MISSED_ARM = 5,
  CIC_ERROR_PROJECTOR = 6,
  CIC_ERROR_THROTTLE = 7,
  CIC_ERROR_STROBE = 8,
};

enum eProcWindow : std::uint32_t {
  PROC_WINDOW_FES = 0,
  PROC_WINDOW_MAIN = 1,
  PROC_WINDOW_SCL1 = 2,
  PROC_WINDOW_CAPTURE = 3,
  PROC_WINDOW_FACE_DETECTION = 4,
  PROC_WINDOW_YCC = 5,
  PROC_WINDOW_YCC_CAPTURE = 6,
};

enum eCICManualFrameRateMode : std::uint32_t { MANUAL_FRAME_RATE_RAISE_ONLY = 0, MANUAL_FRAME_RATE_FIXED = 2 };
enum eCICQudraFullCaptureMode : std::uint32_t { QUADRA_OFF = 0, QUADRA_ON_DEMAND = 1, QUADRA_FULL_CAPTURE = 2 };
enum eCICStillCapturePrepareType : std::uint32_t { STILL_PREPARE_QUADRA = 0 };
enum ePreviewStreamSel : std::uint32_t { PREVIEW_STREAM_DEFAULT = 0 };
enum eReplayInputOption : std::uint32_t { REPLAY_NUMBERED_FILES = 0, REPLAY_NAMED_FILES = 1, REPLAY_HOST_BUFFERS = 2 };

struct sCICInfo {
  std::uint32_t frameCount = 0;
  std::uint32_t exposure = 0;  // this and the gains are those of the latest exposure result
  std::uint16_t analogGain = 0;
  std::uint16_t ispGain = 0;
  std::uint32_t sensorClock = 0;  // Hz
};

inline constexpr std::uint32_t kSensorTypeIR = 1;

struct sCICSensorInfo {
  bool present = false;
  std::uint32_t sensorId = 0;
  bool hasFocus = false;
  bool hasStrobe = false;
  std::uint32_t sensorType = 0;
  bool hasOis = false;
};

struct sCICFocusSoftLandingConfig {
  std::uint16_t value = 0;  // the step size, unless the key selects another setting
  std::uint16_t key = 0;    // up to 0xff: the limit
  std::uint32_t delay = 0;
  std::uint32_t stepDelay = 0;
};

struct sCICFlashParam {
  bool multiChannel = false;
  bool focusAssist = false;          // focus during the pre-flash
  std::uint32_t oisMode = 0;         // during the main flash
  std::uint16_t mainFlashDelay = 0;  // milliseconds
  std::uint16_t mainFlashCurrent = 0;
  std::uint32_t strobeMaxLoad = 0;  // 0x10000 is the full load
  std::uint32_t preFlashCurrent[2] = {};
  std::uint32_t commandValue = 0;
};

struct sCICCmdSensorCurrentMipiFreqSet {
  std::uint32_t index = 0;
};

struct sCICCmdSensorCurrentChargePumpFreqSet {
  std::uint32_t index = 0;
};

struct sCICCmdSensorCurrentPixFreqSet {
  std::uint32_t index = 0;
};

// The fixed part of the host's record. `count` values follow it.
struct sCIspCmdChCameraAgileFreqArraySet {
  std::uint32_t header[3] = {};
  std::uint32_t index = 0;  // of a built-in list; 0xffffffff selects the values that follow
  std::uint32_t count = 0;

  const std::uint32_t* Values() const { return reinterpret_cast<const std::uint32_t*>(this + 1); }
};
static_assert(offsetof(sCIspCmdChCameraAgileFreqArraySet, index) == 12 &&
              sizeof(sCIspCmdChCameraAgileFreqArraySet) == 20);

struct sCICOisStatus {
  std::uint32_t status = 0;
};

struct sCICCaptureNowOptions {
  std::uint32_t mode = 0;  // only 0 captures
};

// The pinhole model of a camera, as calibrated at the size given here.
struct sCameraCalibrationData {
  double focalLength = 0;
  double principalPointX = 0;
  double principalPointY = 0;
  std::uint32_t width = 0;
  std::uint32_t height = 0;
  float pixelSize = 0;
  std::uint32_t configuration = 0;  // capture enters the sensor configuration that has this aspect ratio
};
static_assert(sizeof(sCameraCalibrationData) == 40);

// How one frame of a unified bracket is white-balanced.
struct sAWBReflowParam {
  std::uint8_t reflow = 0;
  std::uint8_t stillAWB = 0;
};

struct sCICMasterParams {
  std::uint8_t masterChannel = 0;
  std::uint8_t statsMasterChannel = 0;
  std::uint32_t statsMasterMode = 0;  // 0: the master's own statistics count
};

// One entry of the host's list of slave cameras.
struct sCIspMultiCamSlaveConfig {
  std::uint8_t channel = 0;
  std::uint8_t reserved1[7] = {};
  std::uint32_t frameRateMode = 0;  // 0: the slave skips as many frames as its master's frame rate asks for
  std::uint32_t reserved2 = 0;
};
static_assert(sizeof(sCIspMultiCamSlaveConfig) == 16 && offsetof(sCIspMultiCamSlaveConfig, frameRateMode) == 8);
