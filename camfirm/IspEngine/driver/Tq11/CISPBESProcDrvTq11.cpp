/*
 * Drives the two output scalers, one of which can also warp, through a register image and a set of
 * logical DMA ports. Most calls take a scaler number, look up that scaler's registers, fields and
 * ports in kScaler, and edit them. Setting the output picture can also recompute the scaling steps
 * and load matching filter coefficients, skipping some loads that a record of the loaded sets
 * shows to be needless. That record must be dropped whenever the coefficient registers are
 * cleared. The ports come from the DMA manager and stay null without one.
 */
#include "camfirm/IspEngine/driver/Tq11/CISPBESProcDrvTq11.h"

#include <algorithm>
#include <utility>

#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPLogicalDMAManagerTq11.h"
#include "camfirm/common/AlgoMisc/AlgoMisc.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr char kLogSource[] = "IspEngine/driver/Tq11/CISPBESProcDrvTq11";

constexpr int kDbgObsolete = 10;
// These numbers index kScaler and loadedSets_, so the order of the table's entries must follow
// them.
constexpr std::uint8_t kWarpScaler = 0, kAuxScaler = 1;

// What differs between the two scalers. A pair of registers for x and y lies kAxisDistance apart.
struct Scaler {
  std::uint32_t control;  // followed by the source size and the output size
  std::uint32_t coefficients;
  std::uint32_t cropStart;
  std::uint32_t step;
  std::uint32_t tileConfig;
  RegisterField layout, halfHeightChroma, firstChromaOffset, secondChromaOffset, lumaTaps, chromaTaps;
  eBESProcDMA luma, chroma;
  std::uint32_t inputSelect;  // index into kPipeSelOffsets
  // Indexed by the source number that callers pass to ConfigInputSource.
  std::uint8_t inputs[5];
};
constexpr Scaler kScaler[] = {
    {0x4'C000,
     0x4'C010,
     0x4'C4D4,
     0x4'C4D8,
     0x4'C4EC,
     FieldBit(1),
     FieldBit(2),
     FieldBit(3),
     FieldBit(4),
     FieldBits(5, 7),
     FieldBits(8, 10),
     BES_DMA_LUMA,
     BES_DMA_CHROMA,
     15,
     {15, 26, 27, 28, 38}},
    {0x5'8000,
     0x5'801C,
     0x5'800C,
     0x5'8010,
     0x5'8734,
     FieldBits(1, 2),
     FieldBit(3),
     FieldBit(4),
     FieldBit(5),
     FieldBits(6, 8),
     FieldBits(9, 11),
     BES_DMA_AUX_LUMA,
     BES_DMA_AUX_CHROMA,
     14,
     {15, 26, 27, 0, 47}},
};
// The crop starts and steps interleave as x start, x step, y start, y step, which puts the two
// axes of either pair 8 bytes apart.
constexpr std::uint32_t kSourceSize = 4, kOutputSize = 8, kAxisDistance = 8;
// Serves the scalers' control registers and the pyramid's alike. A set bit means off.
constexpr RegisterField kBypass = FieldBit(0);
constexpr std::uint32_t kWarpControl = kScaler[kWarpScaler].control, kAuxControl = kScaler[kAuxScaler].control;
constexpr std::uint32_t kWarpMeshConfig = 0x4'C4D0;
constexpr std::uint32_t kPyramidControl = 0x5'84AC;
constexpr std::uint32_t kLumaTileOffset = 0x7'C7A4, kChromaTileOffset = 0x7'C7FC;

// The order is that of the coefficient banks in the registers. Each bank takes 72 * 4 = 288 bytes,
// so the warp scaler's kChromaVertical starts at 0x4C010 + 3 * 288 = 0x4C370.
enum Filter : std::uint32_t { kLumaHorizontal, kLumaVertical, kChromaHorizontal, kChromaVertical };
constexpr std::uint32_t kCoefficients = 72;

