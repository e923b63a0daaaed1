// Lens shading: where the block finds its grid of gains, and how the grid lies over the frame.

#include "camfirm/IspEngine/driver/CISPLSCDrv.h"
#include "camfirm/bases/sLensShadingMeta.h"
#include "camfirm/drivers/FE/CLSCDrvTq11.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/setup/BlockRules.h"

using namespace algoctl;

namespace {

// The grid along one axis.
struct GridAxis {
  std::uint32_t step;    // cells per pixel, with 32 fraction bits
  std::uint32_t offset;  // of the frame's first pixel, in cells with 15 fraction bits
};

GridAxis AxisOf(std::uint32_t cell, std::uint32_t origin) {
  return {static_cast<std::uint32_t>((std::uint64_t{1} << 32) / cell), ((origin << 17) / cell / 2 + 1) / 2};
}

}  // namespace

void CAlgoControlTq11::LSCSetup(const Frame& frame) {
  Channel& ch = frame.ch;
  const sMetaData& meta = frame.meta;
  auto& shading = ch.shading;
  CISPLSCDrv* drv = ch.drv.lscDrv;
  if (!drv) return;
  CBuffer* buffer = HasOwnSettings(frame) ? meta.lscBuffer : frame.buffers[QuorlithOutSlot::kShading];
  const auto* record = BufferRecord<sLensShadingMeta>(buffer);
  const bool enable = record && (HasOwnSettings(frame) || shading.lscState);
  ch.frame.dmaEnableCurrent[kDmaShading] = enable;
  drv->Enable(enable);
  if (!record) {
    shading.lscBufferInUse = nullptr;
    shading.lscTableAddress = shading.lscTableSize = 0;
    return;
  }

  // UNBUILT: a still's own grid from CLensShading and CAdaptiveLS2; the grid of a frame with its own settings,
  // stretched by the full image size of lsParamsFullImage. Both use the grid that came with the frame meanwhile.
  const uLensShadingConfiguration& config = record->adjustedConfig;
  const GridAxis x = AxisOf(config.cellWidthMinus1 + 1, meta.inputRect.x + meta.activeRect.x + config.startX);
  const GridAxis y = AxisOf(config.cellHeightMinus1 + 1, meta.inputRect.y + meta.activeRect.y + config.startY);
  drv->GridIntervalSet(x.step, y.step);
  drv->GridOffsetSet(x.offset, y.offset);

  const std::uint16_t spacingX = config.reserved12, spacingY = config.reserved12 >> 16;
  drv->GridSpacingSet(spacingX, spacingY);
  drv->ConfigFirstPix(eFEFirstPixelType{config.enable});  // always 1: every table has the same colour order
  shading.lscBufferInUse = buffer;
  shading.lscTableAddress = config.tableAddress;
  shading.lscTableSize = config.tablePitch;
  shading.lscTableBufferSize = sLensShadingMeta::kTableBytes;
  auto& dma = shading.lscDma;
  GetLSCDMASetting(x.step, y.step, spacingX, spacingY, x.offset, y.offset, 0, 0, ch.sizes.rawPartWidth,
                   ch.sizes.rawPartHeight, &dma[0], &dma[1], &dma[2], &dma[3]);
}
