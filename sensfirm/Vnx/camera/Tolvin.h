#pragma once

#include "sensfirm/Vnx/camera/Wexol.h"
#include "sensfirm/Vnx/radar/ProximitySubscription.h"

// An event of the service "prox", as the camera firmware gets it.
struct [[gnu::packed]] TolvinStatus {
  std::uint64_t value;   // when it happened, in microseconds
  std::uint16_t detail;  // the bits of ProximityState
  std::uint32_t zero;
  ProximitySubscription::Event event;
  std::uint8_t state;  // the radar's new mode
  std::uint64_t zero2;
};
static_assert(sizeof(TolvinStatus) == 24);

// The service "isptolvin": what the face module does goes to the proximity radar, which must keep out of its way, and
// what the radar sees goes to the camera firmware.
class Tolvin : public Wexol {
 public:
  enum Property : std::uint32_t { kHexdump = 73, kLastPayload = 74 };
  enum Command : std::uint32_t {
    kSubscribeState = 32,
    kUnsubscribeState = 33,
    kSubscribeMode = 34,
    kUnsubscribeMode = 35,
  };

  static RunLoop* runLoop();  // serves both links that answer the camera firmware; null before init
  static VnxStatus parseStatus(const void* message, std::uint32_t length, TolvinStatus* status);

  VnxStatus init(RunLoop* runLoop) override;
  void ready(RunLoop* runLoop) override;
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;
  VnxStatus sendData(std::uint32_t key, const void* data, std::uint32_t length, void* extra,
                     const VnxSendCompletion* completion) override;
  void broadcast(std::uint32_t event, MVK_argument first, MVK_argument second, MVK_argument third,
                 void* extra) override;
  VnxStatus processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                           std::uint32_t* length) override;
  void dispatchCommand(MVK_argument input, MVK_argument inputLength, MVK_argument out, MVK_argument outLength,
                       VnxRequest* request, void* extra) override;

 protected:
  void deliverToSubscribers(const VnxPacketHeader& packet) override;

 private:
  VnxStatus subscribe(ProximitySubscription::Event event, bool isWanted, void* out = nullptr,
                      std::uint32_t* length = nullptr);
  VnxStatus answerSubscription(std::uint32_t code, void* out, std::uint32_t* length);
  void keepPayload(const void* payload, std::uint32_t length);
  void confirm(const VnxPacketHeader& packet);
  void closed();
  void endSession();

  VnxServiceRow* proximity_ = nullptr;
  bool hexdump_ = false;
  std::uint8_t lastLength_ = 0;
  std::uint8_t lastPayload_[32] = {};  // its first bytes
};
