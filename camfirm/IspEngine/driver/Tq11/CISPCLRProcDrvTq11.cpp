#include "camfirm/IspEngine/driver/Tq11/CISPCLRProcDrvTq11.h"

#include <cmath>

#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPGOCDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/ColorRegisters.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace ColorRegisters;

namespace {

constexpr char kLogSource[] = "IspEngine/driver/Tq11/CISPCLRProcDrvTq11";

constexpr BlockRegisters::Pair kLtmCorner = {FieldBits(0, 11), FieldBits(16, 28)};
constexpr BlockRegisters::Pair kGridCells = {FieldBits(0, 6), FieldBits(16, 22)};
constexpr std::uint32_t kAllComponents = 0;

constexpr BlockRegisters::Setting kDefaults[] = {
    {kLtmControl, 0x2C'AA02}, {kCcm.control, 1}, {kLceControl, 2},   {kHppControl, 0x4A3},     {kYshControl, 0x4C},
    {kYshRange, 0x6'0000},    {kCppControl, 1},  {kBHistControl, 1}, {kHdecControl, 0x1'0000}, {kTileControl, 0xF}};

// Until they are programmed, the stages pass the picture unchanged and convert it to full-range BT.601. Factors
// are 4.12.
constexpr std::int16_t kUnity = 4096;
constexpr std::int16_t kUnityGains[3] = {kUnity, kUnity, kUnity};
constexpr std::int16_t kIdentity[9] = {kUnity, 0, 0, 0, kUnity, 0, 0, 0, kUnity};
constexpr std::int16_t kToYCbCr[9] = {1225, 2404, 467, -691, -1357, 2048, 2048, -1715, -333};
constexpr std::int32_t kYCbCrOffsets[3] = {0, 0x8000, 0x8000};
constexpr std::uint32_t kFullScale[3] = {0xFFFF, 0xFFFF, 0xFFFF};
constexpr auto kLinearGamma = [] {
  std::array<std::uint16_t, 257> curve = {};
  for (std::uint32_t i = 0; i < curve.size(); ++i) curve[i] = Saturate<std::uint16_t>(i * 256);
  return curve;
}();

// 1 / interval with 32 fraction bits.
std::uint32_t Reciprocal(std::uint16_t interval) { return static_cast<std::uint32_t>(FixedRatio<32>(1, interval)); }

// Grid cells per pixel with 32 fraction bits; 0 for an empty or reversed span.
std::uint32_t GridStep(std::uint8_t cells, std::uint32_t from, std::uint32_t to) {
  const auto span = static_cast<std::int32_t>(to - from);
  return span > 0 ? static_cast<std::uint32_t>(FixedRatio<32>(cells, span)) : 0;
}

// Histograms cover whole groups of 4 x 4 pixels.
sBTRegion Inward(sBTRegion region) {
  return {(region.x0 + 3) & ~3u, (region.y0 + 3) & ~3u, region.x1 & ~3u, region.y1 & ~3u};
}

std::uint32_t ThumbnailControl(std::uint16_t index) {
  FFW_ASSERT(index < kThumbnails);
  return kThumbnailControl + 4 * index;
}

void SignedLevelsGet(const BlockRegisters& regs, std::uint32_t offset, std::int32_t levels[3]) {
  for (std::uint32_t i = 0; i < 3; ++i) levels[i] = SignExtend<kSignedLevel.width>(regs.Get(offset + 4 * i));
}

void GainsSet(const BlockRegisters& regs, const Stage& stage, const std::uint32_t gains[3]) {
  for (std::uint32_t i = 0; i < 3; ++i) regs.Set(stage.factors + 4 * i, BlockRegisters::kHalf, gains[i]);
}

void OffsetsSet(const BlockRegisters& regs, const Stage& stage, const std::int32_t before[3],
                const std::int32_t after[3]) {
  regs.ArraySet(stage.before, before, 3, kSignedLevel);
  regs.ArraySet(stage.after, after, 3, kSignedLevel);
}

void OffsetsGet(const BlockRegisters& regs, const Stage& stage, std::int32_t before[3], std::int32_t after[3]) {
  SignedLevelsGet(regs, stage.before, before);
  SignedLevelsGet(regs, stage.after, after);
}

void ClipsSet(const BlockRegisters& regs, const Stage& stage, const std::int32_t low[3], const std::uint32_t high[3]) {
  regs.ArraySet(stage.clips, low, 3, kSignedLevel);
  regs.ArraySet(stage.HighClips(), high, 3);
}

void ClipsGet(const BlockRegisters& regs, const Stage& stage, std::int32_t low[3], std::uint32_t high[3]) {
  SignedLevelsGet(regs, stage.clips, low);
  regs.ArrayGet(stage.HighClips(), high, 3);
}

void ClipCountsGet(const BlockRegisters& regs, const Stage& stage, std::uint32_t low[3], std::uint32_t high[3]) {
  regs.ArrayGet(stage.LowCounts(), low, 3, BlockRegisters::kWord);
  regs.ArrayGet(stage.HighCounts(), high, 3, BlockRegisters::kWord);
}

void DefaultsLoad(const BlockRegisters& regs) {
  regs.Clear(kFirst, kLast);
  regs.Clear(kSecondFirst, kSecondLast);
  regs.Set(kDefaults);
  for (const Stage& stage : {kGoc1, kGoc2}) regs.ArraySet(stage.factors, kUnityGains, 3);
  for (const Stage& stage : {kCcm, kWeightMix}) regs.ArraySet(stage.factors, kIdentity, 9);
  for (const Stage& stage : {kGoc1, kCcm, kGoc2, kCsc}) regs.ArraySet(stage.HighClips(), kFullScale, 3);
  regs.ArraySet(kCsc.factors, kToYCbCr, 9);
  regs.ArraySet(kCsc.after, kYCbCrOffsets, 3, kSignedLevel);
  regs.Image().AccessTable(kGammaTable, const_cast<std::uint16_t*>(kLinearGamma.data()), kLinearGamma.size(), 0,
                           kAllComponents, true);
}

}  // namespace

CISPCLRProcDrvTq11::CISPCLRProcDrvTq11(const char* name, CObject* parent, CIspHWRegConfigTq11* image)
    : CISPCLRProcDrv(name, parent), regs_(image) {
  new CISPGOCDrvTq11("GOC1", this, image->RegisterWindow(kGoc1.control));
  new CISPGOCDrvTq11("GOC2", this, image->RegisterWindow(kGoc2.control));
  Reset();
}

int CISPCLRProcDrvTq11::Reset() {
  DefaultsLoad(regs_);
  for (const RegisterField field : {kBypass, kLtmLocalCurves, kLtmFirstMatrix, kLtmHorizontalFilter, kLtmGlobalCurve})
    regs_.Set(kLtmControl, field, 0);
  YSHInit();
  SBMBypass(true);
  HPPBypass(true);
  return 0;
}

int CISPCLRProcDrvTq11::Standby(bool) { return 0; }

// The side-band mixer and the high-pass block

void CISPCLRProcDrvTq11::IOConfigSBM(std::uint32_t width, std::uint32_t height, std::uint32_t outWidth,
                                     std::uint32_t outHeight) {
  regs_.Set(kSourceSize, BlockRegisters::PairOf(width, height));
  regs_.Set(kMixerInputSize, BlockRegisters::PairOf(width, height));
  regs_.Set(kMixerOutputSize, BlockRegisters::PairOf(outWidth, outHeight));
}

void CISPCLRProcDrvTq11::BEConfig(bool a, bool b) { regs_.Set(kBackEndConfig, FieldBit(0).Of(b) | FieldBit(1).Of(a)); }
void CISPCLRProcDrvTq11::SBMBypass(bool bypass) { regs_.Set(kMixerControl, kBypass, bypass); }

void CISPCLRProcDrvTq11::SBMConfig() {
  static constexpr std::uint32_t kWeights[] = {1, 12, 22, 32};
  std::uint32_t reciprocals[] = {65536, 17476, 10082, 7085, 5461, 10486, 7282, 5578, 4520, 5699, 4599, 3855,
                                 3913,  3361,  2979,  7490, 5699, 4599,  3855, 4681, 3913, 3361, 3404, 2979,
                                 2675,  3972,  3404,  2979, 3013, 2675,  2427, 2703, 2427, 2222, 2048};
  regs_.Touch(kMixerControl);
  regs_.ArraySet(kMixerWeights, kWeights, std::size(kWeights));
  regs_.Set(kMixerWindow, FieldBits(0, 5), 0);
  regs_.Image().AccessTable(kMixerTable, reciprocals, std::size(reciprocals), 0, kAllComponents, true);
}

void CISPCLRProcDrvTq11::SBMwMixCSCOffsetSet(const std::int32_t before[3], const std::int32_t after[3]) {
  OffsetsSet(regs_, kWeightMix, before, after);
}
void CISPCLRProcDrvTq11::SBMwMixCSCCoefficientsSet(const std::int16_t matrix[9]) {
  regs_.ArraySet(kWeightMix.factors, matrix, 9);
}
int CISPCLRProcDrvTq11::SBMWMixMemAccess(std::uint16_t* data, std::uint16_t start, std::uint16_t count, bool write) {
  return regs_.Image().AccessTable(kMixerMixTable, data, count, start, kAllComponents, write);
}
void CISPCLRProcDrvTq11::HPPBypass(bool bypass) { regs_.Set(kHppControl, kEnable, !bypass); }

// The block forms its luma as tone mapping does, so it takes over those settings.
void CISPCLRProcDrvTq11::HPPConfig(std::uint8_t gridColumns, std::uint8_t gridRows, const sBTRegion* region,
                                   bool flag) {
  constexpr RegisterField kSettings = FieldBits(1, 12);
  constexpr std::uint32_t kAlwaysSet = 0xC0, kGridOrigin = 0x3FF'8000;
  const std::uint32_t settings = kAlwaysSet | FieldBit(4).Of(flag) | FieldBit(1).Of(regs_.Get(kLtmControl, kLtmMixOn)) |
                                 FieldBit(2).Of(regs_.Get(kLtmControl, kLtmSelMix)) |
                                 FieldBit(8).Of(regs_.Get(kLtmControl, kLtmLumaMode));
  regs_.Set(kHppControl, kSettings, kSettings.Get(settings));
  regs_.Set(kHppGridStep, GridStep(gridColumns, region->x0, region->x1));
  regs_.Set(kHppGridStep + 4, GridStep(gridRows, region->y0, region->y1));
  regs_.Set(kHppGridSize, BlockRegisters::PairOf(gridColumns, gridRows, kGridCells));
  regs_.Set(kHppGridOffset, kGridOrigin);
  regs_.Set(kHppGridOffset + 4, kGridOrigin);
  regs_.Set(kHppRegion, BlockRegisters::PairOf(region->x0, region->y0));
  regs_.Set(kHppRegion + 4, BlockRegisters::PairOf(region->x1, region->y1));
  regs_.Set(kMixerMixWindow, 0);
}

// Local tone mapping

void CISPCLRProcDrvTq11::LTMBypass(bool bypass) { regs_.Set(kLtmControl, kBypass, bypass); }
bool CISPCLRProcDrvTq11::IsLTMBypass() { return regs_.Get(kLtmControl, kBypass); }
void CISPCLRProcDrvTq11::LTCEnable(bool on) { regs_.Set(kLtmControl, kLtmLocalCurves, on); }
bool CISPCLRProcDrvTq11::IsLTCEnable() { return regs_.Get(kLtmControl, kLtmLocalCurves); }
void CISPCLRProcDrvTq11::LTMGTCEnable(bool on) { regs_.Set(kLtmControl, kLtmGlobalCurve, on); }
void CISPCLRProcDrvTq11::LTMCCMEnable(bool on) { regs_.Set(kLtmControl, kLtmMatrices, on ? kLtmMatrices.Max() : 0); }
void CISPCLRProcDrvTq11::LTMHorzFiltEnable(bool on) { regs_.Set(kLtmControl, kLtmHorizontalFilter, on); }
void CISPCLRProcDrvTq11::LTMPinWhiteEnable(bool) { regs_.Touch(kLtmControl); }
void CISPCLRProcDrvTq11::LTMwMixLUTEnable(bool on) { regs_.Set(kLtmControl, kLtmMixOn, on); }
void CISPCLRProcDrvTq11::LTMLumaShiftSet(std::uint8_t shift) { regs_.Set(kLtmControl, kLtmLumaShift, shift); }
void CISPCLRProcDrvTq11::LTMBorderReplicationEnable(bool on) { regs_.Set(kLtmBorder, kEnable, on); }
void CISPCLRProcDrvTq11::LTMLinFiltCoeffSet(const std::int16_t coefficients[3]) {
  regs_.ArraySet(kLtmFilter, coefficients, 3);
}
void CISPCLRProcDrvTq11::LTMCoeffAvgYSet(const std::int16_t weights[3]) {
  regs_.ArraySet(kLtmAverageWeights, weights, 3);
}
void CISPCLRProcDrvTq11::LTMCoeffAvgYGet(std::int16_t weights[3]) { regs_.ArrayGet(kLtmAverageWeights, weights, 3); }
void CISPCLRProcDrvTq11::LTMCoeffMaxYSet(const std::uint16_t weights[3]) {
  regs_.ArraySet(kLtmMaximumWeights, weights, 3);
}
void CISPCLRProcDrvTq11::LTMCoeffMaxYGet(std::uint16_t weights[3]) { regs_.ArrayGet(kLtmMaximumWeights, weights, 3); }
void CISPCLRProcDrvTq11::LTMRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  regs_.RegionSet(kLtmRegion, {x0, y0, x1, y1}, kLtmCorner);
}
void CISPCLRProcDrvTq11::LTMRegionGet(sBTRect* region) { *region = regs_.RegionGet(kLtmRegion, kLtmCorner); }
void CISPCLRProcDrvTq11::LTMGridSizeSet(std::uint32_t columns, std::uint32_t rows) {
  regs_.PairSet(kLtmGridSize, columns, rows, kGridCells);
}

