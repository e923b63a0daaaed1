/*
 * Simulates a focus chip on an I2C bus with a lens model behind it, so that a real driver can be
 * discovered and run against it. Driver writes land in a register map, from which milliamperes()
 * decodes the coil current; the test passes that to the lens model, and sensor reads report the
 * height that results. Time does not pass by itself, so a test must run the lens between writing a
 * drive and reading the sensor. calibrationOf derives a calibration from the same lens model,
 * which keeps driver and simulation in agreement.
 */
#pragma once

#include <cmath>
#include <map>
#include <memory>

#include "camfirm/bases/CImageSensor.h"
#include "camfirm/bases/COisDevice.h"
#include "camfirm/drivers/FOCUS/FocusProbes.h"
#include "camfirm/drivers/FOCUS/aps/CApsModelDrv.h"
#include "camfirm/drivers/NVMParser/CalRecords.h"
#include "standins/camhw/board/LensModel.h"
#include "tests/camfirm/drivers/RecordingBus.h"

namespace sensing {

struct Chip {
  std::uint32_t id;
  std::uint16_t address, identity, revision;
  // Chips that leave this at 0 must not be used with milliamperes(), which divides by it. The
  // chips in kSensing all set it.
  double codesPerMa = 0;
};
constexpr Chip kAD5840 = {0x5840, 0x0e, 1, 2}, kAD5841 = {0x5841, 0x0e, 2, 1}, kAD5842 = {0x5842, 0x1c, 3, 2, 8.9};
constexpr Chip kAD5843 = {0x5843, 0x3c, 4, 1, 6.8233}, kAD5844 = {0x5844, 0x1c, 5, 1, 6.8233};
constexpr Chip kROHM64305 = {0x64305, 0x0c, 9, 0xb1, 7.3107}, kROHM64303 = {0x64303, 0x0c, 3, 0};
constexpr Chip kROHM64293 = {0x64293, 0x0c, 0x0c, 0};
constexpr Chip kSensing[] = {kAD5842, kAD5843, kAD5844, kROHM64305};

// One chip with a lens behind it, and the driver that discovery finds for it.
class Bench : public RecordingBus {
 public:
  explicit Bench(const Chip& chip) : chip_(chip), registers{{0, chip.identity}, {1, chip.revision}} {
    sCImageSensorInfo info;
    info.module.actuator.id = chip.id == kROHM64293.id ? 0x47 : 0x1234;
    // Probing already reads through this object, which works because the members exist before the
    // constructor body runs. The first probe that returns a driver wins and the rest are skipped.
    for (const FocusProbe probe : isRohm() ? FocusProbesGet() : OisProbesGet())
      if (!focus) focus.reset(probe(this, "focus", nullptr, &info, 0));
  }
  // Releasing the driver here lets it go while the registers and the lens still exist, whatever
  // the order of the members.
  ~Bench() override { focus.reset(); }

  // The cast is unchecked and holds for chips found through OisProbesGet, which are those at
  // addresses other than 0x0c.
  COisDevice& ois() { return static_cast<COisDevice&>(*focus); }
  double milliamperes() {
    // One kind of chip counts from a middle of 1024, the other sends 11 bits in two's complement.
    // Shifting up and back extends the sign and drops higher bits: 0x1600 becomes -512, and 0x1000
    // becomes 0.
    const int code = isRohm() ? registers[3] - 1024 : static_cast<std::int16_t>(registers[6] << 5) >> 5;
    return code / chip_.codesPerMa;
  }

  int Read(std::uint16_t address, const std::uint8_t* reg, std::size_t regLength, std::uint8_t* buffer,
           std::size_t length, std::uint32_t timeout) override {
    // The chip answers at its own address and the one above, where the sensors sit. For other
    // addresses the bus is silent during this one read.
    silent = address != chip_.address && address != chip_.address + 1;
    const auto byte = [](int value) { return static_cast<std::uint8_t>(value); };
    // The two sensor channels see the lens with opposite signs. A register that was not written
    // before reads as 0.
    const int west = std::lround(lens.reading()), east = -west, value = registers[regLength ? *reg : 0];
    if (address == chip_.address)
      answers = {byte(value >> 8), byte(value)};
    else if (isRohm())
      answers = {byte(west >> 8), byte(west), byte(east >> 8), byte(east)};
    else
      answers = {hall[0], hall[1], hall[2], byte(west >> 4), byte(west << 4 | (east >> 8 & 15)), byte(east)};
    const int result = RecordingBus::Read(address, reg, regLength, buffer, length, timeout);
    silent = false;
    return result;
  }
  int EnqueueQuickWrite(std::uint16_t address, std::uint32_t reg, std::size_t regLength, std::uint32_t value,
                        std::size_t length, std::uint32_t timeout) override {
    // A write without a register number is recorded but changes no register.
    if (regLength) registers[reg] = static_cast<std::uint16_t>(value);
    return RecordingBus::EnqueueQuickWrite(address, reg, regLength, value, length, timeout);
  }

 private:
  bool isRohm() const { return chip_.address == 0x0c; }
  Chip chip_;

 public:
  std::map<unsigned, std::uint16_t> registers;
  std::uint8_t hall[3] = {};
  camhw::LensModel lens;
  std::unique_ptr<CAutoFocusDevice> focus;
};

// What the factory would measure on the model, with a sensor drift of 2 counts per degree.
inline sApsCalData calibrationOf(const camhw::LensModel& lens) {
  sApsCalData c;
  c.cameraModule = 23;
  c.cameraBuild = 0x41;
  c.apsSensorType = 1;
  c.controllerVersion = 4;
  c.controllerVersionIL = c.controllerVersionIDOL = sApsCalData::kNoController;
  c.afResFrequency = lens.resonanceHz;
  c.vcmSensitivity = c.vcmHighPrecision = c.aps_vcm_c_ummA[1] = lens.micrometresPerMa;
  c.vcmSensitivityInv = c.aps_vcm_c_mAum[1] = 1 / lens.micrometresPerMa;
  c.pAps_B_zPos = c.aps_vcm_c_ummA[0] = lens.neutral;
  c.aps_vcm_c_mAum[0] = -lens.neutral / lens.micrometresPerMa;
  // The sensor reading at the neutral height, raised by the 50 that apsLegacyFloatA holds.
  c.apsDeltaValid =
      static_cast<std::int16_t>((lens.neutral - lens.heightAtZeroReading) / lens.micrometresPerCount + 50);
  c.apsLegacyFloatA = 50;
  c.vcmSagUm = 2 * lens.halfSag;
  c.apsLimitFactorLow = 0.8f;
  c.apsLimitFactorHigh = 1.2f;
  c.APS_Delta_C[0] = c.APS_Lin_C0 = lens.heightAtZeroReading;
  c.APS_Delta_C[1] = c.APS_Lin_C1 = lens.micrometresPerCount;
  c.beta_Delta = 2;
  c.ApsInitialTemp_Delta = c.endstop_APS_Delta_temp = 25;
  c.aps_bottomEndStop_zPos = lens.bottomStop;
  c.aps_topEndStop_zPos = lens.topStop;
  c.endstop_MI_Delta = -800;
  c.apsLegacyWordsC[0] = c.apsLegacyWordsC[1] = 300;
  return c;
}

}  // namespace sensing
