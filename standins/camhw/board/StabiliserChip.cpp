/*
 * Simulates a lens that is driven over I2C, and gives back the hall counts that its place would
 * cause. Register writes and three-byte stream writes set drive codes or loop targets, which
 * advance() turns into the drives of three lens models and runs up to the clock's present time.
 * Nothing moves between calls, so a change of codes has to come after advance(), or the time
 * already past would run with the new ones. A read of the stream takes one frame of readings from
 * the places reached.
 */
#include "standins/camhw/board/StabiliserChip.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace camhw {
namespace {

constexpr std::uint16_t kSoftReset = 0x0800, kProtection = 0x0200;  // of the control register
constexpr std::uint16_t kThermalShutdown = 0x0040;
constexpr double kCountsPerDegree = 2;  // that the height's reading drifts
constexpr double kReferenceCelsius = 25;

double radians(double degrees) { return degrees * std::numbers::pi / 180; }

// Bit 10 moves up to the sign bit of 16 and back, so 0x7FF gives -1 and 0x400 gives -1024. Bits
// above it drop out in the cast.
int signedCode(unsigned bits) { return static_cast<std::int16_t>(bits << 5) >> 5; }  // of 11 bits

// Two readings of 12 bits in three bytes.
void pack(std::uint8_t* bytes, double first, double second) {
  const auto counts = [](double reading) {
    return static_cast<unsigned>(std::clamp(std::lround(reading), -2048l, 2047l)) & 0xFFF;
  };
  // Readings of 1 and -1 become 0x001FFF, sent as 00 1F FF.
  const unsigned both = counts(first) << 12 | counts(second);
  for (int i = 0; i < 3; ++i) bytes[i] = static_cast<std::uint8_t>(both >> (16 - 8 * i));
}

}  // namespace

StabiliserChip::StabiliserChip(machine::Clock& clock, const Scene& scene) : clock_(clock), scene_(scene) {
  registers_[kIdentity] = variant_.identity;
  registers_[kRevision] = 1;
  for (int axis : {0, 1}) {
    shift_[axis] = {.neutral = 0,
                    .halfSag = axis == 0 ? 0 : -kSag,
                    .micrometresPerMa = 1,  // The coils give a displacement.
                    .resonanceHz = kResonanceHz[axis],
                    .quality = kQuality[axis],
                    .bottomStop = kTravel[axis].negative,
                    .topStop = kTravel[axis].positive};
  }
}

void StabiliserChip::becomeAD5843() {
  variant_ = kAD5843;
  registers_[kIdentity] = variant_.identity;
}

void StabiliserChip::attachTo(machine::I2CBus& bus) {
  bus.attach(kAddress, words_);
  bus.attach(kStreamAddress, stream_);
}

double StabiliserChip::reading(const Sensor& sensor, const double (&place)[2], const int (&codes)[2], int focusCode) {
  // The shift is projected onto the coil's direction. For the first sensor, 10 µm along Y is 7.07
  // µm at 135 degrees, which reads 8 * 7.07 + 60 = 116.6 counts with the coils off. The facing
  // doesn't turn the focus coil's share or the centre.
  const double angle = radians(kCoils[sensor.coil].degrees);
  const double along = place[0] * std::cos(angle) + place[1] * std::sin(angle);
  return sensor.facing * (sensor.perMicrometre * along + sensor.perCode * codes[sensor.coil]) +
         sensor.perFocusCode * focusCode + sensor.centred;
}

int StabiliserChip::code(Register drive) const { return signedCode(registers_[drive]); }

// A large step takes one period of the resonance, so the lens doesn't ring.
void StabiliserChip::startFocusStep() {
  constexpr double kTick = 51.2e-6;
  constexpr int kShortestTicks = 128, kRampMode = 3;
  // Must run before the new code is stored, as focusDrive() still has to see the old one. A step
  // that comes in the middle of a ramp thus starts from where the drive has got to.
  focusFrom_ = focusDrive();
  focusSeconds_ = 0;
  const std::uint16_t ringing = registers_[variant_.ringing];
  // 0x0340 gives 51.2 µs * (128 + 64), about 9.8 ms. In other modes the rise is 0 and the drive
  // jumps.
  focusRise_ = ringing >> 8 == kRampMode ? kTick * (kShortestTicks + (ringing & 0xFF)) : 0;
}

double StabiliserChip::focusDrive() const {
  const int to = code(focusDriver());
  // With a rise of 0 the comparison fails at once, so nothing is divided by 0.
  return focusSeconds_ < focusRise_ ? std::lerp(focusFrom_, to, focusSeconds_ / focusRise_) : to;
}

