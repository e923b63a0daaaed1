/*
 * Drives the ISP's top-level registers: it routes data sources to destinations, starts them,
 * splits interrupt lines into sources and runs the timer. DataDestinationConfig programs the input
 * selects and collects destinations in goWords_ and extendedDestinations_; SourceGo then writes
 * both words to the hardware, so configuration has to come first. For interrupts, a handler is
 * registered, Unmask opens its source and line, and ServiceRoutine hands the pending bits to the
 * handler. Sources can share a line, so Unmask and Mask count their calls in unmaskCounts_.
 */
#include "camfirm/drivers/FE/CConfigDrvTq11.h"

#include <algorithm>
#include <initializer_list>

#include "camfirm/IspEngine/CIspFDRegConfig.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/FE/CSensorInterfaceTq11.h"
#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/ffw/CISRManager.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"

using namespace IspTopLevel;

namespace {

constexpr char kLogSource[] = "drivers/FE/CConfigDrvTq11";

constexpr std::uint8_t kTimeCodeMode = 2;
constexpr std::uint64_t kTimerFrequency = 24'000'000;  // Hz

// Input-select registers.
constexpr std::uint32_t kSensorOutputInSel = 0x2FC;  // one word for each port
constexpr std::uint32_t kRawScale0InSel = 0x30C;
constexpr std::uint32_t kRawScale1InSel = 0x310;
constexpr std::uint32_t kStats0FrontEndInSel = 0x318;
constexpr std::uint32_t kStats0BackEndInSel = 0x31C;
constexpr std::uint32_t kStats1FrontEndInSel = 0x320;
constexpr std::uint32_t kStats1BackEndInSel = 0x324;
constexpr std::uint32_t kBesInSel = 0x5E0;
constexpr std::uint32_t kBesInputColor = 0x1A;

// Registers of other blocks, from the same base.
constexpr std::uint32_t kBeifConfig = 0x7'0004;
constexpr std::uint32_t kBlockReset = 0x2A'4300;
constexpr std::uint32_t kBlockControl = 0x2A'4308;
constexpr std::uint32_t kBandwidthOverride = 0x2A'5400;
constexpr std::uint32_t kLatencyOverride = 0x2A'5500;

constexpr std::uint32_t kProcessingBusy = FieldBits(4, 8).Mask();

// The input that a destination selects for each data source from `firstSource` on; other sources select 0.
struct InputSelect {
  eDataDestination destination;
  std::uint32_t offset;
  std::uint32_t firstSource;
  // Entry i belongs to source firstSource + i, and entries left out are 0. For Stats0FrontEnd,
  // source 14 selects 9, source 18 selects 4 and source 22 falls on a 0. The Bes row sets the
  // length and ends at source 39.
  std::uint8_t inputs[22];
};
constexpr InputSelect kInputSelects[] = {
    {eDataDestination::Stats0FrontEnd, kStats0FrontEndInSel, 14, {9, 10, 11, 12, 4, 5, 6, 7}},
    {eDataDestination::Stats1FrontEnd, kStats1FrontEndInSel, 14, {9, 10, 11, 12, 4, 5, 6, 7}},
    {eDataDestination::RawScale0, kRawScale0InSel, 18, {4, 5, 6, 7, 8, 4}},
    {eDataDestination::RawScale1, kRawScale1InSel, 18, {4, 5, 6, 7, 8, 5}},
    {eDataDestination::Bes, kBesInSel, 18, {0x1A, 0x1A, 0x1A, 0x1A, 0, 0x1A, 0, 0, 0,    0,    0,
                                            0,    0,    0,    0,    0, 0x1A, 0, 0, 0x26, 0x1C, 0x1B}},
};

// The inputs that a destination accepts in InSel, as a set of bits.
struct AcceptedInputs {
  eDataDestination destination;
  std::uint32_t offset;
  // Bit n stands for input n; 64 bits are needed because the back ends accept inputs up to 42.
  std::uint64_t inputs;
};
constexpr std::uint64_t Inputs(std::initializer_list<unsigned> inputs) {
  std::uint64_t set = 0;
  for (const unsigned input : inputs) set |= std::uint64_t{1} << input;
  return set;
}
constexpr std::uint64_t kSensorOutputInputs = FieldBits(1, 8).Mask();
constexpr std::uint64_t kStatsFrontEndInputs = FieldBits(4, 12).Mask();
// An alias shares its front end's register here, whereas kInputSelects has no row for it. Input 0
// is in none of the sets, so InSel can write 0 for a refused input.
constexpr AcceptedInputs kAcceptedInputs[] = {
    {SensorOutputDestination(0), kSensorOutputInSel, kSensorOutputInputs},
    {SensorOutputDestination(1), kSensorOutputInSel + 4, kSensorOutputInputs},
    {SensorOutputDestination(2), kSensorOutputInSel + 8, kSensorOutputInputs},
    {SensorOutputDestination(3), kSensorOutputInSel + 12, kSensorOutputInputs},
    {eDataDestination::Stats0FrontEnd, kStats0FrontEndInSel, kStatsFrontEndInputs},
    {eDataDestination::Stats0Alias, kStats0FrontEndInSel, kStatsFrontEndInputs},
    {eDataDestination::Stats1FrontEnd, kStats1FrontEndInSel, kStatsFrontEndInputs},
    {eDataDestination::Stats1Alias, kStats1FrontEndInSel, kStatsFrontEndInputs},
    {eDataDestination::Stats0BackEnd, kStats0BackEndInSel, Inputs({4, 5, 6, 7, 8, 13, 14, 15, 39, 41})},
    {eDataDestination::Stats1BackEnd, kStats1BackEndInSel, Inputs({4, 5, 6, 7, 8, 13, 14, 15, 40, 42})},
};

// None becomes an empty set, which DataDestinationConfig takes as the order to clear, and an alias
// becomes the bits of both its front and its back end.
std::uint32_t DestinationSet(eDataDestination destination) {
  using enum eDataDestination;
  switch (destination) {
    case None:
      return 0;
    case Stats0Alias:
      return DestinationBit(Stats0FrontEnd) | DestinationBit(Stats0BackEnd);
    case Stats1Alias:
      return DestinationBit(Stats1FrontEnd) | DestinationBit(Stats1BackEnd);
    default:
      return DestinationBit(destination);
  }
}

const sAispInterruptSourceRegs& RegistersOf(eAispInterruptSource source) {
  FFW_ASSERT(Number(source) < std::size(sAispInterruptLine));
  return sAispInterruptLine[Number(source)];
}

}  // namespace

