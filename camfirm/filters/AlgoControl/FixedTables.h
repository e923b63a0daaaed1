#pragma once

#include "camfirm/filters/AlgoControl/params/Topic.h"

// The look-up tables that every channel loads into its register image when it starts.
namespace algoctl {

// The noise filters work on gamma-encoded values. The second curve undoes the first.
extern const WideCurve kEncodingCurve;
extern const WideCurve kDecodingCurve;

// The filter of the raw rescalers. The taps are signed.
using RescaleTable = std::array<std::uint16_t, 240>;
extern const RescaleTable kRescaleTable;

// Maps colours of up to twice full scale into range. Node (i, j, k) is entry i + 17 j + 289 k of each component.
constexpr std::size_t kColourNodes = 17 * 17 * 17;
using ColourTable = std::array<std::array<std::uint16_t, kColourNodes>, 3>;
extern const ColourTable kColourTable;

}  // namespace algoctl
