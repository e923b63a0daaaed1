#pragma once

#include <cstdint>

#include "camfirm/bases/PDAF/PDP.h"
#include "hardware/RegisterField.h"

// What the two writers of the PDP image share: the generator, and the preset from a module's memory.
namespace PDAF::ISP {

inline void FieldSet(std::uint32_t& word, RegisterField field, std::uint32_t value) { word = field.With(word, value); }

inline constexpr RegisterField kFirstGain = FieldBits(0, 9), kSecondGain = FieldBits(10, 19);
inline constexpr RegisterField kNodeStep = FieldBits(0, 25);

enum class PdpMode : std::uint32_t { kFullResolution = 1, kBinned = 2 };

// Writes everything but the tables, the windows and the origin. `spacing` is that of the gain nodes.
void PdpFrameSet(PDP& pdp, bool enable, PdpMode mode, int offset, Vector2 spacing, Vector2 binning);
// The entry's type is the gain slot.
void PdpWindowSet(PDP& pdp, int index, const FocusLayout::Entry& entry);

}  // namespace PDAF::ISP
