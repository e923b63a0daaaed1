#pragma once

#include "camfirm/IspEngine/driver/CISPFEStatsDrv.h"
#include "camfirm/IspEngine/driver/CISPGOCDrv.h"
#include "camfirm/IspEngine/driver/CISPLSCDrv.h"
#include "camfirm/filters/AlgoControl/AlgoControlChDescr.h"
#include "camfirm/filters/AlgoControl/stats/WindowGeometry.h"

namespace algoctl {

// The entries of statDmaEnable.
enum StatDma {
  kStatDmaShading,
  kStatDmaMisc,
  kStatDmaTiles,
  kStatDmaThumbnail,
  kStatDmaLocalHist,
  kStatDmaFpns,
  kStatDmaAfTiles
};

// One statistics instance of a channel with its drivers.
struct StatUnit {
  static bool Exists(const sAlgoControlChDescr& ch, std::uint8_t instance) {
    return instance < kStatInstances && ch.drv.feStatsDrv[instance];
  }
  // The unit must exist.
  StatUnit(sAlgoControlChDescr& descriptor, std::uint8_t index)
      : ch(descriptor),
        instance(index),
        stat(ch.stat[index]),
        header(stat.statHeader),
        drv(*ch.drv.feStatsDrv[index]) {}

  CISPGOCDrv& Blc() const { return *ch.drv.feStatBlcDrv[instance]; }
  CISPGOCDrv& Iblc() const { return *ch.drv.feStatIblcDrv[instance]; }
  CISPGOCDrv& AfIblc() const { return *ch.drv.feStatAfIblcDrv[instance]; }
  CISPLSCDrv& Lsc() const { return *ch.drv.feStatLscDrv[instance]; }
  DecimatedAxis X() const { return DecimatedAxis::Horizontal(stat); }
  DecimatedAxis Y() const { return DecimatedAxis::Vertical(stat); }
  bool HasAfTiles() const { return ch.channel <= kTeleChannel; }

  // Returns an AF window as the hardware has it, at full resolution.
  sBTRect AfWindow(std::uint32_t window) const {
    sBTRect rect;
    drv.AFWindowGet(window, &rect);
    return FullResolution(stat, rect);
  }
  // Returns an AF window as the header has it, in statistics pixels.
  sBTRegion AfWindowCorners(std::uint32_t window) const {
    const std::uint32_t x = header.afWindowX[window], y = header.afWindowY[window];
    return {x, y, x + header.afWindowSize[window].width, y + header.afWindowSize[window].height};
  }
  void AfWindowEnable(std::uint32_t window, bool on) const {
    if (!on) header.afWindowSize[window] = {};
    drv.AFCongfig(window, on);
    header.afWindowOn[window] = on;
  }

  // Sets the black-level offsets before and after the gain. The hardware adds them, in 17-bit two's complement.
  void BlackSubtract(eColorChannel colour, std::uint32_t before, std::uint32_t after) const {
    constexpr std::uint32_t kOffsetMask = 0x1FFFF;
    Blc().OffsetsSet(colour, -before & kOffsetMask, -after & kOffsetMask);
  }

  // These take statistics pixels. The AF tiles have their own operations.
  void RegionProgram(std::uint32_t component, const sBTRegion& region) const;
  void ThumbnailProgram(Extent horizontal, Extent vertical) const;  // keeps the recorded region's columns and rows

  // These decimate what the instance has recorded.
  void ShadingGridProgram() const;
  void FixedPatternProgram() const;

  sAlgoControlChDescr& ch;
  const std::uint8_t instance;
  StatInstance& stat;
  _FE_3A_Stats_Tq11& header;
  CISPFEStatsDrv& drv;
};

// Writes the decimation and the size of the decimated input into the header.
void InputDescribe(StatInstance& stat);

}  // namespace algoctl
