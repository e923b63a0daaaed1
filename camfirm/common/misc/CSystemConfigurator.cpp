#include "camfirm/common/misc/CSystemConfigurator.h"

#include "camfirm/drivers/FE/CConfigDrv.h"

constinit CSystemConfigurator* CSystemConfigurator::instance = nullptr;

CSystemConfigurator::CSystemConfigurator(const char* name, CObject* parent) : CObject(name, parent) { instance = this; }

CSystemConfigurator::~CSystemConfigurator() { instance = nullptr; }

std::uint32_t CSystemConfigurator::IspSensorInputClockInit(std::uint64_t, std::uint32_t, bool) { return 0; }

std::uint32_t CSystemConfigurator::IspSensorInputClockOff(std::uint64_t) { return 0; }

std::uint32_t CSystemConfigurator::SensorInputClockGet(std::uint64_t) { return 0; }

void CSystemConfigurator::IspClockOff() { CConfigDrv::Instance()->IspClockOff(); }
