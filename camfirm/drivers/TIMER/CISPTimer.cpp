#include "camfirm/drivers/TIMER/CISPTimer.h"

#include <iterator>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CISRManager.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "hardware/RegisterField.h"

namespace {

constexpr std::uint64_t kNanosecondsPerSecond = 1'000'000'000;

constexpr RegisterField kAutoReload = FieldBit(8);
constexpr RegisterField kTriggerMode = FieldBit(16);
constexpr RegisterField kEnabled = FieldBit(0);
constexpr RegisterField kClear = FieldBit(4);

constexpr RegisterField kDivisor = FieldBits(0, 3);
constexpr RegisterField kSource = FieldBits(20, 21);
constexpr RegisterField kEdge = FieldBit(24);
constexpr RegisterField kDivisorTq11 = FieldBits(0, 7);
constexpr RegisterField kSourceTq11 = FieldBits(20, 23);
constexpr RegisterField kEdgeTq11 = FieldBit(25);

}  // namespace

// The calls at the end reach this class's layout, also for a timer of generation 11.
CISPTimer::CISPTimer(const char* name, CObject* parent, std::uint64_t registers, int interruptLine,
                     std::uint32_t clockHz)
    : CDeviceDriver(name, parent, registers),
      interruptLine_(interruptLine),
      clock_(clockHz),
      minPeriod_(Saturate<std::uint32_t>(QuotientNearest(kNanosecondsPerSecond, clockHz))),
      maxPeriod_(Saturate<std::uint32_t>(Quotient(kNanosecondsPerSecond << 32, clockHz))) {
  interruptHandle_ = CISRManager::instance->Register(interruptLine, ISR, this);
  CISPTimer::ClockDivisorSet(0);
  Enable(false);
  InterruptDisable(INT_ALL);
  ClearAllInt();
}

CISPTimer::~CISPTimer() {
  Stop();
  CISRManager::instance->Unregister(interruptHandle_);
}

int CISPTimer::Start(std::uint32_t periodNs, int count, Callback callback, void* argument, eTrigger trigger,
                     eExternalTriggerSource source, eExternalTriggerEdge edge) {
  if (count == 0 || started_) return kFailed;
  callback_ = callback;
  argument_ = argument;
  periods_ = 0;
  interruptCount_ = 0;
  period_ = Clamp(periodNs, minPeriod_, maxPeriod_);
  remaining_ = count;
  ModeConfig(trigger, RELOAD_ON);
  TriggerSelect(source, edge);
  SetTarget(Saturate<std::uint32_t>(QuotientNearest(std::uint64_t{period_} * clock_, kNanosecondsPerSecond)));
  InterruptEnable(INT_TARGET);
  started_ = true;
  Enable(true);
  return 0;
}

void CISPTimer::Stop() {
  if (!started_) return;
  Enable(false);
  InterruptDisable(INT_ALL);
  ClearAllInt();
  callback_ = nullptr;
  remaining_ = 0;
  started_ = false;
}

int CISPTimer::ISR(void* timer) {
  auto& self = *static_cast<CISPTimer*>(timer);
  self.ClearInt();
  ++self.interruptCount_;
  ++self.periods_;
  if (self.callback_) self.callback_(self.periods_, self.argument_);
  if (self.remaining_ > 0 && --self.remaining_ == 0) self.Stop();
  return 1;
}

void CISPTimer::Clear() { HwFieldWrite(registerBase_ + kControl, kClear, 1); }

void CISPTimer::Enable(bool on) {
  on ? CISRManager::instance->Unmask(interruptLine_) : CISRManager::instance->Mask(interruptLine_);
  HwFieldWrite(registerBase_ + kControl, kEnabled, on);
}

void CISPTimer::ModeConfig(eTrigger trigger, eAutoReload reload) {
  const std::uint32_t config = kTriggerMode.With(HwRead32(registerBase_ + kConfig), trigger == TRIGGER_EXTERNAL);
  HwWrite32(registerBase_ + kConfig, kAutoReload.With(config, reload == RELOAD_ON));
}

