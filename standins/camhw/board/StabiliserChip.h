#pragma once

#include "standins/camhw/board/LensModel.h"
#include "standins/camhw/scene/Optics.h"
#include "standins/machine/Clock.h"
#include "standins/machine/I2CBus.h"

namespace camhw {

// An AD5844 and its lens: one coil moves the lens along the optical axis, and two shift it across. Two hall sensors
// feel the shift and two the height, and each also feels the coils near it. The lens moves on with the clock, between
// the transfers. The chip's own position loops take positions and damp the lens.
class StabiliserChip {
 public:
  static constexpr std::uint8_t kAddress = 0x1C;
  static constexpr std::uint8_t kStreamAddress = 0x1D;  // for the frames and the drive codes of the shift
  static constexpr double kFocalLength = 6.4;           // mm
  static constexpr double kInfinityHeight = 60;         // µm, where a distant subject is sharp
  static constexpr double kFocusCodesPerMilliamp = 2047 / 300.0;
  static constexpr int kMaxCode = 1023;

  // The directions across the optical axis are degrees from X.
  struct Coil {
    double degrees, codesPerMicrometre;
  };
  // A sensor lies beside a coil and faces along it, or against it (-1). The other values are counts.
  struct Sensor {
    int coil, facing;
    double perMicrometre, perCode, perFocusCode, centred;
  };
  struct Travel {
    double negative, positive;  // µm
  };
  static constexpr Coil kCoils[2] = {{45, 10}, {135, 9}};
  static constexpr Sensor kSensors[2] = {{1, +1, 8, 0.3, 0.02, 60}, {0, -1, 9, 0.25, -0.03, -45}};
  static constexpr Travel kTravel[2] = {{-108, 112}, {-104, 106}};
  static constexpr double kResonanceHz[2] = {72, 78}, kQuality[2] = {5, 7};
  static constexpr double kSag = 20;  // µm towards -Y while the device is upright

  // What a sensor reads with the lens at a place in µm, and the coils driven with these codes.
  static double reading(const Sensor& sensor, const double (&place)[2], const int (&codes)[2], int focusCode);
  // The factory measured the shift in a unit of its own.
  static constexpr double kFactoryMicrometre = 0.95;
  // How the shift moves the height's reading: counts for x, x², y, xy and y² in that unit, at the neutral height.
  static constexpr double kInteraction[5] = {0.1, 0.0005, -0.08, 0.0002, 0.0004};
  // The same at the upper of the two heights at which the factory measures, in relation to the neutral one.
  static constexpr double kUpperHeight = 250, kUpperInteraction = 1.5;

  StabiliserChip(machine::Clock& clock, const Scene& scene);

  void attachTo(machine::I2CBus& bus);
  // Becomes the AD5844's predecessor, whose lens is moved by loops in the firmware only.
  void becomeAD5843();
  const LensModel& height() { return advance(), height_; }
  double shift(int axis) { return advance(), shift_[axis].height; }
  void completeShot(Shot& shot);

  double celsius = 30;
  bool overheated = false;  // The sensors read 0, and the coils are off while the protection is on.
  bool jammed = false;      // The coils no longer move the lens.

 private:
  enum Register {
    kIdentity = 0x00,
    kRevision = 0x01,
    kControl = 0x02,
    kDriveX = 0x04,
    kDriveY = 0x05,
    kDriveFocus = 0x06,
    kTargetFocus = 0x09,
    kShiftLoop = 0x54,
    kFocusLoop = 0x55,
    kSwitches = 0x56,
  };
  struct Variant {
    std::uint16_t identity;
    std::uint8_t ringing, status;         // registers
    std::uint16_t shiftBias, heightBias;  // bits of the control register
    int firstSensor;                      // that the status frame begins with
  };
  static constexpr Variant kAD5844 = {5, 0x12, 0xFF, 0x0090, 0x0120, 0}, kAD5843 = {4, 0x0F, 0x28, 0x00A0, 0x0110, 1};
  static constexpr int kFrameBytes = 14;
  static constexpr double kLoopDamping = 0.7;  // that a closed loop adds to the reciprocal of the quality factor

  // Registers of 16 bits.
  struct Words : machine::I2CSlave {
    explicit Words(StabiliserChip& owner) : chip(owner) {}
    void start(bool read) override { bytes = read; }
    void write(std::uint8_t byte) override;
    std::uint8_t read() override;
    void losePower() override { chip.losePower(); }

    StabiliserChip& chip;
    std::uint8_t number = 0, high = 0;
    unsigned bytes = 0;  // that the transfer has had
  };
  struct Stream : machine::I2CSlave {
    explicit Stream(StabiliserChip& owner) : chip(owner) {}
    void start(bool read) override;
    void write(std::uint8_t byte) override;
    std::uint8_t read() override { return frame[bytes++ % kFrameBytes]; }

    StabiliserChip& chip;
    std::uint8_t frame[kFrameBytes] = {};
    unsigned bytes = 0;
    std::uint32_t codes = 0;
  };

  void losePower();
  void writeRegister(std::uint8_t number, std::uint16_t value);
  int code(Register drive) const;  // signed, 11 bits
  bool isShutDown() const;
  bool shiftLoopIsEnabled() const { return registers_[kShiftLoop] & 1; }
  bool shiftLoopIsClosed() const { return shiftLoopIsEnabled() && !(registers_[kSwitches] & 1); }
  bool focusLoopIsClosed() const { return (registers_[kFocusLoop] & 1) && !(registers_[kSwitches] & 2); }
  Register focusDriver() const { return focusLoopIsClosed() ? kTargetFocus : kDriveFocus; }
  void setShift();
  double shiftReading(const Sensor& sensor) const;
  void advance();
  void startFocusStep();
  double focusDrive() const;  // in codes
  void fill(std::uint8_t (&frame)[kFrameBytes]);
  double heightReading() const;

  machine::Clock& clock_;
  const Scene& scene_;
  Variant variant_ = kAD5844;
  std::uint64_t time_ = 0;
  std::uint16_t registers_[256] = {};
  LensModel height_, shift_[2];
  int targets_[2] = {};  // of the shift's own loop, in codes along X and Y
  double displacement_[2] = {};
  double focusFrom_ = 0, focusRise_ = 1, focusSeconds_ = 1;  // the focus drive's last step, and the time since then
  Words words_{*this};
  Stream stream_{*this};
};

}  // namespace camhw
