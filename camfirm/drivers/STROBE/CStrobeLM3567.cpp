#include "camfirm/drivers/STROBE/CStrobeLM3567.h"

#include <algorithm>
#include <cstring>

#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/Platform.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using strobe::CodePair;

namespace {

constexpr char kLogSource[] = "drivers/STROBE/CStrobeLM3567";

constexpr std::uint8_t kAddress = 0x65;

enum eRegister : std::uint8_t {
  REG_CONFIGURATION = 0x00,
  REG_ENABLE = 0x01,
  REG_MODE = 0x02,
  REG_FLASH_CODES = 0x05,
  REG_TORCH_CODES = 0x09,
  REG_NTC_ENABLE = 0x0E,
  REG_NTC_THRESHOLD = 0x0F,
  REG_IVFM = 0x11,
  REG_FLAGS = 0x14,
  REG_REVISION = 0x1B,
};

constexpr std::uint8_t kPowerOnValue = 0x80;
constexpr std::uint8_t kCurrentLimit2A = 0x62;

// The enable register.
constexpr std::uint8_t kCoolOutputs = 0x03;
constexpr std::uint8_t kWarmOutputs = 0x0C;
constexpr std::uint8_t kAllOutputs = kCoolOutputs | kWarmOutputs;
constexpr std::uint8_t kTxPin = 0x40;
constexpr std::uint8_t kStandby = 0x50;

constexpr std::uint8_t kTorchMode = 0xAA;
constexpr std::uint8_t kFlashMode = 0xFF;
constexpr std::uint8_t kIvfmBase = 0x82;
constexpr std::uint8_t kFineIvfmDefault = 0xA2;
constexpr std::uint8_t kLastCoarseRevision = 64;

constexpr struct {
  std::uint8_t reg;
  std::uint8_t value;
} kInitialSettings[] = {{0x00, 0x7A}, {0x01, 0x50}, {0x02, 0x00}, {0x03, 0x0F}, {0x04, 0x0A},
                        {0x05, 0x00}, {0x06, 0x00}, {0x07, 0x00}, {0x08, 0x00}, {0x09, 0x00},
                        {0x0A, 0x00}, {0x0B, 0x00}, {0x0C, 0x00}, {0x0D, 0xE1}, {0x0E, 0x0F},
                        {0x0F, 0x04}, {0x11, 0x92}, {0x12, 0x39}, {0x13, 0x0B}};

// Masks for the three flag registers, read as one number.
constexpr std::uint32_t kIvfmTrip = 0x00'10'00;
constexpr struct {
  std::uint32_t mask;
  const char* name;
} kFaults[] = {{0x20'00'00, "GSMTxFault"}, {0x10'00'00, " IndCurrLmt"},   {0x0F'00'00, " StrobeTimeout"},
               {0x00'80'00, " ULVO"},      {0x00'40'00, " OVP"},          {0x00'20'00, " BoostShort"},
               {kIvfmTrip, " IVFM_Trip"},  {0x00'08'00, " LED4Short"},    {0x00'04'00, " LED3Short"},
               {0x00'02'00, " LED2Short"}, {0x00'01'00, " LED1Short"},    {0x00'00'40, " NTCShort"},
               {0x00'00'10, " NTCOpen"},   {0x00'00'04, " ThermalFault"}, {0x00'00'02, " TSB"},
               {0x00'00'01, " TSD"}};

constexpr strobe::CurrentModel kModel = {.flash = {7.8, 7.325, 0xFF}, .torch = {1.41, 0.525, 0x7F}};
constexpr std::uint32_t kOutputsPerColor = 2;
constexpr std::uint32_t kOverRangeCode = 255;
constexpr std::uint32_t kMaxTorchMa = 180;
constexpr float kMaxFlashMa = 2000;
constexpr std::uint32_t kDefaultTorchMa = 100;
constexpr std::uint32_t kFullTorchPercent = 144;
constexpr std::uint32_t kMainFlashUnlimited = 0x2'8000;  // 2.5 A

bool IsP1Board() {
  const bool flagged = BootArgOrZero(0) >> 20 & 1;
  const std::uint32_t revision = BootArgOrZero(13);
  const sBoard& board = ThisBoard();
  const bool listed = std::ranges::count(board.flashP1Revisions, revision) != 0;
  return board.hasTq12Flash && (flagged || listed || (revision == 0xFFFF'FFFF && BootArgOrZero(12) == 1));
}

std::optional<std::uint32_t> TorchCodeOf(float milliamps) {
  if (milliamps > kMaxTorchMa) return kOverRangeCode;
  if (milliamps < kModel.torch.base) return std::nullopt;
  return kModel.torch.NearestCode(milliamps);
}

std::uint32_t FlashCodeOf(float milliamps) {
  return milliamps > kMaxFlashMa ? kOverRangeCode : kModel.flash.NearestCode(milliamps);
}

std::uint32_t TorchPairOf(float cool, float warm) {
  return CodePair({TorchCodeOf(cool).value_or(0), TorchCodeOf(warm).value_or(0)});
}

}  // namespace

CStrobeDriver* CStrobeLM3567::IsAttached(CSMBusController* bus, const char* name, CObject* parent, std::uint64_t) {
  if (ThisBoard().hasTq12Flash) bus = WiredBus(bus);
  std::uint8_t revision = 0;
  if (!strobe::ChipPort{bus, kAddress}.Probe(REG_REVISION, &revision, 1)) return nullptr;
  return new CStrobeLM3567(name, parent, bus, revision);
}

CStrobeLM3567::CStrobeLM3567(const char* name, CObject* parent, CSMBusController* bus, std::uint8_t revision)
    : CStrobeTwoColor(name, parent, bus, kAddress, kModel, strobe::kLM3567Tables), enableBase_(kStandby) {
  preFlash_.max = torch_.max = kDefaultTorchMa * kOne;
  flashlight_.max = 144 * kOne;
  mainFlash_.max = kMainFlashUnlimited;
  PowerOff();
  ModuleConfigSet(revision);
  Reset();
}

strobe::ChipPort CStrobeLM3567::Chip() const { return {bus_, kAddress}; }

bool CStrobeLM3567::HasFineIvfmSteps() const { return moduleConfig_ > kLastCoarseRevision; }

int CStrobeLM3567::Reset() {
  const strobe::ChipPort chip = Chip();
  if (chip.Value(REG_CONFIGURATION) != kPowerOnValue) return 0;
  const bool lit = chip.Value(REG_ENABLE) & kAllOutputs;
  if (!torchOn_ && !lit) {
    for (const auto& setting : kInitialSettings) chip.Post(setting.reg, setting.value);
    if (HasFineIvfmSteps()) chip.Post(REG_IVFM, kFineIvfmDefault);
    if (IsP1Board()) {
      chip.Post(REG_CONFIGURATION, kCurrentLimit2A);
      CLogger::Print("LM3567:%s P1 Board Rev Detected, ILIM=2A\n", __func__);
    }
  }
  StrobeNTCStatusGet();
  powerOn_ = true;
  return 0;
}

bool CStrobeLM3567::IsPowerOn() const { return bus_ && Chip().Value(REG_CONFIGURATION) != kPowerOnValue; }

int CStrobeLM3567::Standby(bool on) {
  const bool taken = on && Chip().Write(REG_ENABLE, kStandby) == BUS_OK;
  if (ThisBoard().hasTq12Flash) PreFlashSignalSet(false);
  torchOn_ = false;
  inUse_ = {};
  return on ? StandbyNote(taken) : 0;
}

void CStrobeLM3567::PowerOn() {
  Reset();
  powerOn_ = true;
  Standby(true);
}

// A chip that is already off may have lost its supply.
void CStrobeLM3567::PowerOff() {
  Standby(powerOn_ || maybeLit_);
  powerOn_ = false;
  ivfmTripCount_ = 0;
}

void CStrobeLM3567::DurationGet(std::uint32_t* maxMilliseconds, std::uint32_t* minMilliseconds) const {
  *maxMilliseconds = 150;
  *minMilliseconds = 10;
}

void CStrobeLM3567::UpdateStrobeOverrides() {
  const strobe::ChipPort chip = Chip();
  if (!powerOn_ && chip.Value(REG_CONFIGURATION) != kPowerOnValue) return;
  chip.Post(REG_NTC_ENABLE, ntcEnable_ ? kAllOutputs : 0);
  enableBase_ = txPinForceDisable_ ? enableBase_ & ~kTxPin : enableBase_ | kTxPin;
  chip.Post(REG_NTC_THRESHOLD, (NtcMillivolts() - 250) / 50);
  chip.Post(REG_IVFM, (IvfmCode() & 31) << 2 | kIvfmBase);
}

// The override is in tenths of a volt or in mV.
std::uint32_t CStrobeLM3567::NtcMillivolts() const {
  if (ntcOverride_ == 2) return 250;
  if (ntcOverride_ >= 3 && ntcOverride_ <= 9) return ntcOverride_ * 100;
  if (ntcOverride_ >= 250 && ntcOverride_ <= 1000) return ntcOverride_;
  if (ntcOverride_) CLogger::Log("Error: Improper NTC Override value: %d\n", ntcOverride_);
  return CSystemConfigurator::GetDeviceStrobeNTCVoltageMap();
}

// The override is a code or a voltage in mV.
std::uint32_t CStrobeLM3567::IvfmCode() const {
  constexpr std::uint32_t kLowestMv = 2500, kDefaultMv = 2900, kLastCode = 7;
  const std::uint32_t stepMv = HasFineIvfmSteps() ? 50 : 100;
  const std::uint32_t highestMv = HasFineIvfmSteps() ? 3250 : 4000;
  std::uint32_t millivolts = ivfmOverride_ ? ivfmOverride_ : kDefaultMv;
  if (millivolts <= kLastCode) return ivfmOverride_;
  if (millivolts < kLowestMv || millivolts > highestMv) {
    CLogger::Log("Error: Improper IVFM Override value: %d\n", ivfmOverride_);
    millivolts = CSystemConfigurator::GetDeviceStrobeIVFMVoltageMap();
  }
  return (millivolts - kLowestMv) / stepMv;
}

CStrobeLM3567::Codes CStrobeLM3567::TorchCodesLimit(std::uint32_t codePair) {
  return {std::min(codePair >> 8, kMaxTorchCode), std::min(codePair & 0xFF, kMaxTorchCode)};
}

bool CStrobeLM3567::IsDirect(Codes codes, const CurrentLimit& limit) {
  return limit.max == kDefaultTorchMa * kOne && limit.percent == kOne &&
         kModel.torch.Milliamps(codes).Sum() == kNominalTorchMa;
}

// The limit is a factor on the pair's own currents, whatever their sum is.
CStrobeLM3567::TorchCodes CStrobeLM3567::TorchCodesScale(Codes codes, const CurrentLimit& limit) {
  const float factor = FixedToFloat<16>(limit.max) / kDefaultTorchMa * FixedToFloat<16>(limit.percent);
  const auto scaled = [factor](std::uint32_t code) {
    return TorchCodeOf(std::trunc(factor * static_cast<float>(kModel.torch.Milliamps(code))));
  };
  return {scaled(codes.cool), scaled(codes.warm)};
}

void CStrobeLM3567::TorchProgram(Codes codes, std::uint8_t enableBase, Lit lit) {
  const std::uint8_t enable = enableBase | (lit.cool ? kCoolOutputs : 0) | (lit.warm ? kWarmOutputs : 0);
  Chip().Post(REG_TORCH_CODES, codes.cool, codes.cool, codes.warm, codes.warm);
  Chip().Post(REG_ENABLE, enable, kTorchMode, kAllOutputs);
  lastTorchCodes_ = CodePair(codes);
  maybeLit_ = true;
}

void CStrobeLM3567::SetTorch(std::uint32_t codePair) {
  const Codes codes = TorchCodesLimit(codePair);
  if (!IsPowerOn()) {
    powerOn_ = true;
    UpdateStrobeOverrides();
  }
  const auto [cool, warm] =
      IsDirect(codes, torch_) ? TorchCodes{codes.cool, codes.warm} : TorchCodesScale(codes, torch_);
  TorchProgram({cool.value_or(0), warm.value_or(0)}, kStandby, {cool.has_value(), warm.has_value()});
  torchOn_ = true;
  inUse_ = {true, true};
  codes_.torch = lastTorchCodes_;
}

void CStrobeLM3567::SetPreFlash(std::uint32_t codePair) {
  const Codes codes = TorchCodesLimit(codePair);
  powerOn_ = true;
  UpdateStrobeOverrides();
  if (ThisBoard().hasTq12Flash) PreFlashSignalSet(true);

  if (!preFlashOverride_ && IsDirect(codes, preFlash_)) {
    TorchProgram(codes, kStandby, {true, true});
  } else {
    const strobe::Colors<float> forced = OverrideCurrents(preFlashOverride_);
    const auto [cool, warm] = preFlashOverride_ ? TorchCodes{TorchCodeOf(forced.cool), TorchCodeOf(forced.warm)}
                                                : TorchCodesScale(codes, preFlash_);
    inUse_ = {cool.has_value(), warm.has_value()};
    TorchProgram({cool.value_or(0), warm.value_or(0)}, kStandby, inUse_);
  }
  torchOn_ = true;
  codes_.torch = lastTorchCodes_;
}

std::uint32_t CStrobeLM3567::FullTorchPair() const {
  const Codes currents = kModel.torch.Milliamps(TorchCodesLimit(codes_.torch));
  return TorchPairOf(static_cast<float>(currents.cool * kFullTorchPercent / 100),
                     static_cast<float>(currents.warm * kFullTorchPercent / 100));
}

CStrobeLM3567::Codes CStrobeLM3567::FlashCodesScale(std::uint32_t codePair) const {
  const float gain = static_cast<float>(mainFlash_.max) / kMainFlashUnlimited * FixedToFloat<16>(mainFlash_.percent);
  const Codes currents = kModel.flash.Currents(codePair);
  return {FlashCodeOf(std::trunc(gain * static_cast<float>(currents.cool))),
          FlashCodeOf(std::trunc(gain * static_cast<float>(currents.warm)))};
}

void CStrobeLM3567::FlashCodesWrite(Codes codes) const {
  std::uint8_t reg = REG_FLASH_CODES;
  for (const std::uint32_t code : {codes.cool, codes.cool, codes.warm, codes.warm}) Chip().Post(reg++, code);
}

// With an override the currents are loaded, but the chip is not armed.
void CStrobeLM3567::SetStrobe(std::uint32_t codePair) {
  maybeLit_ = true;
  if (mainFlashOverride_) {
    const strobe::Colors<float> amperes = OverrideCurrents(mainFlashOverride_);
    const Codes codes = {FlashCodeOf(amperes.cool * 1000), FlashCodeOf(amperes.warm * 1000)};
    FlashCodesWrite(codes);
    codes_.flash = CodePair(codes);
    return;
  }

  const Codes codes = FlashCodesScale(codePair);
  const bool arms = codePair != kKeepCurrents;
  const bool limited = mainFlash_.max != kMainFlashUnlimited || mainFlash_.percent != kOne;
  if (arms || limited) codes_.flash = CodePair(codes);
  if (arms) FlashCodesWrite(codes);
  Chip().Post(REG_ENABLE, kStandby | (arms ? kAllOutputs : 0));
  Chip().Post(REG_MODE, kFlashMode);
}

// The two high bytes set the currents. The two low ones only enable their colour, and count in the total.
void CStrobeLM3567::LEDIndividualFlashlightControl(std::uint32_t levels) {
  UpdateStrobeOverrides();
  powerOn_ = true;
  const Codes high = {levels >> 24, levels >> 16 & 0xFF}, low = {levels >> 8 & 0xFF, levels & 0xFF};
  const float divisor = LevelDivisor(high.Sum() + low.Sum());
  const auto codeOf = [&](std::uint32_t level) {
    return TorchCodeOf(FixedToFloat<16>(flashlight_.max) * static_cast<float>(level) / divisor).value_or(0);
  };
  inUse_ = {high.cool || low.cool, high.warm || low.warm};
  if (levels) torchOn_ = true;
  TorchProgram({codeOf(high.cool), codeOf(high.warm)}, enableBase_, inUse_);
  StrobeNTCStatusGet();
}

void CStrobeLM3567::LEDTorchCurrentsGet(std::uint16_t* cool, std::uint16_t* warm) const {
  const Codes each = kModel.torch.Milliamps(Codes{lastTorchCodes_ >> 8, lastTorchCodes_ & 0xFF});
  Codes currents = {std::min(each.cool, kMaxTorchMa), std::min(each.warm, kMaxTorchMa)};
  if (!torchOn_) {
    if (!inUse_.cool && !inUse_.warm) currents = {};
  } else if (preFlashOverride_) {
    currents = {(preFlashOverride_ >> 16) * kOutputsPerColor >> 8,
                (preFlashOverride_ & 0xFFFF) * kOutputsPerColor >> 8};
  } else {
    currents = {inUse_.cool ? currents.cool * kOutputsPerColor : 0, inUse_.warm ? currents.warm * kOutputsPerColor : 0};
  }
  *cool = static_cast<std::uint16_t>(currents.cool);
  *warm = static_cast<std::uint16_t>(currents.warm);
}

void CStrobeLM3567::LEDConvertStrobeRegisterToCurrents(std::uint32_t codePair, std::uint32_t* total,
                                                       std::uint32_t* cool) const {
  const Codes currents = kModel.flash.Currents(codePair);
  *total = kOutputsPerColor * currents.Sum();
  *cool = kOutputsPerColor * currents.cool;
}

void CStrobeLM3567::SetCCT(std::uint16_t cct, std::uint32_t blend) {
  CStrobeTwoColor::SetCCT(cct, blend);
  if (colorMode_ == COLOR_AUTO) modeCodes_.torch = codes_.torch;
}

std::uint32_t CStrobeLM3567::gStrLookup(std::uint32_t preFlashPair, std::uint32_t mainFlashPair) {
  return planner_.LuminanceRatio(preFlashPair, CodePair(FlashCodesScale(mainFlashPair)));
}

CStrobeLM3567::Pairs CStrobeLM3567::MixedPairs(std::uint32_t warmPercent) const {
  const auto warm = static_cast<float>(warmPercent), cool = 100 - warm;
  const float torchMa = FixedToFloat<16>(preFlash_.max), flashMa = FixedToFloat<16>(mainFlash_.max) * 1000;
  return {TorchPairOf(torchMa * cool / 100, torchMa * warm / 100),
          CodePair({FlashCodeOf(flashMa * cool / 100), FlashCodeOf(flashMa * warm / 100)})};
}

std::uint32_t CStrobeLM3567::FlashPairLike(std::uint32_t torchPair) const {
  constexpr float kAllCoolMa = 1250, kAllWarmMa = 1248;
  const Codes currents = kModel.torch.Currents(torchPair);
  const float coolShare = static_cast<float>(currents.cool) / static_cast<float>(currents.Sum());
  return CodePair({FlashCodeOf(std::trunc(coolShare * kAllCoolMa + 0.5f)),
                   FlashCodeOf(std::trunc((1 - coolShare) * kAllWarmMa + 0.5f))});
}

std::uint8_t CStrobeLM3567::StrobeNTCStatusGet() {
  std::uint8_t bytes[3] = {};
  Chip().Read(REG_FLAGS, bytes, sizeof bytes);
  const auto [a, b, c] = bytes;
  const std::uint32_t flags = a << 16 | b << 8 | c;

  char names[192] = "";  // room for all of them
  for (const auto& fault : kFaults)
    if (flags & fault.mask) std::memcpy(names + std::strlen(names), fault.name, std::strlen(fault.name));
  if (!names[0]) return c;

  if (flags & kIvfmTrip) ++ivfmTripCount_;
  if (LogsErrors()) FFW_ERROR("Strobe Error: 0x%02X%02X%02X", a, b, c);
  CLogger::Log("Strobe Error: 0x%02X%02X%02X %s\n", a, b, c, names);
  return c;
}
