#include "camfirm/filters/Algorithm/FingerOcclusionDetection/FOD.h"

#include <algorithm>
#include <cmath>

#include "camfirm/bases/FilterCommand.h"
#include "camfirm/bases/FrameMessages.h"
#include "camfirm/bases/StatMessages.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/drivers/FE/FEStats.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/filters/Algorithm/3A/LocalStatistics.h"
#include "camfirm/protocol/CameraChannels.h"
#include "camfirm/service/CProcWindowService.h"

namespace {

constexpr char kLogSource[] = "filters/Algorithm/FingerOcclusionDetection/FODCmd";
constexpr std::uint64_t kStackBytes = 2048;
constexpr std::uint32_t kCamerasInPair = 2;
constexpr double kExposureTolerancePercent = 3;
constexpr std::size_t kTeleInWide = 1;  // the index in sMetaData::fovRatios

using EnableCommand = ValueCmd<0, bool>;
using EnableGetCommand = ValueCmd<1, bool>;

}  // namespace

FOD::FOD(const char* name, CObject* parent, int priority, std::uint64_t channels)
    : CMultiFilter(name, parent, priority, channels, channels, 1, 1, 1, 1, 1) {
  FFW_ASSERT(channels <= kChannelsMax);
  windows_.fill(kWholeFrame);
  Spawn(kStackBytes, 0, nullptr, true);
}

int FOD::Enable(bool on) { return CFilterCmd::Send(*this, EnableCommand{on}); }

int FOD::EnableGet(bool* on) { return CFilterCmd::Fetch<EnableGetCommand>(*this, on); }

int FOD::CmdProcessor(std::int32_t code, std::uint64_t, std::uint64_t, void* data) {
  const CFilterCmd block(data);
  if (code == EnableCommand::kCode)
    enabled_ = block.Get<EnableCommand>().value;
  else if (code == EnableGetCommand::kCode)
    block.Reply(EnableGetCommand{enabled_});
  else if (LogsErrors())
    CLogger::Error("ERR: ", kLogSource, 59, "unsupported command=%ld\n", long{code});
  return 0;
}

void FOD::ChannelStopped(std::uint64_t channel) {
  windows_[channel] = kWholeFrame;
  CMultiFilter::ChannelStopped(channel);
}

void FOD::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                          void* context) {
  const std::uint64_t channel = PinChannelGet(pin);
  const auto at = [&](std::uint32_t slot) { return slot < count ? buffers[slot] : nullptr; };
  const auto* meta = BufferRecord<sMetaData>(at(Stat3ASlot::kMetaData));
  const LocalStatistics statistics =
      enabled_ ? LocalStatisticsOf(at(Stat3ASlot::kStatistics), HostMetaDataOf(at(Stat3ASlot::kHostMetaData)))
               : LocalStatistics{};

  if (!statistics || !meta) {
    ResultSend(channel, {});
  } else if (meta->ChannelsInSync() == kCamerasInPair && meta->SyncTag() > discardedTag_) {
    WindowUpdate(channel, *statistics.header, *meta);
    const bool isWide = meta->chIndex == kWideChannel;
    Camera& camera = isWide ? wide_ : tele_;
    Reduce(statistics, isWide ? TeleArea(meta->fovRatios[kTeleInWide]) : fod::Area{}, camera.grids);
    const sAEMetaData& ae = meta->ae;
    camera.exposure = static_cast<double>(ae.analogGain) * ae.sensorDigitalGain * ae.ispGain * ae.exposureTime;
    Pair(channel, *meta);
  }
  CMultiFilter::BufferProcessor(pin, count, buffers, contextLength, context);
}