void CISPCLRProcDrvTq11::LTMSelMixSet(eCLRProcLTMConfigSelMix mix) {
  if (mix <= kLtmSelMix.Max()) regs_.Set(kLtmControl, kLtmSelMix, mix);
}

void CISPCLRProcDrvTq11::LTMGridConfig(std::int32_t offsetX, std::int32_t offsetY, std::uint16_t intervalX,
                                       std::uint16_t intervalY) {
  constexpr RegisterField kOffset = FieldBits(0, 25);
  regs_.Set(kLtmGridOffset, kOffset, offsetX);
  regs_.Set(kLtmGridOffset + 4, kOffset, offsetY);
  regs_.Set(kLtmGridStep, Reciprocal(intervalX));
  regs_.Set(kLtmGridStep + 4, Reciprocal(intervalY));
}

void CISPCLRProcDrvTq11::LTMCompGainConfig(std::uint16_t intervalX, std::uint16_t intervalY) {
  regs_.Set(kLtmGainStep, Reciprocal(intervalX));
  regs_.Set(kLtmGainStep + 4, Reciprocal(intervalY));
}

void CISPCLRProcDrvTq11::BlendWeightWhiteLUTSet() {
  constexpr float kExponent = 1.4f;
  const std::uint32_t last = whiteBlendWeights_.size() - 1;
  for (std::uint32_t i = 0; i <= last; ++i)
    whiteBlendWeights_[i] = FloatToFixed<15, std::uint32_t>(std::pow(static_cast<float>(last - i) / last, kExponent));
}

