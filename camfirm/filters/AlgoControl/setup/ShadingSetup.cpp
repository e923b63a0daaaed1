// Lens shading: where the block finds its grid of gains, and how the grid lies over the frame.

#include "camfirm/IspEngine/driver/CISPLSCDrv.h"
#include "camfirm/bases/sLensShadingMeta.h"
#include "camfirm/drivers/FE/CLSCDrvTq11.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/setup/BlockRules.h"
#include "camfirm/filters/AlgoControl/setup/StillShading.h"

using namespace algoctl;

namespace {

// The grid along one axis.
struct GridAxis {
  std::uint32_t step;    // cells per pixel, with 32 fraction bits
  std::uint32_t offset;  // of the frame's first pixel, in cells with 15 fraction bits
};

GridAxis AxisOf(std::uint32_t cell, std::uint32_t origin) {
  return {static_cast<std::uint32_t>(Quotient(std::uint64_t{1} << 32, cell)),
          (Quotient(origin << 17, cell) / 2 + 1) / 2};
}

// A frame with its own settings can be larger than the calibration's image. The grid is then enlarged by a whole
// factor, and centred. Returns false if the frame is not larger, and needs no correction.
bool EnlargedGrid(const Frame& frame, const sLensShadingProfile& profile, GridAxis& x, GridAxis& y) {
  const auto* calibrated = frame.ch.shading.lsParamsFullImage;
  const std::uint32_t width = frame.meta.frameWidth, height = frame.meta.frameHeight;
  const std::uint32_t coveredX = width + 4 * profile.windowX, coveredY = height + 4 * profile.windowY;
  if (!calibrated || (coveredX <= calibrated->width && coveredY <= calibrated->height)) return false;
  const auto axis = [](std::uint32_t length, std::uint32_t covered, std::uint32_t full, std::uint16_t step) {
    const std::uint32_t factor = Quotient(covered + full - 1, full);
    return AxisOf(factor * step, (factor * full - length) / 2);
  };
  x = axis(width, coveredX, calibrated->width, profile.stepX);
  y = axis(height, coveredY, calibrated->height, profile.stepY);
  return true;
}

// The correction of a flash frame grows with the lux that exposure expects of it.
std::uint16_t StrengthOf(const sMetaData& meta, const sLensShadingState& state) {
  constexpr std::uint32_t kSteps = 8;
  if (!meta.flashActive) return state.strength;
  return CLensShading::kFullStrength / kSteps * (std::clamp(meta.flash.aeResult[0], 1u, kSteps + 1) - 1);
}

// Repeats for the still's own crop what the lens-shading filter did for the frame.
const uLensShadingConfiguration& StillGridMake(const Frame& frame, const sLensShadingState& state) {
  const auto& shading = frame.ch.shading;
  StillShading& still = *frame.ch.stillShading;
  sMetaData& meta = frame.meta;
  sLensShadingProfile* profile = &still.profile;
  const bool normalised = shading.lensShadingHalfMode;
  const bool adapts = state.alsActive && !(meta.flashActive && frame.ch.frame.flashPass);
  still.lensShading.GenerateLSProfile(shading.lsParamsFullImage, &shading.lsParamsCropped, normalised,
                                      adapts ? CLensShading::kAdaptiveHeadroom : 1, StrengthOf(meta, state), true,
                                      profile);
  meta.lscGainSaved = profile->normalization;
  meta.wbGainScale = meta.hrActive ? sMetaData::kUnityShadingGain : profile->normalization;

  CAdaptiveLS2& adaptive = still.adaptiveLS;
  adaptive.SetParamsCroppedImage(&shading.lsParamsCropped, profile);
  adaptive.SetALSManualCCT(state.alsActive, state.cct);
  if (adaptive.Method() == ALS_METHOD_CANDIDATES)
    adaptive.ApplyALS2(0, 0, state.als2.index[0], profile, nullptr, nullptr, nullptr, nullptr, true, normalised);
  else
    adaptive.UpdateALS(state.cct, profile);

  const bool firstPass = kPassInputKind.Get(meta.passStepModes) == 1;
  still.lensShading.NormalizeAdjustedProfile(profile, firstPass || state.perNodeNormalization, state.normSelect,
                                             normalised, nullptr, nullptr);
  still.config.tableAddress = reinterpret_cast<std::uintptr_t>(still.table[firstPass]);
  still.lensShading.GetLSParamsFromProfile(profile, &still.config);
  WriteBackDataCacheRange(still.table[firstPass], sizeof still.table[firstPass]);
  return still.config;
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
  GridAxis x = {1 << 24, 0}, y = x;
  const bool enable =
      record && (HasOwnSettings(frame) ? EnlargedGrid(frame, record->adjustedProfile, x, y) : shading.lscState);
  ch.frame.dmaEnableCurrent[kDmaShading] = enable;
  drv->Enable(enable);
  if (!record) {
    shading.lscBufferInUse = nullptr;
    shading.lscTableAddress = shading.lscTableSize = 0;
    return;
  }

  const bool ownGrid = frame.IsStill() && shading.lsParamsFullImage && shading.lsParamsCroppedValid;
  const uLensShadingConfiguration& config = ownGrid ? StillGridMake(frame, record->state) : record->adjustedConfig;
  const sBTRect crop = frame.IsStill() ? sBTRect{} : meta.inputRect;
  if (!HasOwnSettings(frame)) {
    x = AxisOf(config.cellWidthMinus1 + 1, crop.x + meta.activeRect.x + config.startX);
    y = AxisOf(config.cellHeightMinus1 + 1, crop.y + meta.activeRect.y + config.startY);
  }
  drv->GridIntervalSet(x.step, y.step);
  drv->GridOffsetSet(x.offset, y.offset);

  drv->GridSpacingSet(config.gridSpacingH, config.gridSpacingV);
  drv->ConfigFirstPix(eFEFirstPixelType{config.firstPixel});  // always 1: every table has the same colour order
  shading.lscBufferInUse = buffer;
  shading.lscTableAddress = config.tableAddress;
  shading.lscTableSize = config.tablePitch;
  shading.lscTableBufferSize = sLensShadingMeta::kTableBytes;
  auto& dma = shading.lscDma;
  GetLSCDMASetting(x.step, y.step, config.gridSpacingH, config.gridSpacingV, x.offset, y.offset, 0, 0,
                   ch.sizes.rawPartWidth, ch.sizes.rawPartHeight, &dma[0], &dma[1], &dma[2], &dma[3]);
}
