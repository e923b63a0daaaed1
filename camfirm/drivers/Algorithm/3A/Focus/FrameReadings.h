#pragma once

#include <cstdint>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/Algorithm/3A/Focus/FocusScores.h"
#include "camfirm/drivers/FE/FEStats.h"

// What focus reads from a frame's record, by its meaning for focus.
namespace af {

enum eMotionClass : std::uint32_t { kLensAtRest = 0, kLensLanding = 1, kLensSearching = 2 };
enum eStepSize : std::uint32_t { kSmallStep, kMediumStep, kLargeStep };

// In this mode the exposure is too short for the statistics to guide fine steps.
inline constexpr std::uint32_t kHighFrameRate = 240 * 256;

// Micrometres for each lens position; 1 for an actuator that does not tell.
inline float FocusScale(const sMetaData& meta) { return meta.af.afSensitivity > 0 ? meta.af.afSensitivity : 1; }

// The product of the three gains, with 24 fractional bits.
inline std::uint64_t GainProduct(const sMetaData& meta) {
  return std::uint64_t{meta.ae.analogGain} * meta.ae.sensorDigitalGain * meta.ae.ispGain;
}

inline std::uint16_t Lux(const sMetaData& meta) { return meta.ae.luxMean; }

// Exposure has settled, or can go no further.
inline bool IsExposureReady(const sMetaData& meta) { return meta.ae.isStable || meta.ae.gainAtCap; }

// Without weight the face's window isn't measured, and can't decide.
inline bool HasFace(const _FE_3A_Stats_Tq11& statistics) {
  const std::uint16_t window = statistics.faceAfWindowIndex;
  return statistics.faceAfWindowSize.Word() != 0 && window < kWindows && statistics.afWindowOn[window];
}

// The preflash is lit: continuous focus starts no search.
inline bool IsCaptureHolding(const sMetaData& meta) { return meta.flash.preflashActive; }

// A bracket frame stops triggers and the hint; the frame before the bracket stops only the hint.
inline bool IsFocusFrozen(const sMetaData& meta) { return meta.ae.bktValid; }
inline bool IsHintFrozen(const sMetaData& meta) { return meta.ae.bktStartsNext; }

}  // namespace af
