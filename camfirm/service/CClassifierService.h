#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/service/CServiceResource.h"

// The result of the host's scene classifier for one channel.
struct sSceneClassifiers {
  static constexpr int kClasses = 13;

  float confidence[kClasses];
  std::uint32_t words[4];
};

struct sCIspCmdSceneClassifierSet {
  std::uint32_t header[3];
  sSceneClassifiers classifiers;
};
static_assert(sizeof(sCIspCmdSceneClassifierSet) == 80);

// Hands the host's scene classification to exposure and white balance. The smallest and largest confidence, and the
// flags for new values, are those of the last command on any channel. A channel above 3 is a programming error.
class CClassifierService : public CObject {
 public:
  CClassifierService(const char* name, CObject* parent);
  ~CClassifierService() override;

  void CClassifiersSet(std::uint64_t channel, const sCIspCmdSceneClassifierSet* command);

  // Both return false and write nothing if classification is off for their algorithm. `isNew` tells whether a command
  // has arrived since the last call; white balance gets its values only then.
  bool GetSceneClassConfidenceforAE(std::uint64_t channel, float* smallest, float* largest, float* value, bool* isNew);
  bool GetSceneClassConfidenceforAWB(std::uint64_t channel, float* smallest, float* largest, float* valueA,
                                     float* valueB, bool* isNew);

  static CClassifierService* instance;

 private:
  struct Consumer {
    bool enabled = true;
    bool hasNew = false;
  };

  CServiceResource locks_[kServiceChannels];
  sSceneClassifiers channels_[kServiceChannels] = {};
  float largest_ = 0;
  float smallest_ = 0;
  Consumer exposure_;
  Consumer whiteBalance_;
};
