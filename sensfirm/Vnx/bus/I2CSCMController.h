/*
 * Adapts SCMController to a sequencer whose bus is I2C. The overrides cover what depends on the
 * bus: setting up a channel, sizing and writing a program, and turning its samples into bytes.
 */
#pragma once

#include "sensfirm/Vnx/bus/SCMController.h"

// A sequencer with an I2C bus.
class I2CSCMController final : public SCMController {
 public:
  using SCMController::SCMController;

  BusDevice::Kind busKind() const override { return BusDevice::kI2CSequencer; }
  void configure(QuarnSMBSequence* sequence, const MVK_scm_channel* configuration) override;  // which isn't used

  // Register operations need a sequence with an owner, as encode does for any list.
  std::size_t programWords(const QuarnSMBSequence& sequence, QuarnSMBOperationList operations) const override;
  std::size_t resultWords(const QuarnSMBSequence& sequence, QuarnSMBOperationList operations) const override;
  void encode(const QuarnSMBSequence& sequence, QuarnSMBOperationList operations,
              std::span<std::uint32_t> out) const override;
  void decode(const QuarnSMBSequence& sequence, QuarnSMBOperationList operations, std::span<const std::uint32_t> sample,
              std::span<std::uint8_t> out) const override;
  void setErrorCallback(QuarnSMBSequence* sequence, SCMCallback error) override;
};
