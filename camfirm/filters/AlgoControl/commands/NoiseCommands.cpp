// The settings of the multi-band, temporal and spatial noise filters, of sharpening, and of their adaptation to the
// light level.

#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/AlgoControl/AlgoControlChDescr.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/DPC/CLuxAdaptiveController.h"
#include "camfirm/filters/Flow/CFlowBase.h"

using namespace algoctl;

namespace {

// The calls that index an array with the caller's use case, level or table id check it first and
// return kFailed before any command runs. The work itself is a small function handed to Execute,
// which supplies the channel. Noise settings land in ch.noise and stay there for later use, the
// light-level tables and modes belong to ch.luxController, and stopping the temporal filter also
// calls the video flow. Enabling the temporal filter or its averaging restarts a frame counter
// only on the change from off to on, so a repeated enable does not disturb a running filter.
constexpr bool IsLuxTable(eLATableID id) { return id < NoiseFields::kLuxTables; }

}  // namespace

int CAlgoControl::MBNREnable(std::uint64_t channel, eCIspMBNRMode mode, bool chroma,
                             eCIspNoiseReductionUseCase useCase) {
  if (!IsUseCase(useCase)) return kFailed;
  return Execute(Code::MBNREnable, channel, [&](Channel& ch) {
    ch.noise.mbnr[useCase].mbnrMode = mode;
    ch.noise.mbnr[useCase].chEn = chroma;
    // The hardware switch is derived from the mode in the same command, so a new mode cannot be
    // stored without it. Every mode except kMbnrModeOff turns it on, for this use case alone.
    ch.noise.mbnrHwEnable[useCase] = mode != kMbnrModeOff;
  });
}

int CAlgoControl::MBNRConfig(std::uint64_t channel, std::uint8_t luma, std::uint8_t chroma, std::uint8_t level,
                             eCIspNoiseReductionUseCase useCase) {
  if (!IsUseCase(useCase) || level >= kMbnrLevels) return kFailed;
  return Execute(Code::MBNRConfig, channel, [&](Channel& ch) {
    MbnrStrengths& strengths = ch.noise.mbnr[useCase].strengths;
    // Luma and chroma alternate in one array, so level 2 writes slots 4 and 5. The level check
    // above keeps the last slot at 2 * kMbnrLevels - 1.
    strengths[2 * level] = luma;
    strengths[2 * level + 1] = chroma;
    ch.noise.mbnrConfigured = true;
  });
}

int CAlgoControl::MBNRConfigGet(std::uint64_t channel, eCIspNoiseReductionUseCase useCase, sIspMBNRConfigInfo* info) {
  if (!IsUseCase(useCase)) return kFailed;
  return Execute(Code::MBNRConfigGet, channel, [&](Channel& ch) { *info = ch.noise.mbnr[useCase]; });
}

int CAlgoControl::MsMBNRM$ConfigGet(std::uint64_t channel, std::uint32_t width, std::uint32_t height,
                                    std::uint32_t levels, sMsMbnrM$ConfigInfo* info) {
  return Execute(Code::MsMBNRM$ConfigGet, channel, [&](Channel& ch) {
    // Nothing is stored. The answer is worked out from the caller's size and level count together
    // with the channel's present flags, so the same question can get another answer after those
    // flags change.
    ComputeMsMbnrM$Config(width, height, ch.noise.msMbnrFlagA, ch.noise.msMbnrFlagB, ch.noise.msLceEnable, info,
                          levels);
  });
}

int CAlgoControl::TFConfig(std::uint64_t channel, std::uint16_t first, std::uint16_t second, bool flag, bool) {
  return Execute(Code::TFConfig, channel, [&](Channel& ch) {
    ch.noise.tfConfig = {first, second};
    // The flag is kept in two fields, which have to change together.
    ch.noise.tfFlags.configFlag = ch.noise.tfConfigFlag2 = flag;
  });
}