CConfigDrv* CConfigDrvTqxInit(CObject* parent) { return new CConfigDrvTq11("Tq11ConfigDrv", parent, kIspRegisterBase); }

CConfigDrvTq11::CConfigDrvTq11(const char* name, CObject* parent, std::uint64_t registers)
    : CConfigDrv(name, parent, registers), top_{registers} {
  // Without an interrupt manager the handles stay 0 and no line is served.
  if (CISRManager* interrupts = CISRManager::instance)
    for (std::uint32_t i = 0; i < kIspLines; ++i)
      lineHandles_[i] = interrupts->Register(kIspFirstLine + i, ISRCallbackWithSource, static_cast<CConfigDrv*>(this));
  // A virtual call in a constructor reaches this class's Reset, even when the object is of a
  // derived class.
  Reset();
}

CConfigDrvTq11::~CConfigDrvTq11() {
  // The lines go first, so that no interrupt enters the object while the timer and the blocks are
  // shut down.
  if (CISRManager* interrupts = CISRManager::instance)
    for (const int handle : lineHandles_) interrupts->Unregister(handle);
  TimerConfig(false, 1);
  BlocksReset(kAllBlocks);
}

// Raises the reset bits, holds them for a tick, then clears the entire register, which also
// releases blocks left in reset by someone else. The second wait gives the blocks a tick before
// the caller goes on.
void CConfigDrvTq11::BlocksReset(std::uint32_t blocks) {
  top_.Modify(kBlockReset, 0, blocks);
  KS_delay(0, 1);
  top_.Write(kBlockReset, 0);
  KS_delay(0, 1);
}

