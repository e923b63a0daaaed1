/*
 * Turns moves, parking and waking into the command words of seven voice-coil chips at one bus
 * address. A probe asks Focus::Identify and then creates the driver. A move goes through
 * CAutoFocusVoiceCoil::Move, which maps the position to a code and has the chip's WriteMove send
 * it. Parking and waking in steps run through ParkStep and UnparkStep, which change dac_ before
 * they call the lambda that writes it. All of them share dac_, the last code, and several drivers
 * choose their command by it.
 */
#include "camfirm/drivers/FOCUS/VoiceCoilDrivers.h"

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/SysUtil.h"

namespace {

using Chip = CAutoFocusSimple::Chip;

constexpr std::uint8_t kAddress = 0x0C;
// No register and no expected value: any chip that returns two bytes passes, so what tells these
// drivers apart is the module's actuator code and the order of the probes.
constexpr Focus::Identification kAnyWord = {kAddress, std::nullopt, 2};

// The driver keeps a reference to its Chip, not a copy, so these constants need static storage.
constexpr Chip kAD5820 = {.id = 0x5820, .parkNs = 0};
constexpr Chip kAD5823 = {.id = 0x5823, .settlingUs = 30'000, .parkStepNs = 800'000, .unparkStepNs = 30'000'000};
constexpr Chip kDW9712 = {.id = 0x9712, .parkStepNs = 1'000'000, .unparkStepNs = 1'000'000};
constexpr Chip kDW9717A = {.id = 0x9717A, .parkNs = 0};
constexpr Chip kDW9718 = {
    .id = 0x9718, .maxDac = 1008, .settlingUs = 30'000, .parkStepNs = 800'000, .unparkStepNs = 30'000'000};
constexpr Chip kROHM64241 = {.id = 0x64241, .standbyStep = 2, .parkStepNs = 1'000'000, .parkNs = 0};
constexpr Chip kROHM64742 = {.id = 0x64742, .standbyStep = 2, .parkStepNs = 1'000'000, .unparkStepNs = 1'000'000};

// The AD5820 and the DW971x take one word: power-down, the code, and four bits that choose the slew rate.
constexpr std::uint16_t kPowerDown = 0x8000;
// The code must stay within ten bits: 496 with mode 0xF gives 0x1F0F, but a code of 0x800 or more
// would run into the power-down bit.
constexpr std::uint16_t CodeWord(std::uint16_t dac, std::uint16_t slewMode) {
  return static_cast<std::uint16_t>(dac << 4 | slewMode);
}

namespace AD5823 {
constexpr std::uint8_t kReset = 0x01, kMode = 0x02, kCode = 0x04;
// The bit just above the ten bits of the code, sent in the same two-byte write.
constexpr std::uint16_t kRingingControl = 0x0400;
}  // namespace AD5823

namespace DW9712 {
constexpr std::uint16_t kSlowSlew = 0x5, kFastSlew = 0xB;
}

namespace DW9718 {
constexpr std::uint8_t kPowerDown = 0x00, kControl = 0x01, kCode = 0x02, kSwitching = 0x04, kTiming = 0x05;
}

namespace ROHM {
constexpr std::uint16_t kDirect = 0xC000;  // The word that drives a code without slew-rate control.
}

// A module that names another actuator is refused, and one that names none is accepted if the chip
// answers. The caller receives a driver made with new.
template <typename Driver>
CAutoFocusDevice* Probe(CSMBusController* bus, const char* name, CObject* parent, const sCImageSensorInfo& info,
                        std::uint16_t code, const Focus::Identification& chip = kAnyWord) {
  if (!Focus::Identify(bus, info, {Focus::kNoActuatorNamed, code}, chip)) return nullptr;
  return new Driver(name, parent, bus, kAddress);
}

}  // namespace

