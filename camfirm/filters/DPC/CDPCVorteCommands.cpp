// Carries the settings, and the overrides of what is derived from them, to the filter's task.

#include <cstring>

#include "camfirm/bases/FilterCommand.h"
#include "camfirm/filters/DPC/CDPCVorte.h"

namespace {

using CaptureInfoWrite = ValueCmd<1, sDPCCaptureInfo>;
using CaptureInfoRead = ValueCmd<2, sDPCCaptureInfo>;
struct StaticDefects {
  static constexpr std::int32_t kCode = 3;
  const void* table{};
  std::uint32_t count{};
};
using Lux2Knob = ValueCmd<4, sDPCLux2KnobTable>;
using Knob2Settings = ValueCmd<5, sDPCKnob2SettingsTable>;
using PerFrameParams = ValueCmd<6, sDPCPerFrameParams>;
using CtrlValue = ValueCmd<8, dpc::WordOverride>;
using MaxDynCount = ValueCmd<9, dpc::WordOverride>;
template <dpc::eChannelOverride which>
using ByChannel = ValueCmd<10 + which, dpc::ChannelOverride>;
using NoiseModel = ValueCmd<17, sSensorNoiseModel>;  // the next two codes do the same
using CorrectionMode = ValueCmd<20, std::uint8_t>;
struct CoefficientSet {
  static constexpr std::int32_t kCode = 21;
  CDPCVorte::eCoefficientTable table{};
  std::uint32_t index{};
  CDPCVorte::Coefficients coefficients{};
};
using GainCap = ValueCmd<22, std::array<std::uint16_t, 2>>;
struct LowLight {
  static constexpr std::int32_t kCode = 23;
  std::uint16_t lux{};
  bool enable{};
};
using PropertySet = PropertyCmd<24>;
using PropertyGet = PropertyCmd<25>;

}  // namespace

int CDPCVorte::CaptureInfoSet(const sDPCCaptureInfo& info) { return CFilterCmd::Send(*this, CaptureInfoWrite{info}); }
int CDPCVorte::CaptureInfoGet(sDPCCaptureInfo* info) { return CFilterCmd::Fetch<CaptureInfoRead>(*this, info); }

int CDPCVorte::StaticDefectsTableSet(const void* table, std::uint32_t count) {
  if (count > kStaticDefectsMax || (count && !table)) return kFailed;
  return CFilterCmd::Send(*this, StaticDefects{table, count});
}

int CDPCVorte::Lux2KnobTableSet(const sDPCLux2KnobTable& table) {
  if (table.count == 0 || table.count > sDPCLux2KnobTable::kPointsMax) return kFailed;
  return CFilterCmd::Send(*this, Lux2Knob{table});
}

int CDPCVorte::Knob2SettingsTableSet(const sDPCKnob2SettingsTable& table) {
  return CFilterCmd::Send(*this, Knob2Settings{table});
}

int CDPCVorte::PerFrameParamsGet(sDPCPerFrameParams* params) {
  return CFilterCmd::Fetch<PerFrameParams>(*this, params);
}
int CDPCVorte::SensorNoiseModelSet(const sSensorNoiseModel& model) {
  return CFilterCmd::Send(*this, NoiseModel{model});
}
int CDPCVorte::CorrectionModeSet(std::uint8_t mode) { return CFilterCmd::Send(*this, CorrectionMode{mode}); }

int CDPCVorte::CoefficientsSet(eCoefficientTable table, std::uint32_t index, const Coefficients& coefficients) {
  if (index >= std::size(coeffSetLow_)) return kFailed;
  return CFilterCmd::Send(*this, CoefficientSet{table, index, coefficients});
}

int CDPCVorte::GainCapSet(std::uint16_t totalGain, std::uint16_t digitalGain) {
  return CFilterCmd::Send(*this, GainCap{{totalGain, digitalGain}});
}

int CDPCVorte::LowLightLuxSet(std::uint16_t lux, bool enable) { return CFilterCmd::Send(*this, LowLight{lux, enable}); }

int CDPCVorte::PropertyWrite(std::uint32_t id, std::uint32_t value) {
  return CFilterCmd::Send(*this, PropertySet{id, value});
}

int CDPCVorte::PropertyRead(std::uint32_t id, std::uint32_t* value) {
  PropertyGet property{id, *value};
  const int result = CFilterCmd::Ask(*this, &property);
  *value = property.value;
  return result;
}

int CDPCVorte::CtrlValueOverride(int value, bool enable) {
  return CFilterCmd::Send(*this, CtrlValue{{static_cast<std::uint32_t>(value), enable}});
}

int CDPCVorte::MaxDynCountOverride(std::uint32_t value, bool enable) {
  return CFilterCmd::Send(*this, MaxDynCount{{value, enable}});
}

