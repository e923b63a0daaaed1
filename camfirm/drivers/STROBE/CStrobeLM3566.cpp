#include "camfirm/drivers/STROBE/CStrobeLM3566.h"

#include <algorithm>

#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using strobe::CodePair;

namespace {

constexpr char kLogSource[] = "drivers/STROBE/CStrobeLM3566";

constexpr std::uint8_t kAddress = 0x63;
constexpr std::uint8_t kSecondAddress = 0x67;
constexpr std::uint8_t kMinRevision = 3;

enum eRegister : std::uint8_t {
  REG_ENABLE = 0x01,
  REG_IVFM = 0x02,  // the monitor of the input voltage
  REG_FLASH_CODES = 0x03,
  REG_TORCH_CODES = 0x05,
  REG_BOOST = 0x07,
  REG_TIMING = 0x08,
  REG_NTC = 0x09,  // the thermistor
  REG_FLAGS = 0x0A,
  REG_REVISION = 0x0C,
};

// The enable register.
constexpr std::uint8_t kOutput1 = 0x01;
constexpr std::uint8_t kOutput2 = 0x02;
constexpr std::uint8_t kBothOutputs = kOutput1 | kOutput2;
constexpr std::uint8_t kTorchMode = 0x08;
constexpr std::uint8_t kNtcPin = 0x10;
constexpr std::uint8_t kFlashMode = 0x20;  // waits for the strobe input
constexpr std::uint8_t kStandby = kFlashMode;
constexpr std::uint8_t kFlashIdle = kFlashMode | kNtcPin;
constexpr std::uint8_t kPowerOnValue = 0x80;

constexpr std::uint8_t kBoostValue = 0x0D;
constexpr std::uint8_t kTimingValue = 0x0E;
constexpr std::uint8_t kNtcOff = 0x00;
constexpr std::uint8_t kNtcOn = 0x01;
constexpr std::uint8_t kNtcCodeMask = 0x0E;
constexpr std::uint8_t kIvfmCodeMask = 0x38;
constexpr std::uint8_t kIvfmBase = 0x41;

constexpr strobe::CurrentModel kModel = {.flash = {11.725, 10.9, 0x7F}, .torch = {1.4, 0.977, 0x7F}};
constexpr std::uint32_t kMaxCode = 127;
constexpr std::uint32_t kMaxTorchMa = 179;
constexpr std::uint32_t kMaxFlashCode = 93;
constexpr double kMaxFlashMa = 1100;
constexpr std::uint32_t kMainFlashUnlimited = 62210;

// The largest limits that are not logged, in 8.8.
constexpr std::uint16_t kPresetPercent = 256;
constexpr std::uint16_t kPresetTorchMa = 50 << 8;
constexpr std::uint16_t kPresetFlashlightMa = 100 << 8;
constexpr std::uint16_t kPresetMainFlash = 243;

constexpr std::uint64_t kFlashBus = 3;

bool SplitsColors() { return ThisBoard().splitsFlashColors; }

std::uint8_t OutputsOf(strobe::Colors<bool> lit) { return (lit.cool ? kOutput1 : 0) | (lit.warm ? kOutput2 : 0); }
std::uint8_t OutputsOr(strobe::Colors<bool> lit, std::uint8_t ifDark) {
  return OutputsOf(lit) ? OutputsOf(lit) : ifDark;
}

// The colour that a chip drives on a board with split colours.
template <typename T>
T ColorOf(unsigned chip, strobe::Colors<T> colors) {
  return chip == 0 ? colors.cool : colors.warm;
}

strobe::Colors<std::uint32_t> CodesFor(unsigned chip, strobe::Colors<std::uint32_t> codes) {
  return SplitsColors() ? strobe::Colors{ColorOf(chip, codes), ColorOf(chip, codes)} : codes;
}

// 2.6 V and 0.1 V for each step.
std::uint8_t IvfmField(std::uint32_t code) { return code << 3 & kIvfmCodeMask; }
std::uint8_t BoardIvfmField() { return IvfmField(CSystemConfigurator::GetDeviceStrobeIVFMVoltageMap() / 100 - 26); }

std::optional<std::uint32_t> LEDConvertCurrentToTorchRegister(float milliamps) {
  if (milliamps > kMaxTorchMa) {
    CLogger::Log("Requested Torch Current > 179mA, val= %.1f mA\n", milliamps);
    return kMaxCode;
  }
  if (milliamps >= 1) return static_cast<std::uint32_t>((milliamps - kModel.torch.base) / kModel.torch.step);
  CLogger::Log("%s: inputmAmps: 0x%08x, value is < 1mA\n", __func__, FloatToFixed<16, std::uint32_t>(milliamps));
  return std::nullopt;
}

std::uint32_t FlashCodeOf(float amperes) {
  constexpr double kBase = 0.0109, kStep = 0.011725;
  if (amperes > 1.5f) {
    CLogger::Log("Requested Strobe Curr (per driver)  > 1.5A, val= %f A\n", amperes);
    return kMaxCode;
  }
  return amperes >= kBase ? static_cast<std::uint32_t>((amperes - kBase) / kStep) & kMaxCode : 0;
}

void LimitCheck(const char* operation, bool percent, std::uint16_t limit, std::uint16_t preset) {
  if (percent && limit > kPresetPercent) CLogger::Log("%s: Exceeding preset 100%%: 0x%x\n", operation, limit << 8);
  if (!percent && limit > preset) CLogger::Log("%s: Exceeding preset Max: 0x%x\n", operation, limit << 8);
}

}  // namespace

