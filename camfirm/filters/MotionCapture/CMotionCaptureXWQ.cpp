#include "camfirm/filters/MotionCapture/CMotionCaptureXWQ.h"

#include <algorithm>

#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CTimerPool.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/ffw/TriggerSemaphore.h"
#include "camfirm/filters/MotionCapture/MotionProperties.h"

namespace {

constexpr char kLogSource[] = "filters/MotionCapture/CMotionCaptureXWQ";

constexpr std::uint64_t kStackBytes = 4096;
constexpr Ticks kSilenceLimit = 3000;

}  // namespace

constinit CMotionCaptureXWQ* CMotionCaptureXWQ::instance = nullptr;

CMotionCaptureXWQ::CMotionCaptureXWQ(const char* name, CObject* parent, int priority, std::uint64_t outputs,
                                     bool initialiseWriters)
    : CMotionCaptureBase(name, parent, priority, outputs),
      watchdog_(CTimerPool::instance->Acquire()),
      initialiseWriters_(initialiseWriters),
      drops_(static_cast<std::uint32_t*>(
          _ffwCalloc(std::max<std::uint64_t>(outputs, kReportedOutputs), sizeof(std::uint32_t)))) {
  FFW_ASSERT(watchdog_ != nullptr && drops_ != nullptr);
  for (SemaphoreId& trigger : triggers_) {
    trigger = TriggerAcquire();
  }
  Spawn(kStackBytes, kTriggers, triggers_, true);
  Setup();
  instance = this;
}

CMotionCaptureXWQ::~CMotionCaptureXWQ() {
  instance = nullptr;
  Stop();
  TearDown();
  KS_stop_timer(watchdog_);
  CTimerPool::instance->Return(watchdog_);
  _ffwFree(drops_);
}

int CMotionCaptureXWQ::CmdProcessor(std::int32_t code, std::uint64_t, std::uint64_t, void* data) {
  const CFilterCmd block(data);
  switch (code) {
    case MotionCmd::StartCapture::kCode:
      CmdStartCapture();
      return 0;
    case MotionCmd::StopCapture::kCode:
      CmdStopCapture();
      return 0;
    case MotionCmd::PropertyWrite::kCode: {
      const auto command = block.Get<MotionCmd::PropertyWrite>();
      if (std::uint32_t* field = PropertyField(command.id)) *field = command.value;
      if (command.id == MC_PROPERTY_TOLVIN_MESSAGE) TestTolvinMessage(command.value);
      return 0;
    }
    case MotionCmd::PropertyRead::kCode: {
      auto command = block.Get<MotionCmd::PropertyRead>();
      if (const std::uint32_t* field = PropertyField(command.id)) command.value = *field;
      if (command.id == MC_PROPERTY_TOLVIN_MESSAGE) TestTolvinMessage(command.value);
      block.Reply(command);
      return 0;
    }
    case MotionCmd::AccelerateSet::kCode: {
      const auto command = block.Get<MotionCmd::AccelerateSet>();
      hostAcceleration_ = {FixedToFloat<16>(command.x), FixedToFloat<16>(command.y), FixedToFloat<16>(command.z)};
      CLogger::Print("ts %f x %f y %f z %f\n", static_cast<double>(command.time), hostAcceleration_.x,
                     hostAcceleration_.y, hostAcceleration_.z);
      return 0;
    }
    case MotionCmd::XWQRingBufferSet::kCode:
      CmdXWQRingBufferSet(block.Get<MotionCmd::XWQRingBufferSet>());
      return 0;
    case MotionCmd::XWQRingBufferReset::kCode:
      CmdXWQRingBufferReset();
      return 0;
    case MotionCmd::Pause::kCode:
      paused_ = block.Get<MotionCmd::Pause>().value;
      return 0;
    case MotionCmd::ReplayRestart::kCode:
      lastInputTime_ = 0;
      return 0;
    default:
      CLogger::Print("Got an unknown Command\n");
      return kFailed;
  }
}

void CMotionCaptureXWQ::CmdStartCapture() {
  ++startCount_;
  statistics_ = {};
  std::fill_n(drops_, kReportedOutputs, 0);
}

void CMotionCaptureXWQ::CmdStopCapture() {
  if (startCount_ > 0) --startCount_;
}

void CMotionCaptureXWQ::CmdXWQRingBufferSet(const MotionCmd::XWQRingBufferSet& command) {
  const std::uint32_t id = command.endpoint;
  if (id >= CISP_CMD_XWQISP_ENDPOINT_TYPES ||
      endpoints_[id].Open(this, command.rings, triggers_[id], initialiseWriters_) != 0) {
    if (LogsErrors()) FFW_ERROR("XWQ: Cannot set up endpoint %u", id);
    return;
  }
  if (id == CISP_CMD_XWQISP_ENDPOINT_TYPE_MOTIONDATA) {
    stream_.seen = false;
    WatchdogRestart();
  }
  ringsSet_ = true;
}

