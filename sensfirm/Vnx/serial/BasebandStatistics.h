#pragma once

#include <cstdint>

// What the host reads of the baseband link.
struct BasebandStatistics {
  struct Events {
    std::uint32_t count;
    std::uint32_t last;  // milliseconds
  };

  enum MessageClass : unsigned { kRequests, kAnswers, kReports, kClasses };  // message types from 0, 128 and 192 on
  static constexpr MessageClass classOf(std::uint8_t type) {
    return type < 128 ? kRequests : type < 192 ? kAnswers : kReports;
  }

  Events sent[kClasses];
  Events received[kClasses];
  Events resets;
  std::uint32_t badPackets;
  std::uint32_t errorReports;
  std::uint32_t link[6];  // the counters of TransportController
};
static_assert(sizeof(BasebandStatistics) == 88);
