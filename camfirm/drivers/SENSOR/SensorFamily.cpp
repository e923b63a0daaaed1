/*
 * Carries out what the main family's drivers have in common, steered by the constants in each
 * driver's Model. The free functions power and identify a chip before a driver object exists, and
 * the probe templates call them in that order. The class then keeps the current mode's timing,
 * which ModeTake sets and the frame length and exposure calculations read. Register writes either
 * go out at once or are queued until a trigger sends them together. NvmRead fills the image of the
 * module's memory, from which drivers take calibration data.
 */
#include "camfirm/drivers/SENSOR/SensorFamily.h"

#include <algorithm>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/Platform.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace SensorFamily {

void PowerSequenceRun(std::span<const PowerStep> steps, const sPowerRailInfo& rails, bool on) {
  for (const PowerStep& step : steps) {
    // A step that only waits has the rail -1, so it must be told apart before the rail is used as
    // an index.
    const bool switches = step.rail != PowerStep::kOnlyWait;
    if (switches && rails.gpio[step.rail] == sPowerRailInfo::kNone) continue;
    if (step.beforeMs) ISP_delay(0, step.beforeMs);
    if (switches) CSystemConfigurator::instance->GpioSet(rails.gpio[step.rail], on);
    if (step.afterMs) ISP_delay(0, step.afterMs);
  }
}

sPowerRailInfo ProbePowerOn(const Model& model, std::uint64_t channel) {
  sPowerRailInfo rails;
  if (model.probePower == ProbePower::kNone) return rails;
  const auto* description =
      CPowerSupply::instance ? CPowerSupply::instance->GetPowerRail(channel, RAIL_SENSOR) : nullptr;
  if (description) CPowerSupply::PowerRailMapping(description, &rails);
  // With kAlways the sequence runs even without a description. The rails are then absent, so just
  // the steps that only wait have an effect.
  if (description || model.probePower == ProbePower::kAlways) PowerSequenceRun(model.powerOn, rails, true);
  return rails;
}

std::optional<std::uint16_t> IdentityRead(const Model& model, CSMBusController* bus) {
  Nvm::BeU16 identity = {};
  if (bus->ReadRegisters(model.address, kIdentity, identity.bytes, sizeof identity) == BUS_OK) return identity;
  // Makes up for the failed read, since an absent sensor is a normal outcome of a probe.
  bus->ErrorCountAdd(-1);
  return std::nullopt;
}

bool NVMDataAccessible(const Model& model, CSMBusController* bus) {
  // Loading page 0 serves as the test, and none of its data is read here.
  if (NvmPageLoad(bus, model.address, 0)) return true;
  const char* const kLogSource = model.logSource;
  FFW_ERROR("Sensor NVM Data not accessible\n");
  return false;
}

void RegisterSetPrint(const char* name, std::uint32_t configurationCode, std::uint32_t version, std::uint32_t list) {
  // Version 0x010203 prints as 1.2.3. The major number is not masked, so higher bits would show up
  // in it.
  CLogger::Print("%s C%04X Config FW Ver: %x.%x.%x, Cfg#: %d\n", name, configurationCode, version >> 16,
                 version >> 8 & 0xFF, version & 0xFF, list);
}

bool NvmPageLoad(CSMBusController* bus, std::uint16_t address, std::uint8_t page) {
  std::uint8_t status = 0;
  // The page must be selected before it is loaded, and the status is meaningful only after that.
  // The first bus failure ends the chain. The status is read once, without waiting for the ready
  // bit.
  return bus->Write(address, kNvmPage, page, kBusDefaultTimeout) == BUS_OK &&
         bus->Write(address, kNvmLoad, std::uint8_t{1}, kBusDefaultTimeout) == BUS_OK &&
         bus->ReadRegisters(address, kNvmStatus, &status, 1) == BUS_OK && (status & 1);
}

