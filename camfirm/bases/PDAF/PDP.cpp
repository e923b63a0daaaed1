/*
 * Turns a frame's read-out window, a module's calibration and the object's distance into the gain
 * tables and windows of the PDP block. PDP::Gen crops the sensor's layout to the read-out, gives
 * the grids their gain slots, fills the tables of the slots in use and writes one window per grid.
 * Slots are assigned before binning, because they depend on a pixel's phase inside the binned
 * pixel. Sorting comes after it, because binning changes the positions.
 */
#include "camfirm/bases/PDAF/PDP.h"

#include <algorithm>
#include <cstring>

#include "camfirm/bases/PDAF/PDPFields.h"
#include "camfirm/bases/PDAF/SensorDescr.h"
#include "camfirm/common/math/Arithmetic.h"

namespace PDAF::ISP {
namespace {

constexpr int kNodes = kGainNodes * kGainNodes;
// A gain of 1.0 in the calibration. The tables hold a quarter of it, so 1024 is written as 256,
// and the largest entry, 1023, is just below 4.0.
constexpr int kUnityGain = 1024;

// A gain table's use: the kind of pixel, and its share of a binned pixel against that of its ordinary neighbours.
struct Slot {
  static constexpr int kEmpty = -1;

  int kind = kEmpty;
  int own = 0;
  int others = 0;

