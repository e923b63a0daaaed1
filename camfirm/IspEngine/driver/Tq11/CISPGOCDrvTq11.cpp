#include "camfirm/IspEngine/driver/Tq11/CISPGOCDrvTq11.h"

#include "camfirm/IspEngine/driver/Tq11/WindowWords.h"
#include "camfirm/drivers/FE/SubBlockRegisters.h"

using namespace GocRegisters;

namespace {

constexpr RegisterField kGainShift = FieldBits(20, 22);

}  // namespace

void CISPGOCDrvTq11::Enable(bool on) { WindowWords(window_).Set(kControl, kBypass, !on); }

void CISPGOCDrvTq11::RegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  const WindowWords words(window_);
  words.Set(kRegionStart, BlockRegisters::kXY.x, x0);
  words.Set(kRegionStart, BlockRegisters::kXY.y, y0);
  words.Set(kRegionEnd, BlockRegisters::kXY.x, x1);
  words.Set(kRegionEnd, BlockRegisters::kXY.y, y1);
}

void CISPGOCDrvTq11::RegionGet(sBTRect* region) { *region = WindowWords(window_).Region(kRegionStart, kRegionEnd); }
void CISPGOCDrvTq11::GainSet(eColorChannel channel, std::uint16_t gain) {
  WindowWords(window_ + channel)[kGain] = gain;
}
void CISPGOCDrvTq11::GainShiftSet(eColorChannel channel, std::uint16_t shift) {
  WindowWords(window_ + channel).Set(kGain, kGainShift, shift);
}

void CISPGOCDrvTq11::GainGet(std::uint16_t gains[4]) {
  for (int channel = 0; channel < 4; ++channel) gains[channel] = kLevel.Get(WindowWords(window_ + channel)[kGain]);
}

void CISPGOCDrvTq11::OffsetsSet(eColorChannel channel, std::uint32_t beforeGain, std::uint32_t afterGain) {
  const WindowWords words(window_ + channel);
  words[kOffsetBeforeGain] = kSignedLevel.Of(beforeGain);
  words[kOffsetAfterGain] = kSignedLevel.Of(afterGain);
}

void CISPGOCDrvTq11::ClipsSet(eColorChannel channel, std::uint32_t low, std::uint32_t high) {
  const WindowWords words(window_ + channel);
  words[kLowClip] = kSignedLevel.Of(low);
  words[kHighClip] = kLevel.Of(high);
}

std::uint32_t CISPGOCDrvTq11::GetLowCount(eColorChannel channel) {
  return kCount.Get(WindowWords(window_ + channel)[kLowCount]);
}
std::uint32_t CISPGOCDrvTq11::GetHighCount(eColorChannel channel) {
  return kCount.Get(WindowWords(window_ + channel)[kHighCount]);
}