void CISPTimer::TriggerSelect(eExternalTriggerSource source, eExternalTriggerEdge edge) {
  if (!(source & ~kSource.Mask())) HwFieldWrite(registerBase_ + kConfig, kSource, kSource.Get(source));
  if (edge <= EDGE_FALLING) HwFieldWrite(registerBase_ + kConfig, kEdge, edge);
}

void CISPTimer::ClockDivisorSet(std::uint8_t divisor) { HwFieldWrite(registerBase_ + kConfig, kDivisor, divisor); }

std::uint32_t CISPTimer::TickGet() const { return HwRead32(registerBase_ + kValue); }

void CISPTimer::SetTarget(std::uint32_t ticks) {
  HwWrite32(registerBase_ + kTarget, ticks);
  Clear();
}

void CISPTimer::InterruptEnable(eTimerInterruptSource source) {
  HwWrite32(registerBase_ + kInterruptEnable, HwRead32(registerBase_ + kInterruptEnable) | InterruptBits(source));
}

void CISPTimer::InterruptDisable(eTimerInterruptSource source) {
  HwWrite32(registerBase_ + kInterruptEnable, HwRead32(registerBase_ + kInterruptEnable) & ~InterruptBits(source));
}

void CISPTimer::ClearInt() { HwWrite32(registerBase_ + kInterruptStatus, HwRead32(registerBase_ + kInterruptStatus)); }

void CISPTimer::ClearAllInt() { HwWrite32(registerBase_ + kInterruptStatus, InterruptBits(INT_ALL)); }

int CISPTimer::Info() const {
  CDeviceDriver::Info();
  outputter_("  Interrupt line = %lu [handle = %lu]\n", static_cast<unsigned long>(interruptLine_),
             static_cast<unsigned long>(interruptHandle_));
  outputter_("  Interrupt Cnt = %d\n", interruptCount_);
  if (!started_)
    outputter_("  started = NO\n");
  else if (remaining_ != kIndefinitely && callback_)
    outputter_("  started = YES [%ld to go]\n", long{remaining_});
  else
    outputter_("  started = %s\n", "YES [indefinite]");
  if (callback_) outputter_("  call-back = %p\n", reinterpret_cast<void*>(callback_));
  outputter_("  max period [ns] = %ld\n", long{maxPeriod_});
  outputter_("  min period [ns] = %ld\n", long{minPeriod_});
  outputter_("  cur period [ns] = %ld\n", long{period_});
  return 0;
}

int CISPTimerTq11::Info() const {
  CISPTimer::Info();
  outputter_("  CONFIG REG = 0x%x\n", HwRead32(registerBase_ + kConfig));
  outputter_("  CONTROL REG = 0x%x\n", HwRead32(registerBase_ + kControl));
  outputter_("  TIMER VAL REG = 0x%x\n", HwRead32(registerBase_ + kValue));
  outputter_("  TARGET REG = 0x%x\n", HwRead32(registerBase_ + kTarget));
  outputter_("  INT EN REG = 0x%x\n", HwRead32(registerBase_ + kInterruptEnable));
  outputter_("  INT STATUS REG = 0x%x\n", HwRead32(registerBase_ + kInterruptStatus));
  return 0;
}

void CISPTimerTq11::TriggerSelect(eExternalTriggerSource source, eExternalTriggerEdge edge) {
  constexpr eExternalTriggerSource kSources[] = {SOURCE_SENSOR3, SOURCE_SENSOR2, SOURCE_SENSOR1, SOURCE_SENSOR0};
  for (std::uint32_t code = 0; code < std::size(kSources); ++code)
    if (source == kSources[code]) HwFieldWrite(registerBase_ + kConfig, kSourceTq11, code);
  if (edge <= EDGE_FALLING) HwFieldWrite(registerBase_ + kConfig, kEdgeTq11, edge);
}

void CISPTimerTq11::ClockDivisorSet(std::uint8_t divisor) {
  HwFieldWrite(registerBase_ + kConfig, kDivisorTq11, divisor);
}

std::uint32_t CISPTimerTq11::InterruptBits(eTimerInterruptSource source) const {
  switch (source) {
    case INT_START:
      return 0x1;
    case INT_TARGET:
      return 0x10;
    case INT_OVERFLOW:
      return 0x100;
    case INT_TRIGGER:
      return 0x1000;
    case INT_ALL:
      return 0x1111;
  }
  return 0;
}