int CISPCLRProcDrvTq11::CompGainMemAccess(std::uint16_t* data, std::uint16_t start, std::uint16_t count, bool write) {
  return regs_.Image().AccessTable(kLtmGainTable, data, count, start, kAllComponents, write);
}
int CISPCLRProcDrvTq11::WMixMemAccess(std::uint16_t* data, std::uint16_t start, std::uint16_t count, bool write) {
  return regs_.Image().AccessTable(kLtmMixTable, data, count, start, kAllComponents, write);
}

// Gains, matrices and curves

void CISPCLRProcDrvTq11::GOC1Bypass(bool bypass) { regs_.Set(kGoc1.control, kBypass, bypass); }
void CISPCLRProcDrvTq11::GOC1GainsSet(const std::uint32_t gains[3]) { GainsSet(regs_, kGoc1, gains); }
void CISPCLRProcDrvTq11::GOC1GainsGet(std::uint16_t gains[3]) { regs_.ArrayGet(kGoc1.factors, gains, 3); }
void CISPCLRProcDrvTq11::GOC1OffsetSet(const std::int32_t before[3], const std::int32_t after[3]) {
  OffsetsSet(regs_, kGoc1, before, after);
}
void CISPCLRProcDrvTq11::GOC1OffsetGet(std::int32_t before[3], std::int32_t after[3]) {
  OffsetsGet(regs_, kGoc1, before, after);
}
void CISPCLRProcDrvTq11::GOC1ClipSet(const std::int32_t low[3], const std::uint32_t high[3]) {
  ClipsSet(regs_, kGoc1, low, high);
}
void CISPCLRProcDrvTq11::GOC1ClipGet(std::int32_t low[3], std::uint32_t high[3]) { ClipsGet(regs_, kGoc1, low, high); }
void CISPCLRProcDrvTq11::GOC1ClipCountGet(std::uint32_t low[3], std::uint32_t high[3]) {
  ClipCountsGet(regs_, kGoc1, low, high);
}

