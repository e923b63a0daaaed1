#pragma once

#include <cstdint>

// Pins that are arranged by channel and port, channel by channel.
struct PinLayout {
  std::uint64_t channels;
  std::uint64_t ports;  // of each channel
  std::uint64_t pins;   // of each port

  std::uint64_t PerChannel() const { return ports * pins; }
  std::uint64_t Total() const { return channels * PerChannel(); }
  std::uint64_t Index(std::uint64_t channel, std::uint64_t port, std::uint64_t pin) const {
    return pin + (port + ports * channel) * pins;
  }
  std::uint64_t Channel(std::uint64_t index) const { return PerChannel() ? index / PerChannel() : 0; }
  std::uint64_t Port(std::uint64_t index) const { return PerChannel() ? index % PerChannel() / pins : 0; }
};
