#include "camfirm/service/CLensService.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <iterator>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"

namespace {

constexpr char kLogSource[] = "service/CLensService";

constexpr std::uint64_t kIntervalsPerSecond = 1 << 18;  // the time unit of the XY integrals

constexpr eLensApsType kApsTypeOfMode[LC_APS_MODES] = {
    LENS_APS_TYPE_NONE, LENS_APS_TYPE_LOGICAL, LENS_APS_TYPE_MEASURING, LENS_APS_TYPE_LOGICAL, LENS_APS_TYPE_MEASURING,
    LENS_APS_TYPE_NONE, LENS_APS_TYPE_LOGICAL, LENS_APS_TYPE_LOGICAL,   LENS_APS_TYPE_NONE,    LENS_APS_TYPE_MEASURING};

// Integrates the focus position over the first `ticks` after a record: a trapezoid while the lens moves at constant
// speed, and a rectangle after it has arrived.
double AreaAfter(const _sLenPositionZ& record, std::uint64_t ticks, double ticksPerMicrosecond) {
  const auto time = static_cast<double>(ticks);
  const double from = record.startPosition;
  if (record.kind == _sLenPositionZ::kArrived) return from * time;
  const double to = record.endPosition;
  const double duration = record.duration * ticksPerMicrosecond;
  if (time >= duration) return (from + to) / 2 * duration + to * (time - duration);
  return (from + (to - from) * time / duration / 2) * time;
}

// Finds the last record at or before a time.
template <typename Record>
bool IndexAtOrBefore(const CHistoryRing<Record>& ring, std::uint64_t time, eLoneRecord lone, std::uint64_t& index) {
  std::uint64_t after = 0;
  bool extrapolate = true;
  return ring.Find(time, index, after, extrapolate, lone) == 0;
}

}  // namespace

constinit CLensService* CLensService::instance = nullptr;

CLensService::CLensService(const char* name, CObject* parent, std::uint32_t capacity, std::uint32_t guard)
    : CObject(name, parent) {
  for (Channel& channel : channels_) {
    channel.z.Create(capacity, guard);
    channel.xy.Create(capacity, guard);
    channel.temperature.Create(capacity, guard);
  }
  for (auto& ring : aps_) ring.Create(capacity, guard);
  instance = this;
}

CLensService::~CLensService() { instance = nullptr; }

CLensService::Channel& CLensService::ChannelGet(std::uint64_t channel) {
  FFW_ASSERT(channel < kServiceChannels);
  return channels_[channel];
}

const CLensService::Channel& CLensService::ChannelGet(std::uint64_t channel) const {
  FFW_ASSERT(channel < kServiceChannels);
  return channels_[channel];
}

int CLensService::AddLenZPos(const _sLenPositionZ* record, std::uint64_t channel) {
  const CResourceLock lock(lock_);
  return ChannelGet(channel).z.AppendIfLater(*record);
}

int CLensService::GetLenZByIndex(std::uint64_t index, _sLenPositionZ* record, std::uint64_t channel) const {
  const CResourceLock lock(lock_);
  return ChannelGet(channel).z.Get(index, record);
}

int CLensService::GetLenZIndexByTs(std::uint64_t time, std::uint64_t& lo, std::uint64_t& hi, bool& extrapolate,
                                   std::uint64_t channel) const {
  const CResourceLock lock(lock_);
  return ChannelGet(channel).z.Find(time, lo, hi, extrapolate, eLoneRecord::kExtrapolates);
}

