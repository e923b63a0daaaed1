/*
 * Runs the raw pipeline by forwarding scaler work to one of two raw scaler objects and writing the
 * demosaic, colour and side-band registers directly through regs_. Construction builds the
 * scalers, the white balance gains and the shading stage, then calls Reset, which clears
 * registers, restores unity gains and finishes with BlockInit. Sizes and the first pixel type are
 * repeated in several blocks, so the geometry methods write one value to more than one place.
 * Demosaic calls depend on order, because DemosaicInit rewrites most of the control word.
 */
#include "camfirm/IspEngine/driver/Tq11/CISPRawProcDrvTq11.h"

#include <algorithm>

#include "camfirm/IspEngine/driver/Tq11/BlockTables.h"
#include "camfirm/IspEngine/driver/Tq11/CISPLSCDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/RawRegisters.h"

using namespace RawRegisters;

namespace {

// 1.0 with 12 fraction bits.
constexpr std::uint16_t kUnity = 4096;
constexpr std::uint32_t kScalerLastRegister = 0xA84;
constexpr std::uint32_t kGnuEntries = 17;
constexpr RegisterField kGnuValueField = FieldBits(0, 17);
// One field per table. The first is 11 bits wide, enough for the 1024 that ends the curve in
// DemosaicGainAdaptiveSet.
constexpr RegisterField kGnuFields[] = {FieldBits(0, 10), BlockRegisters::kHalf, BlockRegisters::kHalf};

// Makes a gain stage neutral: unity gain and clip limits that span the full 16-bit range, for each
// Bayer phase.
void PassThrough(CISPGOCDrv& stage) {
  for (std::uint32_t phase = 0; phase < kBayerPhases; ++phase) {
    stage.GainSet(static_cast<eColorChannel>(phase), kUnity);
    stage.ClipsSet(static_cast<eColorChannel>(phase), 0, 0xFFFF);
  }
}

}  // namespace

CISPRawProcDrvTq11::CISPRawProcDrvTq11(const char* name, CObject* parent, CIspHWRegConfigTq11* image)
    : CISPRawProcDrv(name, parent),
      regs_(image),
      scalers_{new CISPRawScaleDrvTq11("RSCL0", this, image, CISPRawScaleDrvTq11::kBases[0]),
               new CISPRawScaleDrvTq11("RSCL1", this, image, CISPRawScaleDrvTq11::kBases[1])} {
  whiteBalance_ = new CISPGOCDrvTq11("WBG", this, image->RegisterWindow(kWhiteBalanceStage));
  shading_ = new CISPLSCDrvTq11("LSC", this, image->RegisterWindow(kShadingStage));
  // Must stay last, since Reset dereferences both scalers, the white balance and the shading
  // stage.
  Reset();
}

CISPRawProcDrvTq11::~CISPRawProcDrvTq11() {
  // The list converts the four different pointer types to their common base, so one loop can
  // delete them. A part added in the constructor has to be added here too.
  for (CObject* part : std::initializer_list<CObject*>{scalers_[0], scalers_[1], whiteBalance_, shading_}) delete part;
}

// The registers default to 0, except that the gain stages pass the picture unchanged.
int CISPRawProcDrvTq11::Reset() {
  // Clearing comes before the PassThrough calls, so that the unity gains written later are not
  // wiped again.
  for (const std::uint32_t base : CISPRawScaleDrvTq11::kBases) regs_.Clear(base, base + kScalerLastRegister);
  regs_.Clear(kBayerBase, kHrScalePerRatio);
  regs_.Clear(kRgbBase, kSbsLast);
  PassThrough(*whiteBalance_);
  for (CISPRawScaleDrvTq11* scaler : scalers_) {
    PassThrough(*scaler->BLCDrvGet());
    scaler->Reset();
  }
  shading_->Enable(false);
  // Makes the stored radial gains neutral until they are replaced. The kernel, the inverse noise
  // and the rest of rnf_ keep their old values across a Reset.
  std::ranges::fill(rnf_.radialGains, kUnity);
  // Runs after the scaler resets because it switches off parts of scaler 1, and a later reset
  // could undo that.
  BlockInit();
  return 0;
}

void CISPRawProcDrvTq11::BlockInit() {
  RNFBypassThresholdSet(0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF);
  FsclBlockInit();
  // Scaler 1 starts with linearisation, black level and PDC off. Scaler 0 is not touched here and
  // stays as its own reset left it.
  Scaler(1).SLINBypass(true);
  BLCGet(1)->Enable(false);
  Scaler(1).PDCBypass(true);
  regs_.Set(kMbnrOptions, FieldBits(0, 6), 0);
  regs_.Set(kMbnrRadial, FieldBits(0, 8), 0);
}

