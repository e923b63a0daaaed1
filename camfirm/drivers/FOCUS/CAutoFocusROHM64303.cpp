/*
 * Turns logical focus positions into 11-bit DAC codes and hall readings into a lens height,
 * without letting the height correct the moves. Every code leaves through GatedDacWrite, which
 * holds it back until a reset has read a nonzero identity. Among the codes, targetDac_ is the one
 * asked for, dac_ the one in force and rawDac_ the one last handed to the writers. Parking and
 * waking normally take two calls: the first sends the lens off, and the second, after the reported
 * delay, finds it there and finishes.
 */
#include "camfirm/drivers/FOCUS/CAutoFocusROHM64303.h"

#include "camfirm/drivers/FOCUS/CAutoFocusSimple.h"
#include "camfirm/drivers/FOCUS/lens/Dump.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace Focus;

namespace {

constexpr std::uint16_t kProductId = 3;
constexpr std::size_t kShortFrame = 3, kLongFrame = 5;

}  // namespace

CAutoFocusROHM11Bit::CAutoFocusROHM11Bit(const char* name, CObject* parent, CSMBusController* bus,
                                         std::uint64_t address)
    : CAutoFocusDevice(name, parent, bus, address) {
  state_ = DEVICE_STANDBY;
  stepSize_ = 143;
  // Assumes zero current before anything has been sent; the reset writes this code to the chip.
  dac_ = rawDac_ = kMidScale;
  maxDac_ = kMaxDac;
  apsAvailable_ = true;
}

// The code must already lie in 0..2047. The mask would turn 2048 into 0, the far end of the range,
// while rawDac_ kept 2048.
int CAutoFocusROHM11Bit::DacWrite(std::uint16_t dac) {
  rawDac_ = static_cast<std::int16_t>(dac);
  return Port().Send(REG_DAC, dac & kMaxDac);
}

// With no identity yet, the code is only recorded and the result is that of the trigger, not of a
// DAC write.
int CAutoFocusROHM11Bit::GatedDacWrite(std::uint16_t dac) {
  if (identity_ != 0) return DacWrite(dac);
  rawDac_ = static_cast<std::int16_t>(dac);
  DeprecatedHardwarePrint();
  return Port().Trigger();
}

void CAutoFocusROHM11Bit::DeprecatedHardwarePrint() const { CLogger::Print(kDeprecatedHardware); }

// Brings the current to zero before PowerDown, and does neither when focus is disabled, so that
// the lens stays at its park code. Waking only changes the state; the next move sends a code.
int CAutoFocusROHM11Bit::Standby(bool on) {
  parking_ = false;
  if (on && state_ == DEVICE_STANDBY) return 0;
  if (on && focusEnabled_) {
    if (dac_ != kMidScale) GatedDacWrite(kMidScale);
    dac_ = kMidScale;
    PowerDown();
  }
  state_ = on ? DEVICE_STANDBY : DEVICE_ACTIVE;
  return 0;
}

// In standby the park code is only remembered. Enabling sends nothing either, so the lens stays
// where it is until the next move or gravity update.
int CAutoFocusROHM11Bit::FocusEnable(bool enable, std::uint16_t parkDac) {
  focusEnabled_ = enable;
  parkDac_ = parkDac;
  if (enable) return 0;
  dac_ = parkDac;
  if (state_ != DEVICE_STANDBY) GatedDacWrite(dac_);
  return 0;
}

// Halving undoes the doubling done by the setters: 2046 reads back as 1023, and a lower limit of 1
// as 0.
void CAutoFocusROHM11Bit::FocusLimitsGet(std::uint16_t* min, std::uint16_t* max) const {
  *min = minDac_ >> 1;
  *max = maxDac_ >> 1;
}

int CAutoFocusROHM11Bit::InfinityToStandby(std::uint32_t* delay) {
  *delay = InfinityToStandbyDelayGet();
  if (!focusEnabled_) {
    GatedDacWrite(parkDac_);
    Standby(true);
    return 1;
  }
  // A focus loop that still runs goes on writing codes of its own, so the code doesn't tell whether parking has begun.
  if (dac_ == kMidScale || parking_) {
    Standby(true);
  } else {
    parking_ = true;
    GatedDacWrite(kMidScale);
  }
  // The target has to follow, or the next gravity update would see it differ from dac_ and drive
  // the lens out of its parking place.
  dac_ = targetDac_ = kMidScale;
  return 1;
}

// Returns 1 once the lens may be used. Otherwise it starts the move to the infinity end and
// returns 0, and the caller must ask again with `arrived` true.
int CAutoFocusROHM11Bit::Unpark(bool arrived) {
  if (!focusEnabled_) {
    GatedDacWrite(parkDac_);
    return 1;
  }
  if (arrived) return 1;
  GatedDacWrite(dac_ = minDac_);
  return 0;
}

