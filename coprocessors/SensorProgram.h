#pragma once

#include <stdint.h>

// Times a few kinds of access at its start, and then counts the interrupts that the mode word chooses. All results go
// into the mailbox. `Chip` has Register(address) and InterruptEnable(number).
template <typename Chip>
class SensorProgram {
 public:
  static constexpr unsigned kPeriodInterrupt = 8, kEventInterrupt = 9, kExternalInterrupt = 46;

  static constexpr uintptr_t kMailbox = 0x4026'8040;
  enum Mail : unsigned {  // its words
    kMode = 0,
    kDurations = 2,  // for each measurement one by either counter
    kTicksPerEvent = 17,
    kExternalMarks = 20,
    kExternalCount = 24,
    kExternalCountAddress = 25,
    kPeriodMarks = 28,
    kPeriodCount = 32,
    kEventCount = 33,
    kLastValue = 34,
    kStackPointer = 35,
    kDataStart = 40,  // three times
    kDataEnd = 43,
  };

  void Start() {
    Fill(kDurations, kDataEnd + 1 - kDurations, 0xA5A5'A5A5);
    externals_ = events_ = periods_ = 0;
    mode_ = Mailbox(kMode);
    Chip::Register(kPeriodTimer.control) = 0;
    Chip::Register(kEventTimer.control) = 0;
    AccessesMeasure();
    Fill(kDataStart, kDataEnd - kDataStart, AddressOf(this));
    Mailbox(kDataEnd) = AddressOf(this + 1);
    ModeEnter();
  }

  void EventCount() {
    ++events_;
    Set(kTimerAcknowledge, kEventTimer.bit);
  }

  void ExternalCount() {
    Set(kExternalAcknowledge, kExternalBit);
    ++externals_;
    Fill(kExternalMarks, kMarks, 0xF1F1'F1F1);
    Mailbox(kExternalCount) = externals_;
    Mailbox(kExternalCountAddress) = AddressOf(&externals_);
  }

  void PeriodEnd() {
    Stop(kEventTimer);
    Mailbox(kTicksPerEvent) = events_ ? kLongPeriod / events_ : 0;
    Mailbox(kEventCount) = events_;
    ++periods_;
    Fill(kPeriodMarks, kMarks, 0xF3F3'F3F3);
    Mailbox(kPeriodCount) = periods_;
    Stop(kPeriodTimer);
  }

 private:
  struct Timer {
    unsigned interrupt;
    uint32_t bit;  // in the enable and the acknowledge register
    uintptr_t control, ticks;
  };
  static constexpr Timer kPeriodTimer = {kPeriodInterrupt, 0x100, 0x5001'0060, 0x5001'0064};
  static constexpr Timer kEventTimer = {kEventInterrupt, 0x200, 0x5001'0068, 0x5001'006C};
  static constexpr uintptr_t kTimerEnable = 0x5001'0010, kExternalEnable = 0x5001'0014, kTimerAcknowledge = 0x5001'001C;
  static constexpr uintptr_t kExternalAcknowledge = 0x4000'0054;
  static constexpr uint32_t kExternalBit = 0x2000;
  static constexpr uint32_t kOnce = 0x01, kRepeating = 0x81;
  static constexpr uint32_t kShortPeriod = 0xFFFF, kLongPeriod = 0x2F'FFFF;
  static constexpr uintptr_t kTimeCounters[] = {0x4000'0078, 0x4000'0074};
  static constexpr unsigned kMarks = 4;

  static uint32_t AddressOf(const volatile void* object) {
    return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(object));
  }
  static volatile uint32_t& Mailbox(unsigned word) { return Chip::Register(kMailbox + 4 * word); }
  static void Set(uintptr_t address, uint32_t bits) { Chip::Register(address) = Chip::Register(address) | bits; }

  static void Fill(unsigned first, unsigned count, uint32_t value) {
    for (unsigned word = first; word < first + count; ++word) Mailbox(word) = value;
  }

  static void Stop(const Timer& timer) {
    Chip::Register(timer.control) = 0;
    Chip::Register(kTimerEnable) = Chip::Register(kTimerEnable) & ~timer.bit;
    Set(kTimerAcknowledge, timer.bit);
  }

  static void Run(const Timer& timer, uint32_t ticks, uint32_t control) {
    Chip::Register(timer.ticks) = ticks;
    Chip::Register(timer.control) = control;
  }

  // Reports the counters' ticks times 2132 / 240000.
  template <typename Access>
  static void Measure(unsigned& word, unsigned rounds, Access access) {
    const uint32_t before[] = {Chip::Register(kTimeCounters[0]), Chip::Register(kTimeCounters[1])};
    for (unsigned i = 0; i < rounds; ++i) access();
    const uint32_t after[] = {Chip::Register(kTimeCounters[0]), Chip::Register(kTimeCounters[1])};
    for (unsigned i = 0; i < 2; ++i)
      Mailbox(word++) = static_cast<uint32_t>(uint64_t{(after[i] - before[i]) * 2132} * 0x45E7'B273 >> 48);
  }

  template <unsigned kCount>
  static uint32_t Load(const volatile uint32_t& word) {
    if constexpr (kCount > 1) Load<kCount - 1>(word);
    return word;
  }

  static void AccessesMeasure() {
    constexpr uintptr_t kFarRegister = 0x4028'4038, kNearRegister = 0x4000'0380;
    constexpr unsigned kAccesses = 10000, kLoadsPerRound = 25;
    volatile uint32_t onStack = 0;
    uint32_t loaded = 0;
    unsigned word = kDurations;
    Measure(word, kAccesses / kLoadsPerRound, [&] { loaded = Load<kLoadsPerRound>(onStack); });
    Mailbox(kLastValue) = loaded;
    Mailbox(kStackPointer) = AddressOf(&onStack);
    Measure(word, kAccesses, [&] { loaded = Chip::Register(kFarRegister); });
    Measure(word, kAccesses, [&] { Chip::Register(kFarRegister) = loaded; });
    Measure(word, kAccesses, [&] { Chip::Register(kFarRegister) = onStack; });
    Measure(word, kAccesses + 1, [&] { loaded = Chip::Register(kTimeCounters[0]); });
    Measure(word, kAccesses, [&] { Chip::Register(kNearRegister) = loaded; });
    Measure(word, kAccesses, [&] { onStack = onStack + 1; });
    Mailbox(kLastValue) = onStack;
  }

  void ModeEnter() const {
    enum : uint32_t { kPeriods = 1, kFastEvents, kExternals, kSlowEvents };
    if (mode_ == kPeriods) {
      Chip::InterruptEnable(kPeriodTimer.interrupt);
      Set(kTimerEnable, kPeriodTimer.bit);
      Run(kPeriodTimer, kShortPeriod, kRepeating);
    } else if (mode_ == kFastEvents || mode_ == kSlowEvents) {
      Chip::InterruptEnable(kPeriodTimer.interrupt);
      Chip::InterruptEnable(kEventTimer.interrupt);
      Set(kTimerEnable, kPeriodTimer.bit);
      Set(kTimerEnable, kEventTimer.bit);
      Run(kPeriodTimer, kLongPeriod, kOnce);
      Run(kEventTimer, mode_ == kFastEvents ? 1 : 500, kRepeating);
    } else if (mode_ == kExternals) {
      Chip::InterruptEnable(kExternalInterrupt);
      Set(kExternalEnable, kExternalBit);
    }
  }

  // The host finds these ten words through the mailbox.
  uint32_t externals_, events_, periods_;
  uint32_t reserved_[6];
  uint32_t mode_;
};
