#include "camfirm/IspEngine/driver/Tq11/CISPRawScaleDrvTq11.h"

#include <cstring>

#include "camfirm/IspEngine/driver/Tq11/BlockTables.h"
#include "camfirm/bases/DefectRecords.h"
#include "camfirm/bases/PDAF/PDC.h"
#include "camfirm/common/math/Arithmetic.h"

namespace {

// Offsets from the scaler's base.
constexpr std::uint32_t kSourceSize = 0, kZeroBias = 4, kFirstPixel = 8, kSlinControl = 0x2C, kSlinOffsets = 0x38,
                        kFpnrControl = 0x6C;
constexpr std::uint32_t kPdpStage = 0xEC, kBlackLevelStage = 0x200;
constexpr std::uint32_t kControl = 0x288, kFocusControl = 0x28C, kStaticList = 0x294, kOutputList = 0x298,
                        kCoefficients = 0x29C, kLimits = 0x41C, kHighlightWeight = 0x444, kHighlightLimits = 0x468,
                        kDefectCounts = 0x478;
constexpr std::uint32_t kFpxFormat = 0x750, kFpcKernels = 0x75C, kFpcBlend = 0x8EC, kFpxNodes = 0x900,
                        kFpcLimit = 0x914, kFpcReserved = 0x930, kAfeBank = 0x944;
constexpr std::uint32_t kFhsControl = 0xA14, kFhsFilters = 0xA18, kFhsOutputWidth = 0xA68, kFhsStep = 0xA80;

constexpr RegisterField kBypass = FieldBit(0), kStaticListInUse = FieldBits(1, 2), kOutputInUse = FieldBit(3),
                        kDpcEnable = FieldBit(4), kFpcEnable = FieldBit(13);

// The merge unit serves both scalers and lies outside their blocks.
constexpr std::uint32_t kMergeControl = 0x5EC, kMergeStart = 0x5F0, kMergeEnd = 0x5F8;
constexpr std::uint32_t kMergeOn = 0x5D, kMergeOff = 0xF0;

// The tables of scaler 0; those of scaler 1 follow at a fixed distance.
constexpr std::uint32_t kSlinTable = 24, kFirstDpcTable = 29, kCrosstalkTable = 36, kFpcThresholdTable = 37,
                        kAfeNoiseTable = 38, kTableDistance = 16;

constexpr std::uint32_t LimitsWord(std::uint8_t high, std::uint8_t low, std::uint8_t middle) {
  return FieldBits(8, 11).Of(high) | FieldBits(0, 3).Of(low) | FieldBits(4, 7).Of(middle);
}

// A run of flags that moves from a parameter word into a register.
struct Move {
  RegisterField to;
  RegisterField from;
  std::uint32_t word;
};

void FlagsMove(const BlockRegisters& regs, std::uint32_t offset, std::initializer_list<Move> moves) {
  for (const Move& move : moves) regs.Set(offset, move.to, move.from.Get(move.word));
}

}  // namespace

CISPRawScaleDrvTq11::CISPRawScaleDrvTq11(const char* name, CObject* parent, CIspHWRegConfigTq11* image,
                                         std::uint32_t base)
    : CISPRawScaleDrv(name, parent),
      regs_(image, base),
      merge_(image),
      unit_(base == kBases[0] ? 0 : 1),
      pdp_(new CISPPDPDrvTq11("PDP", this, image, base + kPdpStage)),
      blackLevel_(new CISPGOCDrvTq11("BLC", this, image->RegisterWindow(base + kBlackLevelStage))) {
  Reset();
}

CISPRawScaleDrvTq11::~CISPRawScaleDrvTq11() {
  delete pdp_;
  delete blackLevel_;
}

template <typename T>
int CISPRawScaleDrvTq11::UnitTableAccess(std::uint32_t table, const T* data, std::uint32_t count, std::uint32_t segment,
                                         bool write) const {
  if (regs_.Base() != kBases[unit_]) return 0;
  return TableAccess(regs_, table + unit_ * kTableDistance, const_cast<T*>(data), count, write, segment);
}