// All other registers of these ranges default to 0.
constexpr std::pair<std::uint32_t, std::uint32_t> kResetRanges[] = {
    {0xF000, 0xF55C}, {0x4'C00C, 0x4'C4EC}, {0x5'8000, 0x5'8538}};
// Written after the ranges are cleared. The auxiliary scaler's 0xFC1 sets its bypass bit and puts
// 7 into both tap fields, which means eight taps.
constexpr BlockRegisters::Setting kDefaults[] = {
    {0xF000, 0x7E1}, {0xF004, 0x1E0'0280}, {0xF008, 0x1E0'0280}, {kAuxControl, 0xFC1}, {kPyramidControl, 1}};

// Ties the driver's port slots to the chip's DMA channels. A slot that is not listed stays null.
constexpr std::pair<eBESProcDMA, _eISPHWTq11DMAId> kDmas[] = {{BES_DMA_PYRAMID_LUMA_IN, kDmaPyramidLumaIn},
                                                              {BES_DMA_LUMA_IN, kDmaBesLumaIn},
                                                              {BES_DMA_WARP_MESH, kDmaBesWarpMesh},
                                                              {BES_DMA_LUMA, kDmaBesLuma},
                                                              {BES_DMA_CHROMA, kDmaBesChroma},
                                                              {BES_DMA_AUX_LUMA, kDmaAuxLuma},
                                                              {BES_DMA_AUX_CHROMA, kDmaAuxChroma},
                                                              {BES_DMA_PYRAMID_CHROMA_IN, kDmaPyramidChromaIn},
                                                              {BES_DMA_CHROMA_IN, kDmaBesChromaIn}};

bool IsSupported(std::uint8_t scaler, const char* operation) {
  if (scaler < std::size(kScaler)) return true;
  CLogger::Log("%s(): Scaler %d is not supported in Tq11's BES.\n", operation, scaler);
  return false;
}

bool HasTwoPlanes(eBESProcOutputFormat format) { return format >= 4 && format <= 6; }

// Source pixels per output pixel in 16.16, rounded, and at most 4.
std::uint32_t StepOf(std::uint16_t source, std::uint16_t output) {
  // One extra fraction bit is computed and then rounded away. Scaling 1920 to 1280 gives 1.5, or
  // 98304; scaling 5000 to 1000 is held at 4, or 262144.
  return std::min<std::uint64_t>((FixedRatio<17>(source, output) + 1) >> 1, 4 * kFixedOne<16>);
}

void FilterAccess(const BlockRegisters& regs, Filter filter, std::int16_t* data, std::uint8_t scaler, bool write,
                  const char* operation) {
  // An unsupported scaler is logged, and `data` stays untouched even on a read.
  if (!IsSupported(scaler, operation)) return;
  const std::uint32_t offset = kScaler[scaler].coefficients + 4 * kCoefficients * filter;
  if (write)
    regs.ArraySet(offset, data, kCoefficients);
  else
    regs.ArrayGet(offset, data, kCoefficients);
}

}  // namespace

CISPBESProcDrvTq11::CISPBESProcDrvTq11(const char* name, CObject* parent, CIspHWRegConfigTq11* image,
                                       CISPLogicalDMAManagerTq11* dmaManager)
    : CISPBESProcDrv(name, parent), regs_(image) {
  // Plain function pointers, through which the base class's users reach this driver's power
  // handling.
  suspendFunc = Suspend;
  resumeFunc = Resume;
  // Balanced by the release in the destructor.
  CoprocessorsRetain();
  // Must come before Reset, which writes through regs_.
  SetRegConfig_private(image, dmaManager);
  Reset();
}

CISPBESProcDrvTq11::~CISPBESProcDrvTq11() { CoprocessorsRelease(); }

