// The full-resolution scaler.

#include <algorithm>
#include <cmath>

#include "camfirm/IspEngine/driver/Tq11/BlockTables.h"
#include "camfirm/IspEngine/driver/Tq11/CISPRawProcDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/RawRegisters.h"
#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/common/AlgoMisc/AlgoMiscTq11.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/service/CTuningParamService.h"

using namespace RawRegisters;

namespace {

constexpr RegisterField kMode = FieldBits(1, 2), kByte = FieldBits(0, 7);
constexpr std::uint32_t kTaps = 48, kCurveEntries = 129, kOriEntries = 32;
constexpr std::uint32_t kMaxRatio = 4 << 16;

template <typename T>
int CurveAccess(const BlockRegisters& regs, Table table, T* data, std::uint32_t shiftRegister, std::uint16_t shift,
                bool write) {
  const int result = TableAccess(regs, table, data, kCurveEntries, write);
  regs.Set(shiftRegister, FieldBits(0, 2), shift);
  return result;
}

}  // namespace

void CISPRawProcDrvTq11::FSCLBypass(bool bypass) { regs_.Set(kFsclControl, kBypass, bypass); }
void CISPRawProcDrvTq11::FSCLModeSet(eFSCLMode mode) { regs_.Set(kFsclControl, kMode, mode); }
void CISPRawProcDrvTq11::FSCLChromaSuppressEnable(bool on) { regs_.Set(kFsclControl, FieldBit(3), on); }
void CISPRawProcDrvTq11::FSCLDotFixEnable(bool on) { regs_.Set(kFsclControl, FieldBit(4), on); }
void CISPRawProcDrvTq11::SetFsclHDecCoeff(const std::int16_t coefficients[6]) {
  regs_.ArraySet(kFsclDecimation, coefficients, 6);
}
void CISPRawProcDrvTq11::SetFsclCCGray(std::uint16_t high, std::uint16_t low) {
  regs_.Set(kFsclGray, std::uint32_t{high} << 16 | low);
}
void CISPRawProcDrvTq11::ScalerCoeffYHorzAccess(std::int16_t data[48], bool write) {
  BankAccess(regs_, kFsclLumaH, data, kTaps, BlockRegisters::kHalf, write);
}
void CISPRawProcDrvTq11::ScalerCoeffCHHorzAccess(std::int16_t data[48], bool write) {
  BankAccess(regs_, kFsclChromaH, data, kTaps, BlockRegisters::kHalf, write);
}
void CISPRawProcDrvTq11::ScalerCoeffYVertAccess(std::int16_t data[48], bool write) {
  BankAccess(regs_, kFsclLumaV, data, kTaps, BlockRegisters::kHalf, write);
}
void CISPRawProcDrvTq11::ScalerCoeffCHVertAccess(std::int16_t data[48], bool write) {
  BankAccess(regs_, kFsclChromaV, data, kTaps, BlockRegisters::kHalf, write);
}
void CISPRawProcDrvTq11::FsclDotDetectLUTAccess(std::uint16_t data[33], bool write) {
  BankAccess(regs_, kFsclDotDetect, data, 33, BlockRegisters::kHalf, write);
}
void CISPRawProcDrvTq11::FsclCSCoeffAccess(std::uint8_t data[4][4], bool write) {
  for (std::uint32_t row = 0; row < 4; ++row)
    BankAccess(regs_, kFsclSuppression + 16 * row, data[row], 4, kByte, write);
}

void CISPRawProcDrvTq11::FsclHFCoeffAccess(std::int8_t data[3][3], bool write) {
  for (std::uint32_t row = 0; row < 3; ++row) BankAccess(regs_, kFsclHighPass + 12 * row, data[row], 3, kByte, write);
}

int CISPRawProcDrvTq11::FsclTargetMixMemAccess(std::uint8_t data[129], std::uint16_t shift, bool write) {
  return CurveAccess(regs_, kFsclTargetMixTable, data, kFsclTargetMixShift, shift, write);
}
int CISPRawProcDrvTq11::FsclHFMemAccess(std::uint16_t data[129], std::uint16_t shift, bool write) {
  return CurveAccess(regs_, kFsclHighFrequencyTable, data, kFsclHighFrequencyShift, shift, write);
}
int CISPRawProcDrvTq11::FsclLumMemAccess(std::uint16_t data[129], std::uint16_t shift, bool write) {
  return CurveAccess(regs_, kFsclLumaTable, data, kFsclLumaShift, shift, write);
}
int CISPRawProcDrvTq11::FsclOriMemAccess(std::uint16_t data[32], bool write) {
  return TableAccess(regs_, kFsclOriTable, data, kOriEntries, write);
}

