#pragma once

#include <cstdint>

#include "sensfirm/Vnx/endpoint/Doorbell.h"
#include "sensfirm/Vnx/sensor/SensorProperty.h"
#include "sensfirm/Vnx/service/VnxPacket.h"
#include "sensfirm/Vnx/service/VnxService.h"

class InterruptSharedMemoryEndpoint;

// How long reports take to leave, in ticks since the time that they carry.
struct WexolLinkStats {
  std::uint32_t sendCount;
  std::uint32_t minLatency;
  std::uint32_t maxLatency;
};
static_assert(sizeof(WexolLinkStats) == 12);

// From these times the host learns how the clocks of the two processors differ.
struct WexolPingRecord {
  std::uint64_t sent;  // ticks
  std::uint64_t peerTime;
  std::uint64_t received;  // ticks
  std::uint8_t isFresh;    // the host hasn't got it yet
  std::uint8_t length;
  std::uint8_t data[63];
  std::uint8_t reserved[7];
};
static_assert(sizeof(WexolPingRecord) == 96);

// A link to the camera firmware: two rings in memory of the host, which sets the link up and opens it. What it sends,
// its state and its counters are guarded by the endpoint's lock.
class Wexol : public VnxService {
 public:
  enum Type : std::uint32_t { kMotion = 0, kCameraControl = 1, kFaceModule = 2 };
  enum Property : std::uint32_t {
    kSuspended = SensorProperty::kTestLock,  // no link while the sensors are tested
    kStatistics = 83,
    kOpen = 208,   // the type, then the value, as for kStabilisationClient
    kSetUp = 211,  // a LinkRecord
    kStabilisationClient = 212,
    kStabilisationInterval = 213,
  };
  enum Command : std::uint32_t { kPing = 0, kReadPing = 27, kEcho = 128 };

  static VnxServiceRow* findIspService(std::uint32_t type);  // or null

  VnxStatus start(RunLoop* runLoop) override;
  void ready(RunLoop* runLoop) override;  // on which the endpoint will be served
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;
  VnxStatus sendData(std::uint32_t key, const void* data, std::uint32_t length, void* extra,
                     const VnxSendCompletion* completion) override;
  VnxStatus processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                           std::uint32_t* length) override;
  void endpointEvent(HostEndpoint* endpoint, std::uint32_t type, MVK_argument argument) override;
  void dispatchCommand(MVK_argument input, MVK_argument inputLength, MVK_argument out, MVK_argument outLength,
                       VnxRequest* request, void* extra) override;

 protected:
  struct Message {
    std::uint16_t code;
    VnxPacketKind kind;
    std::uint16_t index;
    VnxBuffers data;  // at most two
  };
  // The completion is called when the message is in the ring.
  VnxStatus sendReport(const Message& message, const VnxSendCompletion* completion = nullptr);
  std::uint16_t takeMotionIndex() { return motionIndex_++; }

  // A report from the camera firmware; its payload follows the header.
  virtual void deliverToSubscribers(const VnxPacketHeader& packet);

  InterruptSharedMemoryEndpoint* link() const { return link_; }  // null until ready
  bool isSuspended() const { return isSuspended_; }

 private:
  VnxStatus setSuspended(const void* data, std::uint32_t length);
  VnxStatus setOpen(const void* data, std::uint32_t length);
  VnxStatus setUp(const void* data, std::uint32_t length);
  void ring();
  void countSent(VnxBuffers data);

  VnxStatus ping(const void* input, std::uint32_t length);
  VnxStatus readPing(void* out, std::uint32_t* length);
  void takeEcho(const void* input, std::uint32_t length);
  VnxStatus takeResponse(const VnxPacketHeader& packet);

  bool isOpen_ = false;
  bool isSuspended_ = false;
  InterruptSharedMemoryEndpoint* link_ = nullptr;
  RunLoop* runLoop_ = nullptr;
  std::uint32_t messageCounter_ = 0;
  std::uint16_t motionIndex_ = 0;
  std::uint16_t pingIndex_ = 0;
  WexolLinkStats statistics_{};
  Doorbell doorbell_{0x2'2b44'c000};
  WexolPingRecord ping_{};
  std::uint64_t lastResponseTime_ = 0;  // of the peer's clock
};
