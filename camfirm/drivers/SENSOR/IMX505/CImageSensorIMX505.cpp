#include "camfirm/drivers/SENSOR/IMX505/CImageSensorIMX505.h"

#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/SENSOR/LpdpRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace SensorFamily;

namespace {

using Base = CImageSensorIMXx05;
using SensorFamily::PowerStep;

constexpr std::uint16_t kId = 0x505;

// Number, width, height, binned, highest frame rate, frame length, crop x and y.
constexpr sCImageSensorConfig kModes[] = {
    Base::ModeRecord(kId, 0, 4160, 2808, false, 15360, 3608, 0, 0),
    Base::ModeRecord(kId, 1, 3840, 2808, false, 15360, 3608, 160, 0),
    Base::ModeRecord(kId, 2, 4160, 2336, false, 15360, 3608, 0, 236),
    Base::ModeRecord(kId, 3, 2080, 1168, true, 61440, 1664, 0, 236),
    Base::ModeRecord(kId, 4, 3840, 5600, false, 7680, 7216, 160, 4),
    Base::ModeRecord(kId, 5, 4160, 4672, false, 7680, 7216, 0, 236),
    Base::ModeRecord(kId, 6, 1920, 1404, true, 15360, 6648, 160, 0),
    Base::ModeRecord(kId, 7, 3840, 2760, false, 15344, 3608, 160, 24),
};
constexpr ReadOutWindow kWindows[] = {
    {32, 4191, 176, 2999, 0, 8},  {192, 4031, 176, 2999, 0, 8},   {32, 4191, 416, 2759, 0, 4},
    {32, 4191, 416, 2759, 0, 2},  {32, 4191, 176, 2999, 160, 12}, {32, 4191, 416, 2759, 0, 4},
    {192, 4031, 176, 2999, 0, 4}, {0, 4223, 208, 2967, 160, 0},
};
constexpr std::uint32_t kFineIntegration[] = {6128, 6128, 6128, 6128, 6128, 6128, 6128, 6128};

constexpr Base::ModeRegister kModeRegisters[] = {
    {0x014F, 1, {0x04, 0x04, 0x04, 0x08, 0x04, 0x04, 0x08, 0x04}},
    {0x0156, 2, {0x0E18, 0x0E18, 0x0E18, 0x0680, 0x1C30, 0x1C30, 0x19F8, 0x0E18}},
    {0x015A, 2, {0x1268, 0x1268, 0x1268, 0x09FC, 0x1268, 0x1268, 0x09FC, 0x1268}},
    {0x015D, 1, {0x20, 0xC0, 0x20, 0x20, 0x20, 0x20, 0xC0, 0x00}},
    {0x015E, 2, {0x105F, 0x0FBF, 0x105F, 0x105F, 0x105F, 0x105F, 0x0FBF, 0x107F}},
    {0x0160, 2, {0x00B0, 0x00B0, 0x01A0, 0x01A0, 0x00B0, 0x01A0, 0x00B0, 0x0000}},
    {0x0162, 2, {0x0BB7, 0x0BB7, 0x0AC7, 0x0ACF, 0x0BB7, 0x0AC7, 0x0BBF, 0x0CFF}},
    {0x0164, 2, {0x00B0, 0x00B0, 0x01A0, 0x01A0, 0x00B0, 0x01A0, 0x00B0, 0x00D0}},
    {0x0166, 2, {0x0BB7, 0x0BB7, 0x0AC7, 0x0ACF, 0x0BB7, 0x0AC7, 0x0BBF, 0x0CFF}},
    {0x0170, 1, {0x00, 0x00, 0x00, 0x01, 0x00, 0x00, 0x01, 0x00}},
    {0x0171, 1, {0x00, 0x00, 0x00, 0x01, 0x00, 0x00, 0x01, 0x00}},
    {0x0175, 1, {0x00, 0x00, 0x00, 0x00, 0xA0, 0x00, 0x00, 0xC0}},
    {0x0177, 1, {0x08, 0x08, 0x04, 0x04, 0x08, 0x04, 0x08, 0x00}},
    {0x0178, 2, {0x1040, 0x0F00, 0x1040, 0x0820, 0x0F00, 0x1040, 0x0780, 0x0F00}},
    {0x017A, 2, {0x0AF8, 0x0AF8, 0x0920, 0x0490, 0x0AF0, 0x0920, 0x057C, 0x0AC8}},
    {0x018A, 1, {0x00, 0x00, 0x00, 0x00, 0x04, 0x04, 0x00, 0x00}},
    {0x018B, 1, {0x02, 0x02, 0x02, 0x02, 0x00, 0x00, 0x02, 0x02}},
    {0x018F, 1, {0x20, 0x20, 0x20, 0x10, 0x20, 0x20, 0x10, 0x20}},
    {0x03B1, 3, {0x000008, 0x000008, 0xFFFFF8, 0x000028, 0x000008, 0x000008, 0x000028, 0x000008}},
    {0x03B7, 1, {0x48, 0x48, 0x48, 0x68, 0x48, 0x48, 0x68, 0x48}},
    {0x03C1, 3, {0x000008, 0x000008, 0xFFFFF8, 0x000028, 0x000008, 0x000008, 0x000028, 0x000008}},
    {0x03C6, 2, {0x0B60, 0x0B60, 0x0990, 0x09A8, 0x0B60, 0x0980, 0x0B88, 0x0B60}},
    {0x01D2, 1, {0x08, 0x08, 0x0C, 0x0C, 0x0C, 0x0C, 0x0C, 0x08}},
    {0x01DD, 1, {0x10, 0x10, 0x10, 0x08, 0x08, 0x08, 0x08, 0x10}},
    {0x01DE, 1, {0x04, 0x04, 0x0C, 0x08, 0x08, 0x04, 0x08, 0x04}},
};

constexpr PowerStep kPowerOn[] = {
    {3}, {2}, {0}, {1}, {.rail = 8, .beforeMs = 5}, {.rail = 9, .beforeMs = 2}, {PowerStep::kOnlyWait, 2}};
constexpr PowerStep kPowerOff[] = {{.rail = 9, .afterMs = 2}, {.rail = 8, .afterMs = 2}, {1}, {0}, {2}, {3},
                                   {PowerStep::kOnlyWait, 2}};
constexpr sSensorRegister kTrainingExtras[] = {{0x0514, 0x18}};

constexpr Base::Chip kChip = {.model = {.id = kId,
                                        .address = 0x20,
                                        .logSource = "drivers/SENSOR/IMX505/CImageSensorIMX505",
                                        .modes = kModes,
                                        .nvmBytes = Base::kNvmBytes,
                                        .powerOn = kPowerOn,
                                        .powerOff = kPowerOff,
                                        .ignoresModuleId = true,
                                        .info = {.modeRegister = 0x00E6}},
                              .windows = kWindows,
                              .fineIntegration = kFineIntegration,
                              .modeRegisters = kModeRegisters,
                              .photoModes = 0x53,
                              .fastestMode = 3,
                              .logsWindow = true,
                              .trainingExtras = kTrainingExtras};

int StartLogged(int result, int line = __builtin_LINE()) {
  CLogger::Print("[%u us] %s %d\n", ClockToMicroSecondConvert(static_cast<std::uint32_t>(IspTimeCodeGet())),
                 "StreamingStart", line);
  return result;
}

}  // namespace