bool CorrectionIsSwitchedOff(std::uint32_t chip, std::uint32_t flag) {
  const std::uint32_t flags = BootArgOrZero(0);
  if (flags & flag) CLogger::Print("ECC_OFF camFWArg0 (%x): 0x%x\n", chip, flags);
  return flags & flag;
}

std::uint32_t AnalogGainCode(std::uint16_t& gain) {
  constexpr std::uint32_t kUnity = CImageSensor::kUnity, kMaxCode = 224;
  // The division rounds down, so the gain written back can be slightly below the exact one.
  const auto gainOf = [](std::uint32_t code) { return kUnity * kUnity / (kUnity - code); };
  const std::uint32_t request = std::max<std::uint32_t>(gain, kUnity);
  // The inner division rounds down, which can make the code one too high but not more. A request
  // of 384 (1.5) gives 256 - 170 = 86, whose gain of 385 is too much, so the next line takes 85
  // with a gain of 383. The largest code, 224, gives 65536 / 32 = 2048, a gain of 8.
  std::uint32_t code = std::min(kUnity - kUnity * kUnity / request, kMaxCode);
  if (request < gainOf(code) && code != 1) --code;
  gain = static_cast<std::uint16_t>(gainOf(code));
  return code;
}

std::uint32_t TimerClock(std::uint32_t linkWord) {
  // The top byte picks the base clock and the two lowest bytes are divisors. 0x01000B04 gives 1056
  // MHz / 11 / 4 = 24 MHz.
  const std::uint32_t source = linkWord >> 24;
  const std::uint32_t base = source == 1 || source == 2 ? 1'056'000'000 : 1'600'000'000;
  return Quotient(Quotient(base, linkWord >> 8 & 0xFF), linkWord & 0xFF);
}

}  // namespace SensorFamily

using namespace SensorFamily;

// The model is kept by reference, so it has to outlive the driver.
CImageSensorFamily::CImageSensorFamily(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData, bool fake, const Model& model)
    : CImageSensor(name, parent, 0, bus, model.address, deviceData, fake), model_(model) {
  configCount_ = static_cast<std::uint16_t>(model.modes.size());
  data_ = static_cast<std::uint8_t*>(_ffwCalloc(model.nvmBytes, 1));
  // If the allocation fails the image has size 0, and the copy below and NvmRead then transfer
  // nothing.
  dataSize_ = data_ ? model.nvmBytes : 0;
  // Longer host data is cut to the image, and shorter data leaves zeros behind it. The unary plus
  // passes std::min a plain value instead of a reference to the record's field.
  if (deviceData) std::copy_n(deviceData->Data(), std::min(dataSize_, +deviceData->length), data_);
}

const sCImageSensorConfig* CImageSensorFamily::ConfigGet(std::uint64_t config) const {
  // A negative index turns into a huge unsigned number and so also ends at mode 0.
  return &Modes()[config < Modes().size() ? config : 0];
}

bool CImageSensorFamily::ModeTake(std::uint64_t config) {
  const char* const kLogSource = model_.logSource;
  if (config >= Modes().size()) {
    if (LogsErrors()) FFW_ERROR("%s: there is no configuration %zu\n", Name(), config);
    return false;
  }
  const sCImageSensorConfig& mode = Modes()[config];
  configIndex_ = static_cast<std::int16_t>(config);
  totalH_ = static_cast<std::uint16_t>(mode.lineLength);
  totalV_ = mode.frameLength;
  mainClock_ = mode.pixelClock;
  // In microseconds, from the two values just set: 4000 clocks at 400 MHz are 10 µs.
  lineTime_ = static_cast<float>(totalH_) * 1e6f / static_cast<float>(mainClock_);
  timerClock_ = TimerClock(mode.linkWord);
  // The codes held so far are forgotten. The marker 0xFFFF lies above the largest analogue code,
  // 224, so it cannot be taken for a real one.
  std::ranges::fill(gainCodes_, kNoGainCode);
  return true;
}