bool StabiliserChip::isShutDown() const { return overheated && (registers_[kControl] & kProtection); }

// Where the coils push the lens. The chip's own loop damps it by a lead of the position.
void StabiliserChip::setShift() {
  const bool closed = shiftLoopIsClosed();
  const int codes[] = {code(kDriveX), code(kDriveY)};
  for (int axis : {0, 1}) {
    // Targets are along X and Y already. With the loop open this zero is the start of the sums
    // below.
    displacement_[axis] = closed ? targets_[axis] / kCoils[axis].codesPerMicrometre : 0;
    shift_[axis].quality = 1 / (1 / kQuality[axis] + (closed ? kLoopDamping : 0));
  }
  for (int coil = 0; coil < 2 && !closed; ++coil) {
    // Code 100 on the first coil is a push of 10 µm at 45 degrees, so 7.07 µm each along X and Y.
    const double angle = radians(kCoils[coil].degrees), micrometres = codes[coil] / kCoils[coil].codesPerMicrometre;
    displacement_[0] += micrometres * std::cos(angle);
    displacement_[1] += micrometres * std::sin(angle);
  }
}

// A closed loop reports drive codes, free of the coils' own field.
double StabiliserChip::shiftReading(const Sensor& sensor) const {
  const double place[] = {shift_[0].height, shift_[1].height};
  const bool closed = shiftLoopIsClosed();
  const int codes[] = {closed ? 0 : code(kDriveX), closed ? 0 : code(kDriveY)};
  const double counts = reading(sensor, place, codes, code(kDriveFocus));
  // Counts become µm and then codes: 80 counts of the first sensor are 10 µm, or 90 codes.
  return closed ? counts * kCoils[sensor.coil].codesPerMicrometre / sensor.perMicrometre : counts;
}

// A lens that nobody has asked about for a second has come to rest.
void StabiliserChip::advance() {
  constexpr double kStep = 1e-3, kSettled = 1;
  const double elapsed = static_cast<double>(clock_.now() - time_) / machine::Clock::kHz;
  time_ = clock_.now();
  height_.gravityZ = scene_.gravityZ;
  // What gravity lacks across the axis: 0 with the device upright, 1 with it lying flat, and 0.2
  // at a gravityZ of 0.6.
  shift_[1].gravityZ = 1 - std::sqrt(1 - scene_.gravityZ * scene_.gravityZ);
  // Without drive the models still run, so the lens goes where it rests without current instead of
  // freezing.
  const bool driven = !jammed && !isShutDown();
  setShift();
  height_.quality = 1 / (1 / LensModel().quality + (focusLoopIsClosed() ? kLoopDamping : 0));
  // Steps of 1 ms with a shorter last one: 2.5 ms runs as 1, 1 and 0.5. A second call at the same
  // clock time takes no step.
  for (double left = std::min(elapsed, kSettled); left > 0; left -= kStep) {
    const double seconds = std::min(left, kStep);
    focusSeconds_ += seconds;
    height_.run(driven ? focusDrive() / kFocusCodesPerMilliamp : 0, seconds);
    for (int axis : {0, 1}) shift_[axis].run(driven ? displacement_[axis] : 0, seconds);
  }
}

// The lens stands further out by its focal length squared over the distance.
void StabiliserChip::completeShot(Shot& shot) {
  constexpr double kMicrometresPerVergence = kFocalLength * kFocalLength, kCodesPerVergence = 40;
  // Square millimetres over metres are µm, so a lens 40.96 µm above the infinity height is focused
  // at 1 m and adds 40 codes.
  const double vergence = (height().height - kInfinityHeight) / kMicrometresPerVergence;
  shot.lensCode = shot.infinityCode + kCodesPerVergence * vergence;
  shot.stabiliserDegrees = -std::atan(shift(0) / (1000 * kFocalLength)) * 180 / std::numbers::pi;
}

// This loop, too, reports drive codes, and the shift's effect is taken off.
double StabiliserChip::heightReading() const {
  const double drifted = height_.reading() + kCountsPerDegree * (celsius - kReferenceCelsius);
  if (focusLoopIsClosed())
    return drifted * height_.micrometresPerCount / height_.micrometresPerMa * kFocusCodesPerMilliamp;
  const double x = shift_[0].height / kFactoryMicrometre, y = shift_[1].height / kFactoryMicrometre;
  const auto& [perX, perXX, perY, perXY, perYY] = kInteraction;
  // 0 at the neutral height and 1 at the upper one, which scales the shift's effect from 1 to 1.5
  // times.
  const double upwards = (height_.height - height_.neutral) / (kUpperHeight - height_.neutral);
  return drifted + (1 + upwards * (kUpperInteraction - 1)) *
                       (perX * x + perXX * x * x + perY * y + perXY * x * y + perYY * y * y);
}

