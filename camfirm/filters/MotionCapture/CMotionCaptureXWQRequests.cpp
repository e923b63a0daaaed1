// Requests to the always-on processor, which run in the requester's task, and the packets of the control and
// face-module endpoints, which the filter's task reads.

#include <algorithm>

#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/filters/MotionCapture/CMotionCaptureXWQ.h"
#include "camfirm/service/CMotionService.h"

namespace {

constexpr char kLogSource[] = "filters/MotionCapture/CMotionCaptureXWQ";

constexpr eXWQEndpoint kMotionData = CISP_CMD_XWQISP_ENDPOINT_TYPE_MOTIONDATA;
constexpr eXWQEndpoint kControl = CISP_CMD_XWQISP_ENDPOINT_TYPE_CONTROL;
constexpr eXWQEndpoint kTolvin = CISP_CMD_XWQISP_ENDPOINT_TYPE_TOLVIN;

constexpr Ticks kRateTimeout = 1000;
constexpr Ticks kI2CReadTimeout = 5;
constexpr Ticks kI2CWriteTimeout = 1000;
constexpr Ticks kTarvekTimeout = 5;
constexpr std::uint32_t kSlowI2CMicroseconds = 2001;

constexpr int kDbgDetails = 40;
constexpr auto kHarmlessRadarStatus = static_cast<int>(0xE00002BC);
constexpr char kRedFail[] = "\033[31mFail\033[39m";

std::uint32_t MicrosecondsSince(std::uint64_t timeCode) {
  return ClockToMicroSecondConvert(static_cast<std::uint32_t>(IspTimeCodeGet() - timeCode));
}

xwq::I2CRequest I2CTransfer(std::uint32_t options, std::uint8_t bus, std::uint8_t device, std::uint16_t reg,
                            std::uint8_t count) {
  constexpr std::uint32_t kKnownOptions = 0x0303;
  return {.options = options & kKnownOptions, .bus = bus, .device = device, .reg = reg, .count = count};
}

void TimeoutDump(const xwq::Endpoint& endpoint) {
  CLogger::Log("Dump ISP Output Buffer\n");
  endpoint.Dump();
}

}  // namespace

bool CMotionCaptureXWQ::IsLinkSetUp() const {
  if (!ringsSet_ && LogsErrors()) FFW_ERROR("XWQ: Endpoint not setup");
  return ringsSet_;
}

bool CMotionCaptureXWQ::HasWriter(eXWQEndpoint id, const char* caller) const {
  if (endpoints_[id].HasWriter()) return true;
  if (!LogsErrors()) return false;
  if (id == kMotionData) FFW_ERROR("%s : ENDPOINT_TYPE_MOTIONDATA is NULL", caller);
  if (id == kControl) FFW_ERROR("%s : ENDPOINT_TYPE_CONTROL is NULL", caller);
  if (id == kTolvin) FFW_ERROR("XWQ Tolvin EndPoint Null. Query validEndpoint(.) before sending message");
  return false;
}

int CMotionCaptureXWQ::RateExchange(xwq::Packet request, std::span<std::uint8_t> reply, const char* caller) {
  if (!HasWriter(kMotionData, caller)) return kFailed;
  if (rateRequests_.Request(endpoints_[kMotionData], request, kRateTimeout, reply)) return 0;
  TimeoutDump(endpoints_[kMotionData]);
  if (LogsErrors()) FFW_ERROR("Timeout waiting for XWQ response");
  return kFailed;
}

int CMotionCaptureXWQ::SetMotionDataRate(std::uint32_t* rate) {
  return RateExchange({xwq::kRequest, xwq::kRateSet, xwq::BytesOf(xwq::RateRequest{.rate = *rate})}, {}, __func__);
}

int CMotionCaptureXWQ::GetMotionDataRate(std::uint32_t* rate) {
  return RateExchange(
      {xwq::kRequest, xwq::kRateGet, xwq::BytesOf(xwq::RateRequest{}), offsetof(xwq::RateRequest, rate)},
      {reinterpret_cast<std::uint8_t*>(rate), sizeof *rate}, __func__);
}

