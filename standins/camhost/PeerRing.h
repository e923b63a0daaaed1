#pragma once

#include <optional>
#include <vector>

#include "interproc/IopRingFormat.h"
#include "standins/camhost/SharedWindow.h"

namespace camhost {

// Another processor's end of a ring that it shares with the firmware. It lays the ring out.
class PeerRing {
 public:
  using Message = std::vector<std::uint8_t>;

  static constexpr std::uint32_t kBytes = sizeof(IopRingHeader) + 8192;

  explicit PeerRing(SharedWindow& window);

  std::uint32_t address() const { return address_; }
  IopRingHeader& header() const { return *window_.at<IopRingHeader>(address_); }
  bool write(const void* message, std::uint32_t length);  // false: the ring is full
  std::optional<Message> read();

 private:
  std::uint8_t* items() const { return window_.at(address_, kBytes) + sizeof(IopRingHeader); }

  SharedWindow& window_;
  std::uint32_t address_;
};

}  // namespace camhost
