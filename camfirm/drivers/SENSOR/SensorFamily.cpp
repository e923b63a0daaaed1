#include "camfirm/drivers/SENSOR/SensorFamily.h"

#include <algorithm>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace SensorFamily {

void PowerSequenceRun(std::span<const PowerStep> steps, const sPowerRailInfo& rails, bool on) {
  for (const PowerStep& step : steps) {
    const bool switches = step.rail != PowerStep::kOnlyWait;
    if (switches && rails.gpio[step.rail] == sPowerRailInfo::kNone) continue;
    if (step.beforeMs) ISP_delay(0, step.beforeMs);
    if (switches) CSystemConfigurator::instance->GpioSet(rails.gpio[step.rail], on);
    if (step.afterMs) ISP_delay(0, step.afterMs);
  }
}

bool Answers(const Model& model, CSMBusController* bus, std::uint64_t channel, sPowerRailInfo* rails) {
  *rails = {};
  if (const auto* description =
          CPowerSupply::instance ? CPowerSupply::instance->GetPowerRail(channel, RAIL_SENSOR) : nullptr) {
    CPowerSupply::PowerRailMapping(description, rails);
    PowerSequenceRun(model.powerOn, *rails, true);
  }
  std::uint8_t identity[2];
  if (bus->ReadRegisters(model.address, kIdentity, identity, sizeof identity) != BUS_OK) {
    bus->ErrorCountAdd(-1);
    return false;
  }
  CLogger::Print("IMX%x:%s ID: 0x%02X%02X ch %zu\n", model.id, "IsAttached", identity[0], identity[1], channel);
  if ((identity[0] << 8 | identity[1]) != model.id) return false;
  if (NvmPageLoad(bus, model.address, 0)) return true;
  const char* const kLogSource = model.logSource;
  FFW_ERROR("Sensor NVM Data not accessible\n");
  return false;
}

bool NvmPageLoad(CSMBusController* bus, std::uint16_t address, std::uint8_t page) {
  std::uint8_t status = 0;
  return bus->Write(address, kNvmPage, page, kBusDefaultTimeout) == BUS_OK &&
         bus->Write(address, kNvmLoad, std::uint8_t{1}, kBusDefaultTimeout) == BUS_OK &&
         bus->ReadRegisters(address, kNvmStatus, &status, 1) == BUS_OK && (status & 1);
}

std::uint32_t AnalogGainCode(std::uint16_t& gain) {
  constexpr std::uint32_t kUnity = CImageSensor::kUnity, kMaxCode = 224;
  const auto gainOf = [](std::uint32_t code) { return kUnity * kUnity / (kUnity - code); };
  const std::uint32_t request = std::max<std::uint32_t>(gain, kUnity);
  std::uint32_t code = std::min(kUnity - kUnity * kUnity / request, kMaxCode);
  if (request < gainOf(code) && code != 1) --code;
  gain = static_cast<std::uint16_t>(gainOf(code));
  return code;
}

std::uint32_t TimerClock(std::uint32_t linkWord) {
  const std::uint32_t source = linkWord >> 24;
  const std::uint32_t base = source == 1 || source == 2 ? 1'056'000'000 : 1'600'000'000;
  return Quotient(Quotient(base, linkWord >> 8 & 0xFF), linkWord & 0xFF);
}

}  // namespace SensorFamily

using namespace SensorFamily;

CImageSensorFamily::CImageSensorFamily(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData, bool fake, const Model& model)
    : CImageSensor(name, parent, 0, bus, model.address, deviceData, fake), model_(model), modes_(model.modes) {
  configCount_ = static_cast<std::uint16_t>(modes_.size());
  data_ = static_cast<std::uint8_t*>(_ffwCalloc(model.nvmBytes, 1));
  dataSize_ = data_ ? model.nvmBytes : 0;
  if (deviceData) std::copy_n(deviceData->Data(), std::min(dataSize_, +deviceData->length), data_);
}

const sCImageSensorConfig* CImageSensorFamily::ConfigGet(std::uint64_t config) const {
  return &modes_[config < modes_.size() ? config : 0];
}

bool CImageSensorFamily::ModeTake(std::uint64_t config) {
  const char* const kLogSource = model_.logSource;
  if (config >= modes_.size()) {
    if (LogsErrors()) FFW_ERROR("%s: there is no configuration %zu\n", Name(), config);
    return false;
  }
  const sCImageSensorConfig& mode = modes_[config];
  configIndex_ = static_cast<std::int16_t>(config);
  totalH_ = static_cast<std::uint16_t>(mode.lineLength);
  totalV_ = mode.frameLength;
  mainClock_ = mode.pixelClock;
  lineTime_ = static_cast<float>(totalH_) * 1e6f / static_cast<float>(mainClock_);
  timerClock_ = TimerClock(mode.linkWord);
  std::ranges::fill(gainCodes_, kNoGainCode);
  return true;
}

