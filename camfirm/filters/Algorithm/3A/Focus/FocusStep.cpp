// The inputs of the focus step, and what its parts share.

#include "camfirm/filters/Algorithm/3A/Focus/FocusStep.h"

#include "camfirm/bases/FocusDebugSections.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/Algorithm/3A/Focus/FrameReadings.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/filters/Algorithm/3A/LocalStatistics.h"
#include "camfirm/service/CTuningParamService.h"

namespace af {
namespace {

// Returns the statistics, or none unless the areas that focus reads lie within their block.
StatisticsBlock Checked(const StatisticsBlock& block) {
  const bool sound = block && block.header->miscOffset != 0 && block.Sections().afWindows &&
                     block.Holds(FEStatsMiscOffsets(*block.header).afWindows, kWindows * sizeof(_AF_Stat_Elem_Tq10)) &&
                     block.Holds(block.header->tileOffset, block.header->tileSize) &&
                     block.Holds(block.header->denseAfOffset, block.header->denseAfSize);
  return sound ? block : StatisticsBlock{};
}

// Of the dense tiles, focus reads those in the rows of its regions of interest, which count from 1.
void DenseTilesInvalidate(const _FE_3A_Stats_Tq11& header) {
  const std::uint64_t rowBytes = std::uint64_t{header.denseCols} * kFEStatsDenseTileBytes;
  const std::uint8_t* tiles = FEStatsSections(&header).denseAf;
  for (std::uint32_t roi = 0; tiles && roi < kFEStatsDenseRois; ++roi) {
    const std::uint64_t begin = rowBytes * (std::max(header.roiStartRow[roi], 1u) - 1);
    const std::uint64_t end = std::min<std::uint64_t>(rowBytes * header.roiEndRow[roi], header.denseAfSize);
    if (header.denseRoiValid[roi] && begin < end) InvalidateDataCacheRange(tiles + begin, end - begin);
  }
}

StatisticsBlock StatisticsIn(CBuffer* buffer, bool readsTiles) {
  const StatisticsBlock block = Checked(StatisticsBlock::In(buffer));
  if (block && buffer->cached && readsTiles) DenseTilesInvalidate(*block.header);
  return block;
}

}  // namespace

std::optional<FocusInputs> FocusInputs::Of(sCAFCameraFocusState& state, bool readsTiles) {
  const auto& frame = state.inputSlots[CAFBase::INPUT_STATISTICS].buffers;
  const auto first = [&](CAFBase::eInput input) { return state.inputSlots[input].buffers[0].Get(); };
  const HostMetaData host = HostMetaDataOf(frame[Stat3ASlot::kHostMetaData]);
  const sMetaData* meta = BufferRecord<sMetaData>(frame[Stat3ASlot::kMetaData]);
  StatisticsBlock statistics = Checked(StatisticsBlock::In(host, state.hostStatistics));
  if (!statistics) statistics = StatisticsIn(frame[Stat3ASlot::kStatistics].Get(), readsTiles);
  if (!meta || !statistics) return std::nullopt;
  return FocusInputs{.meta = *meta,
                     .statistics = *statistics.header,
                     .sections = statistics.Sections(),
                     .secondStatistics = StatisticsIn(first(CAFBase::INPUT_SECOND_STATISTICS), readsTiles).header,
                     .pdaf = BufferRecord<CPDAFResult>(first(CAFBase::INPUT_PDAF)),
                     .blur = BufferRecord<sBlurMOutput>(first(CAFBase::INPUT_BLUR)),
                     .host = host};
}

FocusStep::FocusStep(FocusShared& shared, sCAFCameraFocusState& state, const FocusInputs& inputs, sAFMetaData& result,
                     std::uint64_t firstChannel)
    : shared_(shared),
      state_(state),
      pair_(shared.PairOf(state)),
      driver_(*state.driver),
      hint_(state.hint),
      pdaf_(state.pdafResult),
      focusNow_(state.focusNowParams),
      inputs_(inputs),
      meta_(inputs.meta),
      result_(result),
      host_{inputs.host.Get<sCIspMetaDataSharedAF>(), inputs.host.Get<sCIspMetaDataSharedCBAFDebug>(),
            inputs.host.Get<sCIspMetaDataSharedBlurAFDebug>()},
      camera_(firstChannel + state.channel),
      now_(IspTimeCodeGet()),
      tuning_(CTuningParamService::instance ? CTuningParamService::instance->TuningParamsByID(meta_.sensorId)
                                            : nullptr) {}

void FocusStep::EchoTake() {
  const sAFMetaData& echo = meta_.af;
  const bool applied =
      (echo.requestMask & echo.moveKind) == 0 && !echo.moveInProgress && echo.moveSeq == state_.focusMoveSeq;
  state_.framesWithoutEcho = applied ? 0 : state_.framesWithoutEcho + 1;
}

// Capture drops a move that finds its queue full. That one is never echoed, so the next step waits only for a while.
bool FocusStep::IsLastMoveApplied() const {
  return state_.framesWithoutEcho == 0 || state_.framesWithoutEcho > kSilentFrames;
}

// Capture doesn't move a lens that a bracket holds. What steps then would take the next frames for those of its moves.
bool FocusStep::IsLensFree() const { return IsLastMoveApplied() && !state_.bracketHold; }

bool FocusStep::IsContinuous() const { return state_.IsContinuous() && !state_.bracketHold && !IsFocusFrozen(meta_); }

// Tells whether `other` is a streaming camera that has no phase detection of its own to go by.
bool FocusStep::IsFollower(const sCAFCameraFocusState& other) const {
  return &other != &state_ && other.started && !other.pdafEnabled;
}

std::uint32_t FocusStep::MicrosecondsSince(std::uint64_t time) const {
  return ClockToMicroSecondConvert(Saturate<std::uint32_t>(now_ - time));
}

sOneShotOptions FocusStep::OneShotOptions() const {
  return {.multiFilter = shared_.newCbafStatsEnable,
          .brovix = shared_.brovixEnable,
          .adaptive = shared_.newCbafOptA,
          .direction = shared_.newCbafOptC,
          .edgeReject = shared_.newCbafOptE,
          .blurM = shared_.newCbafOptF && state_.framesWithoutBlur <= kSilentFrames,
          .hint = shared_.lowLightFocus};
}

}  // namespace af