std::uint16_t CImageSensorFamily::FrameRateClamp(std::uint16_t rate) const {
  return Clamp(rate, Mode().minFrameRate, Mode().maxFrameRate);
}

std::uint32_t CImageSensorFamily::FrameLengthAt(std::uint16_t rate) const {
  // The rate is 8.8 fixed point, hence the factor kUnity. At 400 MHz, 4000 clocks a line and 25
  // frames a second (6400) the frame has 4000 lines. The product needs 64 bits.
  return static_cast<std::uint32_t>(Quotient(std::uint64_t{mainClock_} * kUnity, std::uint64_t{totalH_} * rate));
}

// An inverse factor of 256 sets the gain factor to 256, and 64 sets it to 1024. Another value
// leaves the factor as it was but still selects mode 1.
int CImageSensorFamily::BinningGainSet(std::uint16_t inverseFactor) {
  constexpr std::uint16_t kQuarter = kUnity / 4;
  if (inverseFactor == kUnity) inverseBinningGainFactor_ = kUnity;
  if (inverseFactor == kQuarter) inverseBinningGainFactor_ = 4 * kUnity;
  binningGainMode_ = inverseFactor == kQuarter ? 2 : 1;
  return 0;
}

ModeGeometry CImageSensorFamily::GeometryOf(std::uint32_t config) const {
  // Falls back to window 0, so Windows() must not be empty here. StaticDefectTableGet makes sure
  // of that before its call.
  const ReadOutWindow& window = Windows()[config < Windows().size() ? config : 0];
  return {{window.xStart, window.yStart}, *ConfigGet(config), {window.digitalCropX, window.digitalCropY}};
}

void CImageSensorFamily::StaticDefectTableGet(std::uint32_t config, sCImageSensorStaticDefecTableInfo* info,
                                              std::uint32_t* count, sCIspStaticDPCData* entries) const {
  CImageSensor::StaticDefectTableGet(config, info, count, entries);
  // A mode that lacks an entry in either table keeps what the base class has reported.
  if (config >= std::min(Modes().size(), Windows().size())) return;
  const std::uint32_t made = defects_.TableMake(GeometryOf(config), info, entries, rowMarker_);
  if (count) *count = made;
}

void CImageSensorFamily::SensorDigitalCropGet(std::uint16_t* x, std::uint16_t* y) const {
  const char* const kLogSource = model_.logSource;
  // The cast makes a negative index too large as well, so it counts as unknown.
  const bool known = static_cast<std::size_t>(configIndex_) < Windows().size();
  // A driver without any windows is a normal case and logs nothing.
  if (!known && !Windows().empty() && LogsErrors())
    FFW_ERROR("Sensor readout info not available (confg = %d)!", configIndex_);
  *x = known ? Windows()[configIndex_].digitalCropX : 0;
  *y = known ? Windows()[configIndex_].digitalCropY : 0;
}

void CImageSensorFamily::InfoGet(sCImageSensorInfo* info) const {
  // A lowest rate of 10 frames a second, 2560 in 8.8 fixed point, gives a longest frame of 100000
  // µs.
  constexpr std::uint32_t kSecond = 1'000'000;  // µs
  const InfoWords& words = model_.info;
  *info = {.busAddress = deviceAddress_,
           .busSpeed = words.busSpeed,
           .sensorKind = words.sensorKind,
           .firstPixel = words.firstPixel,
           .maxAnalogGain = 8 * kUnity,
           .maxFrameTime = words.frameTimeOfMode ? Quotient(kUnity * kSecond, Mode().minFrameRate) : kSecond,
           .module = moduleInfo_,
           .widthRegister = words.widthRegister,
           .modeRegister = words.modeRegister};
}

