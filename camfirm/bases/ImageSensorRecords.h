#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/bases/sCICConfigurationGet.h"
#include "camfirm/common/misc/PixelFormats.h"

// Records of the image-sensor interface. Gains and frame rates are 8.8 fixed point, exposures count pixel clocks.

// One mode ("configuration") of a sensor.
struct sCImageSensorConfig {
  std::uint16_t sensorId = 0;
  std::uint16_t reserved0 = 0;
  std::uint16_t outputWidth = 0;
  std::uint16_t outputHeight = 0;
  std::uint8_t binH = 0;  // 1: binned 2:1
  std::uint8_t binV = 0;
  std::uint16_t unityGain = 256;
  std::uint16_t maxFrameRate = 0;
  std::uint16_t minFrameRate = 0;
  std::uint32_t lineLength = 0;   // pixel clocks
  std::uint32_t frameLength = 0;  // lines, at the highest frame rate
  std::uint32_t pixelClock = 0;   // Hz
  std::uint32_t regListIndex = 0;
  std::uint16_t blackLevel = 0;
  std::uint16_t ifParamA = 0;  // how long the link's receiver lets a lane settle
  std::uint16_t ifParamB = 0;  // the data lanes beyond the first
  std::uint16_t reserved1 = 0;
  std::uint16_t cropX = 0;  // of the delivered window in the pixel array
  std::uint16_t cropY = 0;
  std::uint32_t linkWord = 0;  // bytes 0 and 1: clock dividers; byte 3: the base clock
  eFEPixelFormat pixelFormat = FE_RAW10;
};
static_assert(sizeof(sCImageSensorConfig) == 52);

// A part of a camera module, as the module's memory names it.
struct sModulePart {
  std::uint16_t present = 0;
  std::uint16_t id = 0;
};

// Colour ratios of a module under two illuminants.
struct sModuleColorRatios {
  std::uint16_t rgA = 0;
  std::uint16_t bgA = 0;
  std::uint16_t rgD50 = 0;
  std::uint16_t bgD50 = 0;
};

// The colour calibration that a module got as one of a pair. Ratios are the stored values times 8.
struct sDualColorReCalData {
  std::uint32_t Mode = 0;  // 0: no data; 1: D50; 2: D50 and A
  std::uint16_t D50_R_G = 0;
  std::uint16_t D50_B_G = 0;
  std::uint16_t A_R_G = 0;
  std::uint16_t A_B_G = 0;
  float D50_AE_ratio = 0;
  float A_AE_ratio = 0;
};

// What the module's memory tells about the module. The sensor's driver fills it in ModuleInfoGet.
struct sCImageSensorModuleInfo {
  std::uint16_t moduleYear = 0;
  std::uint16_t moduleWorkWeek = 0;   // or the month
  std::uint16_t moduleDayofWeek = 0;  // or the day of the month
  std::uint16_t integratorPlantCode = 0;
  sModulePart actuator;
  sModulePart lens;
  sModulePart ircf;                   // infrared cut filter
  sModulePart focus;                  // discovery looks for a focus actuator only when this is present
  sModulePart led;                    // and for a flash only when this is
  sModuleColorRatios colorCal[2];     // 16384 is 1.0
  std::uint8_t colorCalMode = 0;      // which of the two is filled; 1 is the absolute calibration
  std::uint16_t afInfinityLimit = 0;  // DAC codes
  std::uint16_t afMacroLimit = 0;
  std::uint16_t afThirdLimit = 0;
  std::uint16_t driver = 0;  // the actuator's driver chip
  std::uint8_t identity[8] = {};
  std::uint16_t cameraBuild = 0;
  char moduleSerialNumString[18] = {};
  std::uint16_t oisPresent = 0;  // discovery then also tries the actuators with stabilisation
  std::uint16_t sensorVersion = 0;
  std::uint32_t cameraProject = 0;
  std::uint32_t colorFilterType = 0;
  std::uint32_t process = 0;  // in which the sensor was made
  std::uint32_t moduleId = 0;
  std::uint32_t nvmRevision = 0;
  std::uint8_t moduleConfig = 0;
  std::uint16_t afInfinityPeak = 0;  // DAC codes
  std::uint16_t afMacroPeak = 0;
  float vcmSensitivity = 0;         // µm per mA
  float infinityChartDistance = 0;  // mm
  float macroChartDistance = 0;
  float vcmResonance = 0;  // Hz
  bool vcmResonanceValid = false;
  std::uint8_t lscVersion = 0xFF;
  std::uint16_t vcmStartStepDAC = 0;
  bool vcmStartStepValid = false;
  sDualColorReCalData dualColor;
};