// Sets up timer, control and colour input without pulsing the block resets. goWords_,
// extendedDestinations_ and unmaskCounts_ keep their contents.
int CConfigDrvTq11::Reset() {
  static constexpr std::uint32_t kSettings[] = {kBesInSel, kBesInputColor};
  TimerConfig(true, kTimeCodeMode);
  top_.Set(kControl, FieldBit(0), 1);
  RegisterSettingsLoad(kSettings, sizeof kSettings);
  top_.Set(kBlockControl, FieldBits(0, 1), 2);
  return 0;
}

// Interrupts

void CConfigDrvTq11::ServiceRoutine(int line) {
  // The table is sorted by line, and no line's first source has a lower number than its row.
  for (std::uint32_t i = line - kIspFirstLine; i < kWiredSources; ++i) {
    const sAispInterruptSourceRegs& source = sAispInterruptLine[i];
    // The search starts at or before the line's first source, skips rows of lower lines and ends
    // at the first row of a higher one. A line below kIspFirstLine wraps to a huge index and
    // matches nothing.
    if (source.line < static_cast<std::uint32_t>(line)) continue;
    if (source.line > static_cast<std::uint32_t>(line)) return;
    const std::uint32_t pending = top_.Read(source.status) & source.mask;
    if (!pending) continue;
    handlers_.Call(eAispInterruptSource{i}, pending, eAispInterruptSource{i});
    // Written back after the handlers have run, and with just the bits they were given, so that a
    // bit raised since the read is not acknowledged unseen.
    top_.Write(source.status, pending);
  }
}

int CConfigDrvTq11::InterruptRegister(eAispInterruptSource source, InterruptHandler handler, void* context) {
  const CResourceLock locked(lock_);
  return CConfigDrv::InterruptRegister(source, handler, context);
}

void CConfigDrvTq11::InterruptUnregister(int handle) {
  const CResourceLock locked(lock_);
  const eAispInterruptSource source = HandlerTable::SourceOf(handle);
  // Remove comes first: a handle it rejects must not touch the hardware, and IsEmpty has to see
  // the table without the handler. Sources without a table row have no enable bits and would fail
  // the assertion in RegistersOf. IRQDisable cuts ~0u down to the source's mask.
  if (handlers_.Remove(handle) && handlers_.IsEmpty(source) && Number(source) < kWiredSources) IRQDisable(source, ~0u);
}

void CConfigDrvTq11::IRQSet(eAispInterruptSource source) {
  top_.Write(RegistersOf(source).status, RegistersOf(source).mask);
}

// Sources of different owners share enable registers and lines, so these four run with interrupts masked.
void CConfigDrvTq11::IRQEnable(eAispInterruptSource source, std::uint32_t bits) {
  const CInterruptLock masked;
  // Bits outside the source's mask are dropped, which protects neighbours in a shared register.
  // Unmask calls this with its own CInterruptLock in place, so these locks have to nest.
  top_.Modify(RegistersOf(source).enable, 0, bits & RegistersOf(source).mask);
}

void CConfigDrvTq11::IRQDisable(eAispInterruptSource source, std::uint32_t bits) {
  const CInterruptLock masked;
  top_.Modify(RegistersOf(source).enable, bits & RegistersOf(source).mask, 0);
}

void CConfigDrvTq11::Unmask(eAispInterruptSource source) {
  const sAispInterruptSourceRegs& registers = RegistersOf(source);
  const CInterruptLock masked;
  // Just the step from 0 to 1 touches the hardware. Two calls of Unmask need two of Mask: the
  // count goes 1, 2, 1, 0 and the source closes at 0.
  if (unmaskCounts_[Number(source)]++ != 0) return;
  IRQEnable(source, registers.mask);
  if (CISRManager::instance) CISRManager::instance->Unmask(registers.line);
}

