#include "camfirm/drivers/FE/CLSCDrvTq11.h"

#include <algorithm>

#include "camfirm/drivers/FE/SubBlockRegisters.h"

using namespace LscRegisters;

namespace {

// Finds the grid nodes along one axis that the pixels from `start` up to `end` need.
//
// A pixel's position in the grid is offset + pixel * step, here with 32 fraction bits and centred in the offset's last
// place. The grid interleaves two lattices, one on the even nodes and one on the odd nodes, which is shifted by `phase`
// half nodes. The window runs from the earlier of the two nodes before the first pixel to the later of the two before
// the last pixel, and two nodes further for the interpolation.
void GridWindow(std::uint32_t step, std::uint32_t phase, std::uint32_t offset, std::uint32_t start, std::uint32_t end,
                std::uint16_t* count, std::uint16_t* first) {
  const auto position = [&](std::uint32_t pixel) {
    return (std::uint64_t{offset} << 17 | 0x1'0000) + std::uint64_t{pixel} * step;
  };
  const auto evenNode = [&](std::uint32_t pixel) { return static_cast<std::uint16_t>(position(pixel) >> 32 & ~1u); };
  const auto oddNode = [&](std::uint32_t pixel) {
    return static_cast<std::uint16_t>((position(pixel) - (std::uint64_t{phase} << 31)) >> 32 | 1);
  };
  *first = std::min(evenNode(start), oddNode(start));
  *count = static_cast<std::uint16_t>(std::max(evenNode(end - 1), oddNode(end - 1)) - *first + 3);
}

std::uint32_t GridStep(std::uint16_t interval) { return static_cast<std::uint32_t>((1ull << 32) / (interval + 1u)); }

}  // namespace

void GetLSCDMASetting(std::uint32_t stepX, std::uint32_t stepY, std::uint32_t phaseX, std::uint32_t phaseY,
                      std::uint32_t offsetX, std::uint32_t offsetY, std::uint32_t x0, std::uint32_t y0,
                      std::uint32_t x1, std::uint32_t y1, std::uint16_t* countX, std::uint16_t* countY,
                      std::uint16_t* firstX, std::uint16_t* firstY) {
  GridWindow(stepX, phaseX, offsetX, x0, x1, countX, firstX);
  GridWindow(stepY, phaseY, offsetY, y0, y1, countY, firstY);
}

CLSCDrvTq11::CLSCDrvTq11(const char* name, CObject* parent, std::uint64_t bank0, std::uint64_t bank1,
                         std::uint64_t dmaBank0, std::uint64_t dmaBank1, FEStatsImage* image)
    : CLSCDrv(name, parent, bank0, bank1, image), gridDma_("LSCDMA", this, dmaBank0, dmaBank1) {}

void CLSCDrvTq11::Enable(bool on) {
  Registers().Set(kControl, kBypass, !on);
  // That of a statistics unit serves the camera that measures, which stops it after each frame.
  if (!on && !image_) gridDma_.Enable(false);
}

void CLSCDrvTq11::ConfigFirstPix(eFEFirstPixelType first) { Registers().Set(kFirstPixel, kFirstPixelBits, first); }

void CLSCDrvTq11::RegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  Registers().Write(kRegionStart, PairWord(x0 & kFrontEndRegionMask, y0 & kFrontEndRegionMask));
  Registers().Write(kRegionEnd, PairWord(x1 & kFrontEndRegionMask, y1 & kFrontEndRegionMask));
}

void CLSCDrvTq11::RegionGet(sBTRect* region) {
  *region = RegionOf(Registers().Read(kRegionStart), Registers().Read(kRegionEnd));
}

void CLSCDrvTq11::GridIntervalSet(std::uint16_t intervalX, std::uint16_t intervalY, std::uint32_t) {
  Registers().Write(kStepX, GridStep(intervalX));
  Registers().Write(kStepY, GridStep(intervalY));
}

void CLSCDrvTq11::GridOffsetSet(std::uint32_t x, std::uint32_t y) {
  Registers().Set(kOffsetX, kOffsetBits, x);
  Registers().Set(kOffsetY, kOffsetBits, y);
}

void CLSCDrvTq11::GridSpacingSet(std::uint16_t x, std::uint16_t y) {
  Registers().SetPair(kSpacing, kSpacingBits, x, y);
}

void CLSCDrvTq11::LSCTableSet(const void* table, std::uint32_t stride) {
  gridDma_.DMAConfigBaseStride(table, static_cast<std::uint16_t>(stride));
  gridDma_.Enable(table != nullptr);
}

void CLSCDrvTq11::ConfigPixelFormat(eDMAPixelFormat format, eFEPixelPackType pack) {
  gridDma_.ConfigFormat(format, pack, DMA_COMPAND_OFF);
}

void CLSCDrvTq11::RegisterBankSelect(eRegisterBankSelection bank) {
  CLSCDrv::RegisterBankSelect(bank);
  gridDma_.RegisterBankSelect(bank);
}

void CLSCDrvTq11::LSCDMASizeConfig() {
  const RegisterBlock registers = Registers();
  sBTRect region;
  RegionGet(&region);
  const std::uint32_t spacing = registers.Read(kSpacing);
  std::uint16_t countX, countY, firstX, firstY;
  GridWindow(registers.Read(kStepX), PairX(spacing, kSpacingBits), registers.Read(kOffsetX, kOffsetBits), region.x,
             region.x + region.width, &countX, &firstX);
  GridWindow(registers.Read(kStepY), PairY(spacing, kSpacingBits), registers.Read(kOffsetY, kOffsetBits), region.y,
             region.y + region.height, &countY, &firstY);
  gridDma_.SrcSizeSet(countX, countY);
  gridDma_.OffsetSet(firstX, firstY);
}
