#pragma once

#include <cstdint>

#include "camfirm/filters/MotionCapture/CMotionCaptureBase.h"
#include "camfirm/filters/MotionCapture/XWQLink.h"
#include "camfirm/service/sMotionDataMeta.h"
#include "camfirm/service/sTarvekState.h"

struct _clkblk;

enum eTolvinCmd : std::uint32_t {
  TOLVIN_CMD_REPORT_SUBSCRIBE = 0,
  TOLVIN_CMD_REPORT_UNSUBSCRIBE = 1,
  TOLVIN_CMD_DETECTION_MODE_SUBSCRIBE = 2,
  TOLVIN_CMD_DETECTION_MODE_UNSUBSCRIBE = 3,
  TOLVIN_CMDS = 4,
};

// The ISP's end of the link to the always-on processor. It stores every motion sample in the motion service and posts
// it to all outputs, and it carries the requests of other tasks. A packet that is damaged, unknown, late or out of
// sequence raises the error count that travels with the samples, and the link goes on.
class CMotionCaptureXWQ : public CMotionCaptureBase {
 public:
  CMotionCaptureXWQ(const char* name, CObject* parent, int priority, std::uint64_t outputs, bool initialiseWriters);
  ~CMotionCaptureXWQ() override;
  using CObject::Info;
  int Info() const override;

  int SendI2CReadMsgToXWQ(std::uint32_t options, std::uint8_t bus, std::uint8_t device, std::uint16_t reg,
                          std::uint8_t count, std::uint8_t* data) override;
  // Refuses more than 128 bytes.
  int SendI2CWriteMsgToXWQ(std::uint32_t options, std::uint8_t bus, std::uint8_t device, std::uint16_t reg,
                           std::uint8_t count, const std::uint8_t* data) override;
  int TarvekReportSubscribe() override { return SendTolvinCmdToXWQ(TOLVIN_CMD_REPORT_SUBSCRIBE); }
  int TarvekReportUnsubscribe() override { return SendTolvinCmdToXWQ(TOLVIN_CMD_REPORT_UNSUBSCRIBE); }
  int TarvekDetectionModeSubscribe() override { return SendTolvinCmdToXWQ(TOLVIN_CMD_DETECTION_MODE_SUBSCRIBE); }
  int TarvekDetectionModeUnsubscribe() override { return SendTolvinCmdToXWQ(TOLVIN_CMD_DETECTION_MODE_UNSUBSCRIBE); }
  int SetMotionDataRate(std::uint32_t* rate) override;
  int GetMotionDataRate(std::uint32_t* rate) override;
  int SendTolvinCmdToXWQ(eTolvinCmd command);

  // These tell the proximity radar what the face module does, and wait for no reply. They return kFailed before any
  // endpoint is set up, and if the ring is full.
  int SendTolvinMsgToXWQ(const xwq::TolvinMessage& message);
  int SendTolvinSignalToTarvek(std::uint32_t signal, std::uint32_t state, std::uint32_t value);

  static CMotionCaptureXWQ* instance;

 private:
  static constexpr std::uint32_t kWatchdog = CISP_CMD_XWQISP_ENDPOINT_TYPES;  // the trigger after the endpoints'
  static constexpr std::uint32_t kTriggers = kWatchdog + 1;
  static constexpr std::uint32_t kLogPackets = 1 << 1;
  static constexpr std::uint32_t kLogPosts = 1 << 3;
  static constexpr std::uint32_t kReportedOutputs = 3;  // those whose drops Info shows

  // What is known of the motion stream since its last start. Intervals are in microseconds.
  struct Statistics {
    std::uint32_t inSequence = 0;
    std::uint32_t lost = 0;
    std::uint32_t errors = 0;
    float maxInterval = 0;
    float minInterval = 1048576;
  };
  struct Stream {
    std::uint32_t received = 0;
    bool seen = false;
    std::uint16_t lastSequence = 0;
    std::uint64_t lastTimeCode = 0;
    _sQuaternion lastAttitude;
  };
  struct Radar {
    bool seen = false;
    std::uint16_t lastSequence = 0;
    sTarvekState latest;
  };

  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;
  int SignalProcessor(SemaphoreId semaphore) override;
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;

  void CmdStartCapture();
  void CmdStopCapture();
  void CmdXWQRingBufferSet(const MotionCmd::XWQRingBufferSet& command);
  void CmdXWQRingBufferReset();
  std::uint32_t* PropertyField(std::uint32_t id);
  void TestTolvinMessage(std::uint32_t value);

  void WatchdogRestart();
  void WatchdogExpired();
  void EndpointRead(eXWQEndpoint id);
  void BadPacket();
  void PingEcho(eXWQEndpoint id, xwq::Packet& packet);

  void MotionEndpointPacket(xwq::Packet& packet, std::uint64_t timeCode);
  void MotionPacket(const xwq::Packet& packet, std::uint64_t timeCode);
  void ContinuityCheck(const xwq::Packet& packet, const _sQuaternion& attitude, std::uint64_t timeCode);
  void procOutput(const sMotionDataMeta& sample);

  void ControlPacket(xwq::Packet& packet);
  void TolvinPacket(xwq::Packet& packet, std::uint64_t timeCode);
  void TarvekReply(const xwq::Packet& packet, std::uint64_t timeCode);
  void DetectionModeSubscribed(const xwq::Packet& reply, std::uint64_t timeCode);
  void TarvekStateReport(const xwq::Packet& packet, std::uint64_t timeCode);
  void PocketStateLog(std::uint64_t timeCode) const;

  bool IsLinkSetUp() const;
  bool HasWriter(eXWQEndpoint id, const char* caller) const;
  int RateExchange(xwq::Packet request, std::span<std::uint8_t> reply, const char* caller);
  int I2CExchange(xwq::Code code, const xwq::I2CRequest& transfer, std::span<std::uint8_t> reply);

  SemaphoreId triggers_[kTriggers] = {};
  _clkblk* const watchdog_;
  xwq::Endpoint endpoints_[CISP_CMD_XWQISP_ENDPOINT_TYPES];
  xwq::Exchange rateRequests_;
  xwq::Exchange i2cRequests_;
  xwq::Exchange tarvekRequests_;
  CServiceResource tolvinMessageLock_;
  std::uint16_t tolvinMessageSequence_ = 0;
  const bool initialiseWriters_;
  bool ringsSet_ = false;

  std::uint32_t startCount_ = 0;
  bool paused_ = false;
  std::uint32_t* const drops_;  // by output
  Statistics statistics_;
  Stream stream_;
  std::uint64_t lastInputTime_ = 0;
  _sVector3d hostAcceleration_;
  Radar radar_;

  std::uint32_t logFlags_ = 0;
  std::uint32_t outputKind_ = sMotionDataMeta::kParsed;
  std::uint32_t loopBack_ = 0;
};
