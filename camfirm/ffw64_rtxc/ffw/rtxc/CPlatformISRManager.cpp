/*
 * Takes events from the interrupt controller until it has no more, and dispatches each to the
 * handler of its interrupt number. Mask and Unmask turn a number into a register and a bit.
 * Doorbells and mailbox sources also have a software mask for each group of four, and an event of
 * one of them serves all that are pending in its group. For a power cut, SaveIntMask copies the
 * hardware mask first and Init(true) opens the lines by it afterwards.
 */
#include "camfirm/ffw64_rtxc/ffw/rtxc/CPlatformISRManager.h"

#include <iterator>

#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/InterruptRegisters.h"
#include "hardware/Hw.h"

using namespace InterruptRegisters;

namespace {

constexpr std::uint64_t kConfiguration = kController + 0x808;
constexpr std::uint32_t kConfigurationOff = 1;
constexpr std::uint64_t kEnables = kController + 0x80c;
constexpr std::uint32_t kEnablesOn = 0x6000'0001;

constexpr int kLines = 104;
constexpr int kDoorbells = 4;  // the first of four
constexpr int kMailboxSources = 8;
constexpr int kGroup = 4;
constexpr std::uint32_t kGroupMask = (1 << kGroup) - 1;
constexpr int kMailboxes = 107;
constexpr std::uint32_t kMailboxBits[] = {0x10, 0x1, 0x1000, 0x100};
constexpr std::uint32_t kAllMailboxes = 0x5555'1111;
constexpr std::uint32_t kMailboxFull = 2;  // status

// An event has its kind in bits 16 to 18 and its source in the low ten: 0x40002 is mailbox 2,
// which is dispatched as interrupt 109.
enum EventKind : std::uint32_t { kExternal = 1, kMailbox = 4, kTimer = 7 };
constexpr std::uint32_t KindOf(std::uint32_t event) { return event >> 16 & 7; }
constexpr std::uint32_t SourceOf(std::uint32_t event) { return event & 0x3ff; }
constexpr std::uint32_t kPhysicalTimer = 1;  // source
constexpr std::uint32_t kVirtualTimer = 9;

constexpr std::uint64_t kExtInt = 0x2'2BAA'8000;  // a register for each source
constexpr int kExtIntNumber = 12;
constexpr int kExtIntSource = 9;
constexpr std::uint32_t kExtIntEnable = 1 << 9;
// Each of these has kExtIntEnable set, so choosing a mode also opens the source.
constexpr std::uint32_t kTriggerModes[] = {0x300, 0x200, 0x380, 0x280};

struct MaskRegisters {
  std::uint64_t set;
  std::uint64_t clear;
  std::uint32_t bit;  // 0: there is no such interrupt
};

// Number 37 gives the second mask word and bit 5, 106 the second timer's registers, and 109 the
// mailbox bit 0x1000. Negative numbers, 104 and those from 111 up give bit 0, on which Mask and
// Unmask write nothing.
MaskRegisters RegistersOf(int number) {
  if (number < 0) return {};
  if (number < kLines) return {kMaskSet + number / 32 * 4, kMaskClear + number / 32 * 4, 1u << number % 32};
  if (number < kPhysicalTimerNumber) return {};
  const std::uint64_t timer = (number - kPhysicalTimerNumber) * 4;
  if (number < kMailboxes) return {kTimerMask + timer, kTimerAcknowledge + timer, kTimerBit};
  if (number < kMailboxes + kGroup) return {kMailboxMaskSet, kMailboxMaskClear, kMailboxBits[number - kMailboxes]};
  return {};
}

}  // namespace

CPlatformISRManager::CPlatformISRManager(const char* name, CObject* parent) : CISRManager(name, parent, kMaskWords) {
  Init(false);
}

CPlatformISRManager::~CPlatformISRManager() { MaskAll(); }

void CPlatformISRManager::MaskAll() {
  HwWrite32(kMailboxMaskSet, kAllMailboxes);
  for (int i = 0; i < kMaskWords; ++i) HwWrite32(kMaskSet + 4 * i, ~0u);
}

void CPlatformISRManager::Init(bool restore) {
  MaskAll();
  doorbellMask_ = kGroupMask;
  mailboxMask_ = 0xff;  // never the group's mask alone, so that masking these leaves the hardware open
  HwWrite32(kConfiguration, HwRead32(kConfiguration) & ~kConfigurationOff);
  HwWrite32(kEnables, HwRead32(kEnables) | kEnablesOn);
  SetExtIntSource(kExtIntSource);
  if (!restore) return;
  // A clear bit in the saved mask means that the line was open.
  for (int number = 0; number < kLines; ++number)
    if (!(savedMask_[number / 32] >> number % 32 & 1)) Unmask(number);
}

void CPlatformISRManager::SaveIntMask() {
  for (int i = 0; i < kMaskWords; ++i) savedMask_[i] = HwRead32(kMaskSet + 4 * i);
}