CAutoFocusDevice* CAutoFocusROHM64303::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                                  const sCImageSensorInfo* info, std::uint64_t) {
  const RegisterPort port(bus, kAddress);
  if (!Identify(bus, *info, {}, {kAddress + 1, std::nullopt, 2})) return nullptr;
  if (port.Write(REG_CONTROL, 0x0100) != BUS_OK) return nullptr;
  KS_delay(0, 10);
  if (port.Read(REG_ID) != kProductId) return nullptr;
  auto* driver = new CAutoFocusROHM64303(name, parent, bus, kAddress);
  // A failed reset is logged, but the driver is still returned, and its moves stay gated as long
  // as the identity reads 0.
  if (driver->Reset() != 0 && driver->LogsErrors())
    CLogger::Error("ERR: ", "drivers/FOCUS/CAutoFocusROHM64303", 89, "%s: Init failed\n", driver->Name());
  return driver;
}

int CAutoFocusROHM64303::Info() const {
  CAutoFocusDevice::Info();
  Dump(outputter_, Dump::AT_ONCE).HallChannels(cal_);
  return 0;
}

int CAutoFocusROHM64303::Reset() {
  Port().Send(REG_CONTROL, 0);
  KS_delay(0, 20);
  Port().Send(REG_CONTROL, kRunning);
  const int result = Port().Read(REG_ID, &identity_);
  if (identity_ == kProductId) {
    Port().Send({{REG_CONTROL, kRunningWithIsrc},
                 {0x17, 0x0216},
                 {0x35, 0},
                 {0x34, 0},
                 {REG_RESONANCE, 0x027D},
                 {REG_DAC, kMidScale},
                 {0x14, 0x0050},
                 {0x15, 0x0050}});
  } else {
    DeprecatedHardwarePrint();
  }
  reads_ = {};
  return result;
}

int CAutoFocusROHM64303::MoveToPosition(std::uint16_t position) {
  position_ = position;
  dac_ = targetDac_ = std::min<int>(DacWindow{minDac_, maxDac_}.DacOf(position), kMaxDac);
  return GatedDacWrite(dac_);
}

void CAutoFocusROHM64303::FocusLimitsSet(std::uint16_t min, std::uint16_t max) {
  // Keeps both end codes of the DAC out of the range: 0..1023 becomes 1..2046.
  minDac_ = Clamp(2 * min, 1, kMaxDac);
  maxDac_ = std::min(2 * max, kMaxDac - 1);
  gravityWindow_ = {minDac_, maxDac_};
}

int CAutoFocusROHM64303::UpdateZGravity(float gravityZ, bool apply) {
  if (!focusEnabled_ || gravityZ == gravity_) return 0;
  gravityWindow_ = GravityWindow({minDac_, maxDac_}, limitedWindow_, gravityZ);
  // After MoveToPosition the two codes agree and nothing is sent. They can differ once focus has
  // been disabled and enabled again: dac_ then holds the park code, and the lens goes back to its
  // last target.
  if (apply && targetDac_ != dac_) GatedDacWrite(dac_ = targetDac_);
  gravity_ = gravityZ;
  return 0;
}

int CAutoFocusROHM64303::StandbyToInfinity(std::uint32_t* delay) {
  *delay = StandbyToInfinityDelayGet();
  const int done = Unpark(targetDac_ == minDac_);
  // Unpark changes only dac_, while arrival is judged by targetDac_. Without this line each call
  // would start the move again and never report the end.
  if (!done) targetDac_ = minDac_;
  return done;
}

void CAutoFocusROHM64303::APSCalibrationDataSet(const sApsCalData* data) {
  CLogger::Print("CAutoFocusROHM64303::APSCalibrationDataSet \n ");
  cal_ = *data;
  west_.Calibrate(cal_, HallChannel::WEST);
  east_.Calibrate(cal_, HallChannel::EAST);
}

void CAutoFocusROHM64303::APSTriggerPositionRead() {
  Port().FrameReadAsync(frame_, reads_.Due() ? kLongFrame : kShortFrame, completion_);
}

void CAutoFocusROHM64303::ApsGetRawSensorMeasurement(std::int16_t* west, std::int16_t* east, int* coilResistance,
                                                     bool read) {
  // The counter's answer is dropped because a direct read takes the long frame anyway.
  reads_.Due(read);
  if (read) Port().FrameRead(frame_, kLongFrame);
  *west = Signed12(frame_[0] << 8 | frame_[1]);
  *east = Signed12(frame_[2] << 8 | frame_[3]);
  if (coilResistance) *coilResistance = 0;
}

// This chip's model takes the temperature as 0 °C.
void CAutoFocusROHM64303::APSGetPosition(int* z, int, int, float, bool read) {
  std::int16_t west, east;
  // Without `read`, this evaluates the frame that an earlier read left. The height is the mean of
  // the two channels, so 100 and 110 µm give 105.
  ApsGetRawSensorMeasurement(&west, &east, nullptr, read);
  *z = z_ = zFeedback_ = ToZ((west_.Evaluate(west, 0).micrometres + east_.Evaluate(east, 0).micrometres) / 2);
}
