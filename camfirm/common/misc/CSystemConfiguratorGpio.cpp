// The board's GPIO lines.
#include <algorithm>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/GPIO/CGPIODriverDorvik.h"
#include "camfirm/drivers/GPIO/CGPIODriverISP.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"

namespace {

constexpr char kLogSource[] = "common/misc/CSystemConfigurator";

CGPIODriver* Isp() { return CGPIODriverISP::Instance(); }
CGPIODriver* Dorvik() { return CGPIODriverDorvik::Instance(); }

}  // namespace

void CSystemConfigurator::GpioDriverAdd(sGPIOConfig* config, std::uint32_t index, CGPIODriver* driver) {
  if (!driver) return;
  CLogger::Print("%s %d\n", driver->Name(), driver->LineCountGet());
  config->drivers[index] = driver;
  config->firstIndex[index] = config->pinCount;
  config->pinCount += driver->LineCountGet();
}

void CSystemConfigurator::GpioMapInitParvo(sGPIOConfig* config, CObject* parent) {
  static constexpr sGpioMapEntry kMap[] = {
      {Isp, 0, "Parvo_AP_TO_WIDE_CLK"},
      {Isp, 1, "Parvo_AP_TO_TELE_CLK"},
      {Isp, 2, "Parvo_AP_TO_FCAM_CORVEL_DRELT_CLK"},
      {Isp, 4, "Parvo_ISP_TO_WIDE_SHUTDOWN_L"},
      {Isp, 5, "Parvo_ISP_TO_TELE_SHUTDOWN_L"},
      {Isp, 9, "Parvo_ISP_TO_FCAM_SHUTDOWN_L"},
      {Isp, 10, "Parvo_ISP_TO_CORVEL_SHUTDOWN_L"},
      {Isp, 12, "Parvo_ISP_TO_DISPLAY_FLASH_INT"},
      {Isp, 13, "Parvo_DRELT_TO_ISP_INT"},
      {Dorvik, 12, "Parvo_PP2V85_FCAM_AVDD"},
      {Dorvik, 13, "Parvo_PP_CAM_WIDE_ADC"},
      {Dorvik, 14, "Parvo_PP1V1_CAM_WIDE_DVDD"},
      {Dorvik, 15, "Parvo_PP1V1_FCAM_DVDD"},
      {Dorvik, 16, "Parvo_PP2V85_CAM_TELE_AVDD"},
      {Dorvik, 17, "Parvo_PP1V1_CAM_TELE_DVDD"},
      {Dorvik, 18, "Parvo_PP2V85_CAM_CORVEL_AVDD"},
      {Dorvik, 19, "Parvo_PP2V85_CAM_WIDE_AVDD"},
      {Dorvik, 20, "Parvo_PP3V3_ZEMRA_WIDE_TELE_SVDD"},
      {Dorvik, 21, "Parvo_PP_CAM_TELE_ADC"},
      {Dorvik, 11, "Parvo_PP2V85_VAR_CAM_VCM_PVDD"},
      {Dorvik, 0, "Parvo_CAMPMU_TO_STROBE_DRIVER_HWEN"},
      {Dorvik, 2, "Parvo_CAMPMU_TO_CORVEL_DVDD_LDO_EN"},
      {Dorvik, 5, "Parvo_CAMPMU_TO_DRELT_ENABLE"},
      {Dorvik, 6, "Parvo_PP1V8_IO"},
      {Dorvik, 8, "Parvo_PUKKO_TO_DRELT_STATUS"},
      {Dorvik, 10, "Parvo_GUL_VASH_BI_DRELT_STATUS"},
  };
  static constexpr int kShared[] = {2, 17, 19, 20};
  GpioDriverAdd(config, 0, new CGPIODriverISP("GPIODrvISP", parent));
  GpioDriverAdd(config, 1, Dorvik());
  config->map = kMap;
  config->sharedLines = kShared;
}

void CSystemConfigurator::GeneralGpioInit() {
  gpioLock_ = CResourcePool::instance->ObjectAcquire();
  KS_defres(gpioLock_, 1);
  if (ThisBoard().gpio == sBoard::eGpio::kNone) return;
  if (ThisBoard().gpio == sBoard::eGpio::kIsp) return GpioDriverAdd(&gpio_, 0, new CGPIODriverISP("GPIODrvISP", this));
  if (!powerSupply_) {
    if (LogsErrors()) FFW_ERROR("Missing hPowerSupplyDrv!\n");
    return;
  }
  GpioMapInitParvo(&gpio_, this);
  gpio_.references = static_cast<std::uint8_t*>(_ffwCalloc(gpio_.map.size(), 1));
  FFW_ASSERT(gpio_.references);
}

void CSystemConfigurator::GpioDriverDeinit(std::uint64_t index, const char* operation) {
  CGPIODriver* driver = gpio_.drivers[index];
  if (driver && driver->Deinit() != 0 && LogsErrors())
    FFW_ERROR("%s: %s GPIO %lu deinit failed!\n", Name(), operation, index);
}