void CISPBESProcDrvTq11::SetRegConfig_private(CIspHWRegConfigTq11* image, CISPLogicalDMAManagerTq11* dmaManager) {
  regs_ = BlockRegisters(image);
  // Drops the ports of an earlier manager, so that none is left behind when the new one is null.
  std::ranges::fill(dmas_, nullptr);
  if (!dmaManager) return;
  for (const auto& [slot, id] : kDmas) dmas_[slot] = dmaManager->GetDma(id);
}

// Clears first, then writes the defaults, since some of these lie inside the cleared ranges. The
// warp scaler's control register and sizes lie outside them, so of its control word only the
// bypass bit changes here.
int CISPBESProcDrvTq11::Reset() {
  for (const auto& [first, last] : kResetRanges) regs_.Clear(first, last);
  regs_.Set(kDefaults);
  for (const std::uint8_t scaler : {kWarpScaler, kAuxScaler}) {
    EnableScaler(false, scaler);
    // The coefficient registers have just been zeroed. With the old record, FiltersUpdate could
    // take a set for loaded and skip writing it.
    loadedSets_[scaler] = {};
  }
  warpOverrideMode_ = 0;
  return 0;
}

int CISPBESProcDrvTq11::Standby(bool) { return 0; }

// Memory ports

CISPLogicalDMA& CISPBESProcDrvTq11::Dma(eBESProcDMA slot) {
  // The slot must have been filled by SetRegConfig_private, so calls that reach a port need a DMA
  // manager.
  CISPLogicalDMA* dma = LogicalDMAGet(slot);
  FFW_ASSERT(dma);
  return *dma;
}

void CISPBESProcDrvTq11::SetInputDMASize(std::uint16_t width, std::uint16_t height, eDMAPixelFormat format,
                                         eBESProcDMA dma) {
  CISPLogicalDMA& port = Dma(dma);
  port.width = width;
  port.height = height;
  port.format = format;
  port.linearFlag = 1;
  port.auxByte = 0;
}

void CISPBESProcDrvTq11::SetInputDMAAddress(std::uint64_t address, std::uint32_t stride, eBESProcDMA dma) {
  CISPLogicalDMA& port = Dma(dma);
  port.address = address;
  port.stride = stride;
  // Clears an offset that may remain from earlier use. Unlike SetDMATransferAddress, this passes
  // the address on whole, without splitting it.
  port.offsetX = 0;
}

void CISPBESProcDrvTq11::EnableDMAInput(bool on, eBESProcDMA dma) { Dma(dma).EnableSet(on); }

// A port starts on a multiple of 64 bytes, so the rest of an address becomes an offset in samples.
void CISPBESProcDrvTq11::SetDMATransferAddress(std::uint64_t luma, std::uint64_t chroma, std::uint32_t lumaStride,
                                               std::uint32_t chromaStride, std::uint8_t scaler) {
  if (scaler >= kScalers) return;
  const auto place = [](CISPLogicalDMA& port, std::uint64_t address, std::uint32_t stride, std::uint32_t sampleBytes) {
    port.address = address - address % 64;
    port.stride = stride;
    // Address 1000 becomes 960 with 40 bytes left over: an offset of 40 luma samples, or of 20 for
    // chroma, whose samples count as two bytes.
    port.offsetX = address % 64 / sampleBytes;
  };
  place(Dma(kScaler[scaler].luma), luma, lumaStride, 1);
  place(Dma(kScaler[scaler].chroma), chroma, chromaStride, 2);
}

void CISPBESProcDrvTq11::EnableDMAOutput(bool luma, bool chroma, std::uint8_t scaler) {
  // An unknown scaler is ignored without a log entry, here and in the other methods that compare
  // with kScalers.
  if (scaler >= kScalers) return;
  Dma(kScaler[scaler].luma).EnableSet(luma);
  Dma(kScaler[scaler].chroma).EnableSet(chroma);
}

std::uint32_t CISPBESProcDrvTq11::GetBesProcCompDmaDstLumaTileOffset() const { return regs_.Get(kLumaTileOffset); }
std::uint32_t CISPBESProcDrvTq11::GetBesProcCompDmaDstChromaTileOffset() const { return regs_.Get(kChromaTileOffset); }