CStrobeDriver* CStrobeLM3566::IsAttached(CSMBusController* bus, const char* name, CObject* parent, std::uint64_t) {
  const sBoard& board = ThisBoard();
  if (board.hasTq12Flash)
    CLogger::Print("LM3566 Kiplo for Tq12 devices mapping: vcConnect->I2Cs[I2C_FLASH_STROBE0]: 0x%x\n",
                   CSystemConfigurator::ConnectivitiesGet(0)->strobeA);
  if (board.flashBus == sBoard::eFlashBus::kBus3) bus = CSystemConfigurator::instance->SMBInstanceGet(kFlashBus);
  if (board.flashBus == sBoard::eFlashBus::kWired) bus = WiredBus(bus);

  std::uint8_t revision = 0;
  if (!strobe::ChipPort{bus, kAddress}.Probe(REG_REVISION, &revision, 1)) return nullptr;
  if (revision >= kMinRevision) return new CStrobeLM3566(name, parent, bus);
  CLogger::Print("Kiplo Strobe Driver Revision < 3 Error. REV: %d\n", revision);
  return nullptr;
}

CStrobeLM3566::CStrobeLM3566(const char* name, CObject* parent, CSMBusController* bus)
    : CStrobeTwoColor(name, parent, bus, kAddress, kModel, strobe::kLM3566Tables) {
  preFlash_.max = torch_.max = kNominalTorchMa * kOne;
  flashlight_.max = 100 * kOne;
  mainFlash_.max = kMainFlashUnlimited;
  txPinForceDisable_ = 1;

  const std::int32_t second = CSystemConfigurator::ConnectivitiesGet(0)->strobeB;
  if (second != sConnectivity::kNone) secondBus_ = CSystemConfigurator::instance->SMBInstanceGet(second);
  if (!secondBus_ && LogsErrors()) FFW_ERROR("Strobe Kiplo 2 not found \n");
  Reset();
  PowerOff();
}

strobe::ChipPort CStrobeLM3566::Chip(unsigned index) const {
  return index == 0 ? strobe::ChipPort{bus_, kAddress} : strobe::ChipPort{secondBus_, kSecondAddress};
}

std::uint8_t CStrobeLM3566::Enable(std::uint8_t mode, std::uint8_t outputs) const {
  if (!outputs) return mode == kTorchMode ? kStandby : kFlashIdle;
  return mode | outputs | (ntcEnable_ ? kNtcPin : 0);
}

