#include "camfirm/filters/Algorithm/3A/CLSC2.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "camfirm/bases/FrameMessages.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/drivers/Algorithm/3A/CLensShadingTq6.h"
#include "camfirm/drivers/FE/FEStats.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Algorithm/3A/FilterCommandTable.h"
#include "camfirm/filters/Algorithm/3A/LocalStatistics.h"

namespace {

constexpr char kLogSource[] = "filters/Algorithm/3A/CLSC2";

constexpr std::uint64_t kStackBytes = 1792;

// A block of the thumbnail starts with these samples.
constexpr std::uint32_t kSampleOfMap[CAdaptiveLS2::kMaps] = {0, 2}, kGreenSample = 1, kSamplesNeeded = 3;

// The ratios of a surface that may be grey, and how far a block may lie from their mean.
constexpr float kGreyRatioMin = 0.6f, kGreyRatioMax = 1.5f, kAgreement = 0.1f;
constexpr std::uint32_t kBlocksNeeded = 20;

using ProfileSet = ValueCmd<34, const sCIspCmdChAls2ProfileSet*>;

}  // namespace

struct CLSC2::Handlers {
  static void CmdALS2ProfileSet(CLSC2& f, ProfileSet c) {
    f.adaptiveLS_->ProfileSet(c.value);
    CLogger::Print("CLSC2::CmdALS2ProfileSet() pProfiles = %p\n", c.value);
  }
};

CLSC2::CLSC2(const char* name, CObject* parent, int priority) : CLSC(name, parent, priority) {
  lensShading_ = new CLensShadingTq6;
  adaptiveLS_ = new CAdaptiveLS2;
  FFW_ASSERT(lensShading_ && adaptiveLS_);
  CLSC::Initialization();
  Spawn(kStackBytes, 0, nullptr, true);
}

int CLSC2::ALS2ProfileSet(const sCIspCmdChAls2ProfileSet* profiles) {
  return CFilterCmd::Send(*this, ProfileSet{profiles});
}

int CLSC2::CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) {
  static constexpr sFilterCommandRow kCommands[] = {Serve<Handlers::CmdALS2ProfileSet>()};
  if (code != ProfileSet::kCode) return CLSC::CmdProcessor(code, length, replyCapacity, data);
  return FilterCommandDispatch(kCommands, deferredCommands_, code, length, replyCapacity, data);
}

void CLSC2::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                            void* context) {
  if (pin != INPUT_STATISTICS) return CLSC::BufferProcessor(pin, count, buffers, contextLength, context);
  CBufferRef inputs[Stat3ASlot::kCount];
  BuffersAdopt(inputs, {buffers, count});
  BuffersRelease({buffers, count});

  const auto* meta = BufferRecord<sMetaData>(inputs[Stat3ASlot::kMetaData]);
  const LocalStatistics statistics =
      LocalStatisticsOf(inputs[Stat3ASlot::kStatistics], HostMetaDataOf(inputs[Stat3ASlot::kHostMetaData]));
  const bool searches = adaptiveLS_->IsEnabled() && adaptiveLS_->Method() == ALS_METHOD_CANDIDATES;
  if (searches && statistics && meta && !meta->rawPixelInfo.FromHost()) StatisticsProcess(statistics, *meta);
}

void CLSC2::StatisticsProcess(const LocalStatistics& statistics, const sMetaData& meta) {
  const std::uint32_t stride = statistics.thumbnailChannels;
  const std::span samples = statistics.thumbnail;
  if (samples.empty() || stride < kSamplesNeeded) return;
  const _FE_3A_Stats_Tq11& header = *statistics.header;
  const bool prepared = adaptiveLS_->prepareThumbnailGainMaps(
      header.thumbnailRegion.width, header.thumbnailRegion.height, header.thumbnailStepX, header.thumbnailStepY,
      header.decimationShiftX, header.decimationShiftY, header.scaleX, header.scaleY);
  if (!prepared || !adaptiveLS_->IsSearchIdle()) return;
  adaptiveLS_->getInvThumbMap();
  const std::size_t blocks = std::min(samples.size() / stride, adaptiveLS_->InverseThumbMap(0).size());

  float sums[CAdaptiveLS2::kMaps] = {};
  std::uint32_t grey[CAdaptiveLS2::kMaps] = {};
  for (std::uint32_t map = 0; map < CAdaptiveLS2::kMaps; ++map) {
    const std::span<const float> applied = adaptiveLS_->InverseThumbMap(map);
    for (std::size_t block = 0; block < blocks; ++block) {
      const std::uint16_t* colours = &samples[block * stride];
      const float green = std::max<std::uint16_t>(colours[kGreenSample], 1);
      const float ratio = colours[kSampleOfMap[map]] / green / (applied[block] / CAdaptiveLS2::kUnitMapGain);
      thumbnails_[map].ratio[block] = ratio;
      if (!(ratio > kGreyRatioMin && ratio < kGreyRatioMax)) continue;
      sums[map] += ratio;
      ++grey[map];
    }
  }

  bool enoughAgree = true;
  for (std::uint32_t map = 0; map < CAdaptiveLS2::kMaps; ++map) {
    RatioThumbnail& thumbnail = thumbnails_[map];
    if (std::ranges::min(grey) >= kBlocksNeeded) thumbnail.mean = sums[map] / grey[map];
    for (std::size_t block = 0; block < std::size(thumbnail.mask); ++block)
      thumbnail.mask[block] = block < blocks && std::fabs(thumbnail.ratio[block] - thumbnail.mean) < kAgreement;
    enoughAgree &= std::ranges::count(thumbnail.mask, 1) >= kBlocksNeeded;
  }
  if (enoughAgree) adaptiveLS_->SearchStart(meta.ae.exposureTime, meta.ae.analogGain);
}
