#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>

#include "camfirm/bases/CImageSensor.h"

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

// The GPIOs of a channel's sensor rails. Returns false, and leaves them absent, if the supply switches them itself.
bool RailsAsk(std::uint64_t channel, sPowerRailInfo* rails);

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
  const sCImageSensorConfig* ConfigGet(std::uint64_t config) const override;  // mode 0 for one beyond the table
  std::uint32_t SensorAnalogGainQuery(std::uint16_t& gain) const override { return SensorFamily::AnalogGainCode(gain); }
  std::uint32_t GetFrameCount() override { return RegisterRead(SensorFamily::kFrameCounter, 1); }

 protected:
  static constexpr std::uint32_t kNoGainCode = 0xFFFF;

  // The image starts as a copy of the host's module data, if there is any. `modes` must not be empty.
  CImageSensorFamily(const char* name, CObject* parent, CSMBusController* bus, std::uint16_t address,
                     const sSensorModuleDeviceData* deviceData, bool fake, std::span<const sCImageSensorConfig> modes,
                     std::uint32_t nvmBytes);

  // Takes the timing of a mode. One beyond the table is logged and changes nothing.
  bool ModeTake(std::uint64_t config, const char* logSource);
  const sCImageSensorConfig& Mode() const { return *ConfigGet(configIndex_); }
  // Everything but the bus speed, the two registers and the type, which are the driver's.
  void InfoFill(sCImageSensorInfo* info) const;

  // Values of several bytes go high byte first to consecutive registers. Writes log event 5 if `logsWrites_` is set.
  int RegOneByteUpdate(std::uint16_t reg, std::uint8_t value);
  int RegOneWordUpdate(std::uint16_t reg, std::uint16_t value);
  void RegistersUpdate(std::initializer_list<sSensorRegister> bytes);  // one write for each
  int OneByteUpdateQueue(std::uint16_t reg, std::uint8_t value) { return Queue(reg, value, 1); }
  int OneWordUpdateQueue(std::uint16_t reg, std::uint16_t value) { return Queue(reg, value, 2); }
  int TripleBytesUpdateQueue(std::uint16_t reg, std::uint32_t value) { return Queue(reg, value, 3); }
  // Sends what is queued, or drops it if it no longer fits into the vertical blanking.
  int TriggerInBlanking(eDeviceI2CUpdateType kind = I2C_UPDATE_UNTIMED);
  int RegistersRead(std::uint16_t reg, std::uint8_t* out, std::size_t length);
  std::uint32_t RegisterRead(std::uint16_t reg, std::size_t bytes);  // 0 if the read fails

  // Reads a range of the module's memory into the same place of the image, cut to the image's size. Whole pages from
  // offset 0 are read a page at a time, and anything else four bytes at a time.
  void NvmRead(std::uint32_t offset, std::uint32_t length);

  std::span<const sCImageSensorConfig> modes_;
  std::uint32_t timerClock_ = 0;  // Hz
  bool logsWrites_ = true;
  // The codes that the sensor holds for the first and the second image.
  std::uint32_t gainCodes_[2] = {kNoGainCode, kNoGainCode};

 private:
  int Queue(std::uint16_t reg, std::uint32_t value, std::size_t bytes);
};
