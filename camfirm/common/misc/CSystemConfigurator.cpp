#include "camfirm/common/misc/CSystemConfigurator.h"

#include "camfirm/drivers/FE/CConfigDrv.h"
#include "camfirm/ffw64_rtxc/board/Processor.h"

namespace {

constexpr std::uint16_t kMaxRawWidth = 4224;
constexpr std::uint16_t kMaxRawHeight = 3176;

}  // namespace

constinit CSystemConfigurator* CSystemConfigurator::instance = nullptr;

CSystemConfigurator::CSystemConfigurator(const char* name, CObject* parent) : CObject(name, parent) { instance = this; }

CSystemConfigurator::~CSystemConfigurator() { instance = nullptr; }

std::uint32_t CSystemConfigurator::IspSensorInputClockInit(std::uint64_t, std::uint32_t, bool) { return 0; }

std::uint32_t CSystemConfigurator::IspSensorInputClockOff(std::uint64_t) { return 0; }

std::uint32_t CSystemConfigurator::SensorInputClockGet(std::uint64_t) { return 0; }

void CSystemConfigurator::IspClockOff() { CConfigDrv::Instance()->IspClockOff(); }

std::uint16_t CSystemConfigurator::MaxRawWidthGet(std::uint64_t) const { return kMaxRawWidth; }

std::uint16_t CSystemConfigurator::MaxRawHeightGet(std::uint64_t) const { return kMaxRawHeight; }

std::uint32_t CSystemConfigurator::MasterChannelGet(std::uint64_t channel) const {
  return static_cast<std::uint32_t>(channel);
}

void CSystemConfigurator::MasterChannelSet(std::uint64_t, std::uint32_t) {}

void CSystemConfigurator::Master3AChannelSet(std::uint64_t, std::uint32_t) {}

std::uint32_t CSystemConfigurator::StatsMasterModeGet() const { return 0; }

std::uint32_t CSystemConfigurator::StatsMasterGet() const { return kNoChannel; }

std::uint32_t CSystemConfigurator::MasterSlaveMaskGet() const { return 0; }

sMCacheClient CSystemConfigurator::MCacheClientGet(std::uint32_t client) const {
  CInterruptLock lock;
  return mcacheClients_[client];
}

void CSystemConfigurator::MCacheClientSet(std::uint32_t client, const sMCacheClient& granted) {
  CInterruptLock lock;
  mcacheClients_[client] = granted;
}
