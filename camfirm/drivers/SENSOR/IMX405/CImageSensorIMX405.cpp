#include "camfirm/drivers/SENSOR/IMX405/CImageSensorIMX405.h"

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/common/misc/Platform.h"
#include "camfirm/drivers/SENSOR/LpdpRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace SensorFamily;

namespace {

using Base = CImageSensorIMXx05;
using SensorFamily::PowerStep;

constexpr std::uint16_t kId = 0x405;

// Number, width, height, binned, highest frame rate, frame length, crop x and y.
constexpr sCImageSensorConfig kModes[] = {
    Base::ModeRecord(kId, 0, 4224, 3176, false, 15344, 3608, 0, 0),
    Base::ModeRecord(kId, 1, 4224, 3176, false, 7672, 7216, 0, 0),
    Base::ModeRecord(kId, 2, 4224, 2376, false, 15344, 3608, 0, 400),
    Base::ModeRecord(kId, 3, 4224, 2376, false, 7672, 7216, 0, 400),
    Base::ModeRecord(kId, 4, 4224, 6336, false, 7672, 7216, 0, 4),
    Base::ModeRecord(kId, 5, 4224, 4768, false, 7672, 7216, 0, 396),
    Base::ModeRecord(kId, 6, 2112, 1188, true, 61440, 1664, 0, 400),
    Base::ModeRecord(kId, 7, 2112, 1588, true, 30720, 3328, 0, 0),
    Base::ModeRecord(kId, 8, 4032, 3024, false, 15344, 3608, 96, 80),
};
constexpr ReadOutWindow kWindows[] = {
    {0, 4223, 0, 3175, 0, 0},   {0, 4223, 0, 3175, 0, 0}, {0, 4223, 400, 2775, 0, 0},
    {0, 4223, 400, 2775, 0, 0}, {0, 4223, 0, 3175, 0, 4}, {0, 4223, 384, 2791, 0, 12},
    {0, 4223, 400, 2775, 0, 0}, {0, 4223, 0, 3175, 0, 0}, {0, 4223, 80, 3111, 96, 0},
};
constexpr std::uint32_t kFineIntegration[] = {6128, 6128, 6128, 6128, 6128, 6128, 6632, 6632, 6128};

constexpr Base::ModeRegister kModeRegisters[] = {
    {0x014F, 1, {0x04, 0x04, 0x04, 0x04, 0x04, 0x04, 0x08, 0x08, 0x04}},
    {0x0156, 2, {0x0E18, 0x1C30, 0x0E18, 0x1C30, 0x1C30, 0x1C30, 0x0680, 0x0D00, 0x0E18}},
    {0x015A, 2, {0x1268, 0x1268, 0x1268, 0x1268, 0x1268, 0x1268, 0x09FC, 0x09FC, 0x1268}},
    {0x0160, 2, {0x0000, 0x0000, 0x0190, 0x0190, 0x0000, 0x0190, 0x0190, 0x0000, 0x0000}},
    {0x0162, 2, {0x0C67, 0x0C67, 0x0AD7, 0x0AD7, 0x0C67, 0x0AD7, 0x0ADF, 0x0C67, 0x0C67}},
    {0x0164, 2, {0x0000, 0x0000, 0x0190, 0x0190, 0x0000, 0x0190, 0x0190, 0x0000, 0x0000}},
    {0x0166, 2, {0x0C67, 0x0C67, 0x0AD7, 0x0AD7, 0x0C67, 0x0AD7, 0x0ADF, 0x0C67, 0x0C67}},
    {0x0170, 1, {0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x01, 0x01, 0x00}},
    {0x0171, 1, {0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x01, 0x01, 0x00}},
    {0x0178, 2, {0x1080, 0x1080, 0x1080, 0x1080, 0x1080, 0x1080, 0x0840, 0x0840, 0x0FC0}},
    {0x017A, 2, {0x0C68, 0x0C68, 0x0948, 0x0948, 0x0C68, 0x0948, 0x04A4, 0x0634, 0x0BD0}},
    {0x018A, 1, {0x00, 0x00, 0x00, 0x00, 0x04, 0x04, 0x00, 0x00, 0x00}},
    {0x018B, 1, {0x02, 0x02, 0x02, 0x02, 0x00, 0x00, 0x02, 0x02, 0x02}},
    {0x018F, 1, {0x20, 0x20, 0x20, 0x20, 0x20, 0x20, 0x10, 0x10, 0x20}},
    {0x03B1, 3, {0x000008, 0x000008, 0xFFFFF8, 0xFFFFF8, 0x000008, 0x000008, 0x000028, 0x000028, 0x000008}},
    {0x03B7, 1, {0x48, 0x48, 0x48, 0x48, 0x48, 0x48, 0x68, 0x68, 0x48}},
    {0x03C1, 3, {0x000008, 0x000008, 0xFFFFF8, 0xFFFFF8, 0x000008, 0x000008, 0x000028, 0x000028, 0x000008}},
    {0x03C6, 2, {0x0CC0, 0x0CC0, 0x09B0, 0x09B0, 0x0CC0, 0x09A0, 0x09C8, 0x09C8, 0x0CC0}},
    {0x01D2, 1, {0x08, 0x08, 0x0C, 0x0C, 0x0C, 0x0C, 0x0C, 0x0C, 0x08}},
    {0x01DD, 1, {0x10, 0x10, 0x10, 0x10, 0x08, 0x08, 0x08, 0x08, 0x10}},
    {0x01DE, 1, {0x04, 0x04, 0x0C, 0x0C, 0x08, 0x04, 0x08, 0x08, 0x04}},
};
constexpr sSensorRegister kAllColumns[] = {{0x015D, 0x00}, {0x015F, 0x7F}};
constexpr sSensorRegister kUsualLinkRate[] = {{kLinkRate, 0x77}, {kLinkRate + 1, 0x24}};

constexpr PowerStep kPowerOn[] = {{3}, {2}, {0}, {1}, {PowerStep::kOnlyWait, 2}, {8}, {9}, {PowerStep::kOnlyWait, 5}};
constexpr PowerStep kPowerOff[] = {{9}, {.rail = 8, .afterMs = 1}, {1}, {0}, {2}, {3}, {PowerStep::kOnlyWait, 1}};

constexpr Base::Chip kChip = {.model = {.id = kId,
                                        .address = 0x10,
                                        .logSource = "drivers/SENSOR/IMX405/CImageSensorIMX405",
                                        .modes = kModes,
                                        .nvmBytes = Base::kNvmBytes,
                                        .powerOn = kPowerOn,
                                        .powerOff = kPowerOff,
                                        .ignoresModuleId = true,
                                        .info = {.modeRegister = 0x00E6}},
                              .windows = kWindows,
                              .fineIntegration = kFineIntegration,
                              .modeRegisters = kModeRegisters,
                              .photoModes = 0x113,
                              .fastestMode = 6,
                              .logsWindow = false,
                              .trainingExtras = {}};

constexpr std::uint32_t kCroppedMode = 8;

// Major, minor and patch number, a byte each.
constexpr std::uint32_t IMX405_VERSION_ES2 = 0x01'01'01;
constexpr std::uint32_t IMX405_VERSION_24MHZ_ES2 = 0x21'01'01;

}  // namespace

