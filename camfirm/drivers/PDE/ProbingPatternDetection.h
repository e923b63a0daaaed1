#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "camfirm/drivers/PDE/PceDepth.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

class ProbingPatternDetectionImpl;

// Decides whether an IR frame shows the code word that the projector was told to emit: five of ten groups of emitters.
// It finds each expected dot through the engine's shift maps, drops those at an implausible depth, scores the others by
// their contrast, and correlates the ten sums with a code book. It takes no lock.
class ProbingPatternDetection : public ffwAllocated {
 public:
  struct Image {
    const std::uint16_t* data;
    std::uint64_t width;
    std::uint64_t height;
    std::uint64_t pitch;  // Bytes.
  };
  struct FaceRoi {
    enum Kind : std::uint32_t { kWholeImage, kFace, kExplicit };
    float x, y, width, height;
    std::uint32_t reserved[3];
    Kind kind;
  };
  enum Result : int { kNotReady = -1, kFound = 0, kMismatch = 10, kTooWeak = 11, kBadProbingType = 999 };
  static constexpr char kVersion[] = "1.51";

  ProbingPatternDetection();
  ~ProbingPatternDetection();

  // Both keep the pointer. A database that is refused leaves the detector without one.
  bool setSpotDB(const std::uint8_t* data, std::size_t size);
  bool setPceCalib(const sCIspCmdChTolvinCalibration* calibration, std::size_t size);
  // The configuration may be null.
  Result detect(const Image& ir, const PCEDepthConfig* config, std::uint32_t patternType, std::uint32_t listIndex,
                std::uint32_t probingType, const Image& dxMap, const Image& dyMap, const FaceRoi& roi);

  // A word of the code book; the first position is bit 9.
  static std::uint32_t CodeWord(std::uint32_t probingType, std::uint32_t index);

 private:
  ProbingPatternDetectionImpl* impl_;
};

// Of up to 32 values. A negative `k` gives the median, 0 the least, and any other the mean of the k-th smallest and the
// next.
double ComputeMedian(std::span<const double> values, int k = -1);
