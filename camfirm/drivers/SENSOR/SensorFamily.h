#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>

#include "camfirm/bases/CImageSensor.h"
#include "camfirm/drivers/NVMParser/NvmBytes.h"
#include "camfirm/drivers/SENSOR/ModeGeometry.h"

// Rules that the sensors of the main family share, as far as they need no driver object.
namespace SensorFamily {

enum Register : std::uint16_t {
  kIdentity = 0x0000,
  kFabCode = 0x0002,
  kRevision = 0x0008,
  kFrameCounter = 0x0018,
  kModeSelect = 0x0100,
  kSoftwareReset = 0x0103,
  kNvmLoad = 0x3200,
  kNvmStatus = 0x3201,
  kNvmPage = 0x3202,
  kNvmData = 0x3204,
  kNvmCorrection = 0x3300,
};

inline constexpr std::uint32_t kNvmPageBytes = 64;

// One step of a power sequence: a wait, a rail's GPIO, and another wait. A rail that is absent is skipped with its
// waits.
struct PowerStep {
  static constexpr int kOnlyWait = -1;

  int rail;  // index into sPowerRailInfo
  std::uint8_t beforeMs = 0;
  std::uint8_t afterMs = 0;
};
void PowerSequenceRun(std::span<const PowerStep> steps, const sPowerRailInfo& rails, bool on);

// What every driver says about its chip.
struct Model {
  std::uint16_t id;       // the chip's number, which is also its identity registers' value
  std::uint16_t address;  // on the bus
  const char* logSource;
  std::span<const sCImageSensorConfig> modes;  // at least one
  std::uint32_t nvmBytes;
  std::span<const PowerStep> powerOn, powerOff;
  bool ignoresModuleId = false;  // It is probed even if the host's module data is for another chip.
};

// Powers the sensor if the supply leaves that to the driver, and checks its identity and that its memory answers. If
// the supply switches the rails itself, they are left absent.
bool Answers(const Model& model, CSMBusController* bus, std::uint64_t channel, sPowerRailInfo* rails);

// The probe of a driver that needs no more than that. The sensor stays powered only if a driver is returned.
template <typename Driver>
CImageSensor* Probe(const Model& model, CSMBusController* bus, const char* name, CObject* parent,
                    const sSensorModuleDeviceData* deviceData, std::uint64_t channel) {
  if (!model.ignoresModuleId && deviceData && deviceData->sensorId != 0 && deviceData->sensorId != model.id)
    return nullptr;
  sPowerRailInfo rails;
  Driver* driver = Answers(model, bus, channel, &rails) ? new Driver(name, parent, bus, deviceData, false) : nullptr;
  if (!driver) {
    PowerSequenceRun(model.powerOff, rails, false);
    return nullptr;
  }
  driver->AuxWordSet(channel);
  driver->PowerRailUpdate(&rails);
  return driver;
}

// Selects and loads a page of the module's memory. Returns whether the sensor reports it ready.
bool NvmPageLoad(CSMBusController* bus, std::uint16_t address, std::uint8_t page);

// The code of the largest analogue gain, 256 / (256 - code), that does not exceed the request. The gain is 8.8 fixed
// point, is taken as at least 1 and at most 8, and is replaced by that of the code.
std::uint32_t AnalogGainCode(std::uint16_t& gain);

// The clock of the sensor's timers in Hz, from a mode's link word.
std::uint32_t TimerClock(std::uint32_t linkWord);

}  // namespace SensorFamily

// The base of the main family's drivers: register access, the table of modes and the image of the module's memory.
class CImageSensorFamily : public CImageSensor {
 public:
  std::uint32_t IDGet() const override { return model_.id; }
  void PowerOn() override { SensorFamily::PowerSequenceRun(model_.powerOn, powerRails_, true); }
  void PowerOff() override { SensorFamily::PowerSequenceRun(model_.powerOff, powerRails_, false); }
  const sCImageSensorConfig* ConfigGet(std::uint64_t config) const override;  // mode 0 for one beyond the table
  std::uint32_t SensorAnalogGainQuery(std::uint16_t& gain) const override { return SensorFamily::AnalogGainCode(gain); }
  std::uint32_t GetFrameCount() override { return RegisterRead(SensorFamily::kFrameCounter, 1); }

