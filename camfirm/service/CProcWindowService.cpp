#include "camfirm/service/CProcWindowService.h"

constinit CProcWindowService* CProcWindowService::instance = nullptr;

CProcWindowService::CProcWindowService(const char* name, CObject* parent) : CObject(name, parent) { instance = this; }

CProcWindowService::~CProcWindowService() { instance = nullptr; }

void CProcWindowService::FsclEnableSet(std::uint8_t, bool, bool) {}

void CProcWindowService::SbsStillEnableSet(std::uint8_t, bool) {}

void CProcWindowService::ProcWindowSet(std::uint8_t, std::uint32_t, const sProcWindowRect*, const sProcWindowSize*,
                                       bool, std::uint32_t, std::uint32_t, eVisionPipe0Config, ePDEPipelineConfig, bool,
                                       bool, bool, bool) {}
