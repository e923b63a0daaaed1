#pragma once

#include <span>

#include "camfirm/common/util/CAllocatorLinear.h"
#include "camfirm/filters/DCN/DetectorRecords.h"
#include "camfirm/filters/ozul/COzulClient.h"

// Runs one network once on a stored input, and writes its output to a debug file. It is too large for a stack.
class CVukNetworkTest : public ffwAllocated {
 public:
  struct Param {
    std::uint32_t programId;
    std::span<const std::uint8_t> input;
    std::span<const std::uint8_t> expected;  // Empty: the output is only written.
  };

  // These return kFailed if the network could not be run, or its output is not the expected one.
  int verifyNet(void* owner, const Param& param);
  int init(void* owner, std::uint32_t programId);
  int execute();
  int verifyOutput(std::span<const std::uint8_t> expected);

 private:
  static constexpr std::uint32_t kNone = ~0u;

  std::span<std::uint8_t> buffer(std::uint32_t index) const;

  COzulModelInfo model_;
  std::uint32_t input_ = kNone;
  std::uint32_t output_ = kNone;
  CAllocatorLinear allocator_{0, ALLOCATOR_NEURAL_ENGINE};
  std::uint64_t addresses_[sOzulProgramDescription::kBuffersMax] = {};
  sOzulIpcProgramCallParam call_;
};

// Logs a line on memory use, and adds it to the total.
void vukMemCount(std::size_t& total, const char* name, std::size_t size);

const char* vukEngagementStatusStrRepFirstMatch(std::uint32_t status);

enum eVukLogMode : std::uint32_t { kVukLog, kVukPrint, kVukSilent };
void LogFDResult(const sCIspFwDetectorFace& face, eVukLogMode mode);
inline void LogADResult(const sCIspFwDetectorADResults&, eVukLogMode) {}
inline void LogODResult(const sCIspFwDetectorOdResults&, eVukLogMode) {}

// These return 0 for results that agree to 0.001, and otherwise a negative number that tells where they differ first.
int compareFDResult(const sCIspFwDetectorFDResults& a, const sCIspFwDetectorFDResults& b);
int compareADResult(const sCIspFwDetectorADResults& a, const sCIspFwDetectorADResults& b, eVukLogMode mode);
int compareODResult(const sCIspFwDetectorOdResults& a, const sCIspFwDetectorOdResults& b, eVukLogMode mode);

// These read results for tests without a network from the host's file "fdad_test_values.txt".
bool getDummyFDResult(sFwDetectorFaceHead& face);
bool getDummyADResult(sCIspFwDetectorADResults& results);
