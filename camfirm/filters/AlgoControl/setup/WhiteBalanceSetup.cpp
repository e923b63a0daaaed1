// The white-balance gains.

#include <bit>

#include "camfirm/IspEngine/driver/CISPGOCDrv.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/setup/BlockRules.h"

using namespace algoctl;

namespace {

constexpr std::uint32_t kPedestal = 8448;

// The block's colours, and where each stands in a vector of red, green, green and blue.
constexpr struct {
  eColorChannel colour;
  std::size_t index;
} kColours[] = {{COLOR_R, 0}, {COLOR_B, 3}, {COLOR_GR, 1}, {COLOR_GB, 2}};

void RangeSet(CISPGOCDrv& drv, std::uint32_t pedestal, std::uint32_t white) {
  for (const auto& [colour, index] : kColours) drv.OffsetsSet(colour, 0, pedestal);
  for (const auto& [colour, index] : kColours) drv.ClipsSet(colour, Negated17(kPedestal), white);
}

// In any mode but these two the gains of the previous frame stay.
void GainsChoose(const Frame& frame) {
  const sAlgoControlChDescr& ch = frame.ch;
  auto& manual = frame.ch.paramManual;
  const bool flash = ch.frame.flashPass;
  const std::uint32_t mode = manual.manualMode[flash ? ManualFields::kFlashWhiteBalance : ManualFields::kWhiteBalance];
  if (mode == ManualFields::kByHand) {
    manual.appliedWbGain = flash ? manual.wbGainManualFlash : manual.wbGainManual;
  } else if (mode == kAutomatic) {
    const sMetaData& meta = frame.meta;
    const bool undivided = meta.useAltAwbGains || (ch.frame.multiPassActive && ch.mpInfo.mode == eMultiPassMode{2});
    std::ranges::copy(undivided ? meta.awb.calibratedGains : meta.wbGains, manual.appliedWbGain.begin());
  }
}

}  // namespace

void CAlgoControlTq11::WBGSetup(const Frame& frame) {
  CISPGOCDrv* drv = frame.ch.drv.wbgDrv;
  if (!drv) return;
  if (IsNeutralPass(frame.meta)) {
    RangeSet(*drv, kPedestal, 0xFFFF);
    for (const auto& [colour, index] : kColours) drv->GainSet(colour, kUnityQ12);
    return;
  }
  RangeSet(*drv, 0, kRawWhite);
  GainsChoose(frame);

  // The gains also undo the normalisation of lens shading. What exceeds their registers goes into a common shift.
  std::array<std::uint32_t, kBayerChannels> gains;
  for (std::size_t i = 0; i < gains.size(); ++i)
    gains[i] = frame.meta.wbGainScale * frame.ch.paramManual.appliedWbGain[i] / sMetaData::kUnityShadingGain;
  const std::uint16_t shift = std::bit_width(std::ranges::max(gains) >> 16);
  for (const auto& [colour, index] : kColours) drv->GainSet(colour, gains[index] >> shift);
  for (const auto& [colour, index] : kColours) drv->GainShiftSet(colour, shift);
}

// Highlight recovery needs headroom: its gain is taken out here, and put back later in the pipe.
void CAlgoControlTq11::AdjustAWBForHR(Channel&, sMetaData& meta) {
  for (std::size_t i = 0; i < kBayerChannels; ++i) {
    const std::uint32_t gain = meta.awb.calibratedGains[i];
    meta.wbGains[i] = meta.hrActive ? Quotient(gain << 12, meta.hrGain) : gain;
  }
  if (!meta.hrActive) meta.wbGainScale = meta.lscGainSaved;
}
