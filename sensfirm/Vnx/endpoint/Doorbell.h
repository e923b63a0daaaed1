#pragma once

#include <cstdint>

#include "sensfirm/kernel/MVK_device.h"

// A register that tells another processor to look into its rings. All of that processor's lie in one page.
class Doorbell {
 public:
  constexpr explicit Doorbell(std::uint64_t page) : page_(page), device_{MVK_window_methods, page, kPageBytes, 0} {}

  void open() { MVK_dev_control(&device_, MVK_DEV_INIT); }
  // False when no register of the page has that physical address; then nothing changes.
  bool set(std::uint64_t address, std::uint32_t value);
  void ring() const;  // nothing happens before it is set

 private:
  static constexpr std::uint32_t kPageBytes = 0x1000;

  std::uint64_t page_;
  MVK_device device_;
  std::uint32_t offset_ = 0;
  std::uint32_t value_ = 0;
  bool isSet_ = false;
};
