#include "camfirm/drivers/FE/CGOCDrvTq11.h"

#include "camfirm/drivers/FE/SubBlockRegisters.h"

using namespace GocRegisters;

void CGOCDrvTq11::Enable(bool on) { Registers().Set(kControl, kBypass, !on); }

void CGOCDrvTq11::RegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  Registers().SetPair(kRegionStart, kRegionBits, x0 & kFrontEndRegionMask, y0 & kFrontEndRegionMask);
  Registers().SetPair(kRegionEnd, kRegionBits, x1 & kFrontEndRegionMask, y1 & kFrontEndRegionMask);
}

void CGOCDrvTq11::RegionGet(sBTRect* region) {
  *region = RegionOf(Registers().Read(kRegionStart), Registers().Read(kRegionEnd));
}

void CGOCDrvTq11::GainSet(eColorChannel channel, std::uint16_t gain) { Of(channel).Write(kGain, gain); }

void CGOCDrvTq11::OffsetsSet(eColorChannel channel, std::uint32_t beforeGain, std::uint32_t afterGain) {
  Of(channel).Set(kOffsetBeforeGain, kSignedLevel, beforeGain);
  Of(channel).Set(kOffsetAfterGain, kSignedLevel, afterGain);
}

void CGOCDrvTq11::ClipsSet(eColorChannel channel, std::uint32_t low, std::uint32_t high) {
  Of(channel).Set(kLowClip, kSignedLevel, low);
  Of(channel).Set(kHighClip, kLevel, high);
}

std::uint32_t CGOCDrvTq11::GetLowCount(eColorChannel channel) { return Of(channel).Live().Read(kLowCount, kCount); }

std::uint32_t CGOCDrvTq11::GetHighCount(eColorChannel channel) { return Of(channel).Live().Read(kHighCount, kCount); }
