// The parts of the image-sensor base that follow from the mode record and the driver's fields.
#include "camfirm/bases/CImageSensor.h"

#include <algorithm>

#include "camfirm/bases/PDAF/Sensor.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/SENSOR/Dummy/CImageSensorDummy.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr char kLogSource[] = "bases/CImageSensor";

constexpr std::uint32_t kMicrosecondsPerSecond = 1'000'000;
// Number of ints that each black-level readout below clears. Callers must supply arrays with room
// for at least five.
constexpr std::size_t kBlackLevelValues = 5;

}  // namespace

// Only the pointer to the device data is stored, so the data must outlive the sensor.
CImageSensor::CImageSensor(const char* name, CObject* parent, std::uint64_t registerBase, CSMBusController* controller,
                           std::uint16_t deviceAddress, const sSensorModuleDeviceData* deviceData, bool simulate)
    : CDeviceDriverPeripheral(name, parent, registerBase, controller),
      deviceData_(deviceData),
      deviceAddress_(deviceAddress),
      simulate_(simulate) {
  // Created for a simulated sensor only. The simulation functions below test this pointer instead
  // of simulate_ and do nothing when it is null.
  if (simulate) simulatedCore_ = new CImageSensorDummyCore("fakeSensorCore", this);
}

// The driver's Standby no longer exists here. A driver that must park its chip does so in its own destructor.
CImageSensor::~CImageSensor() {
  // Deleting a null pointer has no effect, so real sensors need no test here.
  delete simulatedCore_;
  CImageSensor::Standby(true);
  _ffwFree(data_);
}

int CImageSensor::Info() const {
  CDeviceDriver::Info();
  // Multiplied as floats so that large totals cannot overflow an integer. A main clock of
  // 360,000,000 with totals of 4000 and 3000 gives 12,000,000 clocks per frame, printed as a rate
  // of 30.
  const float clocksPerFrame = static_cast<float>(totalH_) * static_cast<float>(totalV_);
  outputter_("  I2C: %p\n", static_cast<void*>(bus_));
  outputter_("  Main Clock: %d\n", mainClock_);
  outputter_("  TotalH: %d, microsecondPerHLine (us) %f\n", totalH_, lineTime_);
  outputter_("  TotalV: %d, OneFrameTime (us) %f\n", totalV_, FrameTimeGet());
  outputter_("  ReadOutTime (us): %f, VBlank (us) %f \n", ReadOutTimeGet(), FrameTimeGet() - ReadOutTimeGet());
  outputter_("  Frame rate %f, Sensor Temperature %d\n", Quotient(static_cast<float>(mainClock_), clocksPerFrame),
             temperature_);
  outputter_("  NVM data size: %d\n", dataSize_);
  outputter_("  numTestPatterns %d\n", numTestPatterns_);
  if (moduleInfo_.actuator.present) outputter_("  Actuator Id: %d\n", moduleInfo_.actuator.id);
  if (moduleInfo_.lens.present) outputter_("  Lens Id: %d\n", moduleInfo_.lens.id);
  if (moduleInfo_.ircf.present) outputter_("  IRFilter Id: %d\n", moduleInfo_.ircf.id);
  if (moduleInfo_.led.present) outputter_("  LED Id: %d\n", moduleInfo_.led.id);
  if (moduleInfo_.focus.present) outputter_("  Focus Id: %d\n", moduleInfo_.focus.id);
  return 0;
}

void CImageSensor::GetBasicModuleInfo(bool* hasFocus, bool* hasStrobe, eSensorType* type, bool* hasOis) const {
  *hasFocus = *hasStrobe = *hasOis = false;
  *type = SENSOR_TYPE_COLOR;
}

const sCImageSensorConfig* CImageSensor::CurrentConfigGet() const {
  // A negative index means that no configuration is selected. It must be caught before the cast,
  // which would turn -1 into a huge unsigned number.
  return configIndex_ < 0 ? nullptr : ConfigGet(static_cast<std::uint64_t>(configIndex_));
}

std::uint32_t CImageSensor::CreateNewConfig(std::uint8_t, std::uint16_t, std::uint16_t, std::uint16_t, std::uint16_t) {
  if (LogsErrors()) FFW_ERROR("%s: Custom sensor configuration not supported!\n", Name());
  return 0xFFFF'FFFF;
}

void CImageSensor::ImageDataRegionGet(std::uint64_t config, sBTRect* region) const {
  const sCImageSensorConfig* mode = ConfigGet(config);
  *region = mode ? sBTRect{0, 0, mode->outputWidth, mode->outputHeight} : sBTRect{};
}

