/*
 * Keeps the latest scene classification of each channel and hands chosen class confidences to
 * exposure and white balance. CClassifiersSet copies a command's result, reduces it to one
 * smallest and one largest value, and raises a flag for each consumer. Each getter takes down only
 * its own flag, so a call by one consumer does not hide a new result from the other.
 */
#include "camfirm/service/CClassifierService.h"

#include <algorithm>
#include <utility>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"

namespace {

constexpr char kLogSource[] = "service/CClassifierService";

constexpr int kExposureClass = 1;
constexpr int kWhiteBalanceClassA = 9;
constexpr int kWhiteBalanceClassB = 4;

}  // namespace

constinit CClassifierService* CClassifierService::instance = nullptr;

CClassifierService::CClassifierService(const char* name, CObject* parent) : CObject(name, parent) { instance = this; }

CClassifierService::~CClassifierService() { instance = nullptr; }

void CClassifierService::CClassifiersSet(std::uint64_t channel, const sCIspCmdSceneClassifierSet* command) {
  FFW_ASSERT(channel < kServiceChannels);
  const CResourceLock lock(locks_[channel]);
  channels_[channel] = command->classifiers;
  // The seeds are the opposite ends of 0 to 1, so confidences between 0.2 and 0.7 replace both and
  // leave 0.7 and 0.2.
  float largest = 0;
  float smallest = 1;
  for (const float confidence : channels_[channel].confidence) {
    largest = std::max(largest, confidence);
    smallest = std::min(smallest, confidence);
  }
  largest_ = largest;
  smallest_ = smallest;
  exposure_.hasNew = whiteBalance_.hasNew = true;
}

bool CClassifierService::GetSceneClassConfidenceforAE(std::uint64_t channel, float* smallest, float* largest,
                                                      float* value, bool* isNew) {
  FFW_ASSERT(channel < kServiceChannels);
  if (!exposure_.enabled) return false;
  *isNew = std::exchange(exposure_.hasNew, false);
  *smallest = smallest_;
  *largest = largest_;
  *value = channels_[channel].confidence[kExposureClass];
  return true;
}

bool CClassifierService::GetSceneClassConfidenceforAWB(std::uint64_t channel, float* smallest, float* largest,
                                                       float* valueA, float* valueB, bool* isNew) {
  FFW_ASSERT(channel < kServiceChannels);
  if (!whiteBalance_.enabled) return false;
  *isNew = std::exchange(whiteBalance_.hasNew, false);
  // The caller must keep its earlier values: after one command the first call fills all outputs,
  // and a second writes only isNew yet still returns true.
  if (!*isNew) return true;
  *smallest = smallest_;
  *largest = largest_;
  *valueA = channels_[channel].confidence[kWhiteBalanceClassA];
  *valueB = channels_[channel].confidence[kWhiteBalanceClassB];
  return true;
}