// Null for a number outside both groups. Each group starts at a multiple of four, so number %
// kGroup is the bit: 6 and 10 are both bit 2.
std::uint32_t* CPlatformISRManager::SoftMask(int number) {
  if (number >= kDoorbells && number < kDoorbells + kGroup) return &doorbellMask_;
  if (number >= kMailboxSources && number < kMailboxSources + kGroup) return &mailboxMask_;
  return nullptr;
}

void CPlatformISRManager::Mask(int number) {
  // The software mask and the register must change together, or an interrupt in between could work
  // with a half-made change.
  CInterruptLock lock;
  if (std::uint32_t* group = SoftMask(number)) {
    *group |= 1u << number % kGroup;
    // Masking doorbells 4, 5 and 6 leaves 7 in the software mask and ends here. Masking 7 then
    // makes it 0xf and goes on to the register.
    if (*group != kGroupMask) return;
  }
  const MaskRegisters registers = RegistersOf(number);
  if (registers.bit) HwWrite32(registers.set, registers.bit);
}

void CPlatformISRManager::Unmask(int number) {
  CInterruptLock lock;
  if (std::uint32_t* group = SoftMask(number)) *group &= ~(1u << number % kGroup);
  const MaskRegisters registers = RegistersOf(number);
  if (registers.bit) HwWrite32(registers.clear, registers.bit);
}

void CPlatformISRManager::ServiceRoutine() {
  // Reading takes the event from the controller, so it is read once a round and the value is
  // handed on. Zero means that none is left, and unknown kinds are dropped.
  while (const std::uint32_t event = HwRead32(kEvent)) {
    if (KindOf(event) == kExternal) HandleInterruptExternal(event);
    if (KindOf(event) == kMailbox) HandleInterruptMailbox(event);
    if (KindOf(event) != kTimer) continue;
    // The timer's own acknowledgement opens it again.
    if (SourceOf(event) == kPhysicalTimer) Dispatch(kPhysicalTimerNumber);
    if (SourceOf(event) == kVirtualTimer) Dispatch(kVirtualTimerNumber);
  }
}

void CPlatformISRManager::HandleInterruptExternal(std::uint32_t event) {
  const int number = static_cast<int>(SourceOf(event));
  // Which doorbell raised the event doesn't matter: the pending register tells of all four.
  if (SoftMask(number) == &doorbellMask_) {
    Serve(kDoorbells, HwRead32(kDoorbellPending));
    return;
  }
  if (SoftMask(number) == &mailboxMask_) {
    // Built from the status of each mailbox: 0, 2, 1 and 3 give binary 1010, so sources 9 and 11
    // are served.
    std::uint32_t pending = 0;
    for (int i = 0; i < kGroup; ++i)
      if (HwRead32(kMailboxStatus + kMailboxBytes * i) >= kMailboxFull) pending |= 1u << i;
    Serve(kMailboxSources, pending);
    return;
  }
  // The handler runs first, so that it can end the cause before the line is opened again.
  Dispatch(number);
  Unmask(number);
}

// One whose owner has masked it stays closed: nobody would end its cause, and it would come again at once.
void CPlatformISRManager::Serve(int first, std::uint32_t pending) {
  for (int i = 0; i < kGroup; ++i) {
    if (!(pending >> i & 1)) continue;
    if (first == kMailboxSources) ++timercounts[i];
    Dispatch(first + i);
  }
  // Lines are opened only after all handlers have run, and the mask is read afresh, so a handler
  // that masked its own number is respected. With pending 0110 and mask 0100, only first + 1 is
  // opened.
  for (int i = 0; i < kGroup; ++i)
    if (pending & ~*SoftMask(first) & 1u << i) Unmask(first + i);
}

void CPlatformISRManager::HandleInterruptMailbox(std::uint32_t event) {
  const int mailbox = static_cast<int>(SourceOf(event));
  if (mailbox >= kGroup) return;
  Dispatch(kMailboxes + mailbox);
  Unmask(kMailboxes + mailbox);
}

// Only remembers the address. Mode, mask and unmask act on the source chosen last.
void CPlatformISRManager::SetExtIntSource(int source) { extIntRegister_ = kExtInt + 4 * source; }

void CPlatformISRManager::SetExtIntMode(int number, eExternalInterruptTriggerMode mode) {
  if (number != kExtIntNumber) return;
  // A mode outside the table gets entry 1, which is 0x200.
  const bool known = mode >= 0 && mode < static_cast<int>(std::size(kTriggerModes));
  HwWrite32(extIntRegister_, kTriggerModes[known ? mode : 1]);
}

void CPlatformISRManager::ExtIntMask(int number) {
  // Changes the enable bit alone, so the trigger mode is kept.
  if (number == kExtIntNumber) HwWrite32(extIntRegister_, HwRead32(extIntRegister_) & ~kExtIntEnable);
}

void CPlatformISRManager::ExtIntUnmask(int number) {
  if (number == kExtIntNumber) HwWrite32(extIntRegister_, HwRead32(extIntRegister_) | kExtIntEnable);
}

int CPlatformISRManager::Info() const {
  CISRManager::Info();
  outputter_("  IRQs base address = %#08x\n", static_cast<unsigned>(kController));
  return 0;
}