struct sCImageSensorInfo {
  std::uint32_t busAddress = 0;
  std::uint32_t busSpeed = 0;  // Hz
  std::uint32_t sensorKind = 0;
  std::uint32_t firstPixel = 0;  // the Bayer order
  std::uint16_t maxAnalogGain = 0;
  std::uint32_t maxFrameTime = 0;  // µs
  sCImageSensorModuleInfo module;
  std::uint16_t widthRegister = 0;  // the sensor's register of the output width; 0xFFFF: none
  std::uint16_t modeRegister = 0;
  std::uint32_t sensorType = 0;  // an eSensorType
};

// A module's memory image as the host hands it over. `length` bytes follow the header; the host chooses that number.
struct sSensorModuleDeviceData {
  std::uint32_t sensorId;  // the only sensor that may claim the channel; 0: any
  std::uint32_t fake;      // non-zero: attach without hardware
  std::uint8_t reserved[24];
  std::uint32_t length;

  const std::uint8_t* Data() const { return reinterpret_cast<const std::uint8_t*>(this + 1); }
};
static_assert(sizeof(sSensorModuleDeviceData) == 36 && offsetof(sSensorModuleDeviceData, length) == 32);

// A row of a register list. Only the low byte of the value is sent.
struct sSensorRegister {
  std::uint16_t address;
  std::uint16_t value;
};

struct sRegSearchEntry {
  std::uint16_t address;
  std::uint8_t resultIndex;  // equals the position of the entry in its table
  std::uint8_t defaultValue;
};

struct sSensorHDRInfo {
  std::uint32_t kind = 0;  // 0: not HDR
  std::uint16_t ratio = 0;
  std::uint16_t blackLevel = 0;
  std::uint32_t saturation = 0;
  std::uint32_t range = 0;
};

// One of the streams that a sensor sends: the image, or side data such as a thumbnail.
struct sSensorStream {
  bool enabled = false;
  std::uint32_t kind = 0;
  std::uint32_t size = 0;  // bytes
  std::uint32_t width = 0;
  std::uint32_t height = 0;
  const std::uint8_t* table = nullptr;  // rows of three bytes
  std::uint16_t tableCount = 0;
};

struct sSensorStreamInfo {
  sSensorStream streams[4] = {{.enabled = true}, {}, {}, {}};  // the first is the image
};

struct sCImageSensorStaticDefecTableInfo {
  const std::uint32_t* table = nullptr;  // packed as the defect corrector reads it
  std::uint64_t size = 0;                // bytes
  std::uint32_t count = 0;
};

// One static defect as the host sees it.
struct sCIspStaticDPCData {
  std::uint16_t column;
  std::uint16_t row;
  std::uint16_t direction;
  std::uint16_t threshold[2];
};
static_assert(sizeof(sCIspStaticDPCData) == 10);

// Coefficients of the focus-pixel correction.
struct uCIspFPDCCoeff {
  std::uint32_t words[14];
};

// The host's command that reads them.
struct sCIspCmdChSensorFPDCGet {
  std::uint8_t header[8];
  std::uint32_t channel;
  std::uint32_t revision;
  std::uint32_t crcValid;
  uCIspFPDCCoeff coefficients;
};
static_assert(sizeof(sCIspCmdChSensorFPDCGet) == 76);

enum eImageSensorMultiSync : std::uint32_t {
  SENSOR_SYNC_OFF = 0,
  SENSOR_SYNC_MASTER = 1,
  SENSOR_SYNC_SLAVE = 2,
  SENSOR_SYNC_EXTERNAL = 3,
  SENSOR_SYNC_SOFTWARE = 4,
};
enum eSensorType : std::uint32_t { SENSOR_TYPE_COLOR = 0, SENSOR_TYPE_IR = 1 };
enum eImageSensorInterface : std::uint32_t { SENSOR_INTERFACE_MIPI = 0, SENSOR_INTERFACE_LPDP = 1 };
enum eImageSensorBinningType : std::uint32_t {};
enum eImageSensorDataType : std::uint32_t {};
enum eImageSensorEmbeddedDataType : std::uint32_t { SENSOR_EMBEDDED_NONCE = 0 };
enum eLensApsCalibrationSource : std::int32_t { APS_CAL_AUTOMATIC = 0, APS_CAL_SINGLE = 1, APS_CAL_BRACKET = 2 };
