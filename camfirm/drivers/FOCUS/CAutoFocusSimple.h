#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>

#include "camfirm/bases/CAutoFocusDevice.h"

struct sCImageSensorInfo;

namespace Focus {

inline constexpr std::uint16_t kNoActuatorNamed = 0xFFFF;  // The actuator code of a module that names none.

// How a chip is recognised on the bus.
struct Identification {
  std::uint8_t address;
  std::optional<std::uint8_t> reg;                       // Nothing: the chip is read without a register address.
  std::uint8_t length;                                   // 1 or 2 bytes
  std::optional<std::uint16_t> expected = std::nullopt;  // High byte first. Nothing: any answer will do.
};

// Whether the module names one of the codes and the chip answers as expected. An empty list accepts every module. A
// module with another code causes no bus traffic, and a read that fails is taken off the bus's error count.
bool Identify(CSMBusController* bus, const sCImageSensorInfo& info, std::initializer_list<std::uint16_t> codes,
              const Identification& chip);

// The slew-rate description of a chip that takes one step for each frame.
CAutoFocusSoftwareSlewRateConfigGet OneStepPerFrame(bool towardsInfinity, std::uint32_t stepDelayUs,
                                                    std::uint16_t maxStep);

}  // namespace Focus

// What the drivers of focus-only chips without position sensing share: their constants, the writes to the chip, the two
// power states and the stepped park. A subclass supplies the chip's command words.
class CAutoFocusSimple : public CAutoFocusDevice {
 public:
  struct Chip {
    std::uint32_t id;
    std::uint16_t minDac = 96;
    std::uint16_t maxDac = 496;
    std::uint16_t standbyStep = 3;
    std::uint16_t resetPosition = 0;
    std::uint32_t settlingUs = 25'000;
    std::uint32_t parkStepNs = 0;    // between two calls of InfinityToStandby
    std::uint32_t unparkStepNs = 0;  // between two calls of StandbyToInfinity
    // What a whole park or un-park takes. Nothing: parkStepNs for each standby step below the infinity end.
    std::optional<std::uint32_t> parkNs = std::nullopt;
  };

  std::uint32_t IDGet() const override { return chip_.id; }
  int Standby(bool on) override;
  std::uint32_t SettlingTimeGet() const override { return chip_.settlingUs; }
  std::uint32_t InfinityToStandbyDelayGet() const override;
  std::uint32_t StandbyToInfinityDelayGet() const override { return InfinityToStandbyDelayGet(); }

  int MoveToPosition(std::uint16_t position) override { return MoveToPosition(position, 0); }
  int MoveToPosition(std::uint16_t position, std::uint16_t fraction) override;

  // The chips' codes have ten bits. A blank module, or the host, may give limits beyond them.
  void FocusLimitsSet(std::uint16_t min, std::uint16_t max) override;

 protected:
  static constexpr std::uint16_t kStepSize = 143;

  struct Setting {
    std::uint8_t reg;
    std::uint8_t value;
  };

  CAutoFocusSimple(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address, const Chip& chip);

  virtual void Move(std::uint16_t position, std::uint16_t fraction) = 0;
  virtual void Park() = 0;  // when Standby(true) finds the driver active
  virtual void Wake() {}    // at every Standby(false)

  // The focus limits span the positions 0 to 256.
  std::uint16_t DacOf(std::uint16_t position) const;

  // One call of InfinityToStandby: lowers the code by `step` and has `write` send it.
  template <typename Write>
  int ParkStep(std::uint32_t* delay, std::uint16_t step, Write write) {
    *delay = chip_.parkStepNs;
    if (dac_ >= standbyStep_) {
      dac_ -= step;
      write();
      return dac_ == 0;
    }
    Standby(true);
    dac_ = 0;
    return 1;
  }

  // One call of StandbyToInfinity: goes to `next` unless the lens is at the infinity end, and has `write` send it.
  template <typename Write>
  int UnparkStep(std::uint32_t* delay, std::uint32_t next, Write write) {
    *delay = chip_.unparkStepNs;
    if (dac_ == minDac_) return 1;
    dac_ = static_cast<std::uint16_t>(next < minDac_ ? next : minDac_);
    write();
    return 0;
  }

  // Queued writes that are triggered at once. They return the trigger's result.
  int WriteRegister(std::uint8_t reg, std::uint32_t value, std::size_t bytes = 1);
  int WriteWord(std::uint32_t word, std::size_t bytes = 2);  // for chips without registers
  // Synchronous transfers.
  int WriteNow(std::uint8_t reg, std::initializer_list<std::uint8_t> data);
  void WriteNow(std::span<const Setting> settings);
  int ReadRegister(std::uint8_t reg, std::uint8_t* value);

  void LogInitFailure(const char* source) const;

  const Chip& chip_;
};