void CISPCLRProcDrvTq11::CCMBypass(bool bypass) { regs_.Set(kCcm.control, kBypass, bypass); }
void CISPCLRProcDrvTq11::CCMCoefficientsSet(const std::int16_t matrix[9]) { regs_.ArraySet(kCcm.factors, matrix, 9); }
void CISPCLRProcDrvTq11::CCMCoefficientsGet(std::int16_t matrix[9]) { regs_.ArrayGet(kCcm.factors, matrix, 9); }
void CISPCLRProcDrvTq11::CCMOffsetSet(const std::int32_t before[3], const std::int32_t after[3]) {
  OffsetsSet(regs_, kCcm, before, after);
}
void CISPCLRProcDrvTq11::CCMOffsetGet(std::int32_t before[3], std::int32_t after[3]) {
  OffsetsGet(regs_, kCcm, before, after);
}
void CISPCLRProcDrvTq11::CCMClipSet(const std::int32_t low[3], const std::uint32_t high[3]) {
  ClipsSet(regs_, kCcm, low, high);
}
void CISPCLRProcDrvTq11::CCMClipGet(std::int32_t low[3], std::uint32_t high[3]) { ClipsGet(regs_, kCcm, low, high); }
void CISPCLRProcDrvTq11::CCMClipCountGet(std::uint32_t low[3], std::uint32_t high[3]) {
  ClipCountsGet(regs_, kCcm, low, high);
}