int CDPCVorte::DynThreshold0Override(std::uint16_t v0, std::uint16_t v1, std::uint16_t v2, std::uint16_t v3,
                                     std::uint8_t mask) {
  return CFilterCmd::Send(*this, ByChannel<dpc::kDynamic0>{{{v0, v1, v2, v3}, mask}});
}

int CDPCVorte::DynThreshold1Override(std::uint16_t v0, std::uint16_t v1, std::uint16_t v2, std::uint16_t v3,
                                     std::uint8_t mask) {
  return CFilterCmd::Send(*this, ByChannel<dpc::kDynamic1>{{{v0, v1, v2, v3}, mask}});
}

int CDPCVorte::DespThreshold0Override(std::uint16_t v0, std::uint16_t v1, std::uint16_t v2, std::uint16_t v3,
                                      std::uint8_t mask) {
  return CFilterCmd::Send(*this, ByChannel<dpc::kDespeckle0>{{{v0, v1, v2, v3}, mask}});
}

int CDPCVorte::DespThreshold1Override(std::uint16_t v0, std::uint16_t v1, std::uint16_t v2, std::uint16_t v3,
                                      std::uint8_t mask) {
  return CFilterCmd::Send(*this, ByChannel<dpc::kDespeckle1>{{{v0, v1, v2, v3}, mask}});
}

int CDPCVorte::MaxCornerOverride(std::uint8_t v0, std::uint8_t v1, std::uint8_t v2, std::uint8_t v3,
                                 std::uint8_t mask) {
  return CFilterCmd::Send(*this, ByChannel<dpc::kCorner>{{{v0, v1, v2, v3}, mask}});
}

int CDPCVorte::MaxEdgeOverride(std::uint8_t v0, std::uint8_t v1, std::uint8_t v2, std::uint8_t v3, std::uint8_t mask) {
  return CFilterCmd::Send(*this, ByChannel<dpc::kEdge>{{{v0, v1, v2, v3}, mask}});
}

int CDPCVorte::MaxCenterOverride(std::uint8_t v0, std::uint8_t v1, std::uint8_t v2, std::uint8_t v3,
                                 std::uint8_t mask) {
  return CFilterCmd::Send(*this, ByChannel<dpc::kCenter>{{{v0, v1, v2, v3}, mask}});
}

int CDPCVorte::CmdProcessor(std::int32_t code, std::uint64_t, std::uint64_t, void* data) {
  using FirstOverride = ByChannel<dpc::kDynamic0>;
  const CFilterCmd command(data);
  switch (code) {
    case CaptureInfoWrite::kCode:
      captureInfo_ = command.Get<CaptureInfoWrite>().value;
      break;
    case CaptureInfoRead::kCode:
      command.Reply(CaptureInfoRead{captureInfo_});
      break;
    case StaticDefects::kCode: {
      const auto defects = command.Get<StaticDefects>();
      staticDefectCount_ = defects.count;
      if (defects.count) std::memcpy(staticDefects_, defects.table, defects.count * sizeof *staticDefects_);
      break;
    }
    case Lux2Knob::kCode:
      lux2Knob_ = command.Get<Lux2Knob>().value;
      break;
    case Knob2Settings::kCode:  // nothing depends on it
      break;
    case PerFrameParams::kCode:
      command.Reply(PerFrameParams{perFrame_});
      break;
    case CtrlValue::kCode:
      ctrlOverride_ = command.Get<CtrlValue>().value;
      break;
    case MaxDynCount::kCode:
      maxDynCountOverride_ = command.Get<MaxDynCount>().value;
      break;
    case FirstOverride::kCode... ByChannel<dpc::kCenter>::kCode:
      channelOverrides_[code - FirstOverride::kCode] = command.Get<FirstOverride>().value;
      break;
    case NoiseModel::kCode... NoiseModel::kCode + 2:
      NoiseModelApply(command.Get<NoiseModel>().value);
      break;
    case CorrectionMode::kCode:
      correctionMode_ = command.Get<CorrectionMode>().value;
      break;
    case CoefficientSet::kCode: {
      const auto set = command.Get<CoefficientSet>();
      if (set.table == kTableHigh) coeffSetHigh_[set.index] = set.coefficients;
      if (set.table == kTableLow) coeffSetLow_[set.index] = set.coefficients;
      break;
    }
    case GainCap::kCode:
      gainCap_ = command.Get<GainCap>().value;
      break;
    case LowLight::kCode:
      lowLightLux_ = command.Get<LowLight>().lux;
      break;
    case PropertySet::kCode:
      if (const auto property = command.Get<PropertySet>(); property.id == kPropertyDisableCorrection)
        disableCorrection_ = property.value != 0;
      break;
    case PropertyGet::kCode:
      if (command.Get<PropertyGet>().id == kPropertyDisableCorrection)
        command.Reply(PropertyGet{kPropertyDisableCorrection, disableCorrection_});
      break;
    default:
      return kFailed;
  }
  return 0;
}