void CSystemConfigurator::GeneralGpioDeinit() {
  if (!gpioLock_) return;
  for (std::uint64_t index = kGpioDrivers; index-- > 0;) {
    GpioDriverDeinit(index, __func__);
    if (gpio_.drivers[index] != Dorvik()) delete gpio_.drivers[index];  // the expander belongs to the power supply
  }
  _ffwFree(gpio_.references);
  gpio_ = {};
  CResourcePool::instance->Return(gpioLock_);
}

void CSystemConfigurator::GpioSuspend() {
  for (std::uint64_t index = kGpioDrivers; index-- > 0;) GpioDriverDeinit(index, __func__);
  std::fill_n(gpio_.references, gpio_.map.size(), 0);
}

void CSystemConfigurator::GpioReset() {
  for (CGPIODriver* driver : gpio_.drivers)
    if (driver) driver->Reset();
}

// Returns the driver of a line, or null after logging why there is none.
CGPIODriver* CSystemConfigurator::GpioResolve(int gpio, bool forSet) const {
  const bool mapped = gpio >= 0 && gpio < std::ssize(gpio_.map);
  if (!mapped && LogsErrors()) FFW_ERROR("gpio %d not exist!\n", gpio);
  CGPIODriver* driver = mapped && gpio_.map[gpio].driver ? gpio_.map[gpio].driver() : nullptr;
  if (!driver) {
    if (LogsErrors()) FFW_ERROR(forSet ? "gpio %d not exist!" : "gpio %d not exist!\n", gpio);
    return nullptr;
  }
  if (driver->IsValidLine(gpio_.map[gpio].pin)) return driver;
  if (LogsErrors()) FFW_ERROR("%s invalid gpio index %d\n", driver->Name(), gpio_.map[gpio].pin);
  return nullptr;
}

bool CSystemConfigurator::GpioIsShared(int gpio) const { return std::ranges::count(gpio_.sharedLines, gpio) != 0; }

void CSystemConfigurator::GpioSet(int gpio, bool on) {
  CGPIODriver* driver = GpioResolve(gpio, true);
  if (!driver) return;
  const std::uint16_t pin = gpio_.map[gpio].pin;
  if (!GpioIsShared(gpio)) {
    driver->GpioSet(pin, on);
    return;
  }
  CResourceLock lock(gpioLock_);
  std::uint8_t& references = gpio_.references[gpio];
  if (on) {
    if (references++ == 0) driver->GpioSet(pin, true);
    return;
  }
  if (references != 0)
    --references;
  else if (LogsWarnings())
    FFW_WARNING("gpio %d unbalanced ON/OFF", gpio);
  if (references == 0) driver->GpioSet(pin, false);
}

std::uint32_t CSystemConfigurator::GpioRead(int gpio) {
  CGPIODriver* driver = GpioResolve(gpio);
  if (!driver) return 0;
  if (!GpioIsShared(gpio)) return driver->GpioRead(gpio_.map[gpio].pin);
  CResourceLock lock(gpioLock_);
  return driver->GpioRead(gpio_.map[gpio].pin);
}

int CSystemConfigurator::GpioIsrRegister(int gpio, void* argument) {
  CGPIODriver* driver = GpioResolve(gpio);
  return driver ? driver->IsrRegister(gpio_.map[gpio].pin, argument) : 1;
}

int CSystemConfigurator::GpioIsrUnregister(int gpio, void* argument) {
  CGPIODriver* driver = GpioResolve(gpio);
  return driver ? driver->IsrUnregister(gpio_.map[gpio].pin, argument) : 1;
}

int CSystemConfigurator::GpioIsrClear(int gpio) {
  CGPIODriver* driver = GpioResolve(gpio);
  return driver ? driver->IsrClear(gpio_.map[gpio].pin) : 1;
}

void CSystemConfigurator::GpioInfo() {
  for (int gpio = 0; gpio < std::ssize(gpio_.map); ++gpio) {
    CGPIODriver* driver = GpioResolve(gpio);
    if (!driver) continue;
    const sGpioMapEntry& entry = gpio_.map[gpio];
    const char* sharing = GpioIsShared(gpio) ? "shared" : "alone ";
    const std::uint32_t level = GpioRead(gpio);
    int voltage, current;
    if (!driver->GetAdcChannel(entry.pin, voltage, current)) {
      CLogger::Print("%02d: {%s.%02d %s}, %42s   %d\n", gpio, driver->Name(), entry.pin, sharing, entry.name, level);
      continue;
    }
    const auto measure = [driver](int channel) {
      return channel == CGPIODriver::kNoAdcChannel ? -1 : Saturate<int>(driver->GetOutputs(channel, false));
    };
    const int millivolts = measure(voltage);
    CLogger::Print("%02d: {%s.%02d %s}, %42s   %d    <%d mV, %d uA>\n", gpio, driver->Name(), entry.pin, sharing,
                   entry.name, level, millivolts, measure(current));
  }
}
