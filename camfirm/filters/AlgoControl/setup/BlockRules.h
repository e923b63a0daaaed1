#pragma once

// Rules that several block setups share.

#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/bases/DefectRecords.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/service/CPipelineDecimationService.h"
#include "camfirm/service/CProcWindowService.h"
#include "camfirm/service/NoiseTables.h"

namespace algoctl {

using Slots = CPipelineDecimationService;

// The level that white has between the black-level block and the colour matrix. The rest is headroom.
constexpr std::uint32_t kRawWhite = 57087;

// The manual mode in which a control follows its algorithm.
constexpr std::uint32_t kAutomatic = 0;

// The blocks take negative offsets and limits as 17-bit two's complement.
constexpr std::uint32_t Negated17(std::uint32_t value) { return -value & 0x1FFFF; }

// The frame belongs to a general-process session, and brings its settings in `meta.recorded`.
inline bool HasOwnSettings(const Frame& frame) { return frame.extra.kind == sFrameExtraInfo::kKindHostSettings; }
inline bool IsLive(const Frame& frame) { return !frame.IsStill() && !HasOwnSettings(frame); }
// The host has handed the frame back with the settings that its metadata recorded.
inline bool IsReplayed(const Frame& frame) {
  return frame.meta.rawPixelInfo.frameOrigin == sRawPixelInfo::kOriginReprocess;
}
// The first pass of a still leaves the raw values as they are.
inline bool IsNeutralPass(const sMetaData& meta) { return kPassInputKind.Get(meta.passStepModes) == 1; }
inline bool IsBinned(const sMetaData& meta) { return meta.binningH || meta.binningV; }
inline bool IsMonochrome(const sMetaData& meta) {
  return meta.IsFromIRCamera() || meta.frameType == kFrameTypeMonochrome;
}
inline bool IsHdrBracket(const sMetaData& meta) {
  return meta.ae.bktValid && (meta.ae.bktMode == 1 || meta.ae.bktMode == 6);
}
// The result of the tone-curve filter for the frame in work. A flash still has its own.
inline const CBuffer* ToneCurveOf(const sAlgoControlChDescr& ch) {
  const bool ofFlash = ch.frame.multiPassActive && ch.mpInfo.toneCurveOfFlash;
  return (ofFlash ? ch.mpInfo.toneCurveOfFlash : ch.colour.toneCurveBuffer).Get();
}
inline bool IsTemporalFilterRunning(const sAlgoControlChDescr& ch) {
  return !ch.noise.tfFlags.bypass && !ch.frame.stillInProgress;
}

// The radial tables' step, as a power of two of pixels.
inline std::uint16_t RadiusScaleOf(const Frame& frame) {
  return frame.ch.raw.rnfRadiusScale - (frame.meta.binningH && frame.meta.binningV);
}

// The product of three 8.8 gains, in 8.8.
constexpr std::uint32_t GainProduct(std::uint64_t a, std::uint64_t b, std::uint64_t c) { return a * b * c >> 16; }
inline std::uint32_t TotalGainOf(const sMetaData& meta) {
  return GainProduct(meta.ae.analogGain, meta.ae.sensorDigitalGain, meta.ae.ispGain);
}
inline float DigitalGainRatioOf(const sAlgoControlChDescr& ch) { return ch.raw.digitalGainRatio / 256.0f; }
inline sBTRGGB16 WhiteBalanceOf(const sMetaData& meta) {
  return {meta.wbGains[0], meta.wbGains[1], meta.wbGains[2], meta.wbGains[3]};
}

// Returns the raw section of a replayed frame if the host has also recorded which blocks were bypassed, or else null.
const sCIspMetaDataSharedRawProc* RecordedBypassesOf(const Frame& frame);
CSensorTuningParam* SensorTuningOf(const sMetaData& meta);  // may be null
sNoiseTableRequest NoiseConditionsOf(const Frame& frame);

// These two ask the processing-window service about the frame. Without it a rectangle stays, and a size is empty.
sBTRect Mapped(const Frame& frame, const sBTRect& rect, eProcWindowDomain from, eProcWindowDomain to,
               bool still = false);
sRectSize OutputSizeOf(const Frame& frame, eProcWindowSize stage);

// The switch of the depth engine's input for this kind of frame.
inline bool& DepthEnableOf(const Frame& frame) {
  return frame.IsStill() ? frame.ch.vision.pdeEnStill : frame.ch.vision.pdeEnPreview;
}
// The wide camera leads, so that its depth image is one for the super-wide camera's, and not for the telephoto
// camera's.
inline bool IsWideLeader(const Frame& frame) { return frame.ch.channel == kWideChannel && frame.meta.prevMS; }
// The size of the depth engine's input follows the aspect ratio of what is displayed.
sRectSize DepthInputSize(const Frame& frame, sRectSize displayed);

// Whether a filter's coefficients are due by the pipeline decimation. Without that service they never are.
bool IsRefreshDue(std::uint32_t slot, const sMetaData& meta);
// The coefficients in the blocks are missing or belong to the other use case.
inline bool IsFirstOfItsKind(const Frame& frame) {
  return frame.meta.frameNumber == 0 || frame.ch.frame.stillInProgress || frame.ch.frame.lastWasStill;
}

// What the sensor's tuning puts in place of the channel's knobs for one frame.
class TunedKnobs {
 public:
  enum Knob {
    kSharpening = 0,
    kLocalContrast = 1,
    kRawNoise = 2,
    kMbnrChroma = 3,
    kMbnrFirstLuma = 8,
    kMbnrLuma = 9,
    kMultiScale = 14,
    kTemporal = 15
  };

  explicit TunedKnobs(const Frame& frame);
  // kMbnrChroma and kMbnrLuma are each the first of five levels.
  std::uint8_t Or(std::size_t knob, std::uint8_t untuned) const {
    return tuning_.knobs[knob].valid ? tuning_.knobs[knob].value : untuned;
  }

 private:
  sIspNrSharpeningTuning tuning_;
};

constexpr bool IsEmpty(const sBTRect& rect) { return !rect.width || !rect.height; }

// The host's metadata has the ISP's gain together with the range gain. This takes them apart.
inline std::uint16_t RecordedIspGain(const sCIspMetaDataSharedAE& recorded, const sMetaData& meta) {
  return Quotient(recorded.ispGainWide << 8, meta.ae.rangeGain);
}

// Puts a window of the sensor into the input of a generator of focus-pixel parameters.
template <typename Input>
Input WindowInput(const sBTRect& window, const PDAF::Sensor& sensor, Input input = {}) {
  input.x = window.x;
  input.y = window.y;
  input.width = window.width;
  input.height = window.height;
  input.binX = sensor.binX;
  input.binY = sensor.binY;
  return input;
}

// Calls `visit` with the number of each raw scaler that works on the frame.
inline void ForEachRawUnit(const sAlgoControlChDescr& ch, auto visit) {
  visit(0);
  if (ch.raw.dualRsclSecond) visit(1);
}

}  // namespace algoctl
