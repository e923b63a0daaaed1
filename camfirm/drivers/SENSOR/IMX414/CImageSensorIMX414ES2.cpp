#include "camfirm/drivers/SENSOR/IMX414/CImageSensorIMX414ES2.h"

#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/SENSOR/IMX414/Lists.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace IMX414;

namespace {

constexpr char kLogSource[] = "drivers/SENSOR/IMX414/CImageSensorIMX414ES2";

constexpr struct {
  std::uint8_t fuseType;
  RegisterList xqt, zjx;
} kBootSettings[] = {{4, kIMX414Fuse4Xqt, kIMX414Fuse4Zjx}, {8, kIMX414Fuse8Xqt, kIMX414Fuse8Zjx}};

}  // namespace

CImageSensorIMX414ES2::CImageSensorIMX414ES2(const char* name, CObject* parent, CSMBusController* bus,
                                             const sSensorModuleDeviceData* deviceData, bool simulate)
    : CImageSensorIMX414(name, parent, bus, deviceData, simulate) {
  const Fuses fuses = FusesRead("IMX414ES2", "IMX414ES2");
  const auto [frev0, frev1] = fuses.reference;
  fuseType_ = fuses.type;
  moduleXqt_ = frev1 == 1 && (frev0 == 0x1A || frev0 == 0x22 || frev0 == 0x2A || frev0 == 0x32);
  const bool moduleZjx = frev1 == 1 && (frev0 == 0xF2 || frev0 == 0xEA);
  if (!moduleXqt_ && !moduleZjx && LogsErrors()) FFW_ERROR("IMX414ES2: ERROR fref %02x%02x XQT\n", frev0, frev1);
  ProvisioningFind("IMX414ES2");
  CLogger::Print("IMX414ES2: fuse %02x ref %02x%02x %s, %s\n", fuseType_, frev0, frev1, ModuleName(),
                 ProvisioningName());
}

int CImageSensorIMX414ES2::Reset() {
  HWReset();
  for (const auto& settings : kBootSettings) {
    if (settings.fuseType != fuseType_) continue;
    sendInit(moduleXqt_ ? settings.xqt : settings.zjx);
    return 0;
  }
  if (LogsErrors()) FFW_ERROR("unrecognized fuse type %x\n", fuseType_);
  return 1;
}

int CImageSensorIMX414ES2::InitSettingsSet(std::uint32_t regListIndex) {
  BootSequence(kBootPlain);
  CLogger::Print("XZQ ES2 Sensor C%04x Config FW Ver: %x.%x.%x, Cfg#: %d\n", ConfigurationNumber(), 0, 1, 2,
                 regListIndex);
  if (regListIndex < kModes) ModeListSend(regListIndex, kListsOf<SecondRevisionListMake>[regListIndex]);
  ChargePumpDividerWrite();
  return LinkSettingsWrite();
}

int CImageSensorIMX414ES2::TestPatternSet(std::uint32_t pattern, bool enable) {
  constexpr std::uint16_t kLinkPattern = 0x099C;
  constexpr std::uint32_t kLinkSettleMs = 320;
  CLogger::Print("IMX414 ES2: TestPatternSet idx %d - %d\n", pattern, enable);
  if (!enable || (pattern != kLinkPRBS7 && pattern != kLinkD10_2))
    return CImageSensorIMX414::TestPatternSet(pattern, enable);
  if (!streaming_) {
    pendingTestPattern_ = pattern;
    return 0;
  }
  ISP_delay(0, kLinkSettleMs);
  return RegOneByteUpdate(kLinkPattern, pattern == kLinkPRBS7 ? 1 : 2);
}
