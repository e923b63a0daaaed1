#pragma once

#include <cstddef>
#include <cstdint>

#include "sensfirm/Vnx/service/Vnx_status.h"
#include "sensfirm/kernel/MVK_tag.h"

// Requests to chains and to the haptic path. A callback is called once, with a copy of its request; only requesters
// within the firmware can set one. Bytes named `carried` are the requester's own.

inline constexpr std::uint32_t kClientTypeXWQ = MVK_tag("xwqh");  // services of this processor
inline constexpr std::uint32_t kClientTypeAP = MVK_tag("apam");   // the host

struct ClientPowerRequest {
  std::uint32_t target;  // the chain; 0 also means that nobody waits for the completion
  std::uint32_t requester;
  std::uint8_t carried[12];
  std::uint32_t state;
  std::uint8_t carried2[8];
  void (*completion)(VnxStatus status, const ClientPowerRequest* request);
  std::uint8_t carried3[8];
};
static_assert(sizeof(ClientPowerRequest) == 48 && offsetof(ClientPowerRequest, state) == 20 &&
              offsetof(ClientPowerRequest, completion) == 32);

struct ClientPlayHapticRequest {
  std::uint32_t target;  // the node
  std::uint8_t carried[44];
};
static_assert(sizeof(ClientPlayHapticRequest) == 48);

struct HapticsEngineRequest {
  std::uint64_t carried;
  std::uint32_t client;
  std::uint8_t enable;
  std::uint8_t carried2[3];
};
static_assert(sizeof(HapticsEngineRequest) == 16 && offsetof(HapticsEngineRequest, enable) == 12);

struct HapticsPreWarmRequest {
  std::uint8_t tag;
  std::uint8_t carried[15];
  std::uint32_t client;
  std::uint8_t enable;  // 1 powers the path up, 0 down
  std::uint8_t carried2[3];
  void (*cb)(VnxStatus status, void* context, const HapticsPreWarmRequest* request);
  void* context;
};
static_assert(sizeof(HapticsPreWarmRequest) == 40 && offsetof(HapticsPreWarmRequest, cb) == 24);

struct HapticsPlayRequest {
  std::uint8_t tag;
  std::uint8_t carried[3];
  std::uint32_t client;
  std::uint8_t asset;
  std::uint8_t carried2[7];
  std::uint32_t audioGain;  // 16 bits behind the point
  std::uint8_t carried3[12];
  void* context;
  void (*cb)(VnxStatus status, void* context, const HapticsPlayRequest* request);
};
static_assert(sizeof(HapticsPlayRequest) == 48 && offsetof(HapticsPlayRequest, audioGain) == 16 &&
              offsetof(HapticsPlayRequest, cb) == 40);

// The bytes of a property that hold a function of the firmware and its context. The host neither sets nor sees them.
struct CallbackBytes {
  static constexpr std::uint32_t kLargestRecord = 48;

  std::uint32_t offset = 0;
  std::uint32_t length = 0;
  bool isRefused = false;  // a value from the host is an error, and not just dropped

  bool operator==(const CallbackBytes&) const = default;
};
inline constexpr CallbackBytes kPowerRequestCallback{offsetof(ClientPowerRequest, completion), sizeof(void*)};
inline constexpr CallbackBytes kPreWarmRequestCallback{offsetof(HapticsPreWarmRequest, cb), 2 * sizeof(void*)};
inline constexpr CallbackBytes kPlayRequestCallback{offsetof(HapticsPlayRequest, context), 2 * sizeof(void*)};

// What a device reports when work that it left pending is done.
enum class CompletionEvent : std::uint32_t { kIO = 0, kPowerEnable = 1, kPowerDisable = 2 };