void CImageSensorFamily::RevisionRead() {
  const std::uint32_t revision = RegisterRead(kRevision, 1) & 0x0F;
  // The fab code goes into the high byte, and Revision() takes the low one. Codes 0x12 and 0x23
  // are stored as 0x1203. A failed read counts as 0.
  moduleInfo_.sensorVersion = static_cast<std::uint16_t>(RegisterRead(kFabCode, 1) << 8 | revision);
}

float CImageSensorFamily::TemperatureRead(const Thermometer& thermometer) {
  if (!streaming_ && !measuresAtRest_) return temperatureReading_;
  TemperatureTake(thermometer);
  // The restart comes after the reading, so the next call finds a new measurement. It is also sent
  // if the reading failed.
  RegOneByteUpdate(thermometer.restart, 1);
  return temperatureReading_;
}

void CImageSensorFamily::TemperatureTake(const Thermometer& thermometer) {
  // A reading of one byte goes into the second place and leaves the high byte 0, so both sizes
  // combine the same way. More than two bytes would not fit.
  std::uint8_t read[2] = {};
  if (RegistersRead(thermometer.reading, std::end(read) - thermometer.bytes, thermometer.bytes) == BUS_OK)
    TemperatureStore(thermometer, read[0] << 8 | read[1]);
}

void CImageSensorFamily::TemperatureStore(const Thermometer& thermometer, std::uint32_t reading) {
  constexpr double kRangeDegrees = 105;
  // A reading of 100 with a full scale of 210 is 50 degrees above `atZero`. The constant is a
  // double, so the product cannot overflow.
  temperatureReading_ = static_cast<float>(reading * kRangeDegrees / thermometer.fullScale) + thermometer.atZero;
}

std::uint32_t CImageSensorFamily::ExposureLines(std::uint32_t exposure) const {
  // The exposure counts pixel clocks. With a fine part of 500 and lines of 4000, an exposure of
  // 40500 is 10 lines. The inner minimum keeps a shorter exposure from wrapping below zero.
  return Quotient(exposure - std::min(exposure, FineIntegrationGet(configIndex_)), totalH_);
}

std::uint32_t CImageSensorFamily::IntegrationLines(std::uint32_t exposure, std::uint32_t frameLines,
                                                   std::uint32_t least) const {
  // A frame shorter than the margin gives a limit of 0 instead of wrapping.
  const std::uint32_t limit = frameLines - std::min<std::uint32_t>(frameLines, integrationMargin_);
  // `least` is applied last and so wins over the limit.
  return std::max(std::min(ExposureLines(exposure), limit), least);
}

int CImageSensorFamily::RegOneByteUpdate(std::uint16_t reg, std::uint8_t value) {
  if (logsWrites_) EventLog(EVT_I2C_WRITE, reg, value);
  return bus_->Write(deviceAddress_, reg, value, kBusDefaultTimeout);
}

int CImageSensorFamily::RegOneWordUpdate(std::uint16_t reg, std::uint16_t value) {
  if (logsWrites_) EventLog(EVT_I2C_WRITE, reg, value);
  return bus_->Write(deviceAddress_, reg, value, kBusDefaultTimeout);
}

void CImageSensorFamily::RegistersUpdate(std::initializer_list<sSensorRegister> bytes) {
  // The results of the single writes are dropped, so a caller does not learn of a failure.
  for (const sSensorRegister& byte : bytes) RegOneByteUpdate(byte.address, static_cast<std::uint8_t>(byte.value));
}

void CImageSensorFamily::MakerRegistersOpen() {
  // 0x30EB takes two values in a row, so these must stay separate writes in this order.
  RegistersUpdate({{0x30EB, 0x05}, {0x30EB, 0x0C}, {0x300A, 0xFF}, {0x300B, 0xFF}});
}

void CImageSensorFamily::TestColorSet(std::uint32_t pattern) {
  static constexpr std::uint16_t kSolidColors[][4] = {
      {512, 512, 512, 512}, {1023, 0, 0, 0}, {0, 1023, 0, 1023}, {0, 0, 1023, 0}};
  // `pattern` must be 1 to 4, because it is used as an index without a check. Each colour is a
  // word, so the registers are two apart.
  for (int i = 0; i < 4; ++i) RegOneWordUpdate(kTestColors + 2 * i, kSolidColors[pattern - 1][i]);
}

