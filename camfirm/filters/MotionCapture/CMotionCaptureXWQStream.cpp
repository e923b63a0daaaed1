// The way of a motion sample from its packet, or from the input pin, to the motion service and the outputs.

#include <algorithm>
#include <cmath>
#include <cstring>

#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"
#include "camfirm/filters/MotionCapture/CMotionCaptureXWQ.h"
#include "camfirm/service/CMotionService.h"

namespace {

using xwq::MotionPayload;

constexpr char kLogSource[] = "filters/MotionCapture/CMotionCaptureXWQ";

// Microseconds between packets that count as regular.
constexpr std::uint32_t kIntervalMin = 2001;
constexpr std::uint32_t kIntervalMax = 9999;
constexpr std::uint64_t kLensControllerOutputs = 4;  // the last ones; they are full while their lens is idle
constexpr std::uint16_t kPostLogPeriod = 16;

_sQuaternion Widened(MotionPayload::Quaternion q) { return {q.w, q.x, q.y, q.z}; }
_sVector3d Aligned(MotionPayload::Vector v) { return {v.x, v.y, v.z}; }

std::size_t BytesNeeded(const MotionPayload& payload) {
  if (payload.version >= MotionPayload::kWithRotation) return MotionPayload::kWithRotation;
  return payload.version >= MotionPayload::kWithAcceleration ? MotionPayload::kWithAcceleration
                                                             : MotionPayload::kWithGravity;
}

// Filters behind the motion service would keep a NaN for ever.
bool IsFinite(const MotionPayload& payload) {
  const auto sum = [](auto... parts) { return (double{0} + ... + parts); };
  const auto& [x, y, z, w] = payload.attitude;
  const auto& [px, py, pz, pw] = payload.predictedAttitude;
  const auto& [gx, gy, gz] = payload.gravity;
  const auto& [ax, ay, az] = payload.acceleration;
  const auto& [rx, ry, rz] = payload.rotation;
  return std::isfinite(sum(x, y, z, w, px, py, pz, pw, gx, gy, gz)) &&
         (payload.version < MotionPayload::kWithAcceleration || std::isfinite(sum(ax, ay, az, payload.bias))) &&
         (payload.version < MotionPayload::kWithRotation || std::isfinite(sum(rx, ry, rz)));
}

void Parse(const MotionPayload& payload, sMotionDataMeta& sample) {
  sample.kind = sMotionDataMeta::kParsed;
  sample.status[1] = payload.status;
  sample.attitude = Widened(payload.attitude);
  sample.gravity = Aligned(payload.gravity);
  sample.predictedAttitude = Widened(payload.predictedAttitude);
  if (payload.version >= MotionPayload::kWithAcceleration) {
    sample.acceleration = Aligned(payload.acceleration);
    sample.accelerationFlag = payload.accelerationFlag;
    sample.bias = payload.bias;
    sample.flag = payload.flag;
  }
  if (payload.version >= MotionPayload::kWithRotation) sample.rotation = Aligned(payload.rotation);
}

void PrintQuaternion(const char* label, const _sQuaternion& q) {
  CLogger::Print("%s %f %f %f %f\n", label, q.w, q.x, q.y, q.z);
}

void PrintVector(const char* label, const _sVector3d& v) { CLogger::Print("%s %f %f %f\n", label, v.x, v.y, v.z); }

void PrintVersionLine(const xwq::Packet& packet) {
  const int size = static_cast<int>(packet.size);
  if (packet.legacy)
    CLogger::Print("XWQ === Received a Pelko %d byte Type(%d) Packet with Sequence(%d) here === \n", size,
                   packet.Code(), packet.Sequence());
  else
    CLogger::Print("XWQ === Received a XWQ V2 %d byte Type(%d) Packet with Sequence(%d) here === \n", size,
                   packet.Code(), packet.Sequence());
}

// Compares the sample's time with that of its arrival, both in microseconds since the last clock pair.
void PrintClockSync(std::uint64_t sampleTime, std::uint64_t timeCode) {
  const sClockPair* pair = CEnvironment::instance->ClockPairs().Latest();
  if (!pair) {
    CLogger::Print("No Clock Sync Info between ISP and XWQ yet\n");
    return;
  }
  const auto sampled = static_cast<double>(static_cast<std::int64_t>(sampleTime - pair->remoteMicroseconds));
  const double received =
      static_cast<double>(timeCode - pair->timeCode) * 1e6 / static_cast<double>(IspTimestampFrequency());
  CLogger::Print("Clock sync: sampled at %.0f us, received at %.0f us, latency %.0f us\n", sampled, received,
                 received - sampled);
}

void PrintPacket(const xwq::Packet& packet, const MotionPayload& payload, std::uint64_t timeCode) {
  PrintVersionLine(packet);
  const std::size_t framing = packet.legacy ? sizeof(xwq::LegacyHeader) + sizeof(std::uint16_t) : sizeof(xwq::Header);
  CLogger::Print("Current Packet Size is %zu\n", framing + sizeof payload);
  PrintQuaternion("Attitude", Widened(payload.attitude));
  PrintQuaternion("Predicted attitude", Widened(payload.predictedAttitude));
  PrintVector("Gravity", Aligned(payload.gravity));
  PrintClockSync(payload.sampleTime, timeCode);
  PrintVector("Acceleration", Aligned(payload.acceleration));
  CLogger::Print("Bias %f\n", payload.bias);
  PrintVector("Rotation", Aligned(payload.rotation));
}

}  // namespace