// Scaling

void CISPBESProcDrvTq11::ConfigInputSource(std::uint8_t scaler, std::uint8_t source) {
  if (!IsSupported(scaler, __func__)) return;
  const Scaler& unit = kScaler[scaler];
  // A source beyond the scaler's list selects input 0.
  regs_.Image().PipeSelSet(unit.inputSelect, source < std::size(unit.inputs) ? unit.inputs[source] : 0);
}

void CISPBESProcDrvTq11::EnableScaler(bool on, std::uint8_t scaler) {
  // The register bit bypasses the scaler, hence the inversion.
  if (IsSupported(scaler, __func__)) regs_.Set(kScaler[scaler].control, kBypass, !on);
}

void CISPBESProcDrvTq11::SetSrcSize(std::uint32_t width, std::uint32_t height, std::uint8_t scaler) {
  if (scaler < kScalers) regs_.PairSet(kScaler[scaler].control + kSourceSize, width, height);
}

void CISPBESProcDrvTq11::SetScalerCropStart(std::uint32_t x, std::uint32_t y, std::uint8_t scaler) {
  constexpr RegisterField kPosition = FieldBits(0, 29);  // 14.16
  if (scaler >= kScalers) return;
  // Whole pixels move above the 16 fraction bits, which leaves 14 bits for the position, so it can
  // reach 16383.
  regs_.Set(kScaler[scaler].cropStart, kPosition, x << 16);
  regs_.Set(kScaler[scaler].cropStart + kAxisDistance, kPosition, y << 16);
}

void CISPBESProcDrvTq11::SetDDAStep(std::uint32_t stepX, std::uint32_t stepY, std::uint8_t scaler) {
  // Holds 8 integer bits and 16 fraction bits, the scale in which StepOf delivers its result.
  constexpr RegisterField kStep = FieldBits(0, 23);
  if (scaler >= kScalers) return;
  regs_.Set(kScaler[scaler].step, kStep, stepX);
  regs_.Set(kScaler[scaler].step + kAxisDistance, kStep, stepY);
}

void CISPBESProcDrvTq11::SetOutputPictureSizeFormat(const sBESProcPicture& picture, std::uint8_t scaler) {
  // Tested before anything is written, so a refused picture leaves the previous setup intact.
  if (scaler == kWarpScaler && (picture.format == 0 || picture.format == 2)) {
    CLogger::Log("Does not support 1 plane for Ulvex WARP\n");
    return;
  }
  if (!IsSupported(scaler, __func__)) return;
  const Scaler& unit = kScaler[scaler];
  const bool twoPlanes = HasTwoPlanes(picture.format);
  regs_.Set(unit.control, unit.layout, twoPlanes);
  // Dropping the lowest bit makes two neighbouring pixel formats count as one here.
  regs_.Set(unit.control, unit.halfHeightChroma, (picture.pixelFormat & ~1u) == DMA_YCC4208_2PLANE);
  regs_.Set(unit.control, unit.firstChromaOffset, picture.chromaOffset[0]);
  // The second offset applies to two planes only; otherwise it is zeroed so that no earlier value
  // remains.
  regs_.Set(unit.control, unit.secondChromaOffset, twoPlanes ? picture.chromaOffset[1] : 0);
  // The extra lines enlarge the output size only. FiltersUpdate computes the vertical step from
  // the height without them, so they don't change the scale.
  regs_.PairSet(unit.control + kOutputSize, picture.width, picture.height + picture.extraLines);
  if (picture.updateSteps) FiltersUpdate(picture, scaler);
}

