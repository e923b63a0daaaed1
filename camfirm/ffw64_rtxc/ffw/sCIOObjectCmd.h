#pragma once

#include <cstdint>
#include <cstring>

#include "camfirm/ffw64_rtxc/ffw/ffwMsg.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

// A command to an active object. The mailbox links it by reference: a record sent without waiting must live until it is
// taken, in the object that sends it. A sender that waits finds the reply in the payload.
struct sCIOObjectCmd : ffwAllocated {
  static constexpr std::uint32_t kPayloadMax = 156;

  RTXCMSG header{};
  std::uint32_t word = 0;   // as ffwMsg word 0
  std::uint32_t token = 0;  // the receiver's, while it defers its answer
  std::int64_t sender = 0;  // the waiting task; 0: nobody waits
  std::int32_t code = 0;
  std::uint8_t payload[kPayloadMax] = {};  // packed: arguments have no alignment

  std::uint32_t PayloadLength() const { return (word & 0xff) - sizeof code; }

  template <typename T>
  T Get(std::uint32_t offset) const {
    T value;
    std::memcpy(&value, payload + offset, sizeof value);
    return value;
  }
  template <typename T>
  void Set(std::uint32_t offset, T value) {
    std::memcpy(payload + offset, &value, sizeof value);
  }
};
static_assert(sizeof(sCIOObjectCmd) == 208 && offsetof(sCIOObjectCmd, code) == 48 &&
              offsetof(sCIOObjectCmd, payload) == 52);