std::uint32_t CImageSensor::PixelMaxValueGet(std::uint32_t config) const {
  const sCImageSensorConfig* mode = ConfigGet(config);
  // The count is used as a number of bits: 10 bits give 1024 - 1 = 1023. An unknown configuration
  // gives 0.
  return mode ? (1u << RawPixelCountGet(mode->pixelFormat)) - 1 : 0;
}

void CImageSensor::ReadOutOffsetGet(std::uint16_t* x, std::uint16_t* y, std::uint64_t config) const {
  // kCurrentConfig is a marker and not an index, so it has to be resolved before ConfigGet sees
  // it.
  const sCImageSensorConfig* mode = config == kCurrentConfig ? CurrentConfigGet() : ConfigGet(config);
  *x = mode ? mode->cropX : 0;
  *y = mode ? mode->cropY : 0;
}

std::uint32_t CImageSensor::ConfigBinningModeGet(std::uint32_t config) const {
  const sCImageSensorConfig* mode = ConfigGet(config);
  // Either direction is enough, so a mode binned only horizontally also answers 1.
  return mode && (mode->binH || mode->binV);
}

const sCImageSensorConfig* CImageSensor::ContextSensorConfigGet(std::uint32_t config,
                                                                eContextSwitchConfiguration) const {
  return ConfigGet(config);
}

std::uint32_t CImageSensor::IsContextSwitchRequired(eContextSwitchConfiguration, eContextSwitchConfiguration requested,
                                                    eContextSwitchConfiguration* used) {
  *used = requested;
  if (LogsErrors()) FFW_ERROR("%s: context switch not implemented|", Name());
  return kNoConfig;
}

int CImageSensor::ChargePumpFreqConfigSet(std::uint64_t index) {
  chargePumpFreqIndex_ = static_cast<std::uint16_t>(index);
  return 0;
}

int CImageSensor::MipiFreqConfigSet(std::uint64_t index) {
  // With a count of 3, indices 0 to 2 are accepted. Index 3 returns 1 and leaves the earlier
  // selection in place, and a count of 0 refuses everything.
  if (index >= mipiFreqCount_) return 1;
  mipiFreqIndex_ = static_cast<std::uint16_t>(index);
  return 0;
}

int CImageSensor::PixFreqConfigSet(std::uint64_t index) {
  if (index >= pixFreqCount_) return 1;
  pixFreqIndex_ = static_cast<std::uint16_t>(index);
  return 0;
}

int CImageSensor::CurrAgileFreqArraySet(std::uint32_t index, const std::uint32_t*, std::uint32_t) {
  // Compared as signed 64-bit numbers, so the index keeps its value and a negative count would
  // refuse every index.
  if (std::int64_t{index} >= agileFreqCount_) return 1;
  // Choosing the current index again must not overwrite the previous one. After 1, 2 and 2 again,
  // the previous index is still 1.
  if (index != agileFreqIndex_) agileFreqPrevious_ = agileFreqIndex_;
  agileFreqIndex_ = static_cast<std::uint16_t>(index);
  return 0;
}

int CImageSensor::LpdpLinkTraining() { return fastLinkTraining_ ? FastLinkTraining() : FullLinkTraining(); }

int CImageSensor::FastLinkTraining() {
  if (LogsErrors()) FFW_ERROR("Fast Link Training not supported.\n");
  return 1;
}

void CImageSensor::StreamingStartSimulate() {
  if (simulatedCore_) simulatedCore_->StreamingStart();
}

void CImageSensor::StreamingStopSimulate() {
  if (simulatedCore_) simulatedCore_->StreamingStop();
}

void CImageSensor::AttachSema(SemaphoreId frameStart, SemaphoreId frameEnd, SemaphoreId dmaDone) {
  if (simulatedCore_) simulatedCore_->AttachSema(frameStart, frameEnd, dmaDone);
}

int CImageSensor::AESettingsUpdate(std::uint16_t analogGain, std::uint32_t exposure, std::uint16_t digitalGain) {
  // The first failure ends the sequence and its code is returned. Updates made before it are not
  // undone, so the gain may be new while the exposure is still old.
  if (const int result = AnalogGainUpdate(analogGain)) return result;
  if (const int result = ExposureUpdate(exposure)) return result;
  return DigitalGainUpdate(digitalGain);
}

