// The equalisers of the PHY's lanes.
#include <algorithm>
#include <iterator>

#include "camfirm/common/misc/sConnectivity.h"
#include "camfirm/drivers/LPDP/CLPDPTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace LPDPRegisters;

namespace {

constexpr char kLogSource[] = "drivers/LPDP/CLPDPTq11";

// In the tunables register.
constexpr RegisterField kTunableA = FieldBits(0, 3);
constexpr RegisterField kTunableB = FieldBits(13, 16);
// Bits 4 and 17, which lie outside both tunable fields, so they can be ORed in beside them.
constexpr std::uint32_t kFixedGain = 0x2'0010;

// Binary to Gray code, in which neighbouring values differ in one bit: 10 becomes 10 ^ 5 = 15, and
// 12 becomes 12 ^ 6 = 10.
constexpr std::uint32_t Gray(std::uint32_t value) { return value ^ value >> 1; }

// The adaptive variants of the decision-feedback equaliser (DFE).
constexpr std::uint32_t kPlainDfe = 2;
struct DfeVariant {
  std::uint32_t mode;
  std::uint32_t code;
};
// Maps the requested mode to the code written to kDfeMode. Modes 0, 4 and 6 have no entry, and
// callers decide what a missing one means.
constexpr DfeVariant kDfeVariants[] = {
    {1, 33},         // lpdprx_lane_eq_vm1_cva_dfe
    {2, 36},         // lpdprx_lane_eq_vm2_pca_dfe
    {3, kPlainDfe},  // lpdprx_lane_eq_vm3_dfe
    {5, 292},        // lpdprx_lane_eq_vm5_pca_dfe_cva
    {7, 35},         // lpdprx_lane_eq_vm7_cha_dfe
};
const DfeVariant* VariantOf(std::uint32_t dfeMode) {
  const DfeVariant* variant = std::ranges::find(kDfeVariants, dfeMode, &DfeVariant::mode);
  return variant != std::end(kDfeVariants) ? variant : nullptr;
}

// A change of a lane's register: bits to clear, then bits to set.
struct Change {
  std::uint32_t offset;
  std::uint32_t clear;
  std::uint32_t set;
};
// Replaces one field and keeps the register's other bits, whereas Or clears nothing.
constexpr Change Field(std::uint32_t offset, unsigned low, unsigned high, std::uint32_t value) {
  return {offset, FieldBits(low, high).Mask(), FieldBits(low, high).Of(value)};
}
constexpr Change Or(std::uint32_t offset, std::uint32_t bits) { return {offset, 0, bits}; }

// Applied from top to bottom, and the order matters where an offset recurs. The last entry for
// 0x600 clears bits 9 to 14, 19 and 20 before setting its own, so it keeps bits 0 to 3 and 15 to
// 16 from the earlier entries. The first entry takes the lane out of bypass, which undoes
// PHYCheckEqualizationBypass.
constexpr Change kCommonSettings[] = {
    {kEqualizerControl, kEqualizerBypass.Mask(), 0},
    Field(0x41C, 18, 23, 0x10),
    Field(0x610, 0, 3, 9),
    Field(0x600, 0, 3, 0xC),
    Field(0x604, 0, 3, 0xB),
    Field(0x608, 0, 3, 9),
    Field(0x60C, 0, 3, 9),
    Or(0x610, 0xC000),
    Or(0x648, 0x400),
    Or(0x614, 0x3F3F),
    Field(0x678, 0, 11, 0x78),
    {0x688, 0x10, 1},
    Field(0x684, 0, 31, 500),
    Field(0x68C, 0, 31, 300),
    Field(0x680, 14, 15, 0),
    Or(0x628, 0x1F00),
    Or(0x624, 0x7FFF),
    Or(0x600, 0x1'8000),
    Or(0x648, 0x300),
    Field(0x62C, 0, 10, 50),
    Field(0x618, 0, 7, 0xF),
    Field(0x61C, 1, 3, 2),
    {0x680, 0x3DFF, 0x7D},
    Or(0x648, 0xFF),
    Field(0x674, 0, 11, 0x78),
    Or(0x69C, 0xFFFF),
    {0x600, ~0xFFE7'81FFu, 0x10'3C00},
};

}  // namespace

// Only stores the settings; no register changes until DPRX_PHY_Tunables next runs, and an unknown
// mode is reported there rather than here.
void CLPDPTq11::PHYAdaptiveEqualization(std::uint16_t mode, std::uint32_t a, std::uint32_t b, std::uint32_t c,
                                        std::uint32_t d, std::uint32_t e, std::uint16_t dfeMode) {
  equalization_ = {mode, a, b, c, d, e, dfeMode};
  readsCoefficients_ = true;
  usesBoardEqualization_ = false;
}

void CLPDPTq11::DPRX_PHY_Tunables(const Lanes& lanes) {
  const Equalization& settings = equalization_;
  switch (settings.mode) {
    case kFixed:
      return ForEachLane(lanes, [&](std::uint32_t lane) {
        TunablesWrite(lane, true);
        // Each of the low three bytes holds one tap: bit 7 set, the Gray code in bits 2 to 6, and
        // bits 0 and 1 left as they were. With c = 3 the code is 2, so the low byte gets 0x80 | 2
        // << 2 = 0x88 in those bits.
        LaneBlock(lane).Modify(kEqualizerTaps, 0xFC'FCFC,
                               0x80'8080 | FieldBits(2, 6).Of(Gray(settings.c)) |
                                   FieldBits(10, 14).Of(Gray(settings.d)) | FieldBits(18, 22).Of(Gray(settings.e)));
      });
    case kCommon:
      return ForEachLane(lanes, [&](std::uint32_t lane) {
        TunablesWrite(lane, true);
        CommonEqualization(lane);
      });
    case kAdaptive: {
      const DfeVariant* variant = VariantOf(settings.dfeMode);
      // Mode 0 is accepted without a variant and means that just the tunables are written. Any
      // other unlisted mode returns before a lane is touched.
      if (!variant && settings.dfeMode != 0) {
        if (LogsErrors()) FFW_ERROR("Invalid ADAPT DFE VM mode %u\n", settings.dfeMode);
        return;
      }
      return ForEachLane(lanes, [&](std::uint32_t lane) {
        TunablesWrite(lane, false);
        if (!variant) return;
        lpdprx_lane_eq_common_settings(lane);
        LaneBlock(lane).Write(kDfeMode, variant->code);
      });
    }
    default:
      // Any other mode, kFixedBypass included, still programs the lanes before the error is
      // logged. The values 10 and 9 are written as they are, being already the Gray codes of 12
      // and 14, and the stored a and b are ignored.
      ForEachLane(lanes, [&](std::uint32_t lane) {
        LaneBlock(lane).Modify(kEqualizerTunables, kTunableA.Mask() | kTunableB.Mask(),
                               kTunableA.Of(10) | kTunableB.Of(9));
        CommonEqualization(lane);
      });
      if (LogsErrors()) FFW_ERROR("Invalid LPDP equilization mode  %d\n", settings.mode);
  }
}

// Without fixedGain the two gain bits keep their present state, since the clear mask covers just
// the fields of a and b.
void CLPDPTq11::TunablesWrite(std::uint32_t lane, bool fixedGain) {
  LaneBlock(lane).Modify(
      kEqualizerTunables, kTunableA.Mask() | kTunableB.Mask(),
      kTunableA.Of(Gray(equalization_.a)) | kTunableB.Of(Gray(equalization_.b)) | (fixedGain ? kFixedGain : 0));
}

// Ends with the same DFE code as adaptive mode 3, but also sets bits 29 and 30 of 0x23C, which the
// adaptive path leaves alone.
void CLPDPTq11::CommonEqualization(std::uint32_t lane) {
  LaneBlock(lane).Modify(0x23C, 0, FieldBits(29, 30).Mask());
  lpdprx_lane_eq_common_settings(lane);
  LaneBlock(lane).Write(kDfeMode, kPlainDfe);
}

void CLPDPTq11::lpdprx_lane_eq_common_settings(std::uint32_t lane) {
  for (const Change& change : kCommonSettings) LaneBlock(lane).Modify(change.offset, change.clear, change.set);
}

void CLPDPTq11::PHYCheckEqualizationBypass(std::uint64_t channel) {
  const sConnectivity* wiring = Wiring(channel);
  const std::uint32_t mode = equalization_.mode;
  if (!wiring) {
    if (LogsErrors()) FFW_ERROR("%s: Could not find channel %i mapping\n", __func__, static_cast<int>(channel));
    return;
  }
  // Stricter than DPRX_PHY_Tunables: adaptive mode with dfeMode 0 is refused here too, and the
  // lanes stay out of this call's reach.
  if (mode == kAdaptive && !VariantOf(equalization_.dfeMode)) {
    if (LogsErrors()) FFW_ERROR("%s: Invalid ADAPT DFE VM mode %u\n", __func__, equalization_.dfeMode);
    return;
  }
  // A mode outside this list, such as kFixed, is logged but does not stop the bypass from being
  // set.
  if (mode != kCommon && mode != kAdaptive && mode != kFixedBypass && LogsErrors())
    FFW_ERROR("%s: Invalid LPDP equilization mode  %d\n", __func__, mode);
  ForEachLane(wiring->lpdpLanes,
              [&](std::uint32_t lane) { LaneBlock(lane).Set(kEqualizerControl, kEqualizerBypass, 1); });
}

// Results are stored by PHY lane, not by logical lane, so links with different lanes do not
// overwrite each other. Lanes not named here keep their earlier values.
void CLPDPTq11::ReadAdaptationEqualizationCoefficients(const Lanes& lanes) {
  ForEachLane(lanes, [&](std::uint32_t lane) {
    const RegisterBlock phy = LaneBlock(lane);
    // This bit is in the lane's power control, which is addressed from the receiver's base and not
    // from the lane's block.
    if (opensCoefficientAccess_) Receiver().Set(PowerOf(lane).control, kLaneCoefficientAccess, 1);
    // Pulse the trigger, high for the delay and then low, before reading the results.
    phy.Write(kAdaptationTrigger, 1);
    KS_delay(0, 1);
    phy.Write(kAdaptationTrigger, 0);
    // The trigger register also returns two of the results, in bits 8 to 15: 0x5A00 gives 10 for
    // the first kind and 5 for the second.
    const std::uint32_t gains = phy.Read(kAdaptationTrigger);
    const std::uint32_t taps = phy.Read(kAdaptationResult);
    const std::uint32_t values[kCoefficientKinds] = {FieldBits(8, 11).Get(gains), FieldBits(12, 15).Get(gains),
                                                     FieldBits(0, 5).Get(taps),   FieldBits(6, 10).Get(taps),
                                                     FieldBits(11, 14).Get(taps), FieldBits(15, 18).Get(taps)};
    for (std::uint32_t kind = 0; kind < kCoefficientKinds; ++kind) coefficients_[kind][lane] = values[kind];
  });
}

// Array parameters are plain pointers, so each must have room for kLanes entries. Lanes that were
// never read give the initial 0.
void CLPDPTq11::GetAdaptiveEqualizationCoefficients(Coefficients c0, Coefficients c1, Coefficients c2, Coefficients c3,
                                                    Coefficients c4, Coefficients c5) const {
  std::uint32_t* const outputs[kCoefficientKinds] = {c0, c1, c2, c3, c4, c5};
  for (std::uint32_t kind = 0; kind < kCoefficientKinds; ++kind) std::ranges::copy(coefficients_[kind], outputs[kind]);
}
