/*
 * Fits the general sequence controller to SPI by supplying the sizes, the encoding and the
 * decoding that its start and read paths ask for. A driver copies kDefaultChannel, changes what
 * its device needs and passes the copy to configure, or passes null to take the defaults.
 */
#pragma once

#include "sensfirm/Vnx/bus/SCMController.h"

// A sequencer with an SPI bus, which reads a word with every word it writes.
class SPISCMController final : public SCMController {
 public:
  using SCMController::SCMController;

  // What drivers start from.
  static constexpr MVK_scm_channel kDefaultChannel = [] {
    MVK_scm_channel channel{};
    channel.timestamped = true;
    // Replaced in configure by the bus address of the sequence.
    channel.triggers[0].line = 1;
    channel.triggers[0].kind = 2;
    channel.spi_mode = 2;
    channel.spi_mode_parameter = 1;
    channel.spi_clock_source = 1;
    channel.spi_clock_divisor = 4'000'000;  // Hz
    // In bits. configure divides it by 8, here to 4 bytes; it should be a multiple of 8 from 8 to
    // 32, as a word is built in 32 bits.
    channel.spi_word_width = 32;
    channel.spi_lead_us = 10'000;
    channel.spi_trail_us = 10'000;
    return channel;
  }();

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
