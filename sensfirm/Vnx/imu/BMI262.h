#pragma once

#include <array>
#include <cstdint>

#include "sensfirm/Vnx/bus/QuarnSMBDevice.h"
#include "sensfirm/Vnx/imu/VorteAccelGyroCombo.h"
#include "sensfirm/Vnx/runloop/FunctionRunLoopEventSource.h"
#include "sensfirm/Vnx/util/TimingStats.h"

// Drives the inertial unit, a BMI262 or BMI282. The bus sequencer reads its FIFO whenever a batch of frames is there;
// the time of each frame follows from when that was.
class BMI262 final : public VorteAccelGyroCombo {
 public:
  BMI262(SCMController* bus, ComboAccel* accel, ComboGyro* gyro);

  VnxStatus probe(RunLoop* runLoop, std::uint32_t* score) override;
  VnxStatus start(RunLoop* runLoop) override;

  VnxStatus readRegister(std::uint32_t address, void* buffer, std::uint32_t length) override;
  VnxStatus writeRegister(std::uint32_t address, const void* data, std::uint32_t length) override;
  std::span<const std::uint8_t> registerList() const override;
  VnxStatus setActive(Component component, bool on) override;
  PairTable supported(Setting setting) const override;
  VnxStatus set(Setting setting, std::uint32_t* value) override;
  VnxStatus get(Setting setting, std::uint32_t* value) override;
  std::int32_t ditherAmplitude(Component component, std::uint32_t level) const override;
  VnxStatus readPowerModes(void* out, std::uint32_t* length) override;
  void dumpState(TypedRecordWriter& writer) override;

 private:
  enum Chip : std::uint8_t { kBMI262 = 8, kBMI282 = 12 };

  static constexpr std::uint32_t kMostFrames = 48;  // in a batch
  static constexpr std::uint32_t kFrameBytes = 20;
  static constexpr std::uint32_t kCacheLine = 64;

  struct Frame {
    std::uint8_t marker;
    std::uint8_t flags;
    std::uint8_t reserved[4];
    std::int16_t temperature;
    std::int16_t accel[3];
    std::int16_t gyro[3];
  };
  static_assert(sizeof(Frame) == kFrameBytes);

  static constexpr TablePair kIntervals[] = {{20'000, 4}, {10'000, 3}, {5'000, 2}, {2'500, 1}, {1'250, 0}};

  // Bits of a register, and what they are set to.
  struct Field {
    std::uint8_t address;
    std::uint8_t mask;
    std::uint8_t value;  // of the whole register
  };

  VnxStatus enable(std::uint32_t components) override;
  VnxStatus setRate(const Rate& rate) override;
  std::uint32_t decimation(Component component) const override { return decimations_[component - 1]; }

  const char* name() const { return chip_ == kBMI282 ? "BMI282" : "BMI262"; }
  void connect();
  VnxStatus identify();
  VnxStatus setUp();
  VnxStatus write(std::uint8_t address, std::uint8_t value);

  bool setDecimation(Component component, std::uint32_t wanted);
  VnxStatus writeMode();
  VnxStatus setBatch(std::uint32_t batch, bool rateChanges);
  VnxStatus flush();

  void startStreaming();
  void stopStreaming();
  void readFifo();
  void takeBatch(std::uint64_t completion);
  void takeFrame(const Frame& frame, std::uint64_t time);
  void registerCounters();

  QuarnSMBSequence sequences_[2];
  QuarnSMBDevice device_;
  SCMController* bus_;
  FunctionRunLoopEventSource reader_;

  std::uint8_t chip_ = 0;
  std::uint8_t revision_ = 0;
  Field fields_[3];                  // by Setting
  std::uint8_t interruptUsers_ = 0;  // components
  std::uint8_t rateCode_ = 0;
  std::uint8_t components_ = 0;  // the mode register's bits for the sensors that run
  std::uint8_t decimated_ = 0;   // likewise, for those that skip frames
  std::uint8_t decimationCodes_ = 0;
  std::uint8_t decimations_[2] = {1, 1};

  std::uint32_t watermark_ = 4;  // frames
  bool streaming_ = false;
  std::array<QuarnSMBOperation, 2> fifoRead_ = {};
  std::array<std::uint8_t, kMostFrames * kFrameBytes + 1> frames_;
  std::int32_t temperature_ = 0x7fffffff;  // °C, 16.16

  std::uint64_t mismatchedFrames_ = 0;  // of another rate
  std::uint64_t invalidFrames_ = 0;
  TimingStats decoding_ = {};

  // The sequencer's, with a word for each byte of a batch: room for one, and for two results with their times.
  alignas(kCacheLine) std::array<std::uint32_t, 3904 / 4> program_;
  alignas(kCacheLine) std::array<std::uint32_t, 7744 / 4> results_;
};
