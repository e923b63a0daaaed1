#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "sensfirm/TarvekFirmwareLIB/TarvekStatus.h"
#include "sensfirm/TarvekFirmwareLIB/VL62L0ChipInfo.h"
#include "sensfirm/TarvekFirmwareLIB/VL62L0I2CDevice.h"
#include "sensfirm/Vnx/board/TargetConfig.h"
#include "sensfirm/Vnx/bus/SampleStream.h"
#include "sensfirm/Vnx/runloop/GpioRunLoopEventSource.h"

// The radar chip. It measures once at a time, and has to be idle for everything else. All calls come from the run loop
// that `listen` was given, or hold its gate.
class VL62L0 {
 public:
  static constexpr VnxStatus kChipNotReady = VNX_ST_IO_ERROR;

  enum Change : std::uint16_t {
    kScanParameter = 1 << 0,
    kRate = 1 << 1,
    kChirps = 1 << 2,
    kChannel = 1 << 4,
    kBlock = 1 << 5,
    kOverride = 1 << 6,  // value: a byte for some registers, with bit 8 set
  };
  enum Block : std::uint8_t { kChipBlock = 0, kHostBlock = 1 };

  // A rate is how often a measurement repeats itself: the low byte, shifted by the high one.
  static constexpr std::uint32_t kMostRepetitions = 604;
  static constexpr std::uint32_t repetitions(std::uint16_t rate) {
    return rate >> 8 > 15 ? 0xffff : (rate & 0xffu) << (rate >> 8);
  }

  struct Result {
    struct Pair {
      std::uint32_t a, b;
    };
    std::uint8_t status;
    std::array<Pair, 3> sums;
    std::uint32_t counts[2];
    std::uint8_t temperature[2];

    float temperatureValue() const { return VL62L0::temperatureValue(temperature); }
  };
  using ScanComplete = void (*)(void* context, bool isValid, std::uint64_t time);

  explicit VL62L0(TarvekStatus& status, const TargetConfig& board = *TargetConfig::shared());

  void listen(RunLoop* runLoop, ScanComplete complete, void* context);

  VnxStatus probe();
  VnxStatus configure();
  VnxStatus setPower(bool down);
  VnxStatus searchGain();
  VnxStatus trimOscillator();
  void update(Change what, std::uint32_t value);
  VnxStatus startMeasurement(std::uint8_t parameter);
  bool hasResult() const;     // that is about to be taken
  void abandonMeasurement();  // it doesn't complete any more
  VnxStatus readSerialNumber(std::array<char, VL62L0ChipInfo::kSerialNumberLength>* out);

  enum Direction : std::uint32_t { kRead = 1, kWrite = 2 };
  VnxStatus access(std::uint8_t number, void* buffer, std::uint32_t length, std::uint32_t direction);
  VnxStatus readFuse(std::uint32_t address, std::uint8_t* buffer, std::uint32_t length);

  const VL62L0ChipInfo& info() const { return info_; }
  const Result& result() const { return result_; }
  std::uint8_t channel() const { return channel_; }
  std::uint8_t channelTrim() const { return channelTrim_; }
  std::uint8_t gainCode() const { return gainCode_; }
  std::uint8_t chirps() const { return chirps_; }
  std::uint16_t rate() const { return rate_; }
  std::uint8_t scanParameter() const { return scanParameter_; }
  const std::array<float, 8>& pathCosts() const { return pathCosts_; }
  const std::array<float, VL62L0ChipInfo::kChannels>& channelFactors() const { return channelFactors_; }
  std::uint32_t samples() const { return chirps_ == 1 ? 1024 : 2048; }  // of a repetition
  std::uint32_t referenceSamples() const { return chirps_ == 1 ? 1 << 10 : 1 << 8; }
  std::uint64_t duration() const;                   // microseconds of a measurement
  float channelScale(std::uint32_t channel) const;  // microseconds of a cycle

  VL62L0ChipInfo::Cells hostBlock = {};

 private:
  struct Step {
    std::uint8_t number;
    std::uint8_t value;
    std::uint16_t wait = 0;  // microseconds
  };
  static const Step kReset[5], kAnalogue[3], kOscillatorOn[5], kOscillatorOff[4], kClock[8], kFusesOpen[3],
      kFusesClose[3];

  static std::uint32_t bigEndian(const std::uint8_t* bytes, std::uint32_t count);
  static float temperatureValue(const std::uint8_t (&bytes)[2]);
  VnxStatus run(std::span<const Step> steps);  // all of them; the last failure
  VnxStatus write(std::uint8_t number, std::uint8_t value) { return run({{Step{number, value}}}); }
  VnxStatus writeWord(std::uint8_t number, std::uint16_t value);  // the most significant byte first
  VnxStatus writeTwice(std::uint8_t number, std::uint8_t value);

  bool identify(std::uint8_t* revision);
  VnxStatus readChipInfo();
  VnxStatus loadChipInfo();
  bool isReady();
  void measurePaths();
  VnxStatus wakeUp();

  VnxStatus measureLevel(std::uint32_t* level);
  VnxStatus findGain();
  VnxStatus measureOscillator(double* frequency);
  VnxStatus correctTrim(double measured);

  void selectBlock(std::uint32_t block);
  void selectRate(std::uint16_t rate);
  void selectChirps(std::uint32_t chirps);
  void selectChannel(std::uint8_t channel);
  void resetTrim();
  void overrideRegisters(std::uint16_t value);

  using ResultBytes = std::array<std::uint8_t, 32>;  // the status, then the sums
  void enableDataReady(bool on);
  void dataReady();
  bool takeResult(std::uint64_t* time);
  bool readResult(ResultBytes& bytes, std::uint64_t* time);

  TarvekStatus& status_;
  const SensorWiring::I2CSensor wiring_;
  const bool isSequenced_;  // the bus sequencer reads the results, else the processor when the chip's pin falls
  SampleStream stream_;
  VL62L0I2CDevice i2c_;
  GpioRunLoopEventSource dataPin_;
  BusDevice* device_ = nullptr;  // one of the two; null when the board has no bus for it
  ScanComplete complete_ = nullptr;
  void* context_ = nullptr;

  VL62L0ChipInfo info_ = {};
  std::array<float, VL62L0ChipInfo::kChannels> channelFactors_ = {};
  std::array<float, 8> pathCosts_ = {};
  Result result_ = {};

  bool isDown_ = false;
  std::uint8_t channel_ = 3;
  std::uint8_t channelTrim_ = 0;
  std::uint8_t gainCode_ = 0;
  std::uint8_t chirps_ = 8;
  std::uint8_t scanParameter_ = 255;
  std::uint16_t rate_ = 0;
  std::uint16_t override_ = 0;
};