void CISPCLRProcDrvTq11::CLUTBypass(bool bypass) { regs_.Set(kClut.control, kBypass, bypass); }
void CISPCLRProcDrvTq11::CLutBypass(bool bypass) { CLUTBypass(bypass); }
bool CISPCLRProcDrvTq11::IsCLUTBypass() { return regs_.Get(kClut.control, kBypass); }
void CISPCLRProcDrvTq11::CLutConfig(bool a, bool b) { regs_.BitsSet(kClut.control, {8, 4}, {a, b}); }
void CISPCLRProcDrvTq11::CLutOffsetSet(const std::int32_t before[3], const std::int32_t after[3]) {
  OffsetsSet(regs_, kClut, before, after);
}
int CISPCLRProcDrvTq11::CLutMemAccess(std::uint16_t* data, std::uint16_t start, std::uint16_t count,
                                      eClrProcCLUT_CLUTMemConfig_Component component, bool write) {
  return regs_.Image().AccessTable(kClutTable, data, count, start, component, write);
}
int CISPCLRProcDrvTq11::CLutPreGammaAccess(std::uint16_t* data, std::uint16_t start, std::uint16_t count,
                                           eClrProcCLUT_PreGammaMemConfig_Component component, bool write) {
  return regs_.Image().AccessTable(kClutPreGammaTable, data, count, start, component, write);
}

