#include "camfirm/IspEngine/driver/Tq11/NoiseCurves.h"

#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/Arithmetic.h"

sNoiseTableRequest FrameNoiseRequest(const sMetaData& frame, float gainDivisor) {
  return {.quarterDigitalGain = frame.binningH != 0 || frame.binningV != 0,
          .allowPrecomputed = frame.slinEnable != 0,
          .word = frame.configIndex,
          .analogGain = frame.ae.analogGain,
          .digitalGain = Saturate<std::uint16_t>(Quotient<float>(frame.ae.sensorDigitalGain, gainDivisor)),
          .otherGain = frame.blcRangeGain,
          .levelScale = frame.exposureGainA};
}
