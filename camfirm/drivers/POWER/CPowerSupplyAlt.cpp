#include "camfirm/drivers/POWER/CPowerSupplyAlt.h"

#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/POWER/CameraPowerBits.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace power;

namespace {

constexpr long kOnSettlingMs = 6;
constexpr long kOffSettlingMs = 1;

constexpr struct {
  eCamera camera;
  const char* enabled;
} kCameras[] = {{WIDE, "%s: TS: %f Enable CAM0_SHUTDOWN(RCAM)=%x\n"},
                {FCAM, "%s: TS: %f Enable CAM2_SHUTDOWN(FCAM)=%x\n"},
                {CORVEL, "%s: TS: %f Enable CAM3_SHUTDOWN(CORVEL)=%x\n"}};

}  // namespace

CPowerSupply* CPowerSupplyAlt::IsAttached(CSMBusController*, const char* name, CObject* parent) {
  if (ThisBoard().powerSupply != sBoard::ePowerSupply::kWithoutChip) return nullptr;
  CPowerSupply* supply = new CPowerSupplyAlt(name, parent);
  if (supply) supply->Run();
  return supply;
}

int CPowerSupplyAlt::Info() const {
  ClassInfo("CPowerSupplyAlt");
  return 0;
}

std::uint32_t CPowerSupplyAlt::ConvertPowerRailBitfields(std::uint64_t device, ePowerRail rail) const {
  return BitsOf(device, rail);
}

void CPowerSupplyAlt::CmdInit(bool reset) {
  if (reset) CmdTurnOnDevicePower(kFront);
}

int CPowerSupplyAlt::CmdTurnOnDevicePower(std::uint32_t bits) {
  if (bits == kCommon) return 1;
  for (const auto& [camera, enabled] : kCameras) {
    if (!(bits >> camera & 1)) continue;
    sendScript({ClockOn(camera), Release(camera)});
    LineLog(enabled, camera);
  }
  cameraPowerBitEnable |= bits & kAll;
  if (bits != kFlash) KS_delay(0, kOnSettlingMs);
  TracePoint(KTRACE_EVENT_Alt_POWERON);
  TimeCodesSet(bits & kTimed, IspTimeCodeGet());
  return 1;
}

int CPowerSupplyAlt::CmdTurnOffDevicePower(std::uint32_t bits) {
  if (bits == kCommon) return 1;
  for (const auto& [camera, enabled] : kCameras) {
    if (!(bits >> camera & 1)) continue;
    sendScript({Shutdown(camera)});
    LineLog(kDisabled[camera], camera);
    if (camera == WIDE) BlockLog();
    sendScript({ClockOff(camera)});
    cameraPowerBitEnable &= ~(1u << camera);
  }
  KS_delay(0, kOffSettlingMs);
  TimeCodesSet(bits & kTimed, kNeverOn);
  return 1;
}
