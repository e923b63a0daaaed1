// The stabiliser's and the focus actuator's calibration in the IMX343's fixed layout. Projects 23 and 25 are wide
// cameras, 24 and 26 tele cameras.

#include "camfirm/drivers/SENSOR/IMX343/CImageSensorIMX343.h"
#include "camfirm/drivers/SENSOR/Legacy/LegacyModule.h"

using Legacy::Fields;
using enum Nvm::Project;

namespace {

constexpr std::size_t kOisOverrides = 880, kDeltaBlock = 1248;

}  // namespace

// The first modules of project 25 carry another number.
std::uint32_t CImageSensorIMX343::LegacyProject() const {
  return !newLayout_ && Build(kProject) == 14 ? +kWide25 : Build(kProject);
}

void CImageSensorIMX343::ModuleInfoGetQFX() {
  const Fields image = Image();
  ois_.calFlags |= sOisCalData::PRESENT;
  ois_.calFudgeFactor = image.Unsigned8_8(image[kOisOverrides] & 4 ? 999 : 902);
  OisCalDataLoadFromNVM();
  ApsCalDataLoadFromNVM();
}

int CImageSensorIMX343::OisCalFudgeFactorSet(float factor) {
  ois_.calFudgeFactor = factor;
  OisCalDataLoadFromNVM();
  return 0;
}

void CImageSensorIMX343::OisCalDataLoadFromNVM() {
  const Fields image = Image();
  const bool overridden = LegacyProject() == kWide25 && image[kOisOverrides] & 2;
  const auto neutral = [&](int axis) {  // An override has six fraction bits, not eight.
    return overridden ? 4 * image.Signed(881 + 2 * axis) : image.Signed(920 + 2 * axis);
  };
  Legacy::OisDecode(image, {.neutral = {neutral(0), neutral(1)}, .stopDrive = 1024, .format = Build(kFormat)}, &ois_);
  ois_.controllerVersion = Legacy::OisControllerOf(image);
  ois_.focusActuatorId = Build(kActuator) >> 5;
}

void CImageSensorIMX343::ApsCalDataLoadFromNVM() {
  const Fields image = Image(), delta = image.From(kDeltaBlock);
  const std::uint32_t project = LegacyProject();
  aps_.cameraModule = static_cast<std::uint8_t>(project);
  aps_.cameraVersion = Build(kVersion);
  aps_.cameraBuild = Build(kBuild);
  ApsRegistersLoad();
  ApsFocalLengthsLoad();
  Legacy::ApsCommonDecode(image, &aps_);
  aps_.aps_W_ADC_PFL = image.Signed(1834);
  aps_.aps_E_ADC_PFL = image.Signed(1784);
  aps_.vcmSensitivity = aps_.vcmHighPrecision = image.QS24(1404, 4, 20);
  if (project == kTele26) aps_.controllerVersion = Legacy::ApsTeleControllerOf(aps_);
  if (project == kWide25) aps_.controllerVersion = 4;

  Legacy::ApsDeltaDecode(delta, project == kTele26 ? 0 : Legacy::kDacOffset, &aps_);
  aps_.coilInitialRes_Delta = 0;
  aps_.endstop_MI_W = static_cast<std::uint16_t>(image[2272] << 8 | image[1345]);
  project == kWide25 ? Legacy::ApsWideTemperaturesDecode(delta, &aps_)
                     : Legacy::ApsTeleTemperaturesDecode(delta, &aps_);

  for (std::size_t i = 0; i < std::size(aps_.chartZEstimate); ++i)
    aps_.chartZEstimate[i] = image.AS(1760 + 4 * i, 15, 16);
  Legacy::ApsChartDistancesDecode(image, image[Legacy::kProject] == kTele26, &aps_);
  std::optional<int> dacOffset;
  if (project == kTele26) dacOffset = 0;
  if (project == kWide25) dacOffset = Legacy::kDacOffset;
  Legacy::ApsStepsDecode(image, delta, Build(kFormat), dacOffset, &aps_);
  ApsPeaksLoad();
}

void CImageSensorIMX343::ApsRegistersLoad() {
  const Fields image = Image();
  aps_.oisBiasReg = image.LittleWord(900);
  switch (LegacyProject()) {
    case kTele26:
      aps_.apsCurrentBiasReg = image[1216];
      aps_.afeOffsetReg = image.LittleWord(1218);
      aps_.afeOffsetRegC = image.LittleWord(1220);
      aps_.afeGainReg = image.LittleWord(1222);
      break;
    case kWide25:
      aps_.apsCurrentBiasReg = image.Word(1216);
      aps_.afeOffsetReg = image.Word(1218);
      aps_.afeGainReg = image.Word(1222);
      break;
    case kWide23:
    case kTele24:
      aps_.oisBiasReg = image.Word(914);
      aps_.apsCurrentBiasReg = image.Word(1230);
      aps_.afeOffsetReg = image.Word(1234);
      aps_.afeGainReg = image.Word(1236);
      break;
  }
}

void CImageSensorIMX343::ApsFocalLengthsLoad() {
  const Fields image = Image();
  aps_.pflZEstimate = image.AS(1808, 15, 16);
  aps_.pflChartDistance = image.Signed(1322) * 0.25f;
  const bool wide = LegacyProject() == kWide25;
  if (!wide && LegacyProject() != kTele26) return;
  const float nominal = wide ? Legacy::kWideFocalLength : Legacy::kTeleFocalLength;
  const std::uint32_t effective = image.As<Nvm::BeU24>(1448) << 8 | image[1515];
  aps_.aps_EFL = aps_.EFL = static_cast<std::int32_t>(Legacy::FocalLengthQ16(effective, nominal));
  if (wide) aps_.apsFocalLengthQ16 = static_cast<float>(Legacy::FocalLengthQ16(image.As<Nvm::BeU32>(1658), nominal));
  aps_.aps_PFL_temp = aps_.aps_EFL_Model_T = image.Unsigned8_8(1784);
}

void CImageSensorIMX343::ApsPeaksLoad() {
  const Fields image = Image();
  const std::uint32_t project = LegacyProject();
  if (project < kWide23 || project > kTele26) return Legacy::ApsPeaksSet(0, 0, 0, &aps_);
  const auto peak = [&](int index) {
    const int stored = newLayout_ ? image.LittleWord(104 + 2 * index) : image.Word(58 + 2 * index);
    return project == kTele26 ? stored : stored + Legacy::kDacOffset;
  };
  Legacy::ApsPeaksSet(peak(0), peak(1), Nvm::IsWideProject(project) ? 100 : 400, &aps_);
}

int CImageSensorIMX343::ExtBaseCalDataSet(sExtBaseCalData* data) {
  if (RecordCopy(&extrinsic_, data) != 0) return 1;
  auto& set = data->singleSet;
  if (set.wide.tempCorrectedTemp == 0)
    set.wide.tempCorrectedTemp = aps_.aps_EFL_Model_T;
  else
    aps_.EFL_Temp_Delta = aps_.aps_EFL_Model_T = static_cast<float>(set.wide.tempCorrectedTemp);
  if (set.wide.DEFLdt == 0)
    set.wide.DEFLdt = aps_.EFL_Model_Temp_COE / 1000;
  else
    aps_.EFL_Model_Temp_COE = static_cast<float>(set.wide.DEFLdt * 1000);
  const double charts[] = {set.fit.disChart400, set.fit.disChart700, set.fit.disChart1000, set.fit.disChart2000};
  if (std::ranges::count(charts, 0.0) == 0) std::ranges::copy(charts, aps_.chartDistance);
  DacFromPFL(0, nullptr);
  return 0;
}