// The flow owns the reference buffers, so only their format matters here.
int CAlgoControl::BufConfig(std::uint64_t channel, void*, std::uint32_t, void*, std::uint32_t, std::uint16_t,
                            std::uint16_t, eFEPixelFormat format, bool) {
  constexpr std::uint32_t kLastFormat = 3;
  constexpr std::uint8_t kNoFormat = 255;
  // Formats 0 to 3 are stored as 1 to 4, and a higher one becomes 255 instead of failing the call.
  // This command therefore never stores 0.
  return Execute(Code::TFBufConfig, channel,
                 [&](Channel& ch) { ch.noise.ctfPixFmt = format <= kLastFormat ? format + 1 : kNoFormat; });
}

int CAlgoControl::TFEnable(std::uint64_t channel, bool enable, bool) {
  return Execute(Code::TFEnable, channel, [&](Channel& ch) {
    auto& noise = ch.noise;
    // This test must come before the next line overwrites tfDisabled, or the change from off to on
    // would be lost. TemporalFilterStop sets tfDisabled too, so the first enable after a stop also
    // restarts the count.
    if (noise.tfDisabled && enable) noise.tfEnableCounter = 0;
    noise.tfDisabled = noise.tfFlags.bypass = !enable;
    noise.tfFlags.enabled = enable;
  });
}

int CAlgoControl::TemporalFilterStop(std::uint64_t channel) {
  return Execute(Code::TemporalFilterStop, channel, [](Channel& ch) {
    ReferenceBuffersStop(ch);
    ch.noise.tfDisabled = true;
  });
}

void CAlgoControl::ReferenceBuffersStop(Channel& ch) {
  auto& noise = ch.noise;
  CFlowBase* flow = ch.link[kVideo].flow;
  // The flow is told to stop if it has not been stopped yet, or again if ctfStopFlag asks for it.
  // A second call in a row therefore does nothing. Without a video flow only the two flags change.
  if (flow && (!noise.ctfStopped || noise.ctfStopFlag)) flow->StopCTF(ch.channel, noise.ctfStopFlag);
  // The flag counts for one stop only, so it is cleared after the flow has received it.
  noise.ctfStopFlag = false;
  noise.ctfStopped = true;
}

int CAlgoControl::TFTNRAverageEnable(std::uint64_t channel, std::uint32_t enable, eCTFAverageMode mode) {
  return Execute(Code::TNRAverageEnable, channel, [&](Channel& ch) {
    // Like the counter in TFEnable, this one restarts only when averaging was off, and the old
    // state must be read before it is replaced. A call that only changes the mode keeps the count.
    if (enable && !ch.noise.tnrAverageEnable) ch.noise.tnrAverageCounter = 0;
    ch.noise.tnrAverageEnable = enable != 0;
    ch.noise.tnrAverageMode = mode;
  });
}

int CAlgoControl::TFTNRAverageFrameCountSet(std::uint64_t channel, std::uint32_t frames) {
  return Execute(Code::TNRAverageFrameCountSet, channel, [&](Channel& ch) { ch.noise.tnrAverageFrameCount = frames; });
}

int CAlgoControl::CTFParamSet(std::uint64_t channel, const std::uint32_t a[5], const std::uint32_t b[5],
                              const std::uint32_t c[3], const std::uint32_t d[3]) {
  using Values = std::span<const std::uint32_t>;
  return Execute(Code::CTFParamSet, channel, [&](Channel& ch) {
    auto next = ch.noise.ctfMotionParams.begin();
    // The four arrays are laid end to end: a fills slots 0 to 4, b 5 to 9, c 10 to 12 and d 13 to
    // 15. The order and the lengths must match how ctfMotionParams is read, since nothing else
    // marks the borders.
    for (const Values values : {Values(a, 5), Values(b, 5), Values(c, 3), Values(d, 3)})
      for (const std::uint32_t value : values) *next++ = FixedToFloat<16>(value);
    ch.noise.ctfOverride = true;
  });
}

int CAlgoControl::SHKnobSet(std::uint64_t channel, std::uint8_t knob, eCIspSharpnessUseCase useCase) {
  if (!IsUseCase(useCase)) return kFailed;
  return Execute(Code::SHKnobSet, channel, [&](Channel& ch) { ch.noise.shKnob[useCase] = knob; });
}