void CConfigDrvTq11::Mask(eAispInterruptSource source) {
  const sAispInterruptSourceRegs& registers = RegistersOf(source);
  const CInterruptLock masked;
  std::uint32_t& count = unmaskCounts_[Number(source)];
  // A surplus Mask ends here and cannot wrap the count below 0.
  if (count == 0 || --count != 0) return;
  // This source's count is already 0, so IsLineInUse finds other users of the line. The line
  // closes before the source's bits are cleared, the reverse of the order in Unmask.
  if (CISRManager::instance && !IsLineInUse(registers.line)) CISRManager::instance->Mask(registers.line);
  IRQDisable(source, registers.mask);
}

bool CConfigDrvTq11::IsLineInUse(std::uint32_t line) const {
  for (std::uint32_t i = 0; i < kWiredSources; ++i)
    if (sAispInterruptLine[i].line == line && unmaskCounts_[i] != 0) return true;
  return false;
}

// Data sources

void CConfigDrvTq11::DataDestinationConfig(eDataSource source, eDataDestination destination, eRegisterBank bank) {
  FFW_ASSERT(Number(source) < kDataSources);
  // Gets the destination before aliases are expanded; an alias has no row in kInputSelects, so it
  // leaves the input selects alone.
  InputSelectWrite(source, destination);
  const std::uint32_t destinations = DestinationSet(destination);
  std::uint32_t& go = goWords_[Number(source)];
  // The stored go bit stays clear, since nothing may start before SourceGo.
  go = kGoBank.With(kGo.With(go, 0), static_cast<std::uint32_t>(bank));
  // Destinations add up over calls, so configuring two of them makes the next go feed both. None
  // clears those held in the go word.
  go = kGoDestinations.With(go, destinations ? kGoDestinations.Get(go) | destinations : 0);
  // Bits too high for the go word's destination field move to a second word, where the first bit
  // beyond the field becomes bit 0.
  extendedDestinations_[Number(source)] |= destinations >> kGoDestinations.width;
}

void CConfigDrvTq11::InputSelectWrite(eDataSource source, eDataDestination destination) {
  const InputSelect* select = std::ranges::find(kInputSelects, destination, &InputSelect::destination);
  if (select == std::end(kInputSelects)) return;
  // A source below firstSource wraps to a huge index, so one comparison covers both ends: for
  // RawScale0, source 17 gives 17 - 18 = 0xFFFFFFFF and selects 0.
  const std::uint32_t index = Number(source) - select->firstSource;
  top_.Write(select->offset, index < std::size(select->inputs) ? select->inputs[index] : 0);
}

std::uint32_t CConfigDrvTq11::SourceGo(eDataSource source, eRegisterBank bank, eRegisterBank) {
  constexpr std::uint32_t kMultiScale = DestinationBit(eDataDestination::MultiScaleAnalysis) >> kGoDestinations.width;
  FFW_ASSERT(Number(source) < kDataSources);
  std::uint32_t& extended = extendedDestinations_[Number(source)];
  if (extended & kMultiScale) CompandingTablesClear(bank);
  // Written before the go word, which starts the source, and also when it is 0, so that
  // destinations of the previous go do not linger.
  top_.Write(ExtendedDestinations(source), extended);
  // The caller's bank overrides the stored one. The go bit is set in the written copy and not in
  // goWords_, so the routing stays for the next go.
  top_.Write(GoWord(source), kGoBank.With(kGo.With(goWords_[Number(source)], 1), static_cast<std::uint32_t>(bank)));
  // Read back at once; nonzero means that the register still shows the go bit.
  const std::uint32_t stillPending = top_.Read(GoWord(source), kGo);
  extended = 0;
  return stillPending;
}

