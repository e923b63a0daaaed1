// The cameras of a session: their timing, their relative sensitivity, and which of them follow a result.

#include <algorithm>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Algorithm/3A/AEChannel.h"
#include "camfirm/protocol/CameraChannels.h"
#include "camfirm/service/CLensService.h"

namespace {

// Keeps the cameras of a session comparable and names those that follow a leading camera's result.
// Configuring one sensor stores its timing and then sets the second exposure's share of the frame
// for it and its partners alike. Sensitivity is a base scale from calibration, which the current
// lens position corrects. For each result, the matching methods fill the slave lists in the
// frame's output: one entry per camera for a normal frame, or a row of frames per camera for a
// bracket.
constexpr char kLogSource[] = "filters/Algorithm/3A/CAEVorte";

constexpr std::uint8_t kNeverSlaveChannel = 5;
// Since the ratio is squared, these limits keep the correction between 0.81 and about 1.56.
constexpr float kFocalLengthRatioMin = 0.9f;
constexpr float kFocalLengthRatioMax = 1.25f;

// The part of a frame that is kept for the second exposure, below and from kFastFrameRate frames per second.
constexpr double kSifrBlankSeconds = 0.016086;
constexpr double kFastSifrBlankSeconds = 0.0078;
// Compared with the whole part of a rate that has 8 fractional bits, so 30.9 frames per second
// still counts as 30 and gets the longer time.
constexpr std::uint32_t kFastFrameRate = 31;

void TimingTake(SensorConfigParams& sensor, const sEITParams& params) {
  sensor.maxFrameRate = params.maxFrameRate;
  sensor.minFrameRate = params.minFrameRate;
  sensor.lineLength = static_cast<std::uint16_t>(params.lineLength);
  // The smallest frame is taken, so frameTime below is the shortest one, in microseconds. With
  // 4000 ticks per line at 400 MHz a line lasts 10, and 3000 lines last 30000.
  sensor.frameLines = params.minFrameSize;
  sensor.clock = params.clock;
  sensor.binningH = params.binningH;
  sensor.binningV = params.binningV;
  sensor.frameSizeAlignment = params.frameSizeAlignment;
  std::ranges::copy(params.sifrOffset, sensor.sifrOffset);
  sensor.sifrEnabled = params.sifrEnabled;
  sensor.hasSecondLineLength = params.hasSecondLineLength;
  sensor.secondLineLength = static_cast<std::uint16_t>(params.secondLineLength);

  const auto microseconds = [&](float ticks) { return Quotient(ticks * 1e6f, static_cast<float>(params.clock)); };
  sensor.lineTime = microseconds(sensor.lineLength);
  sensor.frameTime = sensor.lineTime * static_cast<float>(sensor.frameLines);
  sensor.secondLineTime = sensor.hasSecondLineLength ? microseconds(sensor.secondLineLength) : 0;
}

void BlankLinesSet(SensorConfigParams& sensor, double seconds) {
  const auto lines = Saturate<std::uint32_t>(Quotient<double>(seconds * sensor.clock, sensor.lineLength));
  // An alignment of 0 counts as 1, which avoids a division by zero. Rounding up never cuts the
  // time short: 1001 lines at an alignment of 4 become 1004.
  const std::uint32_t alignment = std::max(sensor.frameSizeAlignment, 1u);
  sensor.sifrBlankLines = QuotientUp(lines, alignment) * alignment;
}

bool LeadsSession(const sCAERec& rec) { return rec.frame.IsActive() && rec.IsInSession(); }

// Adds one row to the slave list, with the channel repeated for each bracketed frame. A full list
// drops the channel silently, and the frame count is capped to stay inside the arrays. slaveCount
// grows last because it is the index of the row being filled.
void SlaveFramesAdd(sAEMetaDataExt& out, std::uint32_t channel, EITUpdateParams* records) {
  if (out.slaveCount == sAEMetaDataExt::kBracketSlavesMax) return;
  for (std::uint32_t i = 0; i < std::min<std::uint32_t>(out.bktCount, kAEBracketsMax); ++i) {
    out.slaveFrameChannel[out.slaveCount][i] = static_cast<std::uint8_t>(channel);
    records[i].splitPd = 0;
  }
  ++out.slaveCount;
}

}  // namespace

// The slowest camera of a session decides how much of the frame all of them keep for the second exposure.
void CAEVorte::SensorConfigure(sCAERec& rec, const sEITParams& params) {
  TimingTake(rec.sensor, params);
  std::uint32_t rate = rec.sensor.maxFrameRate;
  if (rec.IsInSession())
    ForEachPartner(rec, [&](const sCAERec& other) { rate = std::min<std::uint32_t>(rate, other.sensor.maxFrameRate); });
  const double seconds = !params.sifrEnabled          ? 0
                         : rate >> 8 < kFastFrameRate ? kSifrBlankSeconds
                                                      : kFastSifrBlankSeconds;
  BlankLinesSet(rec.sensor, seconds);
  // The partners are set again because the new camera may be the slowest. If one at 30 frames per
  // second joins one at 60, the latter changes from 0.0078 to 0.016086 seconds. The time is
  // shared, but each sensor turns it into lines with its own clock and line length.
  if (rec.IsInSession()) ForEachPartner(rec, [seconds](sCAERec& other) { BlankLinesSet(other.sensor, seconds); });
}

