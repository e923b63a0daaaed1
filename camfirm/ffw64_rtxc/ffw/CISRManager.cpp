#include "camfirm/ffw64_rtxc/ffw/CISRManager.h"

#include <algorithm>
#include <iterator>

#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

constinit CISRManager* CISRManager::instance = nullptr;
constinit std::uint32_t CISRManager::irq_flag = 0;

namespace {

constexpr std::uint32_t kIrqTaken = 1 << 7;

// A handle holds the line, the interrupt's index in it and the record's number from 1.
constexpr int kInterrupts = CISRManagerBase::kInterrupts;
constexpr int HandleOf(int number, int record) {
  return number / kInterrupts << 16 | number % kInterrupts << 8 | (record + 1);
}
constexpr int NumberOf(int handle) { return (handle >> 16) * kInterrupts + (handle >> 8 & 0xff); }

}  // namespace

CISRManagerBase::CISRManagerBase(const char* name, CObject* parent, std::uint32_t lines)
    : CObject(name, parent), lines_(new Line[lines]), lineTot_(lines_ ? static_cast<int>(lines) : 0) {}

CISRManagerBase::~CISRManagerBase() { delete[] lines_; }

void CISRManagerBase::SetExtIntSource(int) {}
void CISRManagerBase::SetExtIntMode(int, eExternalInterruptTriggerMode) {}
void CISRManagerBase::ExtIntMask(int) {}
void CISRManagerBase::ExtIntUnmask(int) {}

int CISRManagerBase::Register(int number, Callback callback, void* argument) {
  return Register(number, Record{.callback = callback, .argument = argument});
}

int CISRManagerBase::Register(int number, NumberCallback callback, void* argument) {
  return Register(number, Record{.numberCallback = callback, .argument = argument});
}

int CISRManagerBase::Register(int number, const Record& record) {
  Interrupt* interrupt = Find(number);
  if (!interrupt) return 0;
  CInterruptLock lock;
  Record* const end = std::end(interrupt->records);
  Record* place = std::find_if(interrupt->records, end, [](const Record& r) { return r.handle == 0; });
  if (place == end) return 0;
  *place = record;
  place->handle = HandleOf(number, static_cast<int>(place - interrupt->records));
  place->next = interrupt->newest;
  interrupt->newest = place;
  ++interrupt->registered;
  return place->handle;
}

void CISRManagerBase::Unregister(int handle) {
  Interrupt* interrupt = Find(NumberOf(handle));
  if (!interrupt || handle == 0) return;
  CInterruptLock lock;
  Record** at = &interrupt->newest;
  while (*at && (*at)->handle != handle) at = &(*at)->next;
  if (!*at) return;
  (*at)->handle = 0;
  *at = (*at)->next;
  --interrupt->registered;
}

void CISRManagerBase::Dispatch(int number) {
  Interrupt* interrupt = Find(number);
  if (!interrupt) return;
  ++lines_[number / kInterrupts].count;
  for (Record* record = interrupt->newest; record; record = record->next)
    record->callback ? record->callback(record->argument) : record->numberCallback(record->argument, number);
  ++interrupt->count;
}

CISRManagerBase::Interrupt* CISRManagerBase::Find(int number) const {
  if (number < 0 || number >= lineTot_ * kInterrupts) return nullptr;
  return &lines_[number / kInterrupts].interrupts[number % kInterrupts];
}

int CISRManagerBase::Info() const {
  CObject::Info();
  Stats(outputter_, nullptr, false);
  return 0;
}

void CISRManagerBase::Stats(Outputter to, const char* title, bool delimit) const {
  if (delimit) StringDelimiter(to, title);
  to("  Interrupts enabled: %s\n", ArmGetInterruptState() ? "YES" : "NO");
  to("  IRQs lines = %d\n", lineTot_);
  for (int i = 0; i < lineTot_; ++i) {
    to("  Line %d IRQs = %zu\n", i, lines_[i].count);
    for (int j = 0; j < kInterrupts; ++j) {
      const Interrupt& interrupt = lines_[i].interrupts[j];
      if (interrupt.count || interrupt.registered)
        to("    [%02d][%02d] count = %zu - registered callbacks = %zu\n", i, j, interrupt.count, interrupt.registered);
    }
  }
  if (delimit) StringDelimiter(to, nullptr);
}

CISRManager::CISRManager(const char* name, CObject* parent, std::uint32_t lines)
    : CISRManagerBase(name, parent, lines) {
  instance = this;
}

CISRManager::~CISRManager() { instance = nullptr; }

std::uint64_t* irqc(std::uint64_t* frame) {
  CISRManager::irq_flag |= kIrqTaken;
  if (CISRManager::instance) CISRManager::instance->ServiceRoutine();
  return frame ? KS_ISRexit(frame) : nullptr;
}
