#include "camfirm/IspEngine/driver/Tq11/CISPLSCDrvTq11.h"

#include "camfirm/IspEngine/driver/Tq11/WindowWords.h"
#include "camfirm/drivers/FE/SubBlockRegisters.h"

using namespace LscRegisters;

void CISPLSCDrvTq11::Enable(bool on) { WindowWords(window_).Set(kControl, kBypass, !on); }
void CISPLSCDrvTq11::ConfigFirstPix(eFEFirstPixelType first) {
  WindowWords{window_}[kFirstPixel] = kFirstPixelBits.Of(first);
}

void CISPLSCDrvTq11::RegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  const WindowWords words(window_);
  words[kRegionStart] = BlockRegisters::PairOf(x0, y0);
  words[kRegionEnd] = BlockRegisters::PairOf(x1, y1);
}

void CISPLSCDrvTq11::RegionGet(sBTRect* region) { *region = WindowWords(window_).Region(kRegionStart, kRegionEnd); }

void CISPLSCDrvTq11::GridIntervalSet(std::uint32_t stepX, std::uint32_t stepY) {
  const WindowWords words(window_);
  words[kStepX] = stepX;
  words[kStepY] = stepY;
}

void CISPLSCDrvTq11::GridOffsetSet(std::uint32_t x, std::uint32_t y) {
  const WindowWords words(window_);
  words[kOffsetX] = kOffsetBits.Of(x);
  words[kOffsetY] = kOffsetBits.Of(y);
}

void CISPLSCDrvTq11::GridSpacingSet(std::uint16_t x, std::uint16_t y) {
  WindowWords{window_}[kSpacing] = BlockRegisters::PairOf(x, y, {{0, kSpacingBits}, {16, kSpacingBits}});
}

void CISPLSCDrvTq11::GridAccessSet(std::uint16_t, std::uint16_t) {}
void CISPLSCDrvTq11::LSCTableSet(void*, std::uint32_t) {}
void CISPLSCDrvTq11::ConfigPixelFormat(eDMAPixelFormat, eFEPixelPackType) {}