void CImageSensorFamily::RegistersQueue(std::initializer_list<sSensorRegister> bytes) {
  for (const sSensorRegister& byte : bytes) OneByteUpdateQueue(byte.address, static_cast<std::uint8_t>(byte.value));
}

int CImageSensorFamily::Queue(std::uint16_t reg, std::uint32_t value, std::size_t bytes) {
  // The event is logged when the write is queued, so the log also has writes that a trigger later
  // drops.
  if (logsWrites_) EventLog(EVT_I2C_WRITE, reg, value);
  return bus_->EnqueueQuickWrite(deviceAddress_, reg, 2, value, bytes, kBusDefaultTimeout);
}

int CImageSensorFamily::TriggerInBlanking(eDeviceI2CUpdateType kind) { return bus_->Trigger(true, kind, 0); }

int CImageSensorFamily::FrameLengthTrigger(eDeviceI2CUpdateType kind, std::uint32_t totalV) {
  const int result = TriggerInBlanking(kind);
  // If the update was dropped the sensor still runs with the old frame length, and totalV_ has to
  // go on matching it.
  if (result == BUS_OK) totalV_ = totalV;
  return result;
}

int CImageSensorFamily::RegistersRead(std::uint16_t reg, std::uint8_t* out, std::size_t length) {
  return bus_->ReadRegisters(deviceAddress_, reg, out, length);
}

std::uint32_t CImageSensorFamily::RegisterRead(std::uint16_t reg, std::size_t bytes) {
  std::uint8_t read[sizeof(std::uint32_t)] = {};
  std::uint32_t value = 0;
  // A failure looks the same as a register that holds 0. At most four bytes fit.
  if (RegistersRead(reg, read, bytes) != BUS_OK) return 0;
  for (std::size_t i = 0; i < bytes; ++i) value = value << 8 | read[i];
  return value;
}

bool CImageSensorFamily::NvmRead(std::uint32_t offset, std::uint32_t length) {
  using enum NvmPaging;
  const NvmPaging paging = model_.paging;
  const bool wholePages = offset == 0 && length % kNvmPageBytes == 0 && paging != kSelectOnlyByWords;
  const std::uint32_t transfer = wholePages ? kNvmPageBytes : 4;
  // The sum is formed in 64 bits so that a large offset and length cannot wrap past the image's
  // end.
  const std::uint64_t end = std::min<std::uint64_t>(std::uint64_t{offset} + length, dataSize_);
  // Only a request for exactly the whole image can mark it as cached.
  bool complete = offset == 0 && length == dataSize_;
  for (std::uint64_t position = offset; position < end;) {
    const std::uint32_t inPage = position % kNvmPageBytes;
    // A page is selected at the start, even in its middle, and again at each page boundary.
    if (inPage == 0 || position == offset) {
      const auto page = static_cast<std::uint8_t>(position / kNvmPageBytes);
      if (paging == kSelectOnly || paging == kSelectOnlyByWords)
        RegOneByteUpdate(kNvmPage, page);
      else if (!NvmPageLoad(bus_, deviceAddress_, page) && paging == kStopAtBadPage)
        return false;
    }
    // No transfer crosses a page. Ten bytes from offset 62 are read as 2 from page 0 and then 4
    // and 4 from page 1.
    const auto bytes = std::min<std::uint64_t>({transfer, kNvmPageBytes - inPage, end - position});
    // A failed transfer does not end the loop, but it keeps the image from counting as cached.
    complete &= RegistersRead(static_cast<std::uint16_t>(kNvmData + inPage), data_ + position, bytes) == BUS_OK;
    position += bytes;
  }
  nvmCached_ |= complete;
  return true;
}
