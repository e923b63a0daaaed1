#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/service/CServiceResource.h"

class CSensorTuningParam;

// Knows which tuning serves each channel. It owns none of them, and takes no lock: they are registered while a channel
// is set up. A channel above 3 is a programming error.
class CTuningParamService : public CObject {
 public:
  CTuningParamService(const char* name, CObject* parent);
  ~CTuningParamService() override;

  void TuningParamRegister(std::uint64_t channel, CSensorTuningParam* tuning);
  void TuningParamUnregister(std::uint64_t channel) { TuningParamRegister(channel, nullptr); }
  void DefaultTuningParamRegister(CSensorTuningParam* tuning) { default_ = tuning; }

  // Returns the first channel's tuning with that sensor identifier, or else the default.
  CSensorTuningParam* TuningParamsByID(std::uint32_t sensorId) const;
  // Returns null if the channel has registered none.
  CSensorTuningParam* TuningParamsByChannel(std::uint64_t channel) const;

  static CTuningParamService* instance;

 private:
  CSensorTuningParam* channels_[kServiceChannels] = {};
  CSensorTuningParam* default_ = nullptr;
};