void CISPCLRProcDrvTq11::GOC2Bypass(bool bypass) { regs_.Set(kGoc2.control, kBypass, bypass); }
void CISPCLRProcDrvTq11::GOC2GainsSet(const std::uint32_t gains[3]) { GainsSet(regs_, kGoc2, gains); }
void CISPCLRProcDrvTq11::GOC2GainsGet(std::uint16_t gains[3]) { regs_.ArrayGet(kGoc2.factors, gains, 3); }
void CISPCLRProcDrvTq11::GOC2OffsetSet(const std::int32_t before[3], const std::int32_t after[3]) {
  OffsetsSet(regs_, kGoc2, before, after);
}
void CISPCLRProcDrvTq11::GOC2OffsetGet(std::int32_t before[3], std::int32_t after[3]) {
  OffsetsGet(regs_, kGoc2, before, after);
}
void CISPCLRProcDrvTq11::GOC2ClipSet(const std::int32_t low[3], const std::uint32_t high[3]) {
  ClipsSet(regs_, kGoc2, low, high);
}
void CISPCLRProcDrvTq11::GOC2ClipGet(std::int32_t low[3], std::uint32_t high[3]) { ClipsGet(regs_, kGoc2, low, high); }
void CISPCLRProcDrvTq11::GOC2ClipCountGet(std::uint32_t low[3], std::uint32_t high[3]) {
  ClipCountsGet(regs_, kGoc2, low, high);
}

void CISPCLRProcDrvTq11::GammaBypass(bool bypass) { regs_.Set(kGammaControl, kBypass, bypass); }
bool CISPCLRProcDrvTq11::IsGammaBypass() { return regs_.Get(kGammaControl, kBypass); }
int CISPCLRProcDrvTq11::GammaMemAccess(std::uint16_t* data, std::uint16_t start, std::uint16_t component,
                                       std::uint16_t count, bool write) {
  return regs_.Image().AccessTable(kGammaTable, data, count, start, component, write);
}

void CISPCLRProcDrvTq11::CSCBypass(bool bypass) { regs_.Set(kCsc.control, kBypass, bypass); }
void CISPCLRProcDrvTq11::CSCCoefficientsSet(const std::int16_t matrix[9]) { regs_.ArraySet(kCsc.factors, matrix, 9); }
void CISPCLRProcDrvTq11::CSCCoefficientsGet(std::int16_t matrix[9]) { regs_.ArrayGet(kCsc.factors, matrix, 9); }
void CISPCLRProcDrvTq11::CSCOffsetSet(const std::int32_t before[3], const std::int32_t after[3]) {
  OffsetsSet(regs_, kCsc, before, after);
}
void CISPCLRProcDrvTq11::CSCOffsetGet(std::int32_t before[3], std::int32_t after[3]) {
  OffsetsGet(regs_, kCsc, before, after);
}
void CISPCLRProcDrvTq11::CSCClipSet(const std::int32_t low[3], const std::uint32_t high[3]) {
  ClipsSet(regs_, kCsc, low, high);
}
void CISPCLRProcDrvTq11::CSCClipGet(std::int32_t low[3], std::uint32_t high[3]) { ClipsGet(regs_, kCsc, low, high); }
void CISPCLRProcDrvTq11::CSCClipCountGet(std::uint32_t low[3], std::uint32_t high[3]) {
  ClipCountsGet(regs_, kCsc, low, high);
}