int CStrobeLM3566::Reset() {
  if (Chip(0).Value(REG_ENABLE) != kPowerOnValue) return 0;
  std::uint8_t flags[2];
  Chip(0).Read(REG_FLAGS, flags, sizeof flags);
  deviceCount_ = 1;
  const bool lit = Chip(0).Value(REG_ENABLE) & kBothOutputs;
  if (!torchOn_ && !lit) ProtectionsProgram();
  powerOn_ = true;
  BoostConfigure();
  return 0;
}

void CStrobeLM3566::ProtectionsProgram() {
  const std::uint8_t base = ThisBoard().hasLowFlashThresholds ? 0x01 : kIvfmBase;
  ivfmByte_ = base | BoardIvfmField();
  if (ivfmOverride_ >= 1 && ivfmOverride_ <= 7) {
    ivfmByte_ = base | IvfmField(ivfmOverride_);
    CLogger::Log("IVFMThreshold Override: voltage value: %f V\n", 2.6 + 0.1 * ivfmOverride_);
  }
  CLogger::Log("%s: ntcVoltage: %d mV\n", "Reset", CSystemConfigurator::GetDeviceStrobeNTCVoltageMap());
  NtcByteBuild(true);

  Chip(0).Post(REG_ENABLE, 0);
  for (unsigned i = 0; i < ChipCount(); ++i) {
    const strobe::ChipPort chip = Chip(i);
    std::uint8_t flags[2];
    if (i > 0) chip.Read(REG_FLAGS, flags, sizeof flags);
    chip.Post(REG_ENABLE, 0, ivfmByte_);
    chip.Post(REG_TIMING, kTimingValue, ntcByte_);
    chip.Post(REG_ENABLE, kStandby);
  }
  deviceCount_ = ChipCount();
}

void CStrobeLM3566::BoostConfigure() const {
  if (!ThisBoard().boostsFlash) return;
  for (unsigned i = 0; i < ChipCount(); ++i) Chip(i).Post(REG_BOOST, kBoostValue);
}

void CStrobeLM3566::IvfmByteRebuild(const char* operation) {
  ivfmByte_ = kIvfmBase | BoardIvfmField();
  if (!ivfmOverride_) return;
  ivfmByte_ = (ivfmByte_ & ~kIvfmCodeMask) | IvfmField(ivfmOverride_);
  CLogger::Log("%s: IVFMThreshold Override: reg: 0x%x\n", operation, ivfmByte_);
}

// The threshold is 200 mV and 100 mV for each step. The override is in tenths of a volt.
void CStrobeLM3566::NtcByteBuild(bool withOverride) {
  constexpr std::uint32_t kDefaultCode = 4;
  const std::uint32_t millivolts = CSystemConfigurator::GetDeviceStrobeNTCVoltageMap();
  const bool isStep = millivolts >= 200 && millivolts <= 900 && millivolts % 100 == 0;
  const std::uint32_t code = isStep ? (millivolts - 200) / 100 : kDefaultCode;
  ntcByte_ = static_cast<std::uint8_t>((ThisBoard().hasLowFlashThresholds ? 0x30 : 0x40) | code << 1 | ntcEnable_);

  if (!withOverride || !ntcOverride_) return;
  if (ntcOverride_ < 2 || ntcOverride_ > 9) {
    CLogger::Log("NTCThreshold Override value must be between 2-9: %d\n", ntcOverride_);
    return;
  }
  ntcByte_ = static_cast<std::uint8_t>((ntcByte_ & ~kNtcCodeMask) | (ntcOverride_ - 2) << 1);
  CLogger::Log("NTCThreshold Override: reg value: 0x%x\n", ntcByte_);
}

int CStrobeLM3566::Standby(bool on) {
  bool taken = on;
  for (unsigned i = 0; on && i < ChipCount(); ++i) taken &= Chip(i).Write(REG_ENABLE, kStandby) == BUS_OK;
  if (ThisBoard().signalsPreFlash) PreFlashSignalSet(false);
  OutputsForget();
  return on ? StandbyNote(taken) : 0;
}