// The order is essential: WriteMove compares the new code with dac_ to choose the slew rate on
// some chips, so dac_ may change only afterwards. The fraction is dropped, so fractional steps
// within one position send the same code.
void CAutoFocusVoiceCoil::Move(std::uint16_t position, std::uint16_t) {
  const std::uint16_t dac = DacOf(position);
  WriteMove(dac);
  dac_ = dac;
  position_ = position;
}

// AD5820

CAutoFocusDevice* CAutoFocusAD5820::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                               const sCImageSensorInfo* info, std::uint64_t) {
  return Probe<CAutoFocusAD5820>(bus, name, parent, *info, 3);
}

CAutoFocusAD5820::CAutoFocusAD5820(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address)
    : CAutoFocusVoiceCoil(name, parent, bus, address, kAD5820) {}

void CAutoFocusAD5820::WriteMove(std::uint16_t dac) { WriteWord(CodeWord(dac, slewRateControl_ ? 0xF : 0x1)); }

// Sends 0x8001 without looking at dac_, unlike the other Park methods here.
void CAutoFocusAD5820::Park() { WriteWord(kPowerDown | CodeWord(0, 0x1)); }

// AD5823

CAutoFocusDevice* CAutoFocusAD5823::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                               const sCImageSensorInfo* info, std::uint64_t) {
  return Probe<CAutoFocusAD5823>(bus, name, parent, *info, 4, {kAddress, AD5823::kMode, 1});
}

CAutoFocusAD5823::CAutoFocusAD5823(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address)
    : CAutoFocusVoiceCoil(name, parent, bus, address, kAD5823) {}

// Also run by Wake, so the mode is set again at every Standby(false). The result is that of the
// second write.
int CAutoFocusAD5823::Reset() {
  WriteRegister(AD5823::kReset, 0x01);
  return WriteRegister(AD5823::kMode, 0x0274, 2);
}

// Code 300 is 0x012C and becomes 0x052C with ringing control.
void CAutoFocusAD5823::WriteMove(std::uint16_t dac) {
  WriteRegister(AD5823::kCode, slewRateControl_ ? dac | AD5823::kRingingControl : dac & ~AD5823::kRingingControl, 2);
}

// ParkStep calls Standby(true) before it clears dac_, so a remainder smaller than the step is
// still seen here and brought to 0.
void CAutoFocusAD5823::Park() {
  if (dac_ != 0) WriteRegister(AD5823::kCode, 0, 2);
}

// With a step of 3, a start at 96 takes 32 calls down to 0. The ringing control bit is left clear
// on the way down and set on the way up.
int CAutoFocusAD5823::InfinityToStandby(std::uint32_t* delay) {
  return ParkStep(delay, standbyStep_, [this] { WriteRegister(AD5823::kCode, dac_ & ~AD5823::kRingingControl, 2); });
}

// Goes to the infinity end in a single jump; the next call finds dac_ equal to minDac_ and reports
// the end.
int CAutoFocusAD5823::StandbyToInfinity(std::uint32_t* delay) {
  return UnparkStep(delay, minDac_, [this] { WriteRegister(AD5823::kCode, dac_ | AD5823::kRingingControl, 2); });
}

// DW9712

CAutoFocusDevice* CAutoFocusDW9712::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                               const sCImageSensorInfo* info, std::uint64_t) {
  return Probe<CAutoFocusDW9712>(bus, name, parent, *info, 1);
}

CAutoFocusDW9712::CAutoFocusDW9712(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address)
    : CAutoFocusVoiceCoil(name, parent, bus, address, kDW9712) {}

// From 96 to 300 the code changes by 204, which selects the fast slew and sends 0x12CB; from 200
// to 300 the slow one is enough.
void CAutoFocusDW9712::WriteMove(std::uint16_t dac) {
  constexpr std::uint16_t kMaxSlowChange = 127;
  const std::uint16_t slew = AbsoluteDifference(dac, dac_) > kMaxSlowChange ? DW9712::kFastSlew : DW9712::kSlowSlew;
  WriteWord(CodeWord(dac, slewRateControl_ ? slew : 0));
}