void CMotionCaptureXWQ::MotionEndpointPacket(xwq::Packet& packet, std::uint64_t timeCode) {
  ++stream_.received;
  if (loopBack_) endpoints_[CISP_CMD_XWQISP_ENDPOINT_TYPE_MOTIONDATA].Write(packet);
  if (!packet.IsIntact()) return BadPacket();

  switch (packet.Code()) {
    case xwq::kMotion:
      return MotionPacket(packet, timeCode);
    case xwq::kRateSet | xwq::kReply:
    case xwq::kRateGet | xwq::kReply:
      if (packet.ReplyStatus() == 0) rateRequests_.Deliver(packet);  // a refusal leaves the requester to time out
      return;
    case xwq::kPing:
      return PingEcho(CISP_CMD_XWQISP_ENDPOINT_TYPE_MOTIONDATA, packet);
    default:
      if (LogsErrors()) FFW_ERROR("Got an unknown Motion packet here type: %d\n", packet.Code());
      ++statistics_.errors;
  }
}

void CMotionCaptureXWQ::MotionPacket(const xwq::Packet& packet, std::uint64_t timeCode) {
  const auto payload = packet.Get<MotionPayload>();
  if (packet.Payload().size() < BytesNeeded(payload) || !IsFinite(payload)) return BadPacket();
  if (logFlags_ & kLogPackets) PrintPacket(packet, payload, timeCode);
  ContinuityCheck(packet, Widened(payload.attitude), timeCode);

  sMotionDataMeta sample{.timeCode = timeCode, .sampleTime = payload.sampleTime};
  if (outputKind_ != sMotionDataMeta::kRaw)
    Parse(payload, sample);
  else
    std::memcpy(sample.RawPayload().data(), &payload, sMotionDataMeta::kRawBytes);
  if (sample.IsValid() || startCount_ > 0) procOutput(sample);

  WatchdogRestart();
  stream_.lastTimeCode = timeCode;
}

void CMotionCaptureXWQ::ContinuityCheck(const xwq::Packet& packet, const _sQuaternion& attitude,
                                        std::uint64_t timeCode) {
  if (!stream_.seen) {
    stream_.seen = true;
    statistics_.errors = 0;
  } else if (packet.Sequence() == packet.SequenceAfter(stream_.lastSequence)) {
    const std::uint32_t interval =
        ClockToMicroSecondConvert(static_cast<std::uint32_t>(timeCode - stream_.lastTimeCode));
    ++statistics_.inSequence;
    statistics_.maxInterval = std::max(statistics_.maxInterval, static_cast<float>(interval));
    statistics_.minInterval = std::min(statistics_.minInterval, static_cast<float>(interval));
    if (interval < kIntervalMin || interval > kIntervalMax) ++statistics_.errors;
  } else {
    ++statistics_.errors;
    ++statistics_.lost;
    CLogger::Log("Lost one sample here\n");
    if (LogsErrors()) {
      FFW_ERROR("MC: Drop Frame : (%d  %d)\n", packet.Sequence(), stream_.lastSequence);
      PrintVersionLine(packet);
      endpoints_[CISP_CMD_XWQISP_ENDPOINT_TYPE_MOTIONDATA].Dump();
      PrintQuaternion("Attitude", attitude);
      PrintQuaternion("Previous attitude", stream_.lastAttitude);
    }
  }
  stream_.lastSequence = packet.Sequence();
  stream_.lastAttitude = attitude;
}

void CMotionCaptureXWQ::procOutput(const sMotionDataMeta& sample) {
  if (CMotionService::instance) CMotionService::instance->AddMotionData(&sample);
  if (startCount_ == 0 || paused_) return;

  CBufferPool* pool = Pool(CMOTIONCAPTURE_POOL_FRAME);
  const CBufferRef buffer = CBufferRef::Adopt(pool ? pool->Get(0) : nullptr);
  auto* posted = BufferRecord<sMotionDataMeta>(buffer);
  if (!posted) {
    for (std::uint64_t pin = 0; pin < outputs_; ++pin) ++drops_[pin];
    return;
  }
  *posted = sample;
  posted->errors = statistics_.errors;
  buffer->PayloadSet(sizeof sample);
  buffer->WriteBack();

  const bool logsPosts = (logFlags_ & kLogPosts) && stream_.lastSequence % kPostLogPeriod == 0;
  for (std::uint64_t pin = 0; pin < outputs_; ++pin) {
    if (!Output(pin)) continue;
    if (logsPosts)
      CLogger::Log("%s: %s Sending out the pool %i type %u\n", Name(), __func__, static_cast<int>(pin), sample.kind);
    if (BuffersPost(pin, {buffer.Get()}) == 0) continue;
    ++drops_[pin];
    if (LogsErrors() && pin + kLensControllerOutputs < outputs_)
      FFW_ERROR("%s: %s Failed Post: %u\n", Name(), __func__, static_cast<unsigned>(pin));
  }
}

// The input pin brings the samples that were recorded with a frame that is reprocessed.
void CMotionCaptureXWQ::BufferProcessor(std::uint64_t, std::uint64_t count, CBuffer** buffers, std::uint64_t, void*) {
  for (CBuffer* buffer : std::span(buffers, count)) {
    auto* sample = BufferRecord<sMotionDataMeta>(buffer);
    if (!sample) continue;
    if (!sample->IsValid()) {
      endpoints_[CISP_CMD_XWQISP_ENDPOINT_TYPE_MOTIONDATA].Write(sample->RawPayload());
    } else if (sample->timeCode > lastInputTime_) {
      procOutput(*sample);
      lastInputTime_ = sample->timeCode;
    }
  }
  BuffersRelease({buffers, count});
}