int CImageSensor::ExposureTimeUpdate(std::uint32_t microseconds) {
  // Converts microseconds to clocks. At 24,000,000 Hz, 10,000 us gives a product of
  // 240,000,000,000, which needs 64 bits, and then 240,000 clocks. Results too large for 32 bits
  // are limited instead of wrapping.
  return ExposureUpdate(Saturate<std::uint32_t>(std::uint64_t{mainClock_} * microseconds / kMicrosecondsPerSecond));
}

std::uint32_t CImageSensor::SensorShutterValueQuery(std::uint32_t exposure) const {
  // Exposure is set in whole lines and never below one. With 4000 clocks per line, 8000 stays
  // 8000, while 0 becomes 4000.
  return std::max(Quotient(exposure, totalH_), 1u) * totalH_;
}

std::uint32_t CImageSensor::MinEITGet(std::uint32_t config) const {
  const sCImageSensorConfig* mode = ConfigGet(config);
  return mode ? mode->lineLength : 0;
}

std::uint32_t CImageSensor::MaxIntegrationTimeGet(std::uint32_t config) const {
  const sCImageSensorConfig* mode = ConfigGet(config);
  // The frame rate is in fixed point, so the scale has to be in the dividend too. With kUnity at
  // 256, a rate of 2560, or 10 frames per second, gives 100,000 us.
  return mode ? Quotient(kUnity * kMicrosecondsPerSecond, mode->minFrameRate) : 0;
}

std::uint32_t CImageSensor::GetMinVSizeForBracketing() const {
  const sCImageSensorConfig* mode = CurrentConfigGet();
  return mode ? mode->frameLength : 0;
}

float CImageSensor::MinFrameTimeGet() const {
  // The qualified call bypasses any driver override, so the result rests on the mode's own frame
  // length.
  return static_cast<float>(CImageSensor::GetMinVSizeForBracketing()) * lineTime_;
}

float CImageSensor::ReadOutTimeGet() const {
  const sCImageSensorConfig* mode = CurrentConfigGet();
  return mode ? mode->outputHeight * lineTime_ : 0;
}

int CImageSensor::UpdateHdrWB(std::uint16_t red, std::uint16_t blue) {
  // Red goes in the upper half and blue in the lower: 0x0120 and 0x0180 become 0x01200180.
  hdrWhiteBalance_ = std::uint32_t{red} << 16 | blue;
  return 0;
}

// The bits that a mode has beyond ten are the room for the ratio.
int CImageSensor::UpdateHdrRatio(std::uint16_t ratio) {
  // Outside an HDR mode the request is dropped but still reported as success. The test also
  // ensures that a configuration is selected before it is dereferenced below.
  if (configIndex_ < 0 || !IsHDRConfiguration(static_cast<std::uint32_t>(configIndex_))) return 0;
  // A 12-bit mode gives 4096 / 4 = 1024, which is a ratio of 4.0 in 8.8 fixed point, and a 10-bit
  // mode gives 256, or 1.0.
  const std::uint32_t limit = (1u << RawPixelCountGet(CurrentConfigGet()->pixelFormat)) / 4;
  hdrRatioRequested_ = static_cast<std::uint16_t>(std::min<std::uint32_t>(ratio, limit));
  return 0;
}

std::uint16_t CImageSensor::HdrRatioGet() const {
  // Returns the applied ratio, not the one UpdateHdrRatio stored, so a new request does not show
  // here by itself.
  return configIndex_ >= 0 && IsHDRConfiguration(static_cast<std::uint32_t>(configIndex_)) ? hdrRatioApplied_ : kUnity;
}

void CImageSensor::HDRConfigGet(std::uint32_t config, std::uint32_t, sSensorHDRInfo* info) const {
  const sCImageSensorConfig* mode = ConfigGet(config);
  // Used for both saturation and range, since without a ratio above one the range ends at the
  // pixel maximum.
  const std::uint32_t white = PixelMaxValueGet(config);
  *info = {.kind = 0,
           .ratio = kUnity,
           .blackLevel = mode ? mode->blackLevel : std::uint16_t{0},
           .saturation = white,
           .range = white};
}

// Succeeds with an empty description, so callers must look at its contents and not only at the
// result.
int CImageSensor::PDAFInfoGet(std::uint32_t, PDAF::Sensor* description) const {
  *description = {};
  return 0;
}

void CImageSensor::ReadBlackLevel(int* image, int* second, bool, bool, bool) {
  std::fill_n(image, kBlackLevelValues, 0);
  std::fill_n(second, kBlackLevelValues, 0);
}

void CImageSensor::ReadEVMBlackLevel(int* values, bool, bool) { std::fill_n(values, kBlackLevelValues, 0); }
