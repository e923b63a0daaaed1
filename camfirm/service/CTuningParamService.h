#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

class CSensorTuningParam;

// Finds the tuning of a sensor.
class CTuningParamService : public CObject {
 public:
  CTuningParamService(const char* name, CObject* parent);
  ~CTuningParamService() override;
  void DefaultTuningParamRegister(CSensorTuningParam* tuning) { default_ = tuning; }
  virtual CSensorTuningParam* TuningParamsByID(std::uint32_t sensorId) const;  // the default for unknown sensors

  static CTuningParamService* instance;

 private:
  CSensorTuningParam* default_ = nullptr;
};