// Each record describes the lens until the next one begins. The mean is the area under those pieces within the window,
// divided by their length.
int CLensService::GetAvgZPos(std::uint64_t start, std::uint64_t end, std::uint64_t channel, float* position) const {
  const CResourceLock lock(lock_);
  const auto& ring = ChannelGet(channel).z;
  std::uint64_t first = 0;
  std::uint64_t last = 0;
  if (!IndexAtOrBefore(ring, start, eLoneRecord::kExtrapolates, first) ||
      !IndexAtOrBefore(ring, end, eLoneRecord::kExtrapolates, last))
    return kFailed;
  if (first > last) return kEmptyWindow;

  const double ticksPerMicrosecond = static_cast<double>(IspTimestampFrequency()) * 1e-6;
  double area = 0;
  std::uint64_t length = 0;
  for (std::uint64_t index = first; index <= last; ++index) {
    const _sLenPositionZ& record = ring[index];
    if (record.timeCode >= end) return kFailed;
    const _sLenPositionZ* next = ring.At(index + 1);
    const std::uint64_t from = std::max(record.timeCode, start);
    const std::uint64_t to = next ? std::min(next->timeCode, end) : end;
    if (to <= from) continue;
    area += AreaAfter(record, to - record.timeCode, ticksPerMicrosecond) -
            AreaAfter(record, from - record.timeCode, ticksPerMicrosecond);
    length += to - from;
  }
  if (length == 0) return kEmptyWindow;
  *position = static_cast<float>(area / static_cast<double>(length));
  return 0;
}

void CLensService::GetLenServiceDebugInfo(void* buffer, std::uint32_t size, std::uint64_t channel) {
  Channel& lens = ChannelGet(channel);
  if (!buffer || size < sizeof(sLensServiceDebugInfo)) return;
  auto& info = *static_cast<sLensServiceDebugInfo*>(buffer);

  const CResourceLock lock(lock_);
  const std::uint64_t end = lens.z.NewestIndex() + 1;
  const std::uint64_t unreported = std::min<std::uint64_t>(end - lens.debugCursor, sLensServiceDebugInfo::kRecordsMax);
  std::uint16_t count = 0;
  for (std::uint64_t index = end - unreported; index < end; ++index)
    if (const _sLenPositionZ* record = lens.z.At(index)) std::memcpy(info.records[count++], record, sizeof *record);
  lens.debugCursor = end;

  info.version = sLensServiceDebugInfo::kVersion;
  info.recordCount = count;
  info.characterized = lens.characterized;
  if (!lens.characterized) return;
  std::ranges::copy(lens.entry.value.lensCoefficients, info.lensCoefficients);
  info.gravityFactor = lens.entry.value.gravityFactor;
}

CLensService::Travel CLensService::Travel::Plus(float shift, std::uint64_t interval) const {
  const auto step = Saturate<std::int64_t>(std::floor(shift * static_cast<float>(interval)));
  if (step >= 1) return {positive + static_cast<std::uint64_t>(step), negative};
  return {positive, negative - static_cast<std::uint64_t>(step)};
}

std::int64_t CLensService::Travel::Since(const Travel& earlier) const {
  return static_cast<std::int64_t>((positive - earlier.positive) + (earlier.negative - negative));
}

// Every entry carries the integral of the shift since the first one, so a mean over any window costs two look-ups.
int CLensService::AddLenXYPos(std::uint64_t channel, const _sLenPositionXY* position) {
  const CResourceLock lock(lock_);
  auto& ring = ChannelGet(channel).xy;
  XYEntry entry{*position, {}, {}};
  if (const XYEntry* previous = ring.Newest()) {
    const std::uint64_t interval =
        Quotient((entry.timeCode - previous->timeCode) * kIntervalsPerSecond, IspTimestampFrequency());
    entry.travelX = previous->travelX.Plus(entry.x, interval);
    entry.travelY = previous->travelY.Plus(entry.y, interval);
  }
  return ring.AppendIfLater(entry);
}

int CLensService::GetLenXYByIndex(std::uint64_t channel, std::uint64_t index, _sLenPositionXY* position) const {
  const CResourceLock lock(lock_);
  const XYEntry* entry = ChannelGet(channel).xy.At(index);
  if (!entry) return kFailed;
  *position = *entry;
  return 0;
}

int CLensService::GetLatestLenXY(std::uint64_t channel, _sLenPositionXY* position) const {
  const CResourceLock lock(lock_);
  return GetLenXYByIndex(channel, ChannelGet(channel).xy.NewestIndex(), position);
}

int CLensService::GetLenXYIndexByTs(std::uint64_t channel, std::uint64_t time, std::uint64_t& lo, std::uint64_t& hi,
                                    bool& extrapolate) const {
  const CResourceLock lock(lock_);
  return ChannelGet(channel).xy.Find(time, lo, hi, extrapolate, eLoneRecord::kFails);
}

