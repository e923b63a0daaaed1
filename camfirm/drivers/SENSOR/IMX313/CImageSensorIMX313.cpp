#include "camfirm/drivers/SENSOR/IMX313/CImageSensorIMX313.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/NVMParser/CalDumps.h"
#include "camfirm/drivers/SENSOR/IMX303/ModeTables.h"
#include "camfirm/drivers/SENSOR/Legacy/LegacyModule.h"
#include "camfirm/drivers/SENSOR/LpdpRegisters.h"
#include "camfirm/drivers/SENSOR/ModuleSerial.h"

using namespace SensorFamily;

namespace {

constexpr std::uint16_t kId = 0x313;

constexpr auto IMX313_ES1_Configs = [] {
  auto modes = IMX303::IMX303_ES1_Configs;
  modes[5].pixelClock = 799'977'600;
  modes[7] = modes[4];
  modes[7].regListIndex = 7;
  ColumnFill(modes, &sCImageSensorConfig::sensorId, kId);
  return modes;
}();
constexpr auto IMX313_Configs = [] {
  auto modes = IMX303::IMX303_Configs;
  modes[5].pixelClock = 1'603'200'000;
  modes[6].maxFrameRate = 14336;
  ColumnFill(modes, &sCImageSensorConfig::sensorId, kId);
  return modes;
}();

constexpr CImageSensorIMX303::Chip kChip = {.model = {.id = kId,
                                                      .address = 0x20,
                                                      .logSource = "drivers/SENSOR/IMX313/CImageSensorIMX313",
                                                      .modes = IMX313_Configs,
                                                      .nvmBytes = CImageSensorIMX303::kNvmBytes,
                                                      .probePower = ProbePower::kNone,
                                                      .paging = NvmPaging::kStopAtBadPage,
                                                      .info = {.modeRegister = 0x0100}},
                                            .first = {.modes = IMX313_ES1_Configs,
                                                      .windows = IMX303::IMX303_ES1_Readout,
                                                      .commonPairs = 285,
                                                      .trailingPairs = 78,
                                                      .modePairs = {87, 87, 87, 87, 76, 87, 87, 87},
                                                      .settling = {0x18, 0x18, 0x18, 0x2C, 0x18, 0x18, 0x18, 0x18},
                                                      .staysAwake = {3},
                                                      .sifrModes = {4, 7}},
                                            .later = {.modes = IMX313_Configs,
                                                      .windows = {IMX303::IMX303_Readout, IMX313_Configs.size()},
                                                      .commonPairs = 299,
                                                      .trailingPairs = 0,
                                                      .modePairs = {80, 80, 80, 82, 80, 82, 80, 80},
                                                      .settling = {0x18, 0x18, 0x18, 0x2E, 0x18, 0x18, 0x18, 0x18},
                                                      .staysAwake = {6},
                                                      .sifrModes = {4, 7}},
                                            .focusId = 0x4305,
                                            .changingSteps = 0x0202};

}  // namespace

CImageSensor* CImageSensorIMX313::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                             const sSensorModuleDeviceData* deviceData, std::uint8_t,
                                             std::uint64_t channel) {
  return Probe<CImageSensorIMX313>(kChip.model, bus, name, parent, deviceData, channel,
                                   [](std::uint16_t identity) { return identity == kId; });
}

CImageSensorIMX313::CImageSensorIMX313(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData, bool fake)
    : CImageSensorIMX303(name, parent, bus, deviceData, fake, kChip) {}

std::uint32_t CImageSensorIMX313::GetLPDPChannelAssignment(std::uint32_t lane) const {
  const bool blank = GetProjectID() == 0 && Build() == 0 && Revision() < 2;
  if (blank || (GetProjectID() == Legacy::kKZX && Build() == 'P' && Image()[Legacy::kConfig] == 'W')) return kNoChannel;
  return lane == 1 ? 0 : 2;
}

int CImageSensorIMX313::RunningRateOverride(std::uint64_t rate) {
  LinkRateQueue(static_cast<std::uint16_t>(rate));
  linkRateOverride_ = static_cast<std::uint32_t>(rate);
  return 0;
}