// The companding DMAs keep two sets of state, and bit 1 of their control words chooses the set of the next job. This
// clears that set in all twelve of them; the control word of the first multi-scale writer stands for all.
void CConfigDrvTq11::CompandingTablesClear(eRegisterBank bank) {
  constexpr std::uint32_t kLeadingControl = 0x7'C604;
  constexpr std::uint32_t kFirstTable = 0x7'C180;
  // Two words for each DMA, 8 bytes apart, such as 0x490 and 0x498. The 4 bytes after each of them
  // belong to the other set.
  static constexpr std::uint16_t kWords[] = {0x490, 0x4D4, 0x510, 0x54C, 0x588, 0x354, 0x498, 0x4DC,
                                             0x518, 0x554, 0x590, 0x35C, 0x000, 0x040, 0x07C, 0x0B8,
                                             0x0F4, 0x270, 0x008, 0x048, 0x084, 0x0C0, 0x0FC, 0x278};
  const RegisterBlock block{top_.base + kIspBankStride * std::min(static_cast<std::uint32_t>(bank), kIspBanks)};
  // Moving bit 1 to bit 2 turns the set into a byte offset: a control word of 2 gives 4, and 0
  // gives 0. For the second set, the first word cleared is at 0x7C180 + 4 + 0x490 = 0x7C614.
  const std::uint32_t set = block.Read(kLeadingControl) << 1 & ~3u;
  for (const std::uint32_t word : kWords) block.Write(kFirstTable + set + word, 0);
}

int CConfigDrvTq11::InSel(eInSel input, eDataDestination destination) {
  const AcceptedInputs* accepted = std::ranges::find(kAcceptedInputs, destination, &AcceptedInputs::destination);
  if (accepted == std::end(kAcceptedInputs)) return 0;
  const auto number = static_cast<std::uint32_t>(input);
  // The comparison with 64 comes first because a longer shift is undefined. A refused input writes
  // 0 and drops the old selection: input 39 passes for Stats0BackEnd but becomes 0 for
  // Stats1BackEnd. The return value is 0 either way.
  top_.Write(accepted->offset, number < 64 && (accepted->inputs >> number & 1) ? number : 0);
  return 0;
}

// Polls once a tick and returns 0 when the processing destinations are idle, or 1 after `ticks`
// busy polls. With 0 ticks it returns 1 without reading the register.
int CConfigDrvTq11::CheckProcessingDestinations(std::uint32_t ticks) {
  for (std::uint32_t waited = 0; waited < ticks; ++waited) {
    if (!(top_.Read(kBusyDestinations) & kProcessingBusy)) return 0;
    KS_delay(0, 1);
  }
  return 1;
}

// Time

void CConfigDrvTq11::TimerConfig(bool enable, std::uint8_t mode) {
  top_.Modify(kTimerConfig, kTimerEnable.Mask() | kTimerMode.Mask(), kTimerEnable.Of(enable) | kTimerMode.Of(mode));
}

void CConfigDrvTq11::TimeCodeGet(std::uint32_t* low, std::uint32_t* high) {
  const std::uint32_t mode = top_.Read(kTimerConfig, kTimerMode);
  // A wrong mode is logged but does not stop the read, so the caller still gets the counter's
  // value.
  if (mode != kTimeCodeMode && LogsErrors()) FFW_ERROR("Isp TimerConfig invalid! %x\n", mode);
  *low = top_.Read(kTimeCode);
  *high = top_.Read(kTimeCode + 4);
}

// The mode is the power of two that divides the timer clock: mode 0 gives 24 MHz and mode 2 gives
// 6 MHz.
std::uint64_t CConfigDrvTq11::IspTimestampFrequency() { return kTimerFrequency >> top_.Read(kTimerConfig, kTimerMode); }

void CConfigDrvTq11::IspClockOff() { top_.Set(kTimerConfig, kTimerEnable, 0); }