// The output stages

void CISPCLRProcDrvTq11::CPPBypass(bool bypass) { regs_.Set(kCppControl, kBypass, bypass); }
void CISPCLRProcDrvTq11::CPPHueSatLutEnable(bool on) { regs_.Set(kCppControl, kCppHueSaturation, on); }
void CISPCLRProcDrvTq11::HDECBypass(bool bypass) { regs_.Set(kHdecControl, kBypass, bypass); }
void CISPCLRProcDrvTq11::TileConfig(std::uint32_t mode, bool flag) {
  regs_.BitsSet(kTileControl, {1, 2}, {(mode & 1) != 0, flag});
}

void CISPCLRProcDrvTq11::TileSizeSet(std::uint32_t lines, std::uint32_t parameter) {
  regs_.Set(kTileLines, lines);
  regs_.Set(kTileParameter, parameter);
}

void CISPCLRProcDrvTq11::TileBypass(bool bypass) {
  regs_.Set(kTileSelect, FieldBits(4, 5), !bypass);
  regs_.Set(kTileControl, kBypass, bypass);
}

// Histograms and thumbnails

void CISPCLRProcDrvTq11::HistBypass(bool bypass) { regs_.Set(kHistControl, kBypass, bypass); }
bool CISPCLRProcDrvTq11::IsHistBypass() { return regs_.Get(kHistControl, kBypass); }
void CISPCLRProcDrvTq11::HistConfig(eCLRProcHistLocation) { regs_.Touch(kHistControl); }
void CISPCLRProcDrvTq11::HistRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  regs_.RegionSet(kHistRegion, Inward({x0, y0, x1, y1}));
}
void CISPCLRProcDrvTq11::HistRegionGet(sBTRect* region) { *region = regs_.RegionGet(kHistRegion); }
int CISPCLRProcDrvTq11::HistMemAccess(std::uint32_t* data, std::uint16_t start, std::uint16_t count) {
  return regs_.Image().AccessTable(kHistTable, data, count, start, kAllComponents, false);
}

void CISPCLRProcDrvTq11::HistScaleOffsetSet(const std::uint32_t scales[3], const std::int32_t offsets[3]) {
  for (std::uint32_t i = 0; i < 3; ++i) {
    regs_.Set(kHistOffsets + 4 * i, kSignedLevel, offsets[i]);
    regs_.Set(kHistScales + 4 * i, kScale, scales[i]);
  }
}

void CISPCLRProcDrvTq11::HistScaleOffsetGet(std::uint32_t scales[3], std::int32_t offsets[3]) {
  regs_.ArrayGet(kHistScales, scales, 3, kScale);
  SignedLevelsGet(regs_, kHistOffsets, offsets);
}

void CISPCLRProcDrvTq11::BHistBypass(bool bypass) { regs_.Set(kBHistControl, kBypass, bypass); }
void CISPCLRProcDrvTq11::BHistRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  regs_.RegionSet(kBHistRegion, Inward({x0, y0, x1, y1}));
}
void CISPCLRProcDrvTq11::BHistRegionGet(sBTRect* region) { *region = regs_.RegionGet(kBHistRegion); }
int CISPCLRProcDrvTq11::BHistMemAccess(std::uint32_t* data, std::uint16_t start, std::uint16_t count) {
  return regs_.Image().AccessTable(kBHistTable, data, count, start, kAllComponents, false);
}