void CStrobeLM3566::OutputsForget() {
  torchOn_ = false;
  std::ranges::fill(outputEnabled_, Lit{});
}

void CStrobeLM3566::PowerOn() {
  powerOn_ = true;
  Reset();
  Standby(true);
}

void CStrobeLM3566::PowerOff() {
  if (powerOn_ || maybeLit_) Standby(true);
  powerOn_ = false;
  OutputsForget();
}

void CStrobeLM3566::DurationGet(std::uint32_t* maxMilliseconds, std::uint32_t* minMilliseconds) const {
  *maxMilliseconds = 350;
  *minMilliseconds = 10;
}

// A pair of the nominal current under the default limit is taken as it is. Any other only gives the colour, and the
// limit gives the total current.
CStrobeLM3566::TorchPlan CStrobeLM3566::TorchPlanMake(std::uint32_t codePair, const CurrentLimit& limit) {
  constexpr std::uint32_t kLitFromMa = 2;
  const Codes codes = {std::min(codePair >> 8, kMaxTorchCode), codePair & kMaxTorchCode};
  const Codes currents = kModel.torch.Milliamps(codes);
  if (limit.max == kNominalTorchMa * kOne && limit.percent == kOne && currents.Sum() == kNominalTorchMa)
    return {codes, {currents.cool >= kLitFromMa, currents.warm >= kLitFromMa}, false};

  const float factor =
      FixedToFloat<16>(limit.max) / static_cast<float>(currents.Sum()) * FixedToFloat<16>(limit.percent);
  const float cool = std::trunc(factor * static_cast<float>(currents.cool));
  const float warm = std::trunc(factor * static_cast<float>(currents.warm));
  return {{LEDConvertCurrentToTorchRegister(cool).value_or(0), LEDConvertCurrentToTorchRegister(warm).value_or(0)},
          {cool != 0, warm != 0},
          true};
}

// The thermistor's comparator is off while the mode changes.
void CStrobeLM3566::TorchProgram(unsigned index, Codes codes, std::uint8_t enable, bool restartsNtc) const {
  const strobe::ChipPort chip = Chip(index);
  chip.Post(REG_TORCH_CODES, codes.cool, codes.warm);
  chip.Post(REG_NTC, kNtcOff);
  chip.Post(REG_IVFM, ivfmByte_);
  chip.Post(REG_ENABLE, enable);
  if (restartsNtc) chip.Post(REG_NTC, kNtcOn);
  chip.Post(REG_NTC, ntcByte_);
}

void CStrobeLM3566::TorchRecord(Codes codes) {
  torchOn_ = maybeLit_ = true;
  codes_.torch = CodePair(codes);
  std::fill_n(chipTorchCodes_, ChipCount(), codes_.torch);
}

void CStrobeLM3566::SetTorch(std::uint32_t codePair) {
  powerOn_ = true;
  IvfmByteRebuild(__func__);
  NtcByteBuild(false);
  const TorchPlan plan = TorchPlanMake(codePair, torch_);

  for (unsigned i = 0; i < ChipCount(); ++i) {
    if (!SplitsColors()) {
      const std::uint8_t outputs = OutputsOr(plan.lit, plan.scaled ? kBothOutputs : kOutput1);
      TorchProgram(i, plan.codes, Enable(kTorchMode, outputs), i > 0);
      continue;
    }
    const Codes codes = CodesFor(i, plan.codes);
    const std::uint8_t enable = Enable(kTorchMode, ColorOf(i, plan.lit) ? kBothOutputs : 0);
    if (i > 0 || !plan.scaled) {
      TorchProgram(i, codes, enable, true);
      continue;
    }
    const strobe::ChipPort chip = Chip(i);
    chip.Post(REG_TORCH_CODES, codes.cool, codes.warm);
    chip.Post(REG_ENABLE, enable);
    chip.Post(REG_NTC, kNtcOff);
    chip.Post(REG_IVFM, ivfmByte_);
    chip.Post(REG_NTC, kNtcOn);
    chip.Post(REG_NTC, ntcByte_);
  }
  TorchRecord(plan.codes);
  std::ranges::fill(outputEnabled_, Lit{true, true});
}

