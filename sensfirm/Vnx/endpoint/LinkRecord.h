#pragma once

#include <cstddef>
#include <cstdint>

#include "sensfirm/kernel/MVK_interrupt.h"

// How the host tells where a link to another processor has its rings, its doorbell and its interrupt.
struct LinkRecord {
  std::uint32_t type;  // which link to the camera firmware
  std::uint32_t unused;
  std::uint64_t doorbell;  // physical, as all addresses
  std::uint32_t doorbellValue;
  std::uint32_t unused2;
  std::uint64_t reports;
  std::uint32_t reportsSize;
  std::uint32_t unused3[4];
  std::uint32_t line;
  std::uint64_t requests;
  std::uint32_t requestsSize;
  std::uint32_t unused4;

  bool hasRings() const { return reportsSize || requestsSize; }
  std::uint32_t lineNumber() const { return line & 0x3ff; }
  // A line that has a handler belongs to a device, which nobody would serve any more.
  bool hasFreeLine() const {
    return lineNumber() < MVK_PERIPHERAL_INTERRUPTS &&
           !MVK_interrupt_has_handler(MVK_peripheral_interrupt(lineNumber()));
  }
};
static_assert(sizeof(LinkRecord) == 72 && offsetof(LinkRecord, reports) == 24 && offsetof(LinkRecord, line) == 52);