void CISPRawProcDrvTq11::FsclBlockInit() {
  regs_.Set(kFsclControl, FieldBits(1, 10), 0);
  FSCLChromaSuppressEnable(true);
  std::int8_t highPass[3][3] = {{64, -8, 0}, {-8, -8, 0}, {0, 0, 0}};
  FsclHFCoeffAccess(highPass, true);
  std::uint16_t flat[kCurveEntries];
  std::ranges::fill(flat, 512);
  FsclLumMemAccess(flat, 0, true);
  FsclOriMemAccess(flat, true);
  std::uint8_t mix[kCurveEntries];
  std::ranges::fill(mix, 128);
  FsclTargetMixMemAccess(mix, 0, true);
  SetFsclCCGray(0x8000, 0x8000);
}

void CISPRawProcDrvTq11::SetPictureSize(std::uint32_t offsetX, std::uint32_t offsetY, std::uint16_t inWidth,
                                        std::uint16_t inHeight, std::uint16_t outWidth, std::uint16_t outHeight,
                                        bool forceScaling) {
  regs_.Set(kFsclOffsets, FieldBits(16, 29).Of(offsetX));
  regs_.Set(kFsclOffsets + 4, FieldBits(16, 29).Of(offsetY));
  const bool unscaled = inWidth == outWidth && inHeight == outHeight && offsetX == 0 && offsetY == 0 && !forceScaling;
  FSCLModeSet(unscaled ? FSCL_UNSCALED : FSCL_SCALED);
  regs_.PairSet(kFsclOutputSize, outWidth, outHeight);

  const std::uint32_t horizontal = QuotientNearest(std::uint32_t{inWidth} << 16, outWidth);
  const std::uint32_t vertical = std::min(QuotientNearest(std::uint32_t{inHeight} << 16, outHeight), kMaxRatio);
  regs_.Set(kFsclRatios, std::min(horizontal, kMaxRatio));
  regs_.Set(kFsclRatios + 4, vertical);
  const auto tapsSet = [this](std::uint32_t bank, std::uint32_t ratio) {
    std::int8_t index = 0;
    regs_.ArraySet(bank, AlgoMiscTq11().GetFSCLCoeffs(ratio, index), kTaps);
  };
  tapsSet(kFsclLumaH, std::min(horizontal, kMaxRatio));
  tapsSet(kFsclChromaH, horizontal / 2);
  tapsSet(kFsclLumaV, vertical);
  tapsSet(kFsclChromaV, vertical);
}

// A sensor without tuning for the scaler keeps the last setting.
void CISPRawProcDrvTq11::FsclProcess(std::uint32_t sensorId, std::uint32_t settingA, std::uint16_t settingB,
                                     std::uint32_t gain) {
  constexpr std::int16_t kDecimation[] = {2730, 2175, 967, 0, -280, -131};
  std::ranges::fill(dotDetect_, Saturate<std::uint16_t>(128 / std::sqrt(std::max(gain, 1u) / 256.0f) + 0.5f));
  SetFsclHDecCoeff(kDecimation);
  CSensorTuningParam* tuning =
      CTuningParamService::instance ? CTuningParamService::instance->TuningParamsByID(sensorId) : nullptr;
  if (const sFSCLSetting* setting = tuning ? tuning->FSCLSetting(settingA, settingB) : nullptr) fscl_ = *setting;
}

void CISPRawProcDrvTq11::FsclApply(bool defaultsWhenUnscaled) {
  sFSCLSetting defaults;
  FsclDotDetectLUTAccess(dotDetect_, true);
  const bool useDefaults = defaultsWhenUnscaled && regs_.Get(kFsclControl, kMode) == FSCL_UNSCALED;
  FsclCSCoeffAccess((useDefaults ? defaults : fscl_).chromaSuppression, true);
  FsclHFMemAccess(fscl_.highFrequency, 3, true);
}