void CStrobeLM3566::SetPreFlash(std::uint32_t codePair) {
  powerOn_ = true;
  IvfmByteRebuild(__func__);
  NtcByteBuild(true);

  TorchPlan plan;
  if (preFlashOverride_) {
    const strobe::Colors<float> currents = OverrideCurrents(preFlashOverride_);
    const TorchCode cool = LEDConvertCurrentToTorchRegister(currents.cool);
    const TorchCode warm = LEDConvertCurrentToTorchRegister(currents.warm);
    plan = {{cool.value_or(0), warm.value_or(0)}, {cool.has_value(), warm.has_value()}, false};
    if (SplitsColors()) plan.lit.warm &= plan.lit.cool;  // The second chip follows the first.
  } else {
    plan = TorchPlanMake(codePair, preFlash_);
  }

  for (unsigned i = 0; i < ChipCount(); ++i) {
    const std::uint8_t outputs = SplitsColors() ? (ColorOf(i, plan.lit) ? kBothOutputs : 0)
                                                : OutputsOr(plan.lit, preFlashOverride_ ? 0 : kOutput1);
    TorchProgram(i, plan.codes, Enable(kTorchMode, outputs), true);
  }
  if (ThisBoard().signalsPreFlash) PreFlashSignalSet(true);
  TorchRecord(plan.codes);
}

float CStrobeLM3566::MainFlashGain() const {
  return static_cast<float>(mainFlash_.max) / kMainFlashUnlimited * FixedToFloat<16>(mainFlash_.percent);
}

void CStrobeLM3566::FlashProgram(unsigned index, Codes codes, std::uint8_t outputs, bool withCurrents) const {
  const strobe::ChipPort chip = Chip(index);
  codes = CodesFor(index, codes);
  if (withCurrents) chip.Post(REG_FLASH_CODES, codes.cool, codes.warm);
  chip.Post(REG_ENABLE, kFlashIdle);
  chip.Post(REG_ENABLE, Enable(kFlashMode, outputs));
  chip.Post(REG_IVFM, ivfmByte_);
}

void CStrobeLM3566::FlashOverrideProgram() const {
  const strobe::Colors<float> amperes = OverrideCurrents(mainFlashOverride_);
  const Codes codes = {FlashCodeOf(amperes.cool), FlashCodeOf(amperes.warm)};
  const Lit lit = {codes.cool != 0, codes.warm != 0};
  for (unsigned i = 0; i < ChipCount(); ++i) {
    const bool splitLit = lit.cool && ColorOf(i, lit);  // The second chip follows the first.
    FlashProgram(i, codes, SplitsColors() ? (splitLit ? kBothOutputs : 0) : OutputsOr(lit, kOutput2), true);
  }
  CLogger::Log("LM3566 Main Flash Override (per driver), cool: %.3f A, warm: %.3f A\n",
               FixedToFloat<24>(mainFlashOverride_), amperes.warm);
}

void CStrobeLM3566::SetStrobe(std::uint32_t codePair) {
  maybeLit_ = true;
  BoostConfigure();
  if (mainFlashOverride_) return FlashOverrideProgram();

  const bool withCurrents = codePair != kKeepCurrents;
  if (mainFlash_.max == kMainFlashUnlimited && mainFlash_.percent == kOne) {
    for (unsigned i = 0; i < ChipCount(); ++i)
      FlashProgram(i, kModel.flash.Codes(codePair), kBothOutputs, withCurrents);
    return;
  }

  const auto scaled = [gain = MainFlashGain()](std::uint32_t code) {
    const auto nominal = static_cast<float>(kModel.flash.Milliamps(std::min(code, kMaxFlashCode)));
    return FlashCodeOf(FixedToFloat<16>(FixedRatio<16>(Saturate<std::uint32_t>(gain * nominal), 1000)));
  };
  const Codes codes = {scaled(codePair >> 8), scaled(codePair & kMaxCode)};

  // An LED that takes more than the whole flash current fires alone.
  const Lit allowed = {codes.warm <= kMaxFlashCode, codes.cool <= kMaxFlashCode};
  for (unsigned i = 0; i < ChipCount(); ++i) {
    const std::uint8_t outputs =
        SplitsColors() ? (ColorOf(i, allowed) ? kBothOutputs : 0) : OutputsOr(allowed, kOutput1);
    FlashProgram(i, codes, outputs, withCurrents);
  }
}

