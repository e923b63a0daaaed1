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

std::uint32_t CSystemConfigurator::StatsMasterModeGet() const { return statsMasterMode_; }

void CSystemConfigurator::StatsMasterModeSet(std::uint32_t mode) { statsMasterMode_ = mode; }

std::uint32_t CSystemConfigurator::StatsMasterGet() const { return statsMaster_; }

void CSystemConfigurator::StatsMasterSet(std::uint32_t channel) { statsMaster_ = channel; }

std::uint32_t CSystemConfigurator::MasterSlaveMaskGet() const { return 0; }

CSMBusController* CSystemConfigurator::SMBInstanceGet(std::uint64_t) { return nullptr; }

CSpmiController* CSystemConfigurator::SpmiInstanceGet(std::uint64_t) { return nullptr; }

CLPDPTq11* CSystemConfigurator::LPDPInstanceGet() { return nullptr; }

void CSystemConfigurator::PMPControlSetup(const sCIspPMPControlDescriptor&, const sCIspPMPControlDescriptor&) {}

void CSystemConfigurator::DefaultISPClkControlSet(std::uint32_t, std::uint32_t) {}

void CSystemConfigurator::IrRgbStereoDepthSet(std::uint32_t) {}

void CSystemConfigurator::DsidClearRegistersSet(const std::uint32_t (&)[4]) {}

void CSystemConfigurator::GpioSuspend() {}

void CSystemConfigurator::GpioReset() {}

void CSystemConfigurator::SaveHWRegConfigs() {}

void CSystemConfigurator::LoadHWRegConfigs() {}

void CSystemConfigurator::ResetParams() {
  statsMasterMode_ = 0;
  statsMaster_ = kNoChannel;
}

sMCacheClient CSystemConfigurator::MCacheClientGet(std::uint32_t client) const {
  CInterruptLock lock;
  return mcacheClients_[client];
}

void CSystemConfigurator::MCacheClientSet(std::uint32_t client, const sMCacheClient& granted) {
  CInterruptLock lock;
  mcacheClients_[client] = granted;
}