int CLensService::GetAvgXYPos(std::uint64_t channel, std::uint64_t start, std::uint64_t end, float& x, float& y) const {
  x = y = 0;
  const CResourceLock lock(lock_);
  const auto& ring = ChannelGet(channel).xy;
  std::uint64_t first = 0;
  std::uint64_t last = 0;
  if (!IndexAtOrBefore(ring, start, eLoneRecord::kFails, first) ||
      !IndexAtOrBefore(ring, end, eLoneRecord::kFails, last))
    return kFailed;

  const XYEntry& from = ring[first];
  const XYEntry& to = ring[last];
  if (first == last) {
    x = from.x;
    y = from.y;
    return 0;
  }
  const auto ticks = static_cast<double>(static_cast<std::int64_t>(to.timeCode - from.timeCode));
  const double interval = ticks * kIntervalsPerSecond / static_cast<double>(IspTimestampFrequency());
  x = static_cast<float>(static_cast<double>(to.travelX.Since(from.travelX)) / interval);
  y = static_cast<float>(static_cast<double>(to.travelY.Since(from.travelY)) / interval);
  return 0;
}

void CLensService::ResetLenXY() {
  const CResourceLock lock(lock_);
  for (Channel& channel : channels_) channel.xy.Reset();
}

int CLensService::AddApsSample(std::uint64_t channel, const sLensApsSample& sample) {
  if (channel >= kApsChannels) return kFailed;
  const CResourceLock lock(lock_);
  return aps_[channel].AppendIfLater(sample);
}

int CLensService::GetLatestApsSample(std::uint64_t channel, sLensApsSample* sample) const {
  if (channel >= kApsChannels) return kFailed;
  const CResourceLock lock(lock_);
  return aps_[channel].Get(aps_[channel].NewestIndex(), sample);
}

int CLensService::AddLensTemperature(std::uint64_t channel, const sLensTemperatureSample& sample) {
  const CResourceLock lock(lock_);
  return ChannelGet(channel).temperature.AppendIfLater(sample);
}

int CLensService::GetLatestLensTemperature(std::uint64_t channel, sLensTemperatureSample* sample) const {
  const CResourceLock lock(lock_);
  const auto& ring = ChannelGet(channel).temperature;
  return ring.Get(ring.NewestIndex(), sample);
}

void CLensService::SetOisNeutralPosition(std::uint64_t channel, float x, float y) {
  const CResourceLock lock(lock_);
  ChannelGet(channel).oisNeutralX = x;
  ChannelGet(channel).oisNeutralY = y;
}

void CLensService::GetOisNeutralPosition(std::uint64_t channel, float& x, float& y) const {
  const CResourceLock lock(lock_);
  x = ChannelGet(channel).oisNeutralX;
  y = ChannelGet(channel).oisNeutralY;
}

void CLensService::SetApsRunMode(std::uint64_t channel, eLCAbsolutePositionSystemMode mode) {
  if (channel >= kServiceChannels) return;
  const CResourceLock lock(lock_);
  channels_[channel].apsRunMode = mode;
}

eLCAbsolutePositionSystemMode CLensService::GetApsRunMode(std::uint64_t channel) const {
  const CResourceLock lock(lock_);
  return ChannelGet(channel).apsRunMode;
}

eLensApsType CLensService::GetApsType(std::uint64_t channel) const {
  const eLCAbsolutePositionSystemMode mode = GetApsRunMode(channel);
  return mode < std::size(kApsTypeOfMode) ? kApsTypeOfMode[mode] : LENS_APS_TYPE_NONE;
}

void CLensService::SetLogicalOLPosFromDAC(std::uint64_t channel, std::uint16_t position) {
  if (channel >= kServiceChannels) return;
  const CResourceLock lock(lock_);
  channels_[channel].logicalOpenLoopPosition = position;
}

std::uint16_t CLensService::GetLogicalOLPosFromDAC(std::uint64_t channel) const {
  const CResourceLock lock(lock_);
  return ChannelGet(channel).logicalOpenLoopPosition;
}
