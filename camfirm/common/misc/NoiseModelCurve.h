#pragma once

#include <cstdint>

#include "camfirm/common/misc/sSensorNoiseModel.h"

// The noise of a sensor at `count` signal levels, scaled by 2^shift. A gain of 256 is 1.
void computeNoiseModelCurve(const sSensorNoiseModel* model, std::uint16_t gain, std::uint8_t shift,
                            const std::uint16_t* levels, std::uint8_t count, std::uint32_t* out);
