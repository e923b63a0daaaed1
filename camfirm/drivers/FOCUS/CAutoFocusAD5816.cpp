/*
 * Sets up a focus actuator over I2C and writes lens codes to it. The static entry points hand a
 * module code to Probe, which constructs the driver once the chip is identified. The constructor
 * reads the revision before it calls Reset, because the set-up sequence and the lowest allowed
 * code depend on it. Later, Park and StandbyToInfinity send their codes through MoveToDac and use
 * dac_ to tell whether a move is needed.
 */
#include "camfirm/drivers/FOCUS/CAutoFocusAD5816.h"

#include <algorithm>

#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/I2C/CSMBusController.h"

namespace {

constexpr char kLogSource[] = "drivers/FOCUS/CAutoFocusAD5816";

enum Register : std::uint8_t {
  kIdentity = 0x00,
  kRevision = 0x01,
  kControl = 0x02,
  kCode = 0x03,
  kMode = 0x06,
  kResonance = 0x07,
  kThreshold = 0x08,
  kTestAccess = 0xC0,
  kTest1 = 0xD1,
  kTest2 = 0xD2,
};

constexpr std::uint8_t kTestAccessValue = 0;  // Opens the test registers. The chip's maker supplies the real value.
constexpr Focus::Identification kIdentification = {0x0E, kIdentity, 1, 0x24};
// The units differ by field: 30'000 µs of settling and 30'000'000 ns for the unpark step are both
// 30 ms, while the park step is 0.8 ms.
constexpr CAutoFocusSimple::Chip kChip = {
    .id = 0x5816, .maxDac = 1023, .settlingUs = 30'000, .parkStepNs = 800'000, .unparkStepNs = 30'000'000};

template <typename Driver>
CAutoFocusDevice* Probe(CSMBusController* bus, const char* name, CObject* parent, const sCImageSensorInfo& info,
                        std::uint16_t code) {
  if (!Focus::Identify(bus, info, {0, Focus::kNoActuatorNamed, code}, kIdentification)) return nullptr;
  return new Driver(name, parent, bus, kIdentification.address);
}

}  // namespace

CAutoFocusDevice* CAutoFocusAD5816::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                               const sCImageSensorInfo* info, std::uint64_t) {
  return Probe<CAutoFocusAD5816>(bus, name, parent, *info, 5);
}

CAutoFocusAD5816::CAutoFocusAD5816(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address)
    : CAutoFocusGravityWindow(name, parent, bus, address, kChip) {
  if (std::uint8_t revision; ReadRegister(kRevision, &revision) == BUS_OK) revision_ = revision;
  // A failed set-up is logged, but the object is still built. The revision must be settled by now;
  // one that could not be read counts as 6, which skips the early chips' test registers.
  if (CAutoFocusAD5816::Reset() != 0) LogInitFailure(kLogSource);
}

int CAutoFocusAD5816::Reset() {
  WriteRegister(kControl, 0x0D);
  ISP_delay(0, 2);
  WriteRegister(kMode, 0x02);
  WriteRegister(kResonance, 0x43);
  WriteRegister(kThreshold, 0x08);
  WriteRegister(kControl, 0x0E);
  if (revision_ < kMatureRevision) {
    WriteRegister(kTestAccess, kTestAccessValue);
    WriteNow(kTest1, {0x07});
    bus_->WriteNoAck(static_cast<std::uint8_t>(Address()), kTest2, 0x07, kBusDefaultTimeout);
    WriteRegister(kCode, 0x0002, 2);
    ISP_delay(0, 2);
  }
  // The return value and initFailure_ come from this last write. Its two bytes make the code
  // 0x0001 below revision 6 and 0x0000 from there on.
  const int result = WriteNow(kCode, {0x00, LowestDac()});
  initFailure_ = result != BUS_OK;
  return result;
}

void CAutoFocusAD5816::MoveToDac(std::uint16_t dac) { WriteRegister(kCode, dac, 2); }

void CAutoFocusAD5816::Park() {
  // A dac_ of 0 counts as parked already, so nothing is sent.
  if (dac_ != 0) MoveToDac(LowestDac());
}

// An early revision whose window begins at 0 comes to rest at its lowest code instead.
int CAutoFocusAD5816::StandbyToInfinity(std::uint32_t* delay) {
  *delay = chip_.unparkStepNs;
  const std::uint16_t dac = applyAFDACLimits(std::max<std::uint16_t>(LowestDac(), window_.low));
  // Nothing is written when the lens already stands at the window's low end or at the adjusted
  // code. The 1 tells the caller so, and the delay has been filled in either way.
  if (dac_ == window_.low || dac_ == dac) return 1;
  position_ = 0;
  dac_ = dac;
  MoveToDac(dac);
  return 0;
}

CAutoFocusDevice* CAutoFocusAD5816IMX149::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                                     const sCImageSensorInfo* info, std::uint64_t) {
  return Probe<CAutoFocusAD5816IMX149>(bus, name, parent, *info, 21);
}

CAutoFocusAD5816IMX149::CAutoFocusAD5816IMX149(const char* name, CObject* parent, CSMBusController* bus,
                                               std::uint64_t address)
    : CAutoFocusAD5816(name, parent, bus, address) {
  ModuleOpticsSet();
  dacLimiting_ = true;
}

CAutoFocusDevice* CAutoFocusAD5816OV5690::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                                     const sCImageSensorInfo* info, std::uint64_t) {
  return Probe<CAutoFocusAD5816OV5690>(bus, name, parent, *info, 37);
}

CAutoFocusAD5816OV5690::CAutoFocusAD5816OV5690(const char* name, CObject* parent, CSMBusController* bus,
                                               std::uint64_t address)
    : CAutoFocusAD5816(name, parent, bus, address) {
  ModuleOpticsSet();
}