void CAutoFocusDW9712::Park() {
  if (dac_ != 0) WriteWord(kPowerDown);
}

// The step of 2 must not exceed standbyStep_, the bound that ParkStep tests, or dac_ would wrap
// below 0. With a bound of 3, a start at 96 comes down to 2, and the next call ends in
// Standby(true).
int CAutoFocusDW9712::InfinityToStandby(std::uint32_t* delay) {
  return ParkStep(delay, 2, [this] { WriteWord(CodeWord(dac_, DW9712::kSlowSlew)); });
}

// Climbs by standbyStep_ for each call, capped at minDac_. The mask keeps the code clear of the
// upper bits of the word.
int CAutoFocusDW9712::StandbyToInfinity(std::uint32_t* delay) {
  return UnparkStep(delay, dac_ + standbyStep_, [this] { WriteWord(CodeWord(dac_ & 0x3FF, DW9712::kSlowSlew)); });
}

// DW9717A

CAutoFocusDevice* CAutoFocusDW9717A::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                                const sCImageSensorInfo* info, std::uint64_t) {
  return Probe<CAutoFocusDW9717A>(bus, name, parent, *info, 5);
}

CAutoFocusDW9717A::CAutoFocusDW9717A(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address)
    : CAutoFocusVoiceCoil(name, parent, bus, address, kDW9717A) {
  // Sent once, at construction; this class has no Wake that would repeat it.
  constexpr std::uint16_t kSetUp = 0x41C0;
  WriteWord(kSetUp);
}

void CAutoFocusDW9717A::WriteMove(std::uint16_t dac) { WriteWord(CodeWord(dac, slewRateControl_ ? 0x4 : 0)); }

void CAutoFocusDW9717A::Park() {
  if (dac_ != 0) WriteWord(kPowerDown);
}

// DW9718

CAutoFocusDevice* CAutoFocusDW9718::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                               const sCImageSensorInfo* info, std::uint64_t) {
  return Probe<CAutoFocusDW9718>(bus, name, parent, *info, 0x84, {kAddress, std::nullopt, 1});
}

CAutoFocusDW9718::CAutoFocusDW9718(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address)
    : CAutoFocusVoiceCoil(name, parent, bus, address, kDW9718) {
  // A virtual call in a constructor runs this class's own version, and so does the WriteMove
  // inside Reset.
  Reset();
}

// The chip is put into power-down and released, with a pause before the control register is
// written and another before the first code. WriteMove(0) is called directly and not through Move,
// so dac_ and position_ keep their values. The result is that of the last write.
int CAutoFocusDW9718::Reset() {
  WriteRegister(DW9718::kPowerDown, 0x01);
  WriteRegister(DW9718::kPowerDown, 0x00);
  ISP_delay(0, 1);
  WriteRegister(DW9718::kControl, 0x31);
  ISP_delay(0, 1);
  WriteMove(0);
  WriteRegister(DW9718::kSwitching, 0x30);
  return WriteRegister(DW9718::kTiming, 0x60);
}

// Sends the plain code; slewRateControl_ has no influence on this chip's moves.
void CAutoFocusDW9718::WriteMove(std::uint16_t dac) { WriteRegister(DW9718::kCode, dac, 2); }

void CAutoFocusDW9718::Park() {
  if (dac_ != 0) WriteMove(0);
}

int CAutoFocusDW9718::InfinityToStandby(std::uint32_t* delay) {
  return ParkStep(delay, standbyStep_, [this] { WriteMove(dac_); });
}

int CAutoFocusDW9718::StandbyToInfinity(std::uint32_t* delay) {
  return UnparkStep(delay, minDac_, [this] { WriteMove(dac_); });
}

// ROHM64241

