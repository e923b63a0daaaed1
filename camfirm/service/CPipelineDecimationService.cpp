#include "camfirm/service/CPipelineDecimationService.h"

constinit CPipelineDecimationService* CPipelineDecimationService::instance = nullptr;

CPipelineDecimationService::CPipelineDecimationService(const char* name, CObject* parent) : CObject(name, parent) {
  instance = this;
}

CPipelineDecimationService::~CPipelineDecimationService() { instance = nullptr; }

int CPipelineDecimationService::AddOrModifyOneConfig(std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t, int&,
                                                     int&) {
  return 0;
}

float CPipelineDecimationService::FrameRateGet() const { return 0; }