int CAlgoControl::SHKnobGet(std::uint64_t channel, std::uint8_t* knob, eCIspSharpnessUseCase useCase) {
  if (!IsUseCase(useCase)) return kFailed;
  return Execute(Code::SHKnobGet, channel, [&](Channel& ch) { *knob = ch.noise.shKnob[useCase]; });
}

int CAlgoControl::NFKnobSet(std::uint64_t channel, std::uint8_t knob) {
  return Execute(Code::NFKnobSet, channel, [&](Channel& ch) { ch.noise.nfKnob = knob; });
}

int CAlgoControl::NFKnobGet(std::uint64_t channel, std::uint8_t* knob) {
  return Execute(Code::NFKnobGet, channel, [&](Channel& ch) { *knob = ch.noise.nfKnob; });
}

int CAlgoControl::CNFKnobSet(std::uint64_t channel, std::uint8_t knob) {
  // The knob becomes the manual level of the controller's CNF table, beside the mode that
  // LuxAdaptationOpModeSet chooses. CNFKnobGet reads a different field, ch.noise.cnfKnob.
  return Execute(Code::CNFKnobSet, channel,
                 [&](Channel& ch) { ch.luxController->laMode[LA_TABLE_CNF].manualLevel = knob; });
}

int CAlgoControl::CNFKnobGet(std::uint64_t channel, std::uint8_t* knob) {
  return Execute(Code::CNFKnobGet, channel, [&](Channel& ch) { *knob = ch.noise.cnfKnob; });
}

int CAlgoControl::CNFEnable(std::uint64_t channel, bool enable, bool forStills) {
  return Execute(Code::CNFEnable, channel,
                 [&](Channel& ch) { (forStills ? ch.noise.cnfEnableAlt : ch.noise.cnfEnable) = enable; });
}

int CAlgoControl::LuxAdaptationSuspend(std::uint64_t channel, eLATableID id) {
  if (!IsLuxTable(id)) return kFailed;
  return Execute(Code::LuxAdaptationSuspend, channel, [&](Channel& ch) { ch.noise.luxAdaptationSuspended[id] = true; });
}

int CAlgoControl::LuxAdaptationResume(std::uint64_t channel, eLATableID id) {
  if (!IsLuxTable(id)) return kFailed;
  return Execute(Code::LuxAdaptationResume, channel, [&](Channel& ch) { ch.noise.luxAdaptationSuspended[id] = false; });
}

int CAlgoControl::LuxAdaptationTableSet(std::uint64_t channel, eLATableID id, const sLATable* table,
                                        const sLATableBias* bias) {
  return Execute(Code::LuxAdaptationTableSet, channel, [&](Channel& ch) {
    // The bias is set only after the table has been accepted. If the bias is then refused, the
    // call fails but the new table stays in place.
    return ch.luxController->SetLATable(id, table) == 0 ? ch.luxController->SetLABias(id, bias) : kFailed;
  });
}

int CAlgoControl::LuxAdaptationTableGet(std::uint64_t channel, eLATableID id, sLATable* table, sLATableBias* bias) {
  return Execute(Code::LuxAdaptationTableGet, channel, [&](Channel& ch) {
    // The single bar makes both reads run even if the first one fails, and the result is zero only
    // if both return zero.
    return ch.luxController->GetLATable(id, table) | ch.luxController->GetLABias(id, bias);
  });
}

int CAlgoControl::LuxAdaptationInputModeSet(std::uint64_t channel, eLuxScale scale) {
  return Execute(Code::LuxAdaptationInputModeSet, channel, [&](Channel& ch) { ch.luxController->SetLuxScale(scale); });
}

int CAlgoControl::LuxAdaptationInputModeGet(std::uint64_t channel, eLuxScale* scale) {
  return Execute(Code::LuxAdaptationInputModeGet, channel, [&](Channel& ch) { ch.luxController->GetLuxScale(scale); });
}

int CAlgoControl::LuxAdaptationOpModeSet(std::uint64_t channel, eLATableID id, eLAOpMode mode) {
  if (!IsLuxTable(id)) return kFailed;
  return Execute(Code::LuxAdaptationOpModeSet, channel, [&](Channel& ch) { ch.luxController->laMode[id].mode = mode; });
}