CImageSensor* CImageSensorIMX405::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                             const sSensorModuleDeviceData* deviceData, std::uint8_t,
                                             std::uint64_t channel) {
  return ProbeAndLog<CImageSensorIMX405>(kChip.model, bus, name, parent, deviceData, channel);
}

CImageSensorIMX405::CImageSensorIMX405(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData, bool fake)
    : CImageSensorIMXx05(name, parent, bus, deviceData, fake, kChip) {}

void CImageSensorIMX405::GetBasicModuleInfo(bool* hasFocus, bool* hasStrobe, eSensorType* type, bool* hasOis) const {
  *hasFocus = *hasOis = true;
  *hasStrobe = true;
  *type = SENSOR_TYPE_COLOR;
}

void CImageSensorIMX405::FirstRevisionListsSend(std::uint32_t mode) {
  static constexpr sSensorRegister kOwn[] = {{0x0174, 0x00}, {0x0175, 0x00}, {0x0176, 0x00}, {0x0177, 0x00},
                                             {0xD874, 0x00}, {0xD875, 0x0C}, {0xDA01, 0x00}, {0xDA03, 0x00},
                                             {0xDA04, 0x00}, {0xDA05, 0x1A}, {0xDA06, 0x00}, {0xDA07, 0x32},
                                             {0xDA10, 0x00}, {0xDA11, 0x1A}, {0xDA12, 0x00}, {0xDA13, 0x32}};
  static constexpr sSensorRegister kSlowerLinkRate[] = {{kLinkRate, 0x75}, {kLinkRate + 1, 0x30}};
  MakerListSend(248);
  CLogger::Print("IMX%x ES1 Sensor C%04X Config FW Ver: %x.%x.%x, Cfg#: %d\n", kId, moduleInfo_.cameraBuild, 0, 3, 3,
                 mode);
  MakerListSend(167);
  ModeListSend(mode, mode == kCroppedMode ? 62 : 60, {kAllColumns, mode == 7 ? kUsualLinkRate : kSlowerLinkRate, kOwn});
}

