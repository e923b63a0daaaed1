#include "camfirm/drivers/SENSOR/IMX354/CImageSensorIMX354.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/drivers/SENSOR/IMX354/RegisterLists.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace SensorFamily;

namespace {

using Base = CImageSensorIMX314;

constexpr std::uint16_t kId = 0x354;

// Number, width, height, crop x and y.
constexpr sCImageSensorConfig kModes[] = {
    Base::ModeRecord(kId, 0, 3856, 2340, 0, 0),  Base::ModeRecord(kId, 1, 3120, 2336, 368, 2),
    Base::ModeRecord(kId, 2, 3840, 2160, 8, 88), Base::ModeRecord(kId, 3, 3088, 2320, 384, 10),
    Base::ModeRecord(kId, 4, 3856, 1170, 0, 0),
};

constexpr PowerStep kPowerOn[] = {{3}, {2}, {0}, {1}, {PowerStep::kOnlyWait, 2}, {8}, {9}, {PowerStep::kOnlyWait, 2}};
constexpr PowerStep kPowerOff[] = {{.rail = 9, .afterMs = 2}, {.rail = 8, .afterMs = 2}, {1}, {0}, {2}, {3},
                                   {PowerStep::kOnlyWait, 1}};

constexpr Model kModel = {.id = kId,
                          .address = 0x10,
                          .logSource = "drivers/SENSOR/IMX354/CImageSensorIMX354",
                          .modes = kModes,
                          .nvmBytes = Base::kNvmBytes,
                          .powerOn = kPowerOn,
                          .powerOff = kPowerOff,
                          .paging = NvmPaging::kSelectOnly,
                          .info = Base::kInfo};

// The maker's registers answer 4 ms after power is on. Some boards know how much of that has passed.
void StartUpWait() {
  constexpr std::uint32_t kStartUpMicroseconds = 4000, kSensorRail = 3;
  std::uint32_t elapsed = 0;
  if (ThisBoard().timesSensorRail && CPowerSupply::instance)
    elapsed = ClockToMicroSecondConvert(
        Saturate<std::uint32_t>(IspTimeCodeGet() - CPowerSupply::instance->GetPowerOnTimeCode(kSensorRail)));
  if (elapsed < kStartUpMicroseconds) ISP_delay(0, QuotientUp(kStartUpMicroseconds - elapsed, 1000));
}

}  // namespace

CImageSensor* CImageSensorIMX354::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                             const sSensorModuleDeviceData* deviceData, std::uint8_t,
                                             std::uint64_t channel) {
  auto* driver =
      Probe<CImageSensorIMX354>(kModel, bus, name, parent, deviceData, channel, [bus](std::uint16_t identity) {
        if (identity != kIdentity314) return false;
        StartUpWait();
        return SecondIdentityRead(bus) == kIdentity354;
      });
  if (driver) CLogger::Print("IMX354 ES2 Sensor Found!\n");
  return driver;
}

CImageSensorIMX354::CImageSensorIMX354(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData, bool fake)
    : CImageSensorIMX314(name, parent, bus, deviceData, fake, kModel) {}

void CImageSensorIMX354::RevisionFind() {
  RevisionRead();
  RevisionSet(2);
}

int CImageSensorIMX354::ConfigSet(std::uint64_t config) {
  if (CImageSensorIMX314::ConfigSet(config) != 0) return 1;
  RegOneByteUpdate(0x0326, 0xB0);  // the strobe's set-up
  RegOneWordUpdate(0x0332, 0);
  RegOneWordUpdate(0x0333, 1);
  RegOneWordUpdate(0x033C, 0x0201);
  return 0;
}

int CImageSensorIMX354::InitSettingsSet(std::uint32_t regListIndex) {
  constexpr int kFirstLateFabCode = 0xC0;
  CLogger::Print("%s::%s TS: %f\n", "CImageSensorIMX354", __func__, IspSecondsGet());
  ResetAndUnlock();
  RegisterSetPrint("ZPQ ES2 Sensor", moduleInfo_.cameraBuild, kStandInVersion, regListIndex);
  ListSend(IMX354::kCommon);
  if (regListIndex < std::size(kModes)) ListSend(IMX354::kModeLists[regListIndex]);
  ChargePumpProgram();
  LinkRateProgram();
  if (moduleInfo_.sensorVersion >> 8 >= kFirstLateFabCode) ListSend(IMX354::kLateRevision);
  return 0;
}

int CImageSensorIMX354::FlashOutRequest(bool on) {
  constexpr std::uint16_t kFlashEnable = 0x0328;
  OneByteUpdateQueue(kFlashEnable, on);
  return bus_->TriggerNow();
}

int CImageSensorIMX354::FlashOutTrigger() {
  OneByteUpdateQueue(kFlashStart, 1);
  return bus_->TriggerNow();
}

void CImageSensorIMX354::StrobeOutputSelect(std::uint32_t output) {
  constexpr std::uint16_t kStrobePin = 0x5E6E;
  if (output <= 1) OneWordUpdateQueue(kStrobePin, output == 0 ? 0x00E0 : 0);
  bus_->TriggerNow();
}

// The module stores its distance from the middle of the array.
void CImageSensorIMX354::OpticalCenterGet(std::int16_t* x, std::int16_t* y) const {
  constexpr std::size_t kCentre = 97;
  *x = static_cast<std::int16_t>(Image()[kCentre] + kModes[0].outputWidth / 2 - Mode().cropX);
  *y = static_cast<std::int16_t>(Image()[kCentre + 1] + kModes[0].outputHeight / 2 - Mode().cropY);
}