int CISPRawScaleDrvTq11::Reset() {
  regs_.Set(kControl, FieldBits(3, 5), 7);
  BlockInit();
  return 0;
}

int CISPRawScaleDrvTq11::Standby(bool) { return 0; }
void CISPRawScaleDrvTq11::BlockInit() {}
CISPGOCDrv* CISPRawScaleDrvTq11::BLCDrvGet() { return blackLevel_; }

void CISPRawScaleDrvTq11::IOConfig(const sRawProcIOConfig* in, const sRawProcIOConfig*) {
  regs_.Set(kFirstPixel, FieldBits(0, 1), in->firstPixel);
  regs_.PairSet(kSourceSize, in->width, in->height);
}

void CISPRawScaleDrvTq11::SetSrcSize(std::uint32_t width, std::uint32_t height) {
  regs_.PairSet(kSourceSize, width, height);
  merge_.PairSet(kMergeEnd + 4 * unit_, width, height);
}

void CISPRawScaleDrvTq11::SetCropSrcSize(std::uint32_t, std::uint32_t) {}
void CISPRawScaleDrvTq11::CropConfig(bool, const sBTRect&) {}
void CISPRawScaleDrvTq11::MergeConfig(bool on, std::uint32_t x0, std::uint32_t y0, std::uint32_t x1, std::uint32_t y1) {
  if (on) {
    merge_.Set(kMergeStart + 4 * unit_, BlockRegisters::PairOf(x0, y0));
    merge_.Set(kMergeEnd + 4 * unit_, BlockRegisters::PairOf(x1, y1));
  }
  merge_.Set(kMergeControl, on ? kMergeOn : kMergeOff);
}

void CISPRawScaleDrvTq11::SLINBypass(bool bypass) { regs_.Set(kSlinControl, kBypass, bypass); }
void CISPRawScaleDrvTq11::SlinEnable(bool on) { SLINBypass(!on); }
void CISPRawScaleDrvTq11::FPNRBypass(bool bypass) { regs_.Set(kFpnrControl, kBypass, bypass); }
void CISPRawScaleDrvTq11::ZeroBiasSet(std::uint16_t bias) { regs_.Set(kZeroBias, BlockRegisters::kHalf, bias); }
void CISPRawScaleDrvTq11::SLinOffsetInSet(eColorChannel channel, std::int32_t offset) {
  regs_.Set(kSlinOffsets + 4 * channel, FieldBits(0, 16).Of(offset));
}
int CISPRawScaleDrvTq11::SLinMemAccess(eColorChannel channel, std::uint32_t* data, std::uint32_t, std::uint32_t count,
                                       bool write) {
  return UnitTableAccess(kSlinTable, data, count, SegmentOf(channel), write);
}

void CISPRawScaleDrvTq11::PDCBypass(bool bypass) { regs_.Set(kControl, kBypass, bypass); }
bool CISPRawScaleDrvTq11::IsPDCBypass() { return regs_.Get(kControl, kBypass); }
bool CISPRawScaleDrvTq11::IsFPCEnabled() { return regs_.Get(kControl, kFpcEnable) && !IsPDCBypass(); }
bool CISPRawScaleDrvTq11::IsDPCEnabled() { return regs_.Get(kControl, kDpcEnable) && !IsPDCBypass(); }
void CISPRawScaleDrvTq11::DPCDisable() {
  for (const std::uint8_t bit : {1, 4, 5, 9, 10, 11, 20}) regs_.Set(kControl, FieldBit(bit), 0);
}

void CISPRawScaleDrvTq11::DPCInputStaticTableConfig(std::uint32_t bytes) {
  if (bytes != 0) regs_.Set(kStaticList, FieldBits(2, 27), bytes >> 2);
  regs_.Set(kControl, kStaticListInUse, bytes != 0 ? 3 : 0);
}