void CImageSensorIMX405::SecondRevisionListsSend(std::uint32_t mode) {
  static constexpr sSensorRegister kCrop[] = {{0x0175, 0x60}, {0x0177, 0x50}};
  constexpr std::uint32_t k24MHzFlag = 1u << 30;  // of boot argument 0
  MakerListSend(155);
  ModeListSend(mode, 44, {kAllColumns, kUsualLinkRate, {kCrop, mode == kCroppedMode ? std::size(kCrop) : 0}});

  const bool at24MHz = BootArgOrZero(0) & k24MHzFlag;
  const std::uint32_t version = at24MHz ? IMX405_VERSION_24MHZ_ES2 : IMX405_VERSION_ES2;
  CLogger::Print(at24MHz ? "IMX%x ES2 Sensor 24MHz C%04X Config FW Ver: %x.%x.%x, Cfg#: %d\n"
                         : "IMX%x ES2 Sensor C%04X Config FW Ver: %x.%x.%x, Cfg#: %d\n",
                 kId, moduleInfo_.cameraBuild, version >> 16, version >> 8 & 0xFF, version & 0xFF, mode);
  if (at24MHz) InputClock24MHzSet();
}

void CImageSensorIMX405::InputClock24MHzSet() {
  RegOneWordUpdate(kInputClock, 24 * kUnity);
  RegOneByteUpdate(kClockDivider, 2);
}

int CImageSensorIMX405::InitSettingsSet(std::uint32_t regListIndex) {
  Reset();
  Revision() < 2 ? FirstRevisionListsSend(regListIndex) : SecondRevisionListsSend(regListIndex);
  SetHSOutputReg(driveLevel_);
  if (linkRateChanges_) RegOneWordUpdate(kLinkRate, LinkRate());
  RegOneByteUpdate(kLinkRateChange, linkRateChanges_);
  TimingReadBack();
  RegOneByteUpdate(0x5204, 0);
  if (ThisBoard().hasSlowSensorClock) {
    InputClock24MHzSet();
    CLogger::Print("IMX405 running on 24.000MHz\n");
  }
  return 0;
}

int CImageSensorIMX405::StreamingStop() {
  CImageSensorIMXx05::StreamingStop();
  FrameInFlightWait();
  return 0;
}
