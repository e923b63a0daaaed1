#pragma once

#include "sensfirm/Vnx/bus/SCMController.h"

// A sequencer with an SPI bus, which reads a word with every word it writes.
class SPISCMController final : public SCMController {
 public:
  using SCMController::SCMController;

  BusDevice::Kind busKind() const override { return BusDevice::kSpiSequencer; }
  void configure(QuarnSMBSequence* sequence, const MVK_scm_channel* configuration) override;

  std::size_t programWords(const QuarnSMBSequence& sequence, QuarnSMBOperationList operations) const override;
  std::size_t resultWords(const QuarnSMBSequence& sequence, QuarnSMBOperationList operations) const override;
  void encode(const QuarnSMBSequence& sequence, QuarnSMBOperationList operations,
              std::span<std::uint32_t> out) const override;
  void decode(const QuarnSMBSequence& sequence, QuarnSMBOperationList operations, std::span<const std::uint32_t> sample,
              std::span<std::uint8_t> out) const override;
  void setErrorCallback(QuarnSMBSequence* sequence, SCMCallback error) override;
};