// The later revision has other registers for the first step.
void CImageSensorIMX313::RateChangeContinue(bool lastStep) {
  if (IsFirstRevision() || lastStep) CImageSensorIMX303::RateChangeContinue(lastStep);
  if (IsFirstRevision()) return;
  if (lastStep) return LinkParametersQueue();
  const LinkParameters& link = linkParameters_;
  OneByteUpdateQueue(kLinkRateStepDown, link.steps & 0xFF);
  OneByteUpdateQueue(0x0567, static_cast<std::uint8_t>(link.steps >> 8));
  OneByteUpdateQueue(0x0564, link.wakeTime);
  OneWordUpdateQueue(0x0560, link.sleepTimes[0]);
  OneWordUpdateQueue(0x0562, link.sleepTimes[1]);
  RegistersQueue({{kLinkRateChange, linkSleeps_}, {kLinkRateUpdate, linkUpdate_}});
}

void CImageSensorIMX313::ModuleInfoGetQZT() {
  CImageSensorIMX303::ModuleInfoGetQZT();
  NVExtBaseCalDataLoadFromNVM();
}

void CImageSensorIMX313::NVExtBaseCalDataLoadFromNVM() {
  constexpr std::uint16_t kPose = offsetof(sExtBaseCalData, sensor.pose),
                          kValues = offsetof(sExtBaseCalData, sensor.values);
  constexpr std::size_t kSerial = 904, kPosture = 919;
  using enum sNvmDataMap::Type;
  static constexpr sNvmDataMap kFloatMap[] = {{928, 4, kPose, kAS, 7, 24, 6}};
  // Each camera has a drift, a focal length and a temperature. The reference temperature comes last.
  static constexpr sNvmDataMap kDoubleMap[] = {{928, 4, kPose, kDoubleAS, 7, 24, 6},
                                               {1070, 4, kValues, kDoubleAS, 2, 29},
                                               {1078, 4, kValues + sizeof(double), kDoubleAS, 15, 16, 2},
                                               {1074, 4, kValues + 3 * sizeof(double), kDoubleAS, 2, 29},
                                               {1086, 4, kValues + 4 * sizeof(double), kDoubleAS, 15, 16, 3}};
  if (Build() >= 0x40) {
    extrinsic_.version = sExtBaseCalData::kFloatPoseVersion;
    return ParseDataByMap(&extrinsic_, kFloatMap);
  }
  extrinsic_.version = sExtBaseCalData::kSensorVersion;
  ParseDataByMap(&extrinsic_, kDoubleMap);
  extrinsic_.sensor.vasku_calibration_posture = Image()[kPosture];
  SerialNumber::Of(Image().From(kSerial)).TextMake(extrinsic_.sensor.vasku_SN);
}

// One plant's later builds store their codes from the middle of the range. Builds 0x5x lack the lens's sag.
void CImageSensorIMX313::FocusLimitsDecode() {
  const Legacy::Fields image = Image();
  const std::uint8_t config = image[Legacy::kConfig];
  const bool centred = Plant() == 1 && (Build() >= 0x60 || (Build() == 0x50 && Nvm::IsOneOf(config, {4, 8, 16})));
  const std::size_t limits = Legacy::FocusLimitsOffset(image);
  const int offset = centred ? Legacy::kDacOffset : 0;
  int macro = static_cast<std::int16_t>(image.Word(limits + 2) + offset);
  if (Build() >> 4 == 5)
    macro = std::min<int>(macro + Saturate<int>(292.42856f / (2.0f * aps_.microsToB / 256 + 2)), Legacy::kLargestDac);
  Legacy::FocusLimitsSet(image.Word(limits) + offset, macro, &moduleInfo_);
}

void CImageSensorIMX313::DebugCommand(int command) {
  constexpr int kPrintExtrinsic = 101;
  command == kPrintExtrinsic ? ShowExtBaseData() : CImageSensorIMX303::DebugCommand(command);
}

void CImageSensorIMX313::ShowExtBaseData() const {
  const bool floats = extrinsic_.version == sExtBaseCalData::kFloatPoseVersion;
  Nvm::FieldPrinter print(outputter_, Nvm::Bytes::Of(extrinsic_), "ext_");
  if (floats) print.Singles();
  outputter_("    ExtBase:\n");
  print.At(offsetof(sExtBaseCalData, sensor))
      .Fields({"base_trans_x", "base_trans_y", "base_trans_z", "base_rot_x", "base_rot_y", "base_rot_z"});
  if (floats) return;
  print.Fields({"qzt_defl_dt", "qzt_tempcorrected_efl", "qzt_tempcorrected_temp", "kzx_defl_dt",
                "kzx_tempcorrected_efl", "kzx_tempcorrected_temp", "ref_temp"});
  outputter_("         vasku_SN = %s\n", extrinsic_.sensor.vasku_SN);
  outputter_("         vasku_calibration_posture = %d\n", extrinsic_.sensor.vasku_calibration_posture);
}
