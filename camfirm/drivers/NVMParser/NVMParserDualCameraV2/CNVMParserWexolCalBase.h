#pragma once

#include <array>

#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/SectionParserBases.h"

// The parser of a stabiliser's calibration. A module may have its two hall sensors along either coil and in either
// direction, so it first finds out how they lie.
class CNVMParserWexolCalBase : public CNVMSectionParser {
 public:
  static constexpr float kOwnFudgeFactor = -1;

  using Pair = std::array<float, 2>;  // X and Y, or the first and the second hall sensor
  enum Stop { kPX, kNX, kPY, kNY, kStops };
  using QuadParams = std::array<float, kStops>;

  struct AlignmentDetectParams {
    Pair hallAngle, coilAngle;      // degrees
    Pair alignedPair, swappedPair;  // the gains that apply in either case
  };

  // What the hall sensors read at the four stops, and how the X and the Y coil were driven there.
  struct StopReadings {
    QuadParams drive[2];
    QuadParams hall[2];
  };
  struct StopRefinement {
    std::uint8_t iterations = 0;
    bool linear = false;  // a limited linear correction of the gains in place of the quadratic one
  };

  // Brings values of the two hall sensors into the order of the axes, and with `applySign` into their directions.
  template <typename T>
  std::array<T, 2> CheckHxSignFlip(T first, T second, bool applySign) const {
    std::array<T, 2> out = {hallSwap ? second : first, hallSwap ? first : second};
    if (applySign) out = {out[0] * signX, out[1] * signY};
    return out;
  }
  void NeutralPositionSet(sOisCalData* ois, float first, float second) const;

  virtual int GetOISCalData(sOisCalData* ois, float fudgeFactor) const = 0;
  virtual int GetAPSCalData(sApsCalData* aps) const = 0;

 protected:
  static constexpr bool kWithSign = true, kWithoutSign = false;

  using CNVMSectionParser::CNVMSectionParser;

  void DetectHxBxAlignment(const AlignmentDetectParams& params);
  // The stops in µm times 256, each at least `limit` from the centre. `cal` must hold the gains, couplings, angles,
  // corrections and the fudge factor. `neutral` is in the order and directions of the axes.
  QuadParams ComputeHardStop(const sOisCalData& cal, StopRefinement refinement, int limit, const Pair& neutral,
                             const StopReadings& readings) const;

  bool hallSwap = false;  // The first hall sensor measures along the Y coil.
  std::int8_t signX = 0, signY = 0;
  Pair selectedGain = {};
};