CAutoFocusDevice* CAutoFocusROHM64241::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                                  const sCImageSensorInfo* info, std::uint64_t) {
  return Probe<CAutoFocusROHM64241>(bus, name, parent, *info, 2);
}

CAutoFocusROHM64241::CAutoFocusROHM64241(const char* name, CObject* parent, CSMBusController* bus,
                                         std::uint64_t address)
    : CAutoFocusVoiceCoil(name, parent, bus, address, kROHM64241) {}

// The two commands differ in bit 10, so a code must stay below 0x400: 300 is sent as 0xC52C with
// slewing and as 0xC12C without.
void CAutoFocusROHM64241::WriteMove(std::uint16_t dac) {
  constexpr std::uint16_t kSlewed = 0xC400;
  WriteWord(dac | (slewRateControl_ ? kSlewed : ROHM::kDirect));
}

// A synchronous write, so it is finished before the destructor, which also parks, lets the object
// go. Clearing dac_ keeps a second call from sending it again.
void CAutoFocusROHM64241::Park() {
  constexpr std::uint8_t kOutputOff = 0x40;
  if (dac_ != 0) WriteNow(kOutputOff, {0x00});
  dac_ = 0;
}

// Runs at every Standby(false) and writes synchronously, so the settings are sent before a later
// move is queued.
void CAutoFocusROHM64241::Wake() {
  static constexpr Setting kSlewSetUp[] = {{0xCC, 0x3B}, {0xD4, 0x01}, {0xDC, 0x02}, {0xE4, 0x21}};
  WriteNow(kSlewSetUp);
}

int CAutoFocusROHM64241::InfinityToStandby(std::uint32_t* delay) {
  return ParkStep(delay, standbyStep_, [this] { WriteWord(dac_ | ROHM::kDirect); });
}

// ROHM64742

CAutoFocusDevice* CAutoFocusROHM64742::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                                  const sCImageSensorInfo* info, std::uint64_t) {
  return Probe<CAutoFocusROHM64742>(bus, name, parent, *info, 6);
}

CAutoFocusROHM64742::CAutoFocusROHM64742(const char* name, CObject* parent, CSMBusController* bus,
                                         std::uint64_t address)
    : CAutoFocusVoiceCoil(name, parent, bus, address, kROHM64742) {}

// A slewed move first sets the chip's step size and period for its length.
void CAutoFocusROHM64742::WriteMove(std::uint16_t dac) {
  constexpr std::uint16_t kMinSlewedChange = 17, kMaxShortChange = 128, kSlewed = 0xC800;
  constexpr std::uint32_t kLongSteps = 0xCC0408, kShortSteps = 0xCC1002;
  // Changes below 17 go direct, those from 17 to 128 use the short steps and larger ones the long
  // steps. From 100 to 300 the chip gets 0xCC0408 and then 0xC92C; from 100 to 110 it gets just
  // 0xC06E.
  const std::uint16_t change = AbsoluteDifference(dac, dac_);
  const bool slewed = slewRateControl_ && change >= kMinSlewedChange;
  if (slewed) WriteWord(change > kMaxShortChange ? kLongSteps : kShortSteps, 3);
  WriteWord(dac | (slewed ? kSlewed : ROHM::kDirect));
}

void CAutoFocusROHM64742::Park() {
  constexpr std::uint16_t kOutputOff = 0x4000;
  if (dac_ != 0) WriteWord(kOutputOff);
}

int CAutoFocusROHM64742::InfinityToStandby(std::uint32_t* delay) {
  return ParkStep(delay, standbyStep_, [this] { WriteWord(dac_ | ROHM::kDirect); });
}

// Climbs by 3 although the way down uses standbyStep_: from 0 to 96 takes 32 writes, and one more
// call reports the end.
int CAutoFocusROHM64742::StandbyToInfinity(std::uint32_t* delay) {
  return UnparkStep(delay, dac_ + 3, [this] { WriteWord(dac_ | ROHM::kDirect); });
}
