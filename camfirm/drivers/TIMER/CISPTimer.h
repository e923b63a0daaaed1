#pragma once

#include <cstdint>

#include "camfirm/bases/CDeviceDriver.h"

// One of the ISP's general-purpose timers, in the register layout of the earlier chips. Users borrow one from the
// system configurator, and stop it before they give it back.
class CISPTimer : public CDeviceDriver {
 public:
  // Runs in interrupt context, with the number of periods since Start.
  using Callback = void (*)(std::uint64_t periods, void* argument);
  static constexpr int kIndefinitely = -1;

  enum eTrigger : std::uint32_t { TRIGGER_SOFTWARE = 0, TRIGGER_EXTERNAL = 1 };
  enum eAutoReload : std::uint32_t { RELOAD_OFF = 0, RELOAD_ON = 1 };
  enum eExternalTriggerEdge : std::uint32_t { EDGE_RISING = 0, EDGE_FALLING = 1 };
  // Generation 11 has only the frame signals of the four sensor interfaces.
  enum eExternalTriggerSource : std::uint32_t {
    SOURCE_PIN0 = 0,
    SOURCE_PIN1 = 0x10'0000,
    SOURCE_SENSOR2 = 0x20'0000,
    SOURCE_SENSOR3 = 0x30'0000,  // the camera with the projector
    SOURCE_SENSOR1 = 0x30'0001,
    SOURCE_SENSOR0 = 0x30'0002,
  };
  enum eTimerInterruptSource : std::uint32_t {
    INT_TARGET = 0x1,
    INT_OVERFLOW = 0x10,
    INT_TRIGGER = 0x100,
    INT_ALL = 0x111,
    INT_START = 0x112,  // generation 11 only
  };

  CISPTimer(const char* name, CObject* parent, std::uint64_t registers, int interruptLine, std::uint32_t clockHz);
  ~CISPTimer() override;

  using CObject::Info;
  int Info() const override;
  int Reset() override { return 0; }
  int Standby(bool) override { return 0; }

  // Calls back `count` times and then stops; a negative count runs until Stop. The period is clamped to what the timer
  // can count. Returns kFailed, and changes nothing, for a count of 0 or a timer that already runs.
  int Start(std::uint32_t periodNs, int count, Callback callback, void* argument, eTrigger trigger = TRIGGER_SOFTWARE,
            eExternalTriggerSource source = SOURCE_PIN0, eExternalTriggerEdge edge = EDGE_RISING);
  void Stop();  // no callback runs after it has returned
  bool IsStarted() const { return started_; }

  void Clear();
  void Enable(bool on);
  void ModeConfig(eTrigger trigger, eAutoReload reload);
  virtual void TriggerSelect(eExternalTriggerSource source, eExternalTriggerEdge edge);
  virtual void ClockDivisorSet(std::uint8_t divisor);
  std::uint32_t TickGet() const;
  void SetTarget(std::uint32_t ticks);
  void InterruptEnable(eTimerInterruptSource source);
  void InterruptDisable(eTimerInterruptSource source);
  void ClearInt();
  void ClearAllInt();

 protected:
  static constexpr std::uint32_t kConfig = 0x00;
  static constexpr std::uint32_t kControl = 0x04;
  static constexpr std::uint32_t kValue = 0x08;
  static constexpr std::uint32_t kTarget = 0x0C;
  static constexpr std::uint32_t kInterruptEnable = 0x10;
  static constexpr std::uint32_t kInterruptStatus = 0x14;  // write 1 to clear

  // The source's bits in the enable and status registers.
  virtual std::uint32_t InterruptBits(eTimerInterruptSource source) const { return source; }

 private:
  static int ISR(void* timer);

  const int interruptLine_;
  const std::uint32_t clock_;      // Hz
  const std::uint32_t minPeriod_;  // ns
  const std::uint32_t maxPeriod_;
  int interruptHandle_ = 0;
  Callback callback_ = nullptr;
  void* argument_ = nullptr;
  std::uint32_t period_ = 0;
  std::int32_t remaining_ = 0;
  std::uint64_t periods_ = 0;
  std::uint32_t interruptCount_ = 0;
  volatile bool started_ = false;
};

// The timer of generation 11, whose fields lie elsewhere in the same registers.
class CISPTimerTq11 : public CISPTimer {
 public:
  using CISPTimer::CISPTimer;

  using CObject::Info;
  int Info() const override;
  void TriggerSelect(eExternalTriggerSource source, eExternalTriggerEdge edge) override;
  void ClockDivisorSet(std::uint8_t divisor) override;

 protected:
  std::uint32_t InterruptBits(eTimerInterruptSource source) const override;
};
