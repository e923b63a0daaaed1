/*
 * Works out facts about a frame that the block setups need: its recorded bypasses, tuning, noise
 * conditions, windows and sizes, and whether new coefficients are due. The functions hold no state
 * between calls; they read the frame and, where needed, ask a service through its `instance`
 * pointer. That pointer is tested here, so callers need not know whether the service exists, but
 * they must test the pointers they get back.
 */
#include "camfirm/filters/AlgoControl/setup/BlockRules.h"

#include "camfirm/IspEngine/driver/Tq11/NoiseCurves.h"
#include "camfirm/service/CPipelineDecimationService.h"
#include "camfirm/service/CTuningParamService.h"

namespace algoctl {

const sCIspMetaDataSharedRawProc* RecordedBypassesOf(const Frame& frame) {
  const auto* input = frame.host.Get<sCIspMetaDataSharedInput>();
  return IsReplayed(frame) && input && input->hostRawSettings == 1 ? frame.host.Get<sCIspMetaDataSharedRawProc>()
                                                                   : nullptr;
}

CSensorTuningParam* SensorTuningOf(const sMetaData& meta) {
  return CTuningParamService::instance ? CTuningParamService::instance->TuningParamsByID(meta.sensorId) : nullptr;
}

sNoiseTableRequest NoiseConditionsOf(const Frame& frame) {
  sNoiseTableRequest request = FrameNoiseRequest(frame.meta);
  request.useModelB = HasOwnSettings(frame);  // the model that came with the frame
  return request;
}

sBTRect Mapped(const Frame& frame, const sBTRect& rect, eProcWindowDomain from, eProcWindowDomain to, bool still) {
  sBTRect mapped = rect;
  if (const CProcWindowService* windows = CProcWindowService::instance)
    windows->MapAbsoluteRect(frame.ch.channel, from, to, &rect, &mapped, frame.meta.frameNumber, still);
  return mapped;
}

sRectSize OutputSizeOf(const Frame& frame, eProcWindowSize stage) {
  const CProcWindowService* windows = CProcWindowService::instance;
  return windows ? *windows->ProcWindowOutputSizeGet(frame.ch.channel, stage, frame.meta.frameNumber) : sRectSize{};
}

sRectSize DepthInputSize(const Frame& frame, sRectSize displayed) {
  constexpr float kWideAbove = 1.4f;
  // The limit lies between 4:3 and 16:9. For a wide leader 1920 by 1080 gives 1.78 and so 1152 by
  // 648, while 1600 by 1200 gives 1.33 and so 1152 by 864.
  const bool wide = Quotient<float>(displayed.width, displayed.height) > kWideAbove;
  if (IsWideLeader(frame)) return {1152, wide ? 648u : 864u};
  const auto& vision = frame.ch.vision;
  return {vision.pdeOutWidth, wide ? vision.pdeOutHeightWide : vision.pdeOutHeight};
}

bool IsRefreshDue(std::uint32_t slot, const sMetaData& meta) {
  return CPipelineDecimationService::instance && IsSlotDue(slot, meta, meta.decimationStep);
}

TunedKnobs::TunedKnobs(const Frame& frame) {
  // This comes before the query, so a knob that the tuning does not write stays neutral. `Or`
  // still returns the caller's value unless the knob is marked valid.
  for (auto& knob : tuning_.knobs) knob.value = kKnobNeutral;
  const sAlgoControlChDescr& ch = frame.ch;
  if (CSensorTuningParam* tuning = SensorTuningOf(frame.meta))
    tuning->IspNrSharpeningGet(&tuning_, ch.frame.stillInProgress, ch.noise.tfFlags.bypass, frame.meta.binningV,
                               frame.meta.binningH, ch.noise.lumaScale);
}

}  // namespace algoctl