void CImageSensorFamily::InfoFill(sCImageSensorInfo* info) const {
  *info = {.busAddress = deviceAddress_,
           .sensorKind = 9,
           .firstPixel = 1,
           .maxAnalogGain = 8 * kUnity,
           .maxFrameTime = Quotient(kUnity * 1'000'000u, Mode().minFrameRate),
           .module = moduleInfo_};
}

void CImageSensorFamily::RevisionRead() {
  const std::uint32_t revision = RegisterRead(kRevision, 1) & 0x0F;
  moduleInfo_.sensorVersion = static_cast<std::uint16_t>(RegisterRead(kFabCode, 1) << 8 | revision);
}

float CImageSensorFamily::TemperatureRead(const Thermometer& thermometer) {
  constexpr double kRangeDegrees = 105;
  if (!streaming_ && !measuresAtRest_) return temperatureReading_;
  std::uint8_t read[2] = {};
  if (RegistersRead(thermometer.reading, std::end(read) - thermometer.bytes, thermometer.bytes) == BUS_OK)
    temperatureReading_ =
        static_cast<float>((read[0] << 8 | read[1]) * kRangeDegrees / thermometer.fullScale) + thermometer.atZero;
  RegOneByteUpdate(thermometer.restart, 1);
  return temperatureReading_;
}

std::uint32_t CImageSensorFamily::ExposureLines(std::uint32_t exposure) const {
  return Quotient(exposure - std::min(exposure, FineIntegrationGet(configIndex_)), totalH_);
}

std::uint32_t CImageSensorFamily::IntegrationLines(std::uint32_t exposure, std::uint32_t frameLines,
                                                   std::uint32_t least) const {
  const std::uint32_t limit = frameLines - std::min<std::uint32_t>(frameLines, integrationMargin_);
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
  for (const sSensorRegister& byte : bytes) RegOneByteUpdate(byte.address, static_cast<std::uint8_t>(byte.value));
}

void CImageSensorFamily::RegistersQueue(std::initializer_list<sSensorRegister> bytes) {
  for (const sSensorRegister& byte : bytes) OneByteUpdateQueue(byte.address, static_cast<std::uint8_t>(byte.value));
}

int CImageSensorFamily::Queue(std::uint16_t reg, std::uint32_t value, std::size_t bytes) {
  if (logsWrites_) EventLog(EVT_I2C_WRITE, reg, value);
  return bus_->EnqueueQuickWrite(deviceAddress_, reg, 2, value, bytes, kBusDefaultTimeout);
}

int CImageSensorFamily::TriggerInBlanking(eDeviceI2CUpdateType kind) { return bus_->Trigger(true, kind, 0); }

int CImageSensorFamily::RegistersRead(std::uint16_t reg, std::uint8_t* out, std::size_t length) {
  return bus_->ReadRegisters(deviceAddress_, reg, out, length);
}

std::uint32_t CImageSensorFamily::RegisterRead(std::uint16_t reg, std::size_t bytes) {
  std::uint8_t read[sizeof(std::uint32_t)];
  std::uint32_t value = 0;
  if (RegistersRead(reg, read, bytes) != BUS_OK) return 0;
  for (std::size_t i = 0; i < bytes; ++i) value = value << 8 | read[i];
  return value;
}

void CImageSensorFamily::NvmRead(std::uint32_t offset, std::uint32_t length) {
  const std::uint32_t transfer = offset == 0 && length % kNvmPageBytes == 0 ? kNvmPageBytes : 4;
  const std::uint64_t end = std::min<std::uint64_t>(std::uint64_t{offset} + length, dataSize_);
  for (std::uint64_t position = offset; position < end;) {
    const std::uint32_t inPage = position % kNvmPageBytes;
    if (inPage == 0 || position == offset)
      NvmPageLoad(bus_, deviceAddress_, static_cast<std::uint8_t>(position / kNvmPageBytes));
    const auto bytes = std::min<std::uint64_t>({transfer, kNvmPageBytes - inPage, end - position});
    RegistersRead(static_cast<std::uint16_t>(kNvmData + inPage), data_ + position, bytes);
    position += bytes;
  }
  if (offset == 0 && length == dataSize_) nvmCached_ = true;
}