int CISPRawProcDrvTq11::Standby(bool) { return 0; }
CISPGOCDrv* CISPRawProcDrvTq11::BLCGet(std::uint32_t unit) { return Scaler(unit).BLCDrvGet(); }
CISPRawScaleDrv* CISPRawProcDrvTq11::RawScaleGet(std::uint32_t unit) { return &Scaler(unit); }

// The field sits at the same distance from the start of each of the four blocks, so they can be
// kept in agreement with one loop.
void CISPRawProcDrvTq11::SetFirstPixel(eFEFirstPixelType first) {
  for (const std::uint32_t base :
       {CISPRawScaleDrvTq11::kBases[0], CISPRawScaleDrvTq11::kBases[1], kBayerBase, kRgbBase})
    regs_.Set(base + kFirstPixel, FieldBits(0, 1), first);
}

void CISPRawProcDrvTq11::IOConfig(const sRawProcIOConfig* in, const sRawProcIOConfig* out) {
  for (CISPRawScaleDrvTq11* scaler : scalers_) scaler->IOConfig(in, out);
  // Here the input's first pixel type goes to the RGB block; the Bayer block keeps the one from
  // SetFirstPixel.
  regs_.Set(kRgbBase + kFirstPixel, FieldBits(0, 1), in->firstPixel);
  regs_.PairSet(kFsclOutputSize, out->width, out->height);
}

void CISPRawProcDrvTq11::SrcFrameSizeSet(std::uint16_t scalerWidth, std::uint16_t scalerHeight, std::uint16_t width,
                                         std::uint16_t height, std::uint32_t unit) {
  Scaler(unit).SetSrcSize(scalerWidth, scalerHeight);
  Scaler(unit).SetCropSrcSize(scalerWidth, scalerHeight);
  // The size register is the first of each block. These two blocks are shared by the scalers, so
  // calling this for both units leaves the picture size of the last call.
  for (const std::uint32_t base : {kBayerBase, kRgbBase}) regs_.PairSet(base, width, height);
}

void CISPRawProcDrvTq11::DualRsclMergeConfig(bool on, const sDualRsclMergeConfigInfo* merge) {
  for (std::uint32_t unit = 0; unit < std::size(scalers_); ++unit) {
    // When merging is off, the info pointer is not read and may be null, and both units get the
    // same fixed rectangle. When on, it must hold a start and an end for each unit.
    if (on)
      Scaler(unit).MergeConfig(true, merge->start[unit].x, merge->start[unit].y, merge->end[unit].x,
                               merge->end[unit].y);
    else
      Scaler(unit).MergeConfig(false, 0, 640, 640, 480);
  }
}

// This call and the others below that take no unit act on scaler 0. Scaler 1 is reached through
// RawScaleGet or the calls with a unit.
void CISPRawProcDrvTq11::SLINBypass(bool bypass) { Scaler(0).SLINBypass(bypass); }
void CISPRawProcDrvTq11::SlinEnable(bool on) { Scaler(0).SlinEnable(on); }
int CISPRawProcDrvTq11::SLinMemAccess(eColorChannel channel, std::uint32_t* data, std::uint32_t start,
                                      std::uint32_t count, bool write) {
  return Scaler(0).SLinMemAccess(channel, data, start, count, write);
}
void CISPRawProcDrvTq11::SLinOffsetInSet(eColorChannel channel, std::int32_t offset) {
  Scaler(0).SLinOffsetInSet(channel, offset);
}
void CISPRawProcDrvTq11::FPNRBypass(bool bypass) { Scaler(0).FPNRBypass(bypass); }
void CISPRawProcDrvTq11::ZeroBiasSet(std::uint16_t bias) { Scaler(0).ZeroBiasSet(bias); }
void CISPRawProcDrvTq11::PDCBypass(bool bypass, std::uint32_t unit) { Scaler(unit).PDCBypass(bypass); }
bool CISPRawProcDrvTq11::IsFPCEnabled(std::uint32_t unit) { return Scaler(unit).IsFPCEnabled(); }
// Reports scaler 0 only, although PDCBypass can set either scaler.
bool CISPRawProcDrvTq11::IsPDCBypass() { return Scaler(0).IsPDCBypass(); }
bool CISPRawProcDrvTq11::IsDPCEnabled() { return Scaler(0).IsDPCEnabled(); }
void CISPRawProcDrvTq11::DPCDisable() { Scaler(0).DPCDisable(); }
void CISPRawProcDrvTq11::DPCInputStaticTableConfig(std::uint32_t bytes) { Scaler(0).DPCInputStaticTableConfig(bytes); }
void CISPRawProcDrvTq11::DPCOutputConfig(std::uint32_t bytes) { Scaler(0).DPCOutputConfig(bytes); }
void CISPRawProcDrvTq11::DynamicDPCOutputConfig(bool on, std::uint32_t bytes) {
  Scaler(0).DynamicDPCOutputConfig(on, bytes);
}
void CISPRawProcDrvTq11::DPCDefectivePixelCountGet(std::uint32_t* a, std::uint32_t* b, std::uint32_t* c,
                                                   std::uint32_t* d) {
  Scaler(0).DPCDefectivePixelCountGet(a, b, c, d);
}
void CISPRawProcDrvTq11::DPCConfigSettings(const sRawProcDPCTq8Settings* settings) {
  Scaler(0).DPCConfigSettings(settings);
}
void CISPRawProcDrvTq11::DPCConfig(const sRawProcDPCTq8Config* config) { Scaler(0).DPCConfig(config); }
void CISPRawProcDrvTq11::PDCSetFP(const PDAF::ISP::PDC& params) { Scaler(0).PDCSetFP(params); }
void CISPRawProcDrvTq11::PDCSetConfigFP(const PDAF::ISP::PDC& params) { Scaler(0).PDCSetConfigFP(params); }
void CISPRawProcDrvTq11::PDPBypass(bool bypass, std::uint32_t unit) { Scaler(unit).PDPBypass(bypass); }
bool CISPRawProcDrvTq11::IsPDPBypass(std::uint32_t unit) { return Scaler(unit).IsPDPBypass(); }
void CISPRawProcDrvTq11::PDPSet(const PDAF::Sensor& sensor, const PDAF::ISP::PDP::Input& input) {
  Scaler(0).PDPSet(sensor, input);
}
void CISPRawProcDrvTq11::PDPSetParams(const PDAF::ISP::PDP& params, int shiftX, int shiftY) {
  Scaler(0).PDPSetParams(params, shiftX, shiftY);
}
void CISPRawProcDrvTq11::PDPSetBlackLevel(std::int16_t level) { Scaler(0).PDPSetBlackLevel(level); }
void CISPRawProcDrvTq11::FHSBypass(bool bypass, std::uint32_t unit) { Scaler(unit).FHSBypass(bypass); }
void CISPRawProcDrvTq11::FHSConfig(std::uint16_t inputWidth, std::uint16_t outputWidth, std::uint32_t unit) {
  Scaler(unit).FHSConfig(inputWidth, outputWidth);
}

