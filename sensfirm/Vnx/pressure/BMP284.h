#pragma once

#include "sensfirm/Vnx/pressure/BMP284Coefficients.h"
#include "sensfirm/Vnx/pressure/Pressure.h"
#include "sensfirm/Vnx/runloop/TimerRunLoopEventSource.h"

// A barometer and its successor. The chip measures by itself at the chosen rate, or waits for a trigger for each
// sample, which comes from this driver or from the bus sequencer.
class BMP284 : public Pressure {
 public:
  enum Variant : std::uint32_t { kTimed = 0, kTriggered = 1, kSequenced = 3 };

  BMP284(bool isSuccessor, Variant variant);

  // Has the sequencer write the register at each interval.
  virtual VnxStatus startSequencedTriggers(std::uint8_t /*address*/, std::uint8_t /*value*/,
                                           std::uint32_t /*interval*/) {
    return VNX_ST_UNSUPPORTED;
  }
  virtual void stopSequencedTriggers() {}

  VnxStatus probe(RunLoop* runLoop, std::uint32_t* score) override;
  VnxStatus start(RunLoop* runLoop) override;
  VnxStatus setEnabled(bool on) override;
  VnxStatus configure(std::uint32_t interval, std::uint32_t batch) override;
  std::span<const std::uint8_t> registerList() const override;
  VnxStatus readTestData(std::uint32_t* interval) override;
  VnxStatus readSetting(Setting setting, std::uint32_t* value) override;
  VnxStatus calibrate(std::uint16_t type, const void* record, std::uint32_t length) override;
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;

 protected:
  static constexpr std::uint8_t kData = 255;
  using Sample = std::array<std::uint8_t, 6>;  // pressure, temperature

  void takeSample(std::uint64_t time, const Sample& sample);
  void loseSample();  // the bus failed, or the chip's interrupt didn't come

 private:
  enum Register : std::uint8_t {
    kFirstIdentity = 128,
    kSecondIdentity = 129,
    kRevision = 163,
    kCoefficientFormat = 164,
    kOptions = 239,
    kInterrupt = 240,
    kFifoMode = 241,
    kWatermark = 242,
    kMeasurement = 244,
    kConfiguration = 245,
  };

  VnxStatus read(std::uint8_t address, std::uint8_t* value, int line);  // logs failures, as write does
  VnxStatus write(std::uint8_t address, std::uint8_t value, int line);
  VnxStatus writeMeasurement(std::uint8_t value, int line);  // keeps the value when it arrived
  VnxStatus identify(std::uint32_t* score);
  VnxStatus loadCoefficients();
  VnxStatus setUp();
  PairTable intervals() const;

  VnxStatus changeRate(const TablePair& rate);
  void changeTimedRate(std::uint32_t code);
  void scheduleSleep();
  void schedule(void (BMP284::*state)(), std::uint64_t delay);
  void runState() { (this->*state_)(); }
  void sleep();
  void emptyFifo();
  void measure();

  void changeTriggerInterval(std::uint32_t interval);
  void handleTriggerTimer();
  void trigger();
  void finishTrigger();

  const bool isSuccessor_;
  const char* const name_;
  const Variant variant_;
  std::uint8_t identity_ = 0;
  std::uint8_t measurement_ = 0;  // as the registers are
  std::uint8_t configuration_ = 0;
  BMP284Coefficients coefficients_;
  float offset_ = 0;  // Pa
  std::uint64_t spurious_ = 0;

  void (BMP284::*state_)() = nullptr;
  DelayedRunLoopEventSource stateTimer_;
  std::uint64_t stateChanged_ = 0;
  std::uint32_t rateCode_ = 0;
  bool changesRate_ = false;

  DelayedRunLoopEventSource triggerTimer_;
  std::uint32_t triggerInterval_ = 0;
  std::uint64_t triggered_ = 0;  // microseconds
  std::uint32_t outstanding_ = 0;
  std::uint32_t failures_ = 0;  // in a row
};