void StabiliserChip::fill(std::uint8_t (&frame)[kFrameBytes]) {
  constexpr double kTemperatureZero = 1569, kTemperatureCounts = 5.72;
  advance();
  std::ranges::fill(frame, 0);
  // Overheating hides the bias bits, so the sensors' bytes stay 0 while the temperature below is
  // still reported.
  const std::uint16_t control = overheated ? 0 : registers_[kControl];
  const int first = variant_.firstSensor;
  // Both bits of the mask must be set; one alone leaves the bytes 0.
  if ((control & variant_.shiftBias) == variant_.shiftBias)
    pack(frame, shiftReading(kSensors[first]), shiftReading(kSensors[1 - first]));
  if ((control & variant_.heightBias) == variant_.heightBias) pack(frame + 3, heightReading(), -heightReading());
  // At 30 degrees this is 1740.6, cut to 1740 and sent as 06 CC.
  const auto temperature = static_cast<unsigned>(kTemperatureZero + kTemperatureCounts * celsius);
  frame[7] = static_cast<std::uint8_t>(temperature >> 8);
  frame[8] = static_cast<std::uint8_t>(temperature);
}

void StabiliserChip::losePower() {
  advance();
  // Identity and revision lie below the control register and survive. The targets aren't registers
  // and need clearing of their own.
  std::fill(&registers_[kControl], std::end(registers_), std::uint16_t{0});
  targets_[0] = targets_[1] = 0;
}

void StabiliserChip::writeRegister(std::uint8_t number, std::uint16_t value) {
  advance();
  if (number == kIdentity || number == kRevision) return;
  // The driver is chosen by the loop's state before this write, and the step has to start before
  // the store.
  if (number == focusDriver()) startFocusStep();
  registers_[number] = value;
  if (number != kControl || !(value & kSoftReset)) return;
  // The control register is among them, so the reset bit doesn't stay set. The ringing settings
  // and the switches are kept.
  for (const Register cleared : {kDriveX, kDriveY, kDriveFocus, kTargetFocus, kControl, kShiftLoop, kFocusLoop})
    registers_[cleared] = 0;
  targets_[0] = targets_[1] = 0;
}

void StabiliserChip::Words::write(std::uint8_t byte) {
  if (bytes == 0)
    number = byte;
  else if (bytes % 2 == 0)
    chip.writeRegister(number++, static_cast<std::uint16_t>(high << 8 | byte));
  high = byte;
  ++bytes;
}

std::uint8_t StabiliserChip::Words::read() {
  const std::uint16_t value =
      number == chip.variant_.status ? chip.overheated * kThermalShutdown : chip.registers_[number];
  // A read transfer starts with the count at 1, which makes the high byte come first. The number
  // moves on after the low byte.
  if (bytes++ % 2 != 0) return static_cast<std::uint8_t>(value >> 8);
  ++number;
  return static_cast<std::uint8_t>(value);
}

void StabiliserChip::Stream::start(bool read) {
  bytes = 0;
  // The frame is taken once per transfer, so its bytes belong to the same moment.
  if (read) chip.fill(frame);
}

// The first byte has the PWM mode and the codes' high bits, and the low bytes follow.
void StabiliserChip::Stream::write(std::uint8_t byte) {
  codes = codes << 8 | byte;
  if (++bytes != 3) return;
  chip.advance();
  // Bytes 0A 10 20 give X 0x110 and Y 0x220: bits 3 to 5 of the first byte belong to X, and bits 0
  // to 2 to Y.
  const unsigned bits[] = {(codes >> 19 & 7) << 8 | (codes >> 8 & 0xFF), (codes >> 16 & 7) << 8 | (codes & 0xFF)};
  // Asks whether the loop is enabled, not closed: while a switch holds it open, codes still go to
  // the targets and the drive registers keep theirs.
  if (chip.shiftLoopIsEnabled()) {
    for (int axis : {0, 1}) chip.targets_[axis] = signedCode(bits[axis]);
  } else {
    chip.registers_[kDriveX] = static_cast<std::uint16_t>(bits[0]);
    chip.registers_[kDriveY] = static_cast<std::uint16_t>(bits[1]);
  }
}

}  // namespace camhw
