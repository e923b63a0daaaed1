// The IMX405's calibration records: the actuator's from the module's memory, and the others from the host's block.

#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/BuildInfoSections.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/CNVMParserDualCamera.h"
#include "camfirm/drivers/SENSOR/IMX405/CImageSensorIMX405.h"
#include "camfirm/drivers/SENSOR/IMX405/ModuleMap.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace IMX405;

namespace {

constexpr std::uint64_t kSyscfgBootArgument = 0x11;
constexpr int kSyscfgGeneration = 3;

// The driver expects one revision of each section, and does not look at what a section says of itself.
Bytes SyscfgSection(Bytes image, SectionKind kind) {
  return image[kHeaderGeneration] == kSyscfgGeneration ? image.Section(HeaderField(kind, kSyscfgGeneration)) : Bytes();
}

void ActuatorDecode(const ActuatorBlock& block, sApsCalData* aps) {
  aps->vcmHighPrecision = block.positionOfCurrent.sensitivity;
  aps->vcmSensitivityInv = block.currentOfPosition.sensitivity;
  aps->Bottom_endStop_DAC = block.bottomDac;
  aps->Top_endStop_DAC = block.topDac;
  aps->linear_Bottom_Delta_DAC = block.linearBottomDac;
  aps->linear_Top_Delta_DAC = block.linearTopDac;
  aps->aps_bottomEndStop_zPos = block.bottomZ;
  aps->aps_topEndStop_zPos = block.topZ;
  aps->linear_zLaser_BottomLin = ToQ8(block.linearBottomZ);
  aps->linear_zLaser_TopLin = ToQ8(block.linearTopZ);
  std::ranges::copy(block.currentOfPosition.coefficients, aps->aps_vcm_c_mAum);
  std::ranges::copy(block.positionOfCurrent.coefficients, aps->aps_vcm_c_ummA);
  std::ranges::copy(block.downCurrentOfPosition.coefficients, aps->apsBlockCoefA);
  std::ranges::copy(block.downPositionOfCurrent.coefficients, aps->apsBlockCoefB);
  std::ranges::copy(block.downDac, aps->apsBlockDac);
  aps->apsBlockHalf[0] = block.downBottomZ;
  aps->apsBlockHalf[1] = block.downTopZ;
}

void FocusDecode(const FocusBlock& block, sApsCalData* aps) {
  aps->afResFrequency = block.resonance;
  aps->afResFrequencyQ = block.resonanceQ;
  aps->EFL_Model_Temp_COE = 0.8f;
  aps->singleModulePFL = block.pfl;
  aps->EFL = ToQ16(block.pfl);
  aps->aps_EFL = ToQ16(block.efl);
  aps->pflChartDistance = aps->APS_infinity_ChartDistance = static_cast<std::int16_t>(block.chartDistance[0]);
  aps->APS_macro_ChartDistance = static_cast<std::int16_t>(block.chartDistance[1]);
  aps->aps_EFL_Model_T = aps->EFL_Temp_Delta = block.temperature[0];
  aps->apsNeutralE = WholeDegrees(block.temperature[0]);
  aps->apsNeutralW = WholeDegrees(block.temperature[1]);
  aps->infdPeak = block.infinityPeak;
  aps->mcupPeak = block.macroPeak;
  std::ranges::copy(block.halves, aps->apsNvmHalf);
}

}  // namespace

void CImageSensorIMX405::ModuleInfoSyscfgGet() {
  constexpr float kUsualPixelSize = 0.9f;  // µm
  if (!syscfg_.Load(kSyscfgBootArgument)) return;
  const Bytes image = syscfg_.Get();
  if (image[kHeaderGeneration] != kSyscfgGeneration)
    CLogger::Print("syscfg header revision 0x%x unsupported\n", image[kHeaderGeneration]);

  if (const Bytes color = SyscfgSection(image, kColorReCal))
    moduleInfo_.dualColor = ColorReCalDecode(color, kAeRatioSecondGeneration);
  if (const Bytes assembly = SyscfgSection(image, kMultiBuildInfo))
    distortion_.dual_info_CalibrationPosture = assembly[CNVMParserMultiBuildInfo_H2V3::kPosture];
  const Bytes extrinsic = SyscfgSection(image, kExtCal);
  if (extrinsic) CameraPairsDecode(extrinsic, kExtrinsicBothPairs, &extrinsic_);
  if (const Bytes distortion = SyscfgSection(image, kDistCal)) {
    kWideWindows.StoreIn(&distortion_);
    PolynomialDecode(distortion, extrinsic[ExtrinsicLayout::kModel], &distortion_);
    const auto pixelSize = distortion.As<F16>(PolynomialSection::kPixelSizeSince9);
    distortion_.polynomial.pixSize_um = pixelSize.bits != 0 ? pixelSize : kUsualPixelSize;
  }
}

void CImageSensorIMX405::GetAPSCalData(sApsCalData* aps) const {
  constexpr std::size_t kOlderDrift = 48;  // in the extrinsic section
  const auto info = Image().As<BuildInfoBlock>(BuildInfoBlock::kOffset);
  aps->cameraModule = info.project;
  aps->cameraVersion = info.version;
  aps->cameraBuild = info.build;
  aps->controllerVersion = aps->controllerVersionIL = aps->controllerVersionIDOL = sApsCalData::kNoController;
  ActuatorDecode(Image().As<ActuatorBlock>(ActuatorBlock::kOffset), aps);
  FocusDecode(Image().As<FocusBlock>(FocusBlock::kOffset), aps);

  if (const Bytes distortion = SyscfgSection(syscfg_.Get(), kDistCal)) PolynomialApsDecode(distortion, aps);
  if (const Bytes extrinsic = SyscfgSection(syscfg_.Get(), kExtCal)) {
    const auto thermal = extrinsic.As<ExtrinsicThermal>(kExtrinsicBothPairs.thermal);
    aps->EFL_Model_Temp_COE = 1000 * (thermal.DEFLdt != 0 ? thermal.DEFLdt : extrinsic.As<F24>(kOlderDrift));
    aps->EFL_Temp_Delta = thermal.tempCorrectedTemp;
  }
}

int CImageSensorIMX405::ApsCalDataGet(sApsCalData* data) {
  if (RecordCopy(data, &aps_) == 0) return 0;
  CLogger::Log("ApsCalDataGet() failed %s !!!!\n", Name());
  return 1;
}

int CImageSensorIMX405::DistCalDataGet(sDistortionCalData* data) {
  return distortion_.version != 0 ? RecordCopy(data, &distortion_) : 1;
}