// Derives both steps from the picture's sizes, then picks coefficients to suit them. The
// horizontal set and the vertical chroma set are written only when they differ from the recorded
// ones, while the vertical luma set is written on every call.
void CISPBESProcDrvTq11::FiltersUpdate(const sBESProcPicture& picture, std::uint8_t scaler) {
  const std::uint32_t stepX = StepOf(picture.sourceWidth, picture.width),
                      stepY = StepOf(picture.sourceHeight, picture.height);
  SetDDAStep(stepX, stepY, scaler);

  const AlgoMisc& misc = *AlgoMisc::mpInstance;
  CoefficientSets& loaded = loadedSets_[scaler];
  std::int8_t set = 0;
  // The lookup also delivers the set's number in `set`. The cast is needed because the access
  // methods serve reads too; with `write` true they don't modify the data.
  std::int16_t* taps = const_cast<std::int16_t*>(misc.GetBESCoeffs(stepX, set));
  // The exchange records the new number and returns the old one in a single step. Luma and chroma
  // share the horizontal taps, so one record covers both banks.
  if (std::exchange(loaded.horizontal, set) != set) {
    ScalerCoeffYHorzAccess(taps, scaler, true);
    ScalerCoeffCHHorzAccess(taps, scaler, true);
  }

  bool isShort = picture.shortVerticalFilter;
  taps = const_cast<std::int16_t*>(isShort ? misc.GetBESCoeffs4Taps(stepY, set) : misc.GetBESCoeffs(stepY, set));
  // Sets the tap count for luma and chroma together.
  SetScalerVertNumTap(isShort ? 3 : 8, scaler);
  ScalerCoeffYVertAccess(taps, scaler, true);

  if (HasTwoPlanes(picture.format) && picture.pixelFormat != DMA_YCC4208_2PLANE) {
    // In this case chroma gets a set of its own, chosen for twice the luma step and from the long
    // filters: a luma step of 1.0 selects the chroma set for 2.0. Otherwise chroma reuses the taps
    // and the set number just chosen for luma.
    taps = const_cast<std::int16_t*>(misc.GetBESCoeffs(2 * stepY, set));
    isShort = false;
  }
  // The short and the long filters number their sets alike.
  if (loaded.chromaVertical != set || loaded.chromaIsShort != isShort) ScalerCoeffCHVertAccess(taps, scaler, true);
  // The number alone doesn't identify the bank's contents, since a short and a long set can share
  // it. The length is therefore recorded as well.
  loaded.chromaVertical = set;
  loaded.chromaIsShort = isShort;
}

void CISPBESProcDrvTq11::SetScalerVertNumTap(std::uint32_t taps, std::uint8_t scaler) {
  if (!IsSupported(scaler, __func__)) return;
  const Scaler& unit = kScaler[scaler];
  // The fields hold the count less one in 3 bits, so `taps` must lie between 1 and 8. Eight taps
  // are stored as 7.
  for (const RegisterField field : {unit.lumaTaps, unit.chromaTaps}) regs_.Set(unit.control, field, taps - 1);
}

// This and the next three methods differ only in the bank they reach. `data` must hold 72 values,
// which are written to the registers or filled from them. Writes made here are not entered in
// loadedSets_, so a later FiltersUpdate may leave them in place if it believes its set is still
// loaded.
void CISPBESProcDrvTq11::ScalerCoeffYHorzAccess(std::int16_t* data, std::uint8_t scaler, bool write) {
  FilterAccess(regs_, kLumaHorizontal, data, scaler, write, __func__);
}
void CISPBESProcDrvTq11::ScalerCoeffYVertAccess(std::int16_t* data, std::uint8_t scaler, bool write) {
  FilterAccess(regs_, kLumaVertical, data, scaler, write, __func__);
}
void CISPBESProcDrvTq11::ScalerCoeffCHHorzAccess(std::int16_t* data, std::uint8_t scaler, bool write) {
  FilterAccess(regs_, kChromaHorizontal, data, scaler, write, __func__);
}
void CISPBESProcDrvTq11::ScalerCoeffCHVertAccess(std::int16_t* data, std::uint8_t scaler, bool write) {
  FilterAccess(regs_, kChromaVertical, data, scaler, write, __func__);
}