void CISPRawScaleDrvTq11::DPCOutputConfig(std::uint32_t bytes) {
  if (bytes == 0) return regs_.Set(kControl, kOutputInUse, 0);
  DynamicDPCOutputConfig(true, bytes);
}

void CISPRawScaleDrvTq11::DynamicDPCOutputConfig(bool on, std::uint32_t bytes) {
  regs_.Set(kControl, kOutputInUse, on);
  regs_.Set(kOutputList, FieldBits(0, 24).Of(bytes));
}

void CISPRawScaleDrvTq11::DPCDefectivePixelCountGet(std::uint32_t* a, std::uint32_t* b, std::uint32_t* c,
                                                    std::uint32_t* d) {
  std::uint32_t* const counts[] = {a, b, c, d};
  for (std::uint32_t i = 0; i < 4; ++i) *counts[i] = regs_.Get(kDefectCounts + 4 * i, FieldBits(0, 23));
}

void CISPRawScaleDrvTq11::DPCConfig(const sRawProcDPCTq8Config* config) {
  const std::uint32_t flags = config->flags;
  FlagsMove(regs_, kControl,
            {{kBypass, FieldBit(0), flags},
             {FieldBits(2, 5), FieldBits(2, 5), flags},
             {FieldBits(6, 11), FieldBits(10, 15), flags},
             {FieldBits(19, 21), FieldBits(17, 19), flags}});
}

void CISPRawScaleDrvTq11::DPCConfigSettings(const sRawProcDPCTq8Settings* settings) {
  using Settings = sRawProcDPCTq8Settings;
  const Settings& s = *settings;
  for (std::uint32_t phase = 0; phase < kBayerPhases; ++phase) {
    std::uint32_t table = kFirstDpcTable;
    for (const Settings::Lut* lut : {&s.dynamic.offset, &s.dynamic.slope, &s.dynamic.noise, &s.despeckle.offset,
                                     &s.despeckle.slope, &s.despeckle.noise, &s.highlight})
      UnitTableAccess(table++, (*lut)[phase], Settings::kLutEntries, SegmentOf(phase));
    regs_.Set(kLimits + 4 * phase, LimitsWord(s.centerLimit[phase], s.cornerLimit[phase], s.edgeLimit[phase]));
    regs_.ArraySet(kCoefficients + 4 * Settings::kNeighbours * phase, s.coefficients[phase], Settings::kNeighbours,
                   FieldBits(0, 11));
  }
  for (std::uint32_t i = 0; i < 2; ++i)
    regs_.Set(kHighlightLimits + 4 * i,
              LimitsWord(s.highlightLimits[i][0], s.highlightLimits[i][1], s.highlightLimits[i][2]));
  regs_.Set(kHighlightWeight, static_cast<std::uint8_t>(s.highlightWeight));
}

void CISPRawScaleDrvTq11::PDCSetConfigFP(const PDAF::ISP::PDC& params) {
  const std::uint32_t fpx = params.fpx.control, fpc = params.fpc.control, afe = params.afe.control;
  FlagsMove(regs_, kControl,
            {{FieldBit(12), FieldBit(0), fpx},
             {kFpcEnable, FieldBit(1), fpc},
             {FieldBits(14, 15), FieldBits(1, 2), fpx},
             {FieldBits(16, 18), FieldBits(2, 4), fpc},
             {FieldBits(22, 25), FieldBits(5, 8), fpc}});
  FlagsMove(regs_, kFocusControl,
            {{FieldBits(0, 1), FieldBits(9, 10), fpc},
             {FieldBit(6), FieldBit(11), fpc},
             {FieldBits(9, 17), FieldBits(12, 20), fpc},
             {FieldBits(20, 21), FieldBits(21, 22), fpc},
             {FieldBits(22, 28), FieldBits(0, 6), afe}});
}