void CISPCLRProcDrvTq11::GlobalHistogramEnable(bool on) { regs_.Set(kGlobalHistControl, kEnable, on); }
void CISPCLRProcDrvTq11::GlobalHistRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  regs_.RegionSet(kGlobalHistRegion, {x0, y0, x1, y1});
}
void CISPCLRProcDrvTq11::GlobalHistRegionGet(sBTRect* region) { *region = regs_.RegionGet(kGlobalHistRegion); }

void CISPCLRProcDrvTq11::GlobalHistogramOffsetScaleSet(const std::uint16_t offsets[4], const std::uint16_t scales[4]) {
  regs_.ArraySet(kGlobalHistOffsets, offsets, 4);
  regs_.ArraySet(kGlobalHistScales, scales, 4);
}

void CISPCLRProcDrvTq11::ThumbnailEnable(std::uint16_t index, bool on) {
  regs_.Set(ThumbnailControl(index), kEnable, on);
}
void CISPCLRProcDrvTq11::ThumbnailRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  regs_.RegionSet(kThumbnailRegion, {x0, y0, x1, y1});
}
void CISPCLRProcDrvTq11::ThumbnailRegionGet(sBTRect* region) { *region = regs_.RegionGet(kThumbnailRegion); }
void CISPCLRProcDrvTq11::ThumbnailDownsampleFactorSet(std::uint16_t factorX, std::uint16_t factorY) {
  regs_.DownsampleSet(kThumbnailDownsample, factorX, factorY, 32);
}

void CISPCLRProcDrvTq11::ThumbnailConfig(std::uint16_t index, eCLRProcHITHThumbnailGenSel generator,
                                         eCLRProcHITHThumbnailInputSel input) {
  regs_.Set(ThumbnailControl(index), kThumbnailGenerator, generator);
  regs_.Set(ThumbnailControl(index), kInputSelect, input);
}

void CISPCLRProcDrvTq11::LocalHistogramEnable(bool on) { regs_.Set(kLocalHistControl, kEnable, on); }
void CISPCLRProcDrvTq11::LocalHistogramConfig(eCLRProcHITHLocalHistInputSel input) {
  regs_.Set(kLocalHistControl, kInputSelect, input);
}
void CISPCLRProcDrvTq11::LocalHistogramShiftSet(std::uint8_t shift) {
  regs_.Set(kLocalHistControl, kLocalHistShift, shift);
}
void CISPCLRProcDrvTq11::LocalHistRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  regs_.RegionSet(kLocalHistRegion, {x0, y0, x1, y1});
}
void CISPCLRProcDrvTq11::LocalHistRegionGet(sBTRect* region) { *region = regs_.RegionGet(kLocalHistRegion); }
void CISPCLRProcDrvTq11::LocalHistogramBlockSizeSet(std::uint16_t width, std::uint16_t height) {
  LocalHistogramBlockSizeSet(width, height, width, height);
}

void CISPCLRProcDrvTq11::LocalHistogramBlockSizeSet(std::uint16_t width, std::uint16_t height, std::uint16_t strideX,
                                                    std::uint16_t strideY) {
  regs_.PairSet(kLocalHistBlock, width, height);
  regs_.Set(kLocalHistStride, BlockRegisters::PairOf(strideX, strideY));
}

void CISPCLRProcDrvTq11::LocalHistogramOffsetScaleSet(std::uint16_t offset, std::uint16_t scale) {
  regs_.Set(kLocalHistOffset, BlockRegisters::kHalf, offset);
  regs_.Set(kLocalHistScale, kScale, scale);
}

void CISPCLRProcDrvTq11::LocalHistogramOffsetScaleGet(std::uint16_t* offset, std::uint16_t* scale) {
  regs_.ArrayGet(kLocalHistOffset, offset, 1);
  regs_.ArrayGet(kLocalHistScale, scale, 1);
}