// Channel 0 is the reference, so a ratio that is sent to it describes channel 1.
void CAEVorte::ExposureScaleSet(sCAERec& rec, std::uint32_t scale) {
  const auto set = [](sCAERec* to, float value) {
    if (to) to->sensor.baseExposureScale = to->sensor.currentExposureScale = value;
  };
  set(&rec, rec.channel == kWideChannel ? 1 : FixedToFloat<8>(scale));
  // A scale of 384 sent to the wide channel leaves that at 1 and gives the tele channel 1.5. Unity
  // leaves the tele channel's own value alone.
  if (rec.channel == kWideChannel && scale != kUnityGain) set(Record(kTeleChannel), FixedToFloat<8>(scale));
}

// A lens that has moved out to focus lets less light reach the sensor, by the square of its distance.
void CAEVorte::FocalLengthFollow(sCAERec& rec) {
  SensorConfigParams& sensor = rec.sensor;
  // Starting from the base keeps repeated calls from multiplying up, and leaves a usable scale if
  // there is no lens sample or its ratio is out of range. A ratio of 1.1 gives 1.21 times the
  // base.
  sensor.currentExposureScale = sensor.baseExposureScale;
  sLensApsSample lens;
  if (!CLensService::instance || CLensService::instance->GetLatestApsSample(rec.channel, &lens) != 0) return;
  const float ratio = Quotient(lens.opticalPosition, lens.effectiveFocalLength);
  if (ratio >= kFocalLengthRatioMin && ratio <= kFocalLengthRatioMax) {
    sensor.currentExposureScale *= ratio * ratio;
  } else if (LogsErrors()) {
    FFW_ERROR("%s: ch %zu, Out of norm focalLengthRatio %f (efl %f, pfl %f)", Name(), std::size_t{rec.channel},
              static_cast<double>(ratio), static_cast<double>(lens.effectiveFocalLength),
              static_cast<double>(lens.opticalPosition));
  }
}

void CAEVorte::ProcessMatchingSlave(sCAERec& rec) {
  sAEMetaDataExt& out = *rec.frame.out;
  // Cleared before the early return, so that a frame without a session does not carry an old list.
  out.slaveCount = 0;
  if (!LeadsSession(rec)) return;
  ForEachPartner(rec, [&](sCAERec& slave) {
    if (slave.channel == kNeverSlaveChannel || out.slaveCount == sAEMetaDataExt::kSlavesMax) return;
    out.slaveChannel[out.slaveCount++] = slave.channel;
    if (out.updateFlags != 0) slave.splitPd = 0;
  });
}

void CAEVorte::ProcessMatchingSlaveBracketing(sCAERec& rec, std::uint32_t mode) {
  sAEMetaDataExt& out = *rec.frame.out;
  const bool isMultiChannel = mode == kBracketUnifiedMultiChannel;
  out.slaveCount = 0;
  if (LeadsSession(rec) && out.updateFlags != 0)
    isMultiChannel ? ProcessMatchingMultiChBracketing(rec) : ProcessMatchingLegacyBracketing(rec);
  // Replaces the count from the rows added, so it holds even if nothing was updated. The maximum
  // keeps 0 channels from wrapping around: 0 and 1 give 0, 3 give 2.
  if (isMultiChannel) out.slaveCount = std::max(out.bktChannelCount, 1u) - 1;
}

void CAEVorte::ProcessMatchingLegacyBracketing(sCAERec& rec) {
  sAEMetaDataExt& out = *rec.frame.out;
  ForEachPartner(rec, [&](const sCAERec& slave) {
    // All the slaves share the one secondary set of records here, unlike the multi-channel case,
    // where each block brings its own.
    if (slave.channel != kNeverSlaveChannel) SlaveFramesAdd(out, slave.channel, out.bktSecondary);
  });
}

void CAEVorte::ProcessMatchingMultiChBracketing(sCAERec& rec) {
  sAEMetaDataExt& out = *rec.frame.out;
  const std::span blocks(out.bktChannel, out.bktChannelCount);
  auto own = std::ranges::find(blocks, rec.channel, &sAEBracketChannel::channelId);
  // If the leader has no block, the first one stands for it, so one block is always left out and
  // the rows agree with the count of channels less one. With blocks for channels 0, 1 and 4 and
  // leader 1, the rows are 0 and 4.
  if (own == blocks.end()) own = blocks.begin();
  for (auto block = blocks.begin(); block != blocks.end(); ++block)
    if (block != own) SlaveFramesAdd(out, block->channelId, block->records);
}
