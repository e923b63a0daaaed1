#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>

#include "camfirm/bases/CImageSensor.h"
#include "camfirm/drivers/NVMParser/NvmBytes.h"
#include "camfirm/drivers/SENSOR/DefectList.h"

// Rules that the sensors of the main family share, as far as they need no driver object.
namespace SensorFamily {

enum Register : std::uint16_t {
  kIdentity = 0x0000,
  kFabCode = 0x0002,
  kRevision = 0x0008,
  kFrameCounter = 0x0018,
  kModeSelect = 0x0100,
  kSoftwareReset = 0x0103,
  kTestPattern = 0x0600,
  kTestColors = 0x0602,  // four words: red, green, blue, green
  kTestWidth = 0x0624,
  kTestHeight = 0x0626,
  kNvmLoad = 0x3200,
  kNvmStatus = 0x3201,
  kNvmPage = 0x3202,
  kNvmData = 0x3204,
  kNvmCorrection = 0x3300,
};

enum NvmCorrection : std::uint8_t { kCorrectionOn = 0x21, kCorrectionOff = 0x29 };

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

enum class NvmPaging {
  kLoadEachPage,
  kStopAtBadPage,  // the same, but a page that is not reported ready ends the read
  kSelectOnly,     // The driver has switched loading on, so selecting a page is enough.
  kSelectOnlyByWords,
};

// The constants of sCImageSensorInfo.
struct InfoWords {
  std::uint32_t busSpeed = 1'000'000;  // Hz
  std::uint32_t sensorKind = 9, firstPixel = 1;
  std::uint16_t widthRegister = 0x0178, modeRegister = 0;
  bool frameTimeOfMode = false;  // The longest frame is that of the current mode, and not a second.
};

enum class ProbePower { kNone, kIfSupplyNamesRails, kAlways };

// What every driver says about its chip.
struct Model {
  std::uint16_t id;       // the chip's number, which for most is also the value of its identity registers
  std::uint16_t address;  // on the bus
  const char* logSource;
  std::span<const sCImageSensorConfig> modes;  // at least one
  std::uint32_t nvmBytes;
  std::span<const PowerStep> powerOn = {}, powerOff = {};
  bool ignoresModuleId = false;  // It is probed even if the host's module data is for another chip.
  ProbePower probePower = ProbePower::kIfSupplyNamesRails;
  bool leavesOthersPowered = false;  // when the probe finds another chip
  NvmPaging paging = NvmPaging::kLoadEachPage;
  InfoWords info = {};
};

inline bool ModuleAllows(const Model& model, const sSensorModuleDeviceData* deviceData) {
  return model.ignoresModuleId || !deviceData || deviceData->sensorId == 0 || deviceData->sensorId == model.id;
}
// Whether the host asks for a simulated sensor of this model.
inline bool FakeIsWanted(const Model& model, const sSensorModuleDeviceData* deviceData, std::uint64_t sensorId) {
  return sensorId == model.id && deviceData && deviceData->fake != 0 && ModuleAllows(model, deviceData);
}
// Powers the sensor if the supply leaves that to the driver. Otherwise the rails are all absent.
sPowerRailInfo ProbePowerOn(const Model& model, std::uint64_t channel);
// A sensor that does not answer is not counted as an error of the bus.
std::optional<std::uint16_t> IdentityRead(const Model& model, CSMBusController* bus);
bool NVMDataAccessible(const Model& model, CSMBusController* bus);  // logs a failure

// Returns a new driver if the sensor answers and `accept` takes its identity. Only then does it stay powered.
template <typename Driver, typename Accept>
Driver* Probe(const Model& model, CSMBusController* bus, const char* name, CObject* parent,
              const sSensorModuleDeviceData* deviceData, std::uint64_t channel, Accept accept) {
  if (!ModuleAllows(model, deviceData)) return nullptr;
  const sPowerRailInfo rails = ProbePowerOn(model, channel);
  const std::optional<std::uint16_t> identity = IdentityRead(model, bus);
  Driver* driver = identity && accept(*identity) ? new Driver(name, parent, bus, deviceData, false) : nullptr;
  if (!driver) {
    const bool staysOn = model.leavesOthersPowered && identity && *identity != model.id;
    if (model.probePower != ProbePower::kNone && !staysOn) PowerSequenceRun(model.powerOff, rails, false);
    return nullptr;
  }
  driver->AuxWordSet(channel);
  driver->PowerRailUpdate(&rails);
  return driver;
}

// The probe of a sensor that has its number as its identity, and whose memory must answer.
template <typename Driver>
Driver* Probe(const Model& model, CSMBusController* bus, const char* name, CObject* parent,
              const sSensorModuleDeviceData* deviceData, std::uint64_t channel) {
  return Probe<Driver>(model, bus, name, parent, deviceData, channel,
                       [&](std::uint16_t identity) { return identity == model.id && NVMDataAccessible(model, bus); });
}

// A set of modes, a bit for each.
struct ModeSet {
  constexpr ModeSet(std::initializer_list<int> modes = {}) {
    for (const int mode : modes) bits |= 1u << mode;
  }
  constexpr bool Has(std::uint64_t mode) const { return mode < 32 && bits >> mode & 1; }