  bool operator==(const Slot&) const = default;
};

// Replaces each entry's kind by its slot. An entry that fits no slot shares that of its kind.
void SlotsAssign(const PDP::Input& input, FocusLayout& layout, Slot (&slots)[PDP::kGainSlots]) {
  constexpr int kPhases = 4, kWhole = 16;
  // Shares in sixteenths by row and column phase: a weight of 9 leaves 7 for the neighbours.
  constexpr int kWeights[kPhases][kPhases] = {{9, 3, 3, 9}, {3, 1, 1, 3}, {3, 1, 1, 3}, {9, 3, 3, 9}};
  for (auto& [type, grid] : layout.Used()) {
    if (!input.weighted) {
      slots[type] = {type, 1, input.binX * input.binY - 1};
      continue;
    }
    // Binning by 4 gives remainders up to 7, so the second modulo folds them back into the table.
    const int weight =
        kWeights[Remainder(grid.y, 2 * input.binY) % kPhases][Remainder(grid.x, 2 * input.binX) % kPhases];
    const Slot wanted = {type, weight, kWhole - weight};
    // Grids of one kind with different weights need separate tables. Flipping bit 1 offers the
    // slot of the other direction, so type 0 can move to slot 2. The slot still records the true
    // kind, which selects the calibration and the focus model.
    for (const int index : {type, type ^ 2}) {
      if (slots[index].kind != Slot::kEmpty && slots[index] != wanted) continue;
      slots[index] = wanted;
      type = index;
      break;
    }
  }
}

int InverseDistanceChange(int distance, int reference) {
  constexpr int kUnit = 524288;
  // A distance of 1000 against a reference of 227 gives 524 - 2309 = -1785. A zero on either side
  // yields no change, which also avoids dividing by it.
  return distance && reference ? Saturate<std::int16_t>(kUnit / distance - kUnit / reference) : 0;
}

template <bool kDistance, bool kOis, bool kBinning>
void GainsAdd(PDP& pdp, int index, const Slot& slot, const Sensor& sensor, const PDP::Input& input) {
  constexpr int kPartner[PDP::kGainSlots] = {1, 0, 2, 3};
  const FocusModel& model = sensor.descr->focusModel[slot.kind];
  const std::int16_t* gains = &sensor.unit->nvm.gain[slot.kind][0][0];
  const std::int64_t change = 2 * InverseDistanceChange(input.distance, model.refDistance);
  const std::int64_t shiftX = 2 * input.oisX, shiftY = 2 * input.oisY;
  for (int node = 0; node < kNodes; ++node) {
    std::int64_t gain = gains[node];
    // The corrections compound: each one takes its share of the gain that the previous one left.
    // Binning comes last, because it needs the finished gain of the phase pixel.
    if (kDistance) gain -= gain * (change * model.distanceGain[node] >> 16) >> 15;
    if (kOis) gain -= gain * ((shiftX * model.oisX[node] >> 16) + (shiftY * model.oisY[node] >> 16)) >> 16;
    // Only the pixel's own share of the binned value is too dark, so the gain shrinks. With shares
    // 1 and 3, a gain of 2048 becomes 4 * 1024 * 2048 / (3 * 2048 + 1024) = 1170, and 293 in the
    // table.
    if (kBinning)
      gain = Quotient((slot.own + slot.others) * kUnityGain * gain, slot.others * gain + slot.own * kUnityGain);
    const std::uint32_t value = Clamp((gain + 2) >> 2, 0, kFirstGain.Max());
    // Slots 0 and 1 share words: slot 1's gain also lands in the upper field of table 0. The
    // values are therefore ORed in, and the tables must be zero before the first slot.
    pdp.gainTables[index][node] |= kFirstGain.Of(value);
    pdp.gainTables[kPartner[index]][node] |= kSecondGain.Of(value);
  }
}

// The loop over the nodes tests no switch: each combination has a body of its own. A correction by 0 is left out.
using GainsLoop = void (*)(PDP&, int, const Slot&, const Sensor&, const PDP::Input&);
// The indices follow GainsAdd's template arguments: distance, ois, binning.
constexpr GainsLoop kGainsLoops[2][2][2] = {
    {{GainsAdd<0, 0, 0>, GainsAdd<0, 0, 1>}, {GainsAdd<0, 1, 0>, GainsAdd<0, 1, 1>}},
    {{GainsAdd<1, 0, 0>, GainsAdd<1, 0, 1>}, {GainsAdd<1, 1, 0>, GainsAdd<1, 1, 1>}}};

}  // namespace

void PdpFrameSet(PDP& pdp, bool enable, PdpMode mode, int offset, Vector2 spacing, Vector2 binning) {
  constexpr RegisterField kBypass = FieldBit(0), kMode = FieldBits(2, 3), kOffset = FieldBits(0, 16),
                          kLimit = FieldBits(0, 15);
  FieldSet(pdp.control, kBypass, !enable);
  FieldSet(pdp.control, kMode, static_cast<std::uint32_t>(mode));
  // The field holds the negative value as two's complement in 17 bits: an offset of 64 becomes
  // 0x1FFC0.
  FieldSet(pdp.offsets[0], kOffset, -offset);
  FieldSet(pdp.offsets[1], kOffset, offset);
  FieldSet(pdp.offsets[2], kOffset, 0);
  FieldSet(pdp.offsets[3], kLimit, 0xFFFF);
  FieldSet(pdp.aux0, kLimit, 0xFFFE);
  pdp.aux1 &= ~(FieldBits(0, 9).Mask() | FieldBits(16, 25).Mask());
  // With 27 fraction bits in a field of 26, the step must stay below half a node, so the spacing
  // has to exceed twice the binning.
  FieldSet(pdp.nodeStepX, kNodeStep, Quotient(std::int64_t{binning.x} << 27, spacing.x));
  FieldSet(pdp.nodeStepY, kNodeStep, Quotient(std::int64_t{binning.y} << 27, spacing.y));
}

void PdpWindowSet(PDP& pdp, int index, const FocusLayout::Entry& entry) {
  constexpr RegisterField kEnable = FieldBit(0), kSlot = FieldBits(1, 2), kStepX = FieldBits(4, 15),
                          kStepY = FieldBits(16, 28);
  constexpr RegisterField kX = FieldBits(0, 12), kY = FieldBits(16, 28), kCountX = FieldBits(0, 10),
                          kCountY = FieldBits(16, 26);
  FieldSet(pdp.windowA[index], kEnable, 1);
  FieldSet(pdp.windowA[index], kSlot, entry.type);
  FieldSet(pdp.windowA[index], kStepX, entry.grid.stepX);
  FieldSet(pdp.windowA[index], kStepY, entry.grid.stepY);
  FieldSet(pdp.windowB[index], kX, entry.grid.x);
  FieldSet(pdp.windowB[index], kY, entry.grid.y);
  FieldSet(pdp.windowC[index], kCountX, entry.grid.countX);
  FieldSet(pdp.windowC[index], kCountY, entry.grid.countY);
}

// A module without calibration has no gains to apply, so the block is bypassed for it.
void PDP::Gen(const Sensor& sensor, const Input& input) {
  const Vector2 spacing = sensor.descr->GainSpacing();
  const bool binned = input.forceBinned || input.binX > 1 || input.binY > 1;
  PdpFrameSet(*this, input.enable && sensor.unit, binned ? PdpMode::kBinned : PdpMode::kFullResolution, input.offset,
              spacing, {input.binX, input.binY});
  // A window that the host describes may lie anywhere. The limit keeps sums and products from overflowing.
  const int x = Saturate<std::int16_t>(input.x), width = Saturate<std::int16_t>(input.width);
  const int y = Saturate<std::int16_t>(input.y), height = Saturate<std::int16_t>(input.height);
  nodeOrigin = FieldBits(0, 15).Of(Quotient(x * 2048, spacing.x)) | FieldBits(16, 31).Of(Quotient(y * 2048, spacing.y));

  FocusLayout layout;
  FocusLayout::Crop(sensor.descr->focusLayout, x, y, x + width, y + height, layout);
  Slot slots[kGainSlots];
  SlotsAssign(input, layout, slots);
  std::memset(gainTables, 0, sizeof gainTables);
  for (int index = 0; index < kGainSlots && sensor.unit; ++index) {
    const Slot& slot = slots[index];
    if (slot.kind == Slot::kEmpty) continue;
    const bool isElsewhere =
        InverseDistanceChange(input.distance, sensor.descr->focusModel[slot.kind].refDistance) != 0;
    const bool isShifted = input.oisX != 0 || input.oisY != 0, isBinned = slot.own != 1 || slot.others != 0;
    kGainsLoops[input.distanceComp && isElsewhere][input.oisComp && isShifted][isBinned](*this, index, slot, sensor,
                                                                                         input);
  }

  for (auto& entry : layout.Used()) entry.grid = Grid::Bin(entry.grid, input.binX, input.binY);
  FocusLayout::Sort(layout);
  for (int i = 0; i < layout.count; ++i) PdpWindowSet(*this, i, layout.entries[i]);
  // A cleared word has no enable bit, so windows left from an earlier frame are switched off.
  for (int i = layout.count; i < kWindows; ++i) windowA[i] = windowB[i] = windowC[i] = 0;
}

}  // namespace PDAF::ISP
