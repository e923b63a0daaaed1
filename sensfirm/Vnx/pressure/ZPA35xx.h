#pragma once

#include <array>

#include "sensfirm/Vnx/pressure/Pressure.h"
#include "sensfirm/Vnx/runloop/TimerRunLoopEventSource.h"

// A barometer that measures continuously, or is woken for each sample when there is time between them. It needs a while
// for each change of its mode.
class ZPA35xx : public Pressure {
 public:
  ZPA35xx();

  VnxStatus probe(RunLoop* runLoop, std::uint32_t* score) override;
  VnxStatus start(RunLoop* runLoop) override;
  VnxStatus setEnabled(bool on) override;
  VnxStatus configure(std::uint32_t interval, std::uint32_t batch) override;
  // Refused while the chip sleeps or changes its mode.
  VnxStatus readRegister(std::uint32_t address, void* buffer, std::uint32_t length) override;
  VnxStatus writeRegister(std::uint32_t address, const void* data, std::uint32_t length) override;
  std::span<const std::uint8_t> registerList() const override;
  void dumpState(std::uint32_t kind, TypedRecordWriter& writer) override;
  VnxStatus calibrate(std::uint16_t type, const void* record, std::uint32_t length) override;
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;

 protected:
  static constexpr std::uint8_t kData = 36;
  struct [[gnu::packed]] Sample {
    std::uint8_t unused[3];
    std::uint8_t flags;
    std::array<std::uint8_t, 3> pressure;
    std::uint16_t temperature;
  };
  static_assert(sizeof(Sample) == 9);

  virtual VnxStatus readChip(std::uint8_t address, void* buffer, std::uint32_t length) = 0;
  virtual VnxStatus writeChip(std::uint8_t address, std::uint8_t value) = 0;
  virtual void rearmStreaming() = 0;

  void takeSample(std::uint64_t time, const Sample& sample);
  void finishBatch();  // all samples were taken, at least one

 private:
  enum Mode : std::int32_t { kIdle = 0, kStandby = 1, kMeasuring = 2 };

  void requestMode(Mode mode);
  VnxStatus changeMode(Mode mode);  // waits until the chip is there
  void proceed();
  VnxStatus step();  // towards the target
  VnxStatus enter(Mode mode, std::uint8_t control, std::uint32_t settleTime);
  std::uint64_t restOfChange() const;  // microseconds
  void finishTransition();
  void measure();
  VnxStatus setUp();
  bool isReachable() const { return mode_ != kIdle && !isChanging_; }

  Mode mode_ = kIdle;
  Mode target_ = kIdle;
  bool isChanging_ = false;
  std::uint8_t control_ = 0;
  std::uint64_t settled_ = 0;  // when the change is over
  TimerRunLoopEventSource transitionTimer_;
  TimerRunLoopEventSource measurementTimer_;

  std::uint8_t identity_ = 0;
  struct {
    float sense = 1;
    float temperature = 0;
    float offset = 0;
  } coefficients_;
  std::uint32_t lastTemperature_ = 0x7fffffff;  // as published
  float lastCelsius_ = 0;
};