 protected:
  static constexpr std::uint32_t kNoGainCode = 0xFFFF;

  // A reading of `bytes` runs from `atZero` to 105 degrees more at `fullScale`.
  struct Thermometer {
    std::uint16_t reading, restart;  // registers
    std::uint8_t bytes;
    std::uint16_t fullScale;
    float atZero;  // °C
  };

  // The image starts as a copy of the host's module data, if there is any.
  CImageSensorFamily(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData, bool fake, const SensorFamily::Model& model);

  // Takes the timing of a mode. One beyond the table is logged and changes nothing.
  bool ModeTake(std::uint64_t config);
  const sCImageSensorConfig& Mode() const { return *ConfigGet(configIndex_); }
  // Everything but the bus speed, the two registers and the type, which are the driver's.
  void InfoFill(sCImageSensorInfo* info) const;

  void RevisionRead();
  std::uint8_t Revision() const { return moduleInfo_.sensorVersion & 0xFF; }
  // Reads only while the sensor streams or is told to measure at rest. Otherwise, or if the bus fails, the last reading
  // stays.
  float TemperatureRead(const Thermometer& thermometer);

  // The whole lines of an exposure in the current mode, and the same limited to what fits into `frameLines` with the
  // margin, but at least `least`.
  std::uint32_t ExposureLines(std::uint32_t exposure) const;
  std::uint32_t IntegrationLines(std::uint32_t exposure, std::uint32_t frameLines, std::uint32_t least) const;

  // For the getters and setters of calibration records. Returns 1 if either is missing.
  template <typename Record>
  static int RecordCopy(Record* to, const Record* from) {
    if (!to || !from) return 1;
    *to = *from;
    return 0;
  }

  // Values of several bytes go high byte first to consecutive registers. Writes log event 5 if `logsWrites_` is set.
  int RegOneByteUpdate(std::uint16_t reg, std::uint8_t value);
  int RegOneWordUpdate(std::uint16_t reg, std::uint16_t value);
  void RegistersUpdate(std::initializer_list<sSensorRegister> bytes);  // one write for each
  int OneByteUpdateQueue(std::uint16_t reg, std::uint8_t value) { return Queue(reg, value, 1); }
  int OneWordUpdateQueue(std::uint16_t reg, std::uint16_t value) { return Queue(reg, value, 2); }
  int TripleBytesUpdateQueue(std::uint16_t reg, std::uint32_t value) { return Queue(reg, value, 3); }
  void RegistersQueue(std::initializer_list<sSensorRegister> bytes);
  // Sends what is queued, or drops it if it no longer fits into the vertical blanking.
  int TriggerInBlanking(eDeviceI2CUpdateType kind = I2C_UPDATE_UNTIMED);
  int RegistersRead(std::uint16_t reg, std::uint8_t* out, std::size_t length);
  std::uint32_t RegisterRead(std::uint16_t reg, std::size_t bytes);  // 0 if the read fails
  template <typename Stored>
  Stored RegistersAs(std::uint16_t reg) {
    Stored stored;
    return RegistersRead(reg, reinterpret_cast<std::uint8_t*>(&stored), sizeof stored) == 0 ? stored : Stored{};
  }

  Nvm::Bytes Image() const { return {data_, dataSize_}; }
  // It does not if the image came from the host or has been read whole, or if the sensor is simulated.
  bool NvmNeedsReading() const { return !deviceData_ && !nvmCached_ && !simulate_; }
  // Reads a range of the module's memory into the same place of the image, cut to the image's size. Whole pages from
  // offset 0 are read a page at a time, and anything else four bytes at a time.
  void NvmRead(std::uint32_t offset, std::uint32_t length);

  const SensorFamily::Model& model_;
  std::span<const sCImageSensorConfig> modes_;  // the model's, unless a revision has its own
  std::uint32_t timerClock_ = 0;                // Hz
  bool logsWrites_ = true;
  // The codes that the sensor holds for the first and the second image.
  std::uint32_t gainCodes_[2] = {kNoGainCode, kNoGainCode};

 private:
  int Queue(std::uint16_t reg, std::uint32_t value, std::size_t bytes);
};