void CISPRawScaleDrvTq11::PDCSetFP(const PDAF::ISP::PDC& params) {
  const auto& [fpx, fpc, afe, noiseTable] = params;
  PDCSetConfigFP(params);
  UnitTableAccess(kCrosstalkTable, &fpx.xtalk[0][0][0], sizeof(fpx.xtalk) / 4, kWholeTable);
  for (std::uint32_t phase = 0; phase < kBayerPhases; ++phase)
    UnitTableAccess(kFpcThresholdTable, fpc.thresholds, std::size(fpc.thresholds), SegmentOf(phase));
  UnitTableAccess(kAfeNoiseTable, afe.invNoise, std::size(afe.invNoise), kWholeTable);

  const auto wordsSet = [this](std::uint32_t offset, std::initializer_list<std::uint32_t> words) {
    regs_.ArraySet(offset, words.begin(), words.size(), BlockRegisters::kWord);
  };
  regs_.Set(kFpxFormat, fpx.format);
  std::uint32_t offset = kFpcKernels;
  for (const std::uint32_t* kernel : {fpc.kernelG, fpc.kernelPass, fpc.kernelB, fpc.kernelGT}) {
    regs_.ArraySet(offset, kernel, fpc.kKernelTaps, BlockRegisters::kWord);
    offset += 4 * fpc.kKernelTaps;
  }
  wordsSet(kFpcBlend, {fpc.blend, fpc.blend, fpc.reserved0});
  wordsSet(kFpxNodes, {fpx.nodeStepX, fpx.nodeStepY, fpx.nodeOrigin});
  regs_.Set(kFpcLimit, fpc.limit);
  regs_.ArraySet(kFpcReserved, fpc.reserved1, std::size(fpc.reserved1), BlockRegisters::kWord);

  // The record has the registers between its control word and its table in the hardware's order.
  constexpr std::size_t kFirst = offsetof(PDAF::ISP::AFE, window0);
  std::uint32_t bank[(offsetof(PDAF::ISP::AFE, invNoise) - kFirst) / 4];
  std::memcpy(bank, reinterpret_cast<const char*>(&afe) + kFirst, sizeof(bank));
  regs_.ArraySet(kAfeBank, bank, std::size(bank), BlockRegisters::kWord);
}

void CISPRawScaleDrvTq11::PDPBypass(bool bypass) { pdp_->PDPBypass(bypass); }
bool CISPRawScaleDrvTq11::IsPDPBypass() { return pdp_->IsPDPBypass(); }
void CISPRawScaleDrvTq11::PDPSet(const PDAF::Sensor& sensor, const PDAF::ISP::PDP::Input& input) {
  pdp_->PDPSet(sensor, input);
}
void CISPRawScaleDrvTq11::PDPSetParams(const PDAF::ISP::PDP& params, int shiftX, int shiftY) {
  pdp_->PDPSetParams(params, shiftX, shiftY);
}
void CISPRawScaleDrvTq11::PDPSetBlackLevel(std::int16_t level) { pdp_->PDPSetBlackLevel(level); }

void CISPRawScaleDrvTq11::FHSBypass(bool bypass) { regs_.Set(kFhsControl, kBypass, bypass); }
void CISPRawScaleDrvTq11::FHSConfig(std::uint16_t inputWidth, std::uint16_t outputWidth) {
  constexpr std::uint16_t kFilter[] = {0x800, 0x800, 0xFC00, 0, 0};
  regs_.BitsSet(kFhsControl, {0, 4}, {0, 0});
  for (std::uint32_t phase = 0; phase < kBayerPhases; ++phase)
    regs_.ArraySet(kFhsFilters + 4 * std::size(kFilter) * phase, kFilter, std::size(kFilter));
  regs_.Set(kFhsOutputWidth, FieldBits(0, 12).Of(outputWidth));
  for (std::uint32_t offset = kFhsOutputWidth + 4; offset < kFhsStep; offset += 4) regs_.Set(offset, 0);
  regs_.Set(kFhsStep, QuotientNearest(std::uint32_t{inputWidth} << 16, outputWidth));
  regs_.Set(kFhsStep + 4, 0);
}
