#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

class CClassifierService;
class CHostMetaDataService;
class CLensService;
class CMotionService;
class CNoiseModel;
class CPipelineDecimationService;
class CPowerControlService;
class CProcWindowService;
class CROIService;
class CTuningParamService;

// Owns the services that all channels share. Each is reached through its class's `instance`, which is null while it
// does not exist, and runs in its caller's task.
class CServices : public CObject {
 public:
  CServices(const char* name, CObject* parent);
  ~CServices() override;

  // Returns 0 for a camera that faces away from the user on this platform, and 1 for one that faces the user.
  static std::uint32_t GetCameraOrientationByChannelId(std::uint64_t channel);

 private:
  CLensService* lens_ = nullptr;
  CMotionService* motion_ = nullptr;
  CNoiseModel* noiseModel_ = nullptr;
  CTuningParamService* tuning_ = nullptr;
  CPipelineDecimationService* decimation_ = nullptr;
  CHostMetaDataService* hostMetaData_ = nullptr;
  CClassifierService* classifier_ = nullptr;
  CROIService* roi_ = nullptr;
  CProcWindowService* procWindow_ = nullptr;
  CPowerControlService* power_ = nullptr;
};