// Front-end statistics see the sensor's crop through a scaler; the others see the aligned crop as it is.
void FOD::WindowUpdate(std::uint64_t channel, const _FE_3A_Stats_Tq11& statistics, const sMetaData& meta) {
  const CProcWindowService* service = CProcWindowService::instance;
  if (!service) return;
  const auto scale = [&](std::uint32_t factor, int shift) {
    return std::ldexp(meta.frontEndStatistics ? FixedToFloat<16>(factor) : 1, -shift);
  };
  const float scaleX = scale(statistics.scaleX, statistics.decimationShiftX);
  const float scaleY = scale(statistics.scaleY, statistics.decimationShiftY);
  const auto unscaled = [](float value, float by) { return Saturate<std::uint32_t>(Quotient(value, by) + 0.5f); };
  sBTRect window = {unscaled(statistics.thumbnailX, scaleX), unscaled(statistics.thumbnailY, scaleY),
                    unscaled(statistics.thumbnailRegion.width, scaleX),
                    unscaled(statistics.thumbnailRegion.height, scaleY)};
  service->MapAbsoluteRect(meta.chIndex, meta.frontEndStatistics ? PROC_DOMAIN_SENSOR_CROP : PROC_DOMAIN_FES_ALIGN,
                           PROC_DOMAIN_SENSOR, &window, &window, meta.frameNumber, false);
  service->NormalizeRawRect(meta.chIndex, &window, &windows_[channel], meta.frameNumber);
}

// Where the tele camera's thumbnail lies in the wide camera's. The tele camera sees the centre of the wide frame.
fod::Area FOD::TeleArea(float fieldOfView) const {
  const sFloatRect &wide = windows_[0], &tele = windows_[1];
  const float margin = (1 - fieldOfView) / 2;
  const auto x = [&](float position) { return (margin + fieldOfView * position - wide.x) / wide.width; };
  const auto y = [&](float position) { return (margin + fieldOfView * position - wide.y) / wide.height; };
  return {x(tele.x), y(tele.y), x(tele.x + tele.width), y(tele.y + tele.height)};
}

// A thumbnail that is absent, or lacks a plane, counts as black.
void FOD::Reduce(const LocalStatistics& statistics, const fod::Area& area, fod::Grids& grids) {
  const std::span thumbnail = statistics.thumbnail;
  const std::uint32_t stride = statistics.thumbnailChannels;
  const std::size_t pixels = stride >= fod::kPlanes ? std::min(thumbnail.size() / stride, plane_.size()) : 0;

  const _FE_3A_Stats_Tq11& header = *statistics.header;
  const int columns = Quotient<int>(header.thumbnailRegion.width, header.thumbnailStepX);
  const int rows = Quotient<int>(header.thumbnailRegion.height, header.thumbnailStepY);
  grids = {};
  for (int plane = 0; plane < fod::kPlanes; ++plane) {
    for (std::size_t i = 0; i < pixels; ++i) plane_[i] = thumbnail[i * stride + plane];
    fod::Resize2(std::span(plane_).first(pixels), columns, rows, area, grids[plane]);
    std::ranges::transform(grids[plane], grids[plane].begin(), fod::LogEncoded);
  }
}

void FOD::Pair(std::uint64_t channel, const sMetaData& meta) {
  if (!heldRole_) {
    heldRole_ = meta.statMS;
    return;
  }
  float probability = 0;
  if (*heldRole_ == meta.statMS) {
    // The first frame's partner was lost. This frame's partner is skipped, so that the next pair starts afresh.
    discardedTag_ = meta.SyncTag();
    wide_.grids = tele_.grids = {};
  } else if (std::abs(tele_.exposure / wide_.exposure - syncExposureRatio_) / syncExposureRatio_ * 100 <
             kExposureTolerancePercent) {
    probability = fod::Probability(fod::OcclusionDetection(wide_.grids, tele_.grids));
  }
  heldRole_.reset();
  ResultSend(channel, {static_cast<std::uint32_t>(probability * 255), probability, true});
}

void FOD::ResultSend(std::uint64_t channel, const sFODResult& result) {
  CPipe* pipe = Output(OutputIndexGet(channel, 0, FOD_OUTPUT_RESULT));
  if (!pipe) return;
  ffwMsg message = {};
  message.WordSet(MsgWord(sizeof result, messagesDelivered_++, eMsgClass::Data));
  std::memcpy(message.data, &result, sizeof result);
  pipe->Post(&message, 0);
}
