#include "camfirm/service/CTuningParamService.h"

constinit CTuningParamService* CTuningParamService::instance = nullptr;

CTuningParamService::CTuningParamService(const char* name, CObject* parent) : CObject(name, parent) { instance = this; }

CTuningParamService::~CTuningParamService() { instance = nullptr; }

CSensorTuningParam* CTuningParamService::TuningParamsByID(std::uint32_t) const { return default_; }