void CStrobeLM3566::LEDIndividualFlashlightControl(std::uint32_t levels) {
  constexpr int kLogLines[kMaxChips] = {917, 931};
  powerOn_ = maybeLit_ = true;
  const Codes low = {levels >> 8 & 0xFF, levels & 0xFF};
  const Codes chipLevels[kMaxChips] = {SplitsColors() ? CodesFor(0, low) : Codes{levels >> 24, levels >> 16 & 0xFF},
                                       CodesFor(1, low)};
  const float divisor = LevelDivisor(chipLevels[0].Sum() + chipLevels[1].Sum());
  const auto codeOf = [&](std::uint32_t level) {
    const float milliamps = 2 * FixedToFloat<16>(flashlight_.max) * static_cast<float>(level) / divisor;
    return LEDConvertCurrentToTorchRegister(milliamps).value_or(0);
  };
  if (levels) torchOn_ = true;
  NtcByteBuild(false);

  for (unsigned i = 0; i < kMaxChips; ++i) {
    const Codes codes = {codeOf(chipLevels[i].cool), codeOf(chipLevels[i].warm)};
    outputEnabled_[i] = {chipLevels[i].cool != 0, chipLevels[i].warm != 0};
    if (i >= ChipCount()) break;

    const std::uint8_t enable = kTorchMode | (ntcEnable_ ? kNtcPin : 0) | OutputsOf(outputEnabled_[i]);
    const strobe::ChipPort chip = Chip(i);
    chip.Post(REG_NTC, kNtcOff);
    chip.Post(REG_TORCH_CODES, codes.cool, codes.warm);
    chip.Post(REG_NTC, kNtcOn);
    chip.Post(REG_NTC, ntcByte_);
    chip.Post(REG_ENABLE, enable);
    chipTorchCodes_[i] = CodePair(codes);
    if (SplitsColors()) CLogger::Print("%s: Line: %d LED enableDrv%u: 0x%02x \n", __func__, kLogLines[i], i, enable);
  }
}

void CStrobeLM3566::LEDTorchCurrentsGet(std::uint16_t* cool, std::uint16_t* warm) const {
  constexpr std::uint32_t kMaxSumMa = 2 * kMaxTorchMa;
  const Lit enabled = {outputEnabled_[0].cool || outputEnabled_[1].cool,
                       outputEnabled_[0].warm || outputEnabled_[1].warm};
  Codes sums = {};
  for (unsigned i = 0; i < ChipCount(); ++i) {
    const Codes currents = kModel.torch.Currents(chipTorchCodes_[i]);
    sums = {std::min(sums.cool + currents.cool, kMaxSumMa), std::min(sums.warm + currents.warm, kMaxSumMa)};
  }

  if (!torchOn_) {
    if (!OutputsOf(enabled)) sums = {};
  } else if (preFlashOverride_) {
    sums = {(preFlashOverride_ >> 16) * ChipCount() >> 8, (preFlashOverride_ & 0xFFFF) * ChipCount() >> 8};
  } else {
    if (sums.Sum() >= kMaxSumMa) CLogger::Log("Max current of %d mA per driver exceeded.\n", kMaxTorchMa);
    sums = {enabled.cool ? sums.cool : 0, enabled.warm ? sums.warm : 0};
  }
  *cool = static_cast<std::uint16_t>(sums.cool);
  *warm = static_cast<std::uint16_t>(sums.warm);
}

