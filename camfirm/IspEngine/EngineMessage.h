#pragma once

#include <cstdint>
#include <cstring>

#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

// The engine's tasks send each other small records as data messages.

inline constexpr int kEnginePipeDepth = 10;

// Waits while the pipe is full.
template <typename Payload>
int EngineMessagePost(CPipe& pipe, std::uint64_t sequence, const Payload& payload) {
  static_assert(sizeof payload <= ffwMsg::kDataMax);
  ffwMsg message = {};
  message.WordSet(MsgWord(sizeof payload, sequence, eMsgClass::Data));
  std::memcpy(message.data, &payload, sizeof payload);
  return pipe.Post(&message, kWaitForever);
}

template <typename Payload>
Payload EngineMessageRead(const void* data) {
  Payload payload;
  std::memcpy(&payload, data, sizeof payload);
  return payload;
}