void CISPBESProcDrvTq11::SetAuxSclPyrConfig(bool on, bool halfStep, std::uint32_t levels) {
  constexpr RegisterField kLevels = FieldBits(13, 14), kFullStep = FieldBit(15);
  constexpr std::uint32_t kHalfStepLayout = 2;
  // Stored as the count less one in 2 bits, so 1 to 4 levels fit; 0 is stored like 1.
  regs_.Set(kAuxControl, kLevels, levels ? levels - 1 : 0);
  regs_.Set(kAuxControl, kFullStep, !halfStep);
  // SetOutputPictureSizeFormat writes the same field, so whichever is called last decides the
  // layout. Without half steps the field keeps its value.
  if (halfStep) regs_.Set(kAuxControl, kScaler[kAuxScaler].layout, kHalfStepLayout);
  regs_.Set(kPyramidControl, kBypass, !on);
}

void CISPBESProcDrvTq11::SetBesProcTileConfig(std::uint8_t scaler, bool a, bool b, std::uint32_t value) {
  // Replaces the whole register. The flags are merged into `value`, so a false flag doesn't clear
  // a bit that `value` already has.
  if (scaler < kScalers) regs_.Set(kScaler[scaler].tileConfig, value | FieldBit(1).Of(b) | FieldBit(2).Of(a));
}

// Writes the complete control word, including the bypass, format and tap fields that other methods
// set one by one. To change only part of it, start from GetWarpConfig. The same holds for the
// auxiliary pair below.
void CISPBESProcDrvTq11::SetWarpConfig(std::uint32_t word) { regs_.Set(kWarpControl, word); }
std::uint32_t CISPBESProcDrvTq11::GetWarpConfig() { return regs_.Get(kWarpControl); }
void CISPBESProcDrvTq11::SetAuxSclConfig(std::uint32_t word) { regs_.Set(kAuxControl, word); }
std::uint32_t CISPBESProcDrvTq11::GetAuxSclConfig() { return regs_.Get(kAuxControl); }

// Warping

void CISPBESProcDrvTq11::SetupWarpConfig(const sBESProcWarpConfig& config, std::uint8_t scaler) {
  constexpr RegisterField kLineMode = FieldBits(11, 12), kNoWarp = FieldBit(13);
  constexpr RegisterField kMeshMode = FieldBits(0, 1), kMeshFlag = FieldBit(2);
  if (!IsSupported(scaler, __func__)) return;
  // The added 1 cancels the subtraction in SetScalerVertNumTap, so the fields receive verticalTaps
  // as given.
  SetScalerVertNumTap(config.verticalTaps + 1, scaler);
  // The line mode and the mesh exist in the warp scaler only; for the auxiliary one just the tap
  // count applies.
  if (scaler != kWarpScaler) return;
  regs_.Set(kWarpControl, kLineMode, config.lineMode);
  regs_.Set(kWarpControl, kNoWarp, config.noWarp);
  regs_.Set(kWarpMeshConfig, kMeshMode, config.meshMode);
  regs_.Set(kWarpMeshConfig, kMeshFlag, config.meshFlag);
}

void CISPBESProcDrvTq11::EnableGDC(bool, std::uint8_t) {}
// Only stores the mode, without touching a register. Reset puts it back to 0.
void CISPBESProcDrvTq11::SetWarpOverrideMode(std::uint32_t mode) { warpOverrideMode_ = mode; }
void CISPBESProcDrvTq11::SetGDCOpticalCenter(int, int, std::uint8_t) { ObsoleteLog(); }
void CISPBESProcDrvTq11::GDCLUTAccess(std::int16_t*, std::uint8_t, bool) { ObsoleteLog(); }

void CISPBESProcDrvTq11::ObsoleteLog() const {
  // Reported only from debug level 10 upwards; below that the obsolete calls do nothing at all.
  if (DbgLevel() >= kDbgObsolete) FFW_ERROR("Obsolete function, use SetGDCM3Buffer() instead");
}