CImageSensor* CImageSensorIMX505::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                             const sSensorModuleDeviceData* deviceData, std::uint8_t,
                                             std::uint64_t channel) {
  return ProbeAndLog<CImageSensorIMX505>(kChip.model, bus, name, parent, deviceData, channel);
}

CImageSensorIMX505::CImageSensorIMX505(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData, bool fake)
    : CImageSensorIMXx05(name, parent, bus, deviceData, fake, kChip) {}

void CImageSensorIMX505::GetBasicModuleInfo(bool* hasFocus, bool* hasStrobe, eSensorType* type, bool* hasOis) const {
  *hasFocus = *hasOis = false;
  *hasStrobe = true;
  *type = SENSOR_TYPE_COLOR;
}

int CImageSensorIMX505::InitSettingsSet(std::uint32_t regListIndex) {
  static constexpr sSensorRegister kOwn[] = {{kLinkRate, 0x77}, {kLinkRate + 1, 0x24}};
  static constexpr sSensorRegister kCropHighBytes[] = {{0x0174, 0x00}, {0x0176, 0x00}};
  constexpr std::uint32_t kCroppedMode = 7;
  constexpr std::uint8_t kRateStep = 2;
  Reset();
  CLogger::Print("IMX%x ES1 Sensor C%04X Config FW Ver: %x.%x.%x, Cfg#: %d\n", kId, moduleInfo_.cameraBuild, 1, 0, 4,
                 regListIndex);
  MakerListSend(150);
  ModeListSend(regListIndex, 48,
               {kOwn, {kCropHighBytes, regListIndex == kCroppedMode ? std::size(kCropHighBytes) : 0}});
  SetHSOutputReg(driveLevel_);
  RegOneWordUpdate(kLinkRateUpdate, 0x0101);
  RegistersUpdate({{kLinkRateChange, linkRateChanges_}, {kLinkRateStepUp, kRateStep}, {kLinkRateStepDown, kRateStep}});
  if (linkRateChanges_) RegOneWordUpdate(kLinkRate, LinkRate());
  TimingReadBack();
  RegOneByteUpdate(0x5204, 0);
  return 0;
}

int CImageSensorIMX505::StreamingStart() { return StartLogged(CImageSensorIMXx05::StreamingStart()); }

int CImageSensorIMX505::StreamingStart(std::uint32_t totalV, std::uint32_t exposure, std::uint32_t gain) {
  return StartLogged(CImageSensorIMXx05::StreamingStart(totalV, exposure, gain));
}

int CImageSensorIMX505::StreamingStart(std::uint32_t totalV, std::uint32_t exposure, std::uint32_t gain,
                                       std::uint32_t secondExposure) {
  if (IsSifrOnGet(configIndex_))
    ExposureWithTotalVUpdate(totalV, secondTotalV_, exposure, secondExposure);
  else
    ExposureWithTotalVUpdate(totalV, exposure);
  StreamingStartWith(gain);
  return 0;
}
