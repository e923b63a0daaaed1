/*
 * Keeps borrowed tuning pointers in one slot per channel and finds them by channel or by sensor
 * identifier.
 */
#include "camfirm/service/CTuningParamService.h"

#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr char kLogSource[] = "service/CTuningParamService";

}  // namespace

constinit CTuningParamService* CTuningParamService::instance = nullptr;

CTuningParamService::CTuningParamService(const char* name, CObject* parent) : CObject(name, parent) { instance = this; }

CTuningParamService::~CTuningParamService() { instance = nullptr; }

// A second registration replaces the first, and null empties the slot.
void CTuningParamService::TuningParamRegister(std::uint64_t channel, CSensorTuningParam* tuning) {
  FFW_ASSERT(channel < kServiceChannels);
  channels_[channel] = tuning;
}

// The search calls into every tuning it passes, so one must be unregistered before it is
// destroyed. The result is null if nothing matches and no default is set.
CSensorTuningParam* CTuningParamService::TuningParamsByID(std::uint32_t sensorId) const {
  for (CSensorTuningParam* tuning : channels_)
    if (tuning && tuning->IDGet() == sensorId) return tuning;
  return default_;
}

CSensorTuningParam* CTuningParamService::TuningParamsByChannel(std::uint64_t channel) const {
  FFW_ASSERT(channel < kServiceChannels);
  return channels_[channel];
}