// The cameras that stream still count as started: each of them will be stopped.
void CMotionCaptureXWQ::CmdXWQRingBufferReset() {
  KS_stop_timer(watchdog_);
  KS_pend(triggers_[kWatchdog]);  // an expiry that has not been served would start it again
  for (xwq::Endpoint& endpoint : endpoints_) endpoint.Close();
  for (xwq::Exchange* requests : {&rateRequests_, &i2cRequests_, &tarvekRequests_}) requests->Cancel();
}

std::uint32_t* CMotionCaptureXWQ::PropertyField(std::uint32_t id) {
  switch (id) {
    case MC_PROPERTY_LOG_FLAGS:
      return &logFlags_;
    case MC_PROPERTY_OUTPUT_KIND:
      return &outputKind_;
    case MC_PROPERTY_LOOP_BACK:
      return &loopBack_;
    default:
      return nullptr;
  }
}

void CMotionCaptureXWQ::TestTolvinMessage(std::uint32_t value) {
  const int result = SendTolvinMsgToXWQ({.time = IspMicrosecondsGet(), .signal = static_cast<std::uint16_t>(value)});
  CLogger::Print("SendTolvinMsgToXWQ(%d) return = %d\n", value, result);
}

int CMotionCaptureXWQ::SignalProcessor(SemaphoreId semaphore) {
  const auto trigger = static_cast<std::uint32_t>(std::ranges::find(triggers_, semaphore) - triggers_);
  if (trigger == kWatchdog)
    WatchdogExpired();
  else
    EndpointRead(static_cast<eXWQEndpoint>(trigger));
  return 0;
}

void CMotionCaptureXWQ::WatchdogRestart() {
  KS_stop_timer(watchdog_);
  KS_start_timer(watchdog_, kSilenceLimit, 0, triggers_[kWatchdog]);
}

void CMotionCaptureXWQ::WatchdogExpired() {
  ++statistics_.errors;
  if (LogsWarnings()) FFW_WARNING("MC: No Motion for 3 seconds : (%d %d)\n", stream_.received, startCount_);
  WatchdogRestart();
  EndpointRead(CISP_CMD_XWQISP_ENDPOINT_TYPE_MOTIONDATA);  // in case an interrupt was lost
}

void CMotionCaptureXWQ::EndpointRead(eXWQEndpoint id) {
  using enum xwq::Endpoint::ReadResult;
  const std::uint64_t timeCode = IspTimeCodeGet();
  xwq::Packet packet;
  xwq::Endpoint::ReadResult result;
  while ((result = endpoints_[id].Read(&packet)) == kPacket) {
    if (id == CISP_CMD_XWQISP_ENDPOINT_TYPE_MOTIONDATA)
      MotionEndpointPacket(packet, timeCode);
    else if (packet.legacy || !packet.IsIntact())
      BadPacket();
    else if (id == CISP_CMD_XWQISP_ENDPOINT_TYPE_CONTROL)
      ControlPacket(packet);
    else
      TolvinPacket(packet, timeCode);
  }
  if (result == kCorrupt) BadPacket();
}

void CMotionCaptureXWQ::BadPacket() {
  if (LogsErrors()) FFW_ERROR("Got a bad packet here\n");
  ++statistics_.errors;
}

void CMotionCaptureXWQ::PingEcho(eXWQEndpoint id, xwq::Packet& packet) {
  if (DbgLevel() < 0 || LogsWarnings()) FFW_WARNING("XWQ Ping Cmd for Loopback, Expected only for XWQ Testing");
  packet.header.kind = xwq::kResponse;
  packet.header.code = xwq::kPing | xwq::kReply;
  packet.header.time = IspMicrosecondsGet();
  endpoints_[id].Write(packet);
}

int CMotionCaptureXWQ::Info() const {
  CMotionCaptureBase::Info();
  outputter_("maxInterval is %f\n", statistics_.maxInterval);
  outputter_("minInterval is %f\n", statistics_.minInterval);
  outputter_("frameSkipped is %u\n", statistics_.lost);
  outputter_("detectContinousFrame is %u\n", statistics_.inSequence);
  outputter_("receivedFrames is %u\n", stream_.received);
  if (drops_) outputter_("failedSendReport is %d %d %d\n", drops_[0], drops_[1], drops_[2]);
  outputter_("startReceiving is %d\n", startCount_);
  outputter_("packetErrStat is %u\n", statistics_.errors);
  outputter_("receivedReport is %u\n", stream_.seen);
  outputter_("lastTime is %llu current time is %llu\n", stream_.lastTimeCode, IspTimeCodeGet());
  outputter_("logFlag is %u\n", logFlags_);
  outputter_("mcOutPackType is %u\n", outputKind_);
  outputter_("loopBackTest is %u\n", loopBack_);
  outputter_("lastTsOfInputMotion is %llu\n", lastInputTime_);
  outputter_("initedWriteRinbBuffer is %u\n", initialiseWriters_);
  return 0;
}