  std::uint32_t bits = 0;
};

// The line that names a set of register lists. The version has a byte each for its major, minor and patch number.
void RegisterSetPrint(const char* name, std::uint32_t configurationCode, std::uint32_t version, std::uint32_t list);

// Selects and loads a page of the module's memory. Returns whether the sensor reports it ready.
bool NvmPageLoad(CSMBusController* bus, std::uint16_t address, std::uint8_t page);

// Whether a flag of boot argument 0 asks for the memory to be read without error correction, which is then logged.
bool CorrectionIsSwitchedOff(std::uint32_t chip, std::uint32_t flag);

// The code of the largest analogue gain, 256 / (256 - code), that does not exceed the request. The gain is 8.8 fixed
// point, is taken as at least 1 and at most 8, and is replaced by that of the code.
std::uint32_t AnalogGainCode(std::uint16_t& gain);

// A module's memory has the type of the sensor's colour filter in the middle of a byte. The type tells the process in
// which the sensor was made.
constexpr std::uint32_t ColorFilterTypeOf(std::uint8_t stored) { return stored >> 3 & 7; }
constexpr std::uint32_t ProcessOf(std::uint32_t colorFilterType) { return colorFilterType < 3 ? 4 : 5; }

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
  std::uint32_t LatchPointLineCountGet(eImageSensorUpdateType) const override { return 1; }
  void InfoGet(sCImageSensorInfo* info) const override;
  // A mode without a read-out window has no defects and no crop.
  void StaticDefectTableGet(std::uint32_t config, sCImageSensorStaticDefecTableInfo* info, std::uint32_t* count,
                            sCIspStaticDPCData* entries) const override;
  void SensorDigitalCropGet(std::uint16_t* x, std::uint16_t* y) const override;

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
  virtual std::span<const sCImageSensorConfig> Modes() const { return model_.modes; }  // of this chip's revision
  virtual std::span<const SensorFamily::ReadOutWindow> Windows() const { return {}; }  // by mode
  virtual SensorFamily::ModeGeometry GeometryOf(std::uint32_t config) const;
  std::uint16_t FrameRateClamp(std::uint16_t rate) const;  // to the range of the current mode
  std::uint32_t FrameLengthAt(std::uint16_t rate) const;
  int BinningGainSet(std::uint16_t inverseFactor);
  static int BinningTypeCheck(eImageSensorBinningType type) { return type == 1 || type == 2 ? 0 : 1; }

  void RevisionRead();
  std::uint8_t Revision() const { return moduleInfo_.sensorVersion & 0xFF; }
  // Reads only while the sensor streams or is told to measure at rest. Otherwise, or if the bus fails, the last reading
  // stays.
  float TemperatureRead(const Thermometer& thermometer);
  void TemperatureTake(const Thermometer& thermometer);  // only the reading, whatever the state
  void TemperatureStore(const Thermometer& thermometer, std::uint32_t reading);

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
  int Queue(std::uint16_t reg, std::uint32_t value, std::size_t bytes);
  void RegistersQueue(std::initializer_list<sSensorRegister> bytes);
  void MakerRegistersOpen();
  void TestColorSet(std::uint32_t pattern);  // for patterns 1 to 4: grey, red, green and blue
  void ListSend(std::span<const sSensorRegister> list) { sendSensorConfig(list.size(), list.data()); }
  // Sends what is queued, or drops it if it no longer fits into the vertical blanking.
  int TriggerInBlanking(eDeviceI2CUpdateType kind = I2C_UPDATE_UNTIMED);
  // The same for an update with a new frame length, which the driver takes only if the bus has accepted it.
  int FrameLengthTrigger(eDeviceI2CUpdateType kind, std::uint32_t totalV);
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
  // offset 0 are read a page at a time, and anything else four bytes at a time. Returns false if it stopped early.
  bool NvmRead(std::uint32_t offset, std::uint32_t length);

  const SensorFamily::Model& model_;
  SensorFamily::DefectList defects_;
  SensorFamily::DefectList::RowMarker rowMarker_ = SensorFamily::DefectList::kWithMarker;
  std::uint32_t timerClock_ = 0;  // Hz
  bool logsWrites_ = true;
  // The codes that the sensor holds for the first and the second image.
  std::uint32_t gainCodes_[2] = {kNoGainCode, kNoGainCode};
};