void CStrobeLM3566::LEDConvertStrobeRegisterToCurrents(std::uint32_t codePair, std::uint32_t* total,
                                                       std::uint32_t* cool) const {
  const Codes currents = kModel.flash.Currents(codePair);
  *total = deviceCount_ * currents.Sum();
  *cool = deviceCount_ * currents.cool;
}

std::uint32_t CStrobeLM3566::gStrLookup(std::uint32_t preFlashPair, std::uint32_t mainFlashPair) {
  const auto ratio = static_cast<float>(planner_.LuminanceRatio(preFlashPair, mainFlashPair));
  return Saturate<std::uint32_t>(MainFlashGain() * ratio);
}

CStrobeLM3566::Pairs CStrobeLM3566::MixedPairs(std::uint32_t warmPercent) const {
  constexpr double kWholeTorchCode = 127.65928571428572, kWholeFlashCode = 93.38699360341151;
  const auto split = [warmPercent](double whole) {
    return CodePair({static_cast<std::uint32_t>((100 - warmPercent) * whole / 100),
                     static_cast<std::uint32_t>(warmPercent * whole / 100)});
  };
  return {split(kWholeTorchCode), split(kWholeFlashCode)};
}

std::uint32_t CStrobeLM3566::FlashPairLike(std::uint32_t torchPair) const {
  const Codes currents = kModel.torch.Currents(torchPair);
  const double factor = kMaxFlashMa / currents.Sum();
  const auto code = [factor](std::uint32_t mA) { return kModel.flash.NearestCode(std::trunc(factor * mA + 0.5)); };
  return CodePair({code(currents.cool), code(currents.warm)});
}

std::uint8_t CStrobeLM3566::StrobeNTCStatusGet() {
  std::uint8_t status = 0;
  for (unsigned i = 0; i < ChipCount(); ++i) {
    std::uint8_t flags[2] = {};
    Chip(i).Read(REG_FLAGS, flags, sizeof flags);
    const auto [a, b] = flags;
    status |= b;
    if (!a && !b) continue;
    const char* chip = i == 0 ? "Strobe" : "Strobe2";
    if (LogsErrors()) FFW_ERROR("%s Error: 0x%02X%02x\n", chip, a, b);
    CLogger::Log("%s Error: 0x%02X%02X %s%s%s%s%s%s\n", chip, a, b, a & 0x01 ? "StrobeTimeout" : "",
                 a & 0x78 ? " LEDShort" : "", a & 0x80 ? " GSMTxFault" : "", b & 0x18 ? " NTCOpen_Short" : "",
                 b & 0x04 ? " IVFM_Trip" : "", b & 0x01 ? " ThermalFault" : "");
  }
  return status;
}

int CStrobeLM3566::LEDPreFlashCurrentLimitSet(std::uint16_t percent, std::uint16_t limit) {
  LimitCheck(__func__, percent, limit, kPresetTorchMa);
  return CStrobeTwoColor::LEDPreFlashCurrentLimitSet(percent, limit);
}

int CStrobeLM3566::LEDMainFlashCurrentLimitSet(std::uint16_t percent, std::uint16_t limit) {
  if (percent && limit < kMinMainFlashPercent)
    CLogger::Log("%s: level too low: 0x%04x, ignoring value.\n", __func__, limit << 8);
  LimitCheck(__func__, percent, limit, kPresetMainFlash);
  return CStrobeTwoColor::LEDMainFlashCurrentLimitSet(percent, limit);
}

int CStrobeLM3566::LEDTorchCurrentLimitSet(std::uint16_t percent, std::uint16_t limit) {
  LimitCheck(__func__, percent, limit, kPresetTorchMa);
  return CStrobeTwoColor::LEDTorchCurrentLimitSet(percent, limit);
}

int CStrobeLM3566::LEDFlashlightCurrentLimitSet(std::uint16_t percent, std::uint16_t limit) {
  LimitCheck(__func__, percent, limit, kPresetFlashlightMa);
  return CStrobeTwoColor::LEDFlashlightCurrentLimitSet(percent, limit);
}
