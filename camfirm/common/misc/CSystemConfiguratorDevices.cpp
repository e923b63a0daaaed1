// The devices that the configurator creates or lends: buses, the power supply, strobes and timers.
#include <utility>

#include "camfirm/common/misc/Boards.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/I2C/CSMBusControllerDummy.h"
#include "camfirm/drivers/POWER/CPowerSupplyAlt.h"
#include "camfirm/drivers/POWER/Dorvik/CPowerSupplyDorvik.h"
#include "camfirm/drivers/STROBE/CStrobeDrelt.h"
#include "camfirm/drivers/STROBE/CStrobeGarvex.h"
#include "camfirm/drivers/STROBE/CStrobeLM3566.h"
#include "camfirm/drivers/STROBE/CStrobeLM3567.h"
#include "camfirm/drivers/STROBE/CStrobeVemmo.h"
#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/service/SensorTuning/SensorModelTuning.h"

namespace {

constexpr char kLogSource[] = "common/misc/CSystemConfigurator";

constexpr std::uint64_t kFirstSmbBlock = 0x2'2BAB'0000;
constexpr std::uint64_t kSmbBlockBytes = 0x1000;

using PowerProbe = CPowerSupply* (*)(CSMBusController* bus, const char* name, CObject* parent);
constexpr PowerProbe powerSupplyArray[] = {CPowerSupplyDorvik::IsAttached, CPowerSupplyAlt::IsAttached};

CStrobeDriver* OfType(CStrobeDriver* strobe, eFlashLEDType type) {
  if (strobe) strobe->SetLEDType(type, 0);
  return strobe;
}

}  // namespace

void CSystemConfigurator::DummyBusCreate() {
  char child[kNameBytes];
  dummyBus_ = new CSMBusControllerDummy(NameAppend(child, "DummySmb", 0), this);
}

void CSystemConfigurator::SmbChannelInit() {
  SmbDeviceAppend();
  for (std::uint32_t channel = 0; channel < totVCs; ++channel) {
    const sConnectivity& wiring = *ConnectivitiesGet(channel);
    for (const std::int32_t bus : {wiring.sensor, wiring.focus, wiring.strobeA, wiring.strobeB})
      if (bus != sConnectivity::kNone) usedBuses_ |= 1u << (bus & 31);
  }
  char child[kNameBytes];
  for (std::uint32_t bus = 0; bus < kSMBuses; ++bus) {
    if (usedBuses_ >> bus & 1)
      buses_[bus] = new CSMBusController(NameAppend(child, "Smb", static_cast<int>(bus)), this,
                                         kFirstSmbBlock + bus * kSmbBlockBytes, bus, kBusPriority);
    else
      buses_[bus] = new CSMBusControllerDummy(NameAppend(child, "DummySmb1", 0), this);
    FFW_ASSERT(buses_[bus]);
    buses_[bus]->SetSMBRegisters(bus, false);
  }
}

CSMBusController* CSystemConfigurator::SMBInstanceGet(std::uint64_t bus) {
  return bus < kAllSMBuses && buses_[bus] ? buses_[bus] : dummyBus_;
}

CPowerSupply* CSystemConfigurator::PowerDiscoverSMB(const char* name, CObject* parent) {
  CPowerSupply* supply = nullptr;
  for (std::uint64_t bus = 0; bus < kSMBuses; ++bus) {
    if (bus == 1 && !ThisBoard().mayHavePowerOnBus1) continue;
    for (const PowerProbe probe : powerSupplyArray)
      if (!supply) supply = probe(SMBInstanceGet(bus), name, parent);
  }
  CLogger::Print("%s: %p, TS: %f \n", __func__, static_cast<void*>(supply), IspSecondsGet());
  if (!supply) CLogger::Print("ERROR: Power Supply Driver not found!\n");
  return supply;
}

CStrobeDriver* CSystemConfigurator::StrobeConfiguratorGet(CSMBusController* bus, const char* name,
                                                          std::uint16_t sensorId, std::uint64_t channel) {
  switch (tuning::LightOf(sensorId)) {
    case tuning::Light::kNone:
      return nullptr;
    case tuning::Light::kFlash: {
      CStrobeDriver* flash = CStrobeLM3566::IsAttached(bus, name, this, channel);
      if (!flash) flash = CStrobeLM3567::IsAttached(bus, name, this, channel);
      return OfType(flash, LED_TYPE_TWO_COLOR);
    }
    case tuning::Light::kProjector:
      return OfType(CStrobeDrelt::IsAttached(bus, name, this, channel), LED_TYPE_PROJECTOR);
    case tuning::Light::kLaser:
      return CStrobeGarvex::IsAttached(bus, name, this, channel);
    case tuning::Light::kScreen:
      if (ThisBoard().screenFlash == sBoard::eScreenFlash::kDisplay)
        return OfType(CStrobeDisplay::IsAttached(bus, name, this, channel), LED_TYPE_DISPLAY);
      if (ThisBoard().screenFlash == sBoard::eScreenFlash::kVemmo)
        return OfType(CStrobeVemmo::IsAttached(bus, name, this, channel), LED_TYPE_DISPLAY);
      if (LogsErrors()) FFW_ERROR("Unknown Sensor: 0x%x\n", sensorId);
      return nullptr;
    case tuning::Light::kUnknown:
      break;
  }
  CLogger::Print("Unknown Strobe combination, 0x%x\n", sensorId);
  return nullptr;
}

CISPTimer* CSystemConfigurator::ISPTimerGet() {
  for (TimerSlot& slot : timers_) {
    CInterruptLock lock;  // several tasks borrow timers
    if (std::exchange(slot.available, false)) return slot.timer;
  }
  if (LogsErrors()) FFW_ERROR("ISPTimerGet: NULL\n");
  return nullptr;
}

void CSystemConfigurator::ISPTimerReturn(CISPTimer* timer) {
  for (TimerSlot& slot : timers_)
    if (timer && slot.timer == timer) slot.available = true;
}