int CMotionCaptureXWQ::I2CExchange(xwq::Code code, const xwq::I2CRequest& transfer, std::span<std::uint8_t> reply) {
  const bool isRead = code == xwq::kI2CRead;
  const char* caller = isRead ? "SendI2CReadMsgToXWQ" : "SendI2CWriteMsgToXWQ";
  if (!IsLinkSetUp() || !HasWriter(kControl, caller)) return kFailed;

  const std::uint64_t start = IspTimeCodeGet();
  xwq::Packet request(xwq::kRequest, code,
                      xwq::BytesOf(transfer).first(isRead ? offsetof(xwq::I2CRequest, data) : sizeof transfer));
  const std::optional<int> status =
      i2cRequests_.Request(endpoints_[kControl], request, isRead ? kI2CReadTimeout : kI2CWriteTimeout, reply);
  const long long used = MicrosecondsSince(start);
  if (!status) {
    TimeoutDump(endpoints_[kControl]);
    if (LogsErrors()) FFW_ERROR("%s : Timeout waiting for XWQ response", caller);
    if (isRead) CLogger::Log("I2CRead used: %f ms\n", static_cast<double>(used) / 1000);
  }
  if (used >= kSlowI2CMicroseconds && LogsErrors()) {
    if (isRead)
      FFW_ERROR("%s I2CRead used %lld us!\n", caller, used);
    else
      FFW_ERROR("%s I2CWrite used %lld us!\n", caller, used);
  }
  return status.value_or(kFailed);
}

int CMotionCaptureXWQ::SendI2CReadMsgToXWQ(std::uint32_t options, std::uint8_t bus, std::uint8_t device,
                                           std::uint16_t reg, std::uint8_t count, std::uint8_t* data) {
  return I2CExchange(xwq::kI2CRead, I2CTransfer(options, bus, device, reg, count), {data, count});
}

int CMotionCaptureXWQ::SendI2CWriteMsgToXWQ(std::uint32_t options, std::uint8_t bus, std::uint8_t device,
                                            std::uint16_t reg, std::uint8_t count, const std::uint8_t* data) {
  if (count > xwq::I2CRequest::kDataMax) return kFailed;
  xwq::I2CRequest transfer = I2CTransfer(options, bus, device, reg, count);
  std::copy_n(data, count, transfer.data);
  return I2CExchange(xwq::kI2CWrite, transfer, {});
}

void CMotionCaptureXWQ::ControlPacket(xwq::Packet& packet) {
  switch (packet.Code()) {
    case xwq::kI2CRead | xwq::kReply:
    case xwq::kI2CWrite | xwq::kReply:
      return i2cRequests_.Deliver(packet);
    case xwq::kPing:
      return PingEcho(kControl, packet);
    default:
      if (LogsErrors()) FFW_ERROR("Got an unknown Control packet here type: %d", packet.Code());
  }
}

int CMotionCaptureXWQ::SendTolvinCmdToXWQ(eTolvinCmd command) {
  if (!IsLinkSetUp() || !HasWriter(kTolvin, __func__)) return kFailed;
  std::uint16_t code = xwq::kPing;
  if (command < TOLVIN_CMDS) code = static_cast<std::uint16_t>(xwq::kProximitySubscribe + std::uint32_t{command});
  xwq::Packet request(xwq::kRequest, code, xwq::BytesOf(std::uint32_t{0}));
  const std::optional<int> status = tarvekRequests_.Request(endpoints_[kTolvin], request, kTarvekTimeout);
  if (!status && LogsWarnings()) FFW_WARNING("XWQ Response time out after %d ms", static_cast<int>(kTarvekTimeout));
  return status.value_or(kFailed);
}

int CMotionCaptureXWQ::SendTolvinMsgToXWQ(const xwq::TolvinMessage& message) {
  if (!ringsSet_) return kFailed;
  if (!HasWriter(kTolvin, __func__)) return 0;  // a board without the radar has nobody to tell
  xwq::Packet packet(xwq::kReport, xwq::kTolvinMessage, xwq::BytesOf(message));
  const CResourceLock lock(tolvinMessageLock_);
  packet.header.sequence = tolvinMessageSequence_++;
  return endpoints_[kTolvin].Write(packet);
}

int CMotionCaptureXWQ::SendTolvinSignalToTarvek(std::uint32_t signal, std::uint32_t state, std::uint32_t value) {
  return SendTolvinMsgToXWQ({.time = IspMicrosecondsGet(),
                             .signal = static_cast<std::uint16_t>((signal & 0xFF) | state << 8),
                             .value = value});
}