void CISPRawProcDrvTq11::DemosaicBypass(bool bypass) { regs_.Set(kDemosaicControl, kBypass, bypass); }
// DemosaicInit clears this bit, so select the input after it.
void CISPRawProcDrvTq11::DemosaicSetInputSel(std::uint8_t input) { regs_.Set(kDemosaicControl, FieldBit(16), input); }
void CISPRawProcDrvTq11::DemosaicRadiusScaleSet(std::uint16_t scale) {
  regs_.Set(kDemosaicRadial, FieldBits(8, 10), scale);
}
void CISPRawProcDrvTq11::DemosaicOptCenterSet(std::uint16_t x, std::uint16_t y) {
  regs_.PairSet(kDemosaicCenter, x, y, kCenter);
}
void CISPRawProcDrvTq11::DemosaicRadialGainsSet(const std::uint16_t gains[257]) {
  TableWrite(regs_, kDemosaicRadialTable, gains, kRadialGains);
}
void CISPRawProcDrvTq11::DemosaicInit() {
  constexpr std::uint32_t kLimits[] = {0x8000'8000, 0xC0, 0xFF40, 0x0404'0010, 0x0080'0080};
  // Keeps bit 1, bit 22 and the top byte, sets bits 8 to 15 and clears the rest. For example,
  // 0x0041'0003 becomes 0x0040'FF02. Bit 22 is kept because DemosaicGNUMode2Config owns it.
  regs_.Set(kDemosaicControl, (regs_.Get(kDemosaicControl) & 0xFF40'0002) | 0xFF00);
  // The two field writes skip bits 8 to 10, so the scale from DemosaicRadiusScaleSet is preserved.
  regs_.Set(kDemosaicRadial, FieldBit(11), 0);
  regs_.Set(kDemosaicRadial, FieldBits(0, 7), 0xFF);
  regs_.ArraySet(kDemosaicLimits, kLimits, std::size(kLimits), BlockRegisters::kWord);
}

void CISPRawProcDrvTq11::DemosaicGNUMode2Config(const sRGBProcGNUMode2Settings* settings) {
  regs_.Set(kGnuValue, kGnuValueField, settings->value);
  for (std::uint32_t table = 0; table < std::size(kGnuFields); ++table)
    for (std::uint32_t i = 0; i < kGnuEntries; ++i)
      regs_.Set(kGnuTables + 4 * (kGnuEntries * table + i), kGnuFields[table], settings->tables[table][i]);
  // Moves bit 19 of the flags to bit 22 of the control register: flags of 0x8'0000 set it, flags
  // of 0 clear it.
  regs_.Set(kDemosaicControl, FieldBit(22), FieldBit(19).Get(settings->flags));
}

void CISPRawProcDrvTq11::DemosaicGetSettings(sRGBProcDemosaicRegSettings* settings) {
  // Reads back the value and the three tables but not the flags, so that member of the caller's
  // struct stays as it was.
  settings->value = regs_.Get(kGnuValue, kGnuValueField);
  for (std::uint32_t table = 0; table < std::size(kGnuFields); ++table)
    regs_.ArrayGet(kGnuTables + 4 * kGnuEntries * table, settings->tables[table], kGnuEntries, kGnuFields[table]);
}

void CISPRawProcDrvTq11::DemosaicGainAdaptiveSet() {
  // The first table is an S-shaped curve, symmetric about 512: entries the same distance from both
  // ends add up to 1024, as 23 and 1001 do. The other two tables are zero, and the zero flags
  // clear bit 22.
  constexpr sRGBProcGNUMode2Settings kSettings = {
      0, {{0, 23, 64, 118, 179, 279, 404, 486, 512, 538, 620, 745, 845, 906, 960, 1001, 1024}}, 0};
  DemosaicGNUMode2Config(&kSettings);
  // Stops short of kDemosaicLimits, so the limits written by DemosaicInit survive.
  for (std::uint32_t offset = kDemosaicNoise; offset < kDemosaicLimits; offset += 4) regs_.Set(offset, 0);
}

void CISPRawProcDrvTq11::DemosaicNoiseStdGet(std::uint32_t deviations[3], std::uint16_t mantissas[3],
                                             std::uint8_t exponents[3]) {
  regs_.ArrayGet(kDemosaicNoise, deviations, 3, BlockRegisters::kWord);
  regs_.ArrayGet(kDemosaicInverseNoise, mantissas, 3);
  // Exponents share their registers with the mantissas: 0x0003'8000 yields mantissa 0x8000 and
  // exponent 3.
  regs_.ArrayGet(kDemosaicInverseNoise, exponents, 3, FieldBits(16, 19));
}

void CISPRawProcDrvTq11::CSCBypass(bool bypass) { regs_.Set(kCscControl, kBypass, bypass); }
// There is one conversion behind both names, so this and CSCBypass override each other.
void CISPRawProcDrvTq11::CSC2Bypass(bool bypass) { CSCBypass(bypass); }
void CISPRawProcDrvTq11::GammaBypass(bool bypass) { regs_.Set(kGammaControl, kBypass, bypass); }
void CISPRawProcDrvTq11::CSCCoefficientsSet(const std::int16_t matrix[9]) { regs_.ArraySet(kCscMatrix, matrix, 9); }
// Returns the matrix last written by CSCCoefficientsSet, since both use the same registers.
void CISPRawProcDrvTq11::RsmProcCSC2Get(std::int16_t matrix[9]) { regs_.ArrayGet(kCscMatrix, matrix, 9); }

// The stage and its input have separate bypass bits, which are switched together so that they
// never disagree through this call.
void CISPRawProcDrvTq11::SBSBypass(bool bypass) {
  regs_.Set(kSbsControl, kBypass, bypass);
  regs_.Set(kSbsInputControl, kBypass, bypass);
}

void CISPRawProcDrvTq11::SBSSetup(bool flag) {
  constexpr std::uint16_t kSegments[] = {1, 12, 22, 32};
  // Entries are 65536 divided by a width and rounded. The widths are built from the segment
  // values: 65536 / 12 = 5461, 65536 / 22 = 2979 and 65536 / 32 = 2048. The first five step evenly
  // from 1 to 12 by 2.75, so the second is 65536 / 3.75 = 17476. Changing kSegments therefore
  // means recomputing this table.
  static constexpr std::uint32_t kReciprocals[] = {
      65536, 17476, 10082, 7085, 5461, 10486, 7282, 5578, 4520, 5699, 4599, 3855, 3913, 3361, 2979, 7490, 5699, 4599,
      3855,  4681,  3913,  3361, 3404, 2979,  2675, 3972, 3404, 2979, 3013, 2675, 2427, 2703, 2427, 2222, 2048};
  // Setup also switches the stage on. A caller that wants it configured but idle must bypass it
  // afterwards.
  SBSBypass(false);
  regs_.Set(kSbsControl, FieldBit(1), flag);
  regs_.Set(kSbsWeights, 0x02AB'0555);
  regs_.Set(kSbsWeights + 4, BlockRegisters::kHalf, 0x155);
  regs_.ArraySet(kSbsSegments, kSegments, std::size(kSegments));
  regs_.Set(kSbsLast, FieldBits(0, 5), 0);
  TableWrite(regs_, kSbsTable, kReciprocals, std::size(kReciprocals));
}