std::uint32_t CConfigDrvTq11::ClockToMicroSecondConvert(std::uint32_t ticks) {
  // At 6 MHz a tick lasts 166.67 ns, so 600 ticks give 100 microseconds. A float holds 24
  // significant bits, so large counts come out rounded.
  const auto nanoseconds = static_cast<float>(1e9 / static_cast<double>(IspTimestampFrequency()));
  const float microseconds = static_cast<float>(ticks) * nanoseconds / 1000;
  // Converting a float of 2^32 or more to 32 bits is undefined, hence the limit. Reaching it takes
  // a rate below 1 MHz, such as the 750 kHz of mode 5.
  return microseconds < 0x1p32f ? static_cast<std::uint32_t>(microseconds) : UINT32_MAX;
}

std::uint64_t CConfigDrvTq11::IspTimerFrequency() { return kTimerFrequency; }
std::uint64_t CConfigDrvTq11::IspSMBFrequency() { return kTimerFrequency; }

// Chip-wide controls

int CConfigDrvTq11::BEIFConfig(std::uint64_t channel, eAispBEIFChromaAlignment alignment, eAispBEIFPixFormat format,
                               int, eAispBEIFConfigInSel) {
  constexpr RegisterField kFormat = FieldBit(4), kAlignment = FieldBits(9, 10);
  if (!CIspFDRegConfig::IsSupported()) return 0;
  // The channel picks the bank whose register changes, and the format counts just as zero or
  // nonzero.
  top_.Modify(kBeifConfig + kIspBankStride * static_cast<std::uint32_t>(ChannelBank(channel)),
              kFormat.Mask() | kAlignment.Mask(), kFormat.Of(format != 0) | kAlignment.Of(alignment));
  return 1;
}

void CConfigDrvTq11::SensorInterfaceQChainSet(std::uint64_t sif, std::uint64_t chain) {
  constexpr std::uint32_t kQChain = 0x08;
  top_.Write(CSensorInterfaceTq11::BlockOffset(sif) + kQChain, static_cast<std::uint32_t>(chain));
}

void CConfigDrvTq11::SIFLatencyToleranceFactorSet(std::uint64_t sif, std::uint64_t factor) {
  const std::uint32_t tolerance = ChipRevGet() != 0 ? 0x14 : 0x10;
  // Writes the factor's reciprocal, scaled by 2^20, in 16 bits: factor 256 gives 0x1000. Quotients
  // fit from factor 17 up, which gives 0xF0F0. Factor 0 writes 0 and avoids a division by zero.
  top_.Write(CSensorInterfaceTq11::BlockOffset(sif) + tolerance, factor ? 0x10'0000 / factor & 0xFFFF : 0);
}

void CConfigDrvTq11::SispBWROverride(bool enableA, std::uint8_t valueA, bool enableB, std::uint8_t valueB) {
  OverrideWrite(kBandwidthOverride, enableA, valueA, enableB, valueB);
}

void CConfigDrvTq11::SispLTROverride(bool enableA, std::uint8_t valueA, bool enableB, std::uint8_t valueB) {
  OverrideWrite(kLatencyOverride, enableA, valueA, enableB, valueB);
}

void CConfigDrvTq11::OverrideWrite(std::uint32_t offset, bool enableA, std::uint8_t valueA, bool enableB,
                                   std::uint8_t valueB) {
  constexpr RegisterField kValue = FieldBits(0, 6), kEnable = FieldBit(15);
  constexpr std::uint32_t kHalf = kValue.Mask() | kEnable.Mask();
  // A and B take one half of the word each, with the value from bit 0 and the enable in bit 15:
  // value 0x20, enabled, gives 0x8020. Both halves are replaced, so callers pass both settings
  // each time.
  top_.Modify(offset, PairWord(kHalf, kHalf),
              PairWord(kValue.Of(valueA) | kEnable.Of(enableA), kValue.Of(valueB) | kEnable.Of(enableB)));
}