void CMotionCaptureXWQ::TolvinPacket(xwq::Packet& packet, std::uint64_t timeCode) {
  if (radar_.seen && packet.Sequence() != packet.SequenceAfter(radar_.lastSequence) && LogsWarnings())
    FFW_WARNING("XWQ Tolvin: discontinuous packet from XWQ");
  radar_.lastSequence = packet.Sequence();
  radar_.seen = !(packet.Code() & xwq::kReply);

  switch (packet.Code()) {
    case xwq::kProximitySubscribe | xwq::kReply:
    case xwq::kProximityUnsubscribe | xwq::kReply:
    case xwq::kDetectionModeSubscribe | xwq::kReply:
    case xwq::kDetectionModeUnsubscribe | xwq::kReply:
      TarvekReply(packet, timeCode);
      return tarvekRequests_.Deliver(packet);
    case xwq::kTarvekState:
      return TarvekStateReport(packet, timeCode);
    case xwq::kPing:
      return PingEcho(kTolvin, packet);
    default:
      if (DbgLevel() >= kDbgDetails) CLogger::Log("XWQ Rec an unknown Tolvin packet here type: %d\n", packet.Code());
  }
}

void CMotionCaptureXWQ::TarvekReply(const xwq::Packet& packet, std::uint64_t timeCode) {
  const int status = packet.ReplyStatus();
  const bool logsFailure = status != 0 && DbgLevel() >= kDbgDetails;
  switch (packet.Code() & ~xwq::kReply) {
    case xwq::kProximitySubscribe:
      if (logsFailure && status != kHarmlessRadarStatus)
        CLogger::Log("XWQ Sub. to Proximity %s %x\n", kRedFail, status);
      return;
    case xwq::kProximityUnsubscribe:
      if (logsFailure) CLogger::Log("XWQ Unsub. Proximity Fail %x\n", status);
      return;
    case xwq::kDetectionModeSubscribe:
      if (status == 0) DetectionModeSubscribed(packet, timeCode);
      if (logsFailure && status != kHarmlessRadarStatus)
        CLogger::Log("XWQ Sub. Detection Mode %s %x\n", kRedFail, status);
      return;
    case xwq::kDetectionModeUnsubscribe:
      if (logsFailure) CLogger::Log("XWQ Unsub. Detection Mode Fail %x\n", status);
      return;
  }
}

// The reply carries the radar's present mode.
void CMotionCaptureXWQ::DetectionModeSubscribed(const xwq::Packet& reply, std::uint64_t timeCode) {
  sTarvekState state;
  if (reply.CopyPayload(&state, sizeof state, xwq::kReplyDataOffset) < sizeof state) return BadPacket();
  if (state.type != TARVEK_MESSAGE_DETECTION_MODE) {
    if (LogsErrors()) FFW_ERROR("XWQ: expect message type to be DETECTION_MODE (1)");
    state.type = TARVEK_MESSAGE_DETECTION_MODE;
  }
  if (CMotionService::instance) CMotionService::instance->AddTarvekState(&state);
  PocketStateLog(timeCode);
}

void CMotionCaptureXWQ::TarvekStateReport(const xwq::Packet& packet, std::uint64_t timeCode) {
  sTarvekState state;
  if (packet.CopyPayload(&state, sizeof state, 0) < sizeof state) return BadPacket();
  if (state.type > TARVEK_MESSAGE_DETECTION_MODE) {
    if (LogsErrors()) FFW_ERROR("Unrecognized Tarvek message type");
    state.type = TARVEK_MESSAGE_PROXIMITY;
  }
  CMotionService* service = CMotionService::instance;
  if (!service) {
    if (LogsErrors()) FFW_ERROR("XWQ ISP motion service not available");
    return;
  }
  service->DbgLevelSet(DbgLevel());
  service->AddTarvekState(&state);
  service->GetLatestTarvekState(&radar_.latest, state.type);
  PocketStateLog(timeCode);
}

void CMotionCaptureXWQ::PocketStateLog(std::uint64_t timeCode) const {
  if (radar_.latest.IsInPocket()) CLogger::Log("%s: pocket state detected %d\n", Name(), MicrosecondsSince(timeCode));
}
