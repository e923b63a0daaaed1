#pragma once

#include <numbers>

#include "camfirm/drivers/NVMParser/CalRecords.h"
#include "camfirm/drivers/NVMParser/NvmNumbers.h"

// The calibration sections of the stabiliser.
namespace Nvm::Wexol {

using StopValues = S16[4][2];  // at the stops +X, -X, +Y and -Y, by hall sensor or by coil

// More precise values than those of the section's start, and how the gains change: linearly and quadratically.
struct Precise {
  struct Axis {
    F24 angle, sensitivity;
  };

  Axis coil[2];
  F24 coil2AlongX[2], coil1AlongY[2];
  Axis hall[2];
  F24 hall2AlongX[2], hall1AlongY[2];
};

// What all revisions start with. Pairs are by coil or by hall sensor, and angles are in degrees.
struct Section {
  static constexpr std::uint8_t kHasPrecise = 0x80, kRevisionMask = 0x7F;

  U8 revision, unused0;
  BeU16 bias;
  U8 hallOffsetTrim[2];
  F16 fudgeFactor;
  F16 coilSensitivity[2];
  F32 coilAngle[2];
  U8 unused1[4];
  F16 neutral[2], hallSensitivity[2], resonanceQ[2];
  F32 hallAngle[2];
  U8 unused2[4];
  F16 alignedGainX, swappedGainY, swappedGainX, alignedGainY;
  F16 resonance[2];
  StopValues stopReadings;
  U8 unused3, hallSpinMode;
  struct {
    F16 negative, positive;
  } focusCoupling[2];
  Precise precise;  // with kHasPrecise
};
static_assert(offsetof(Section, precise) == 86 && sizeof(Section) == 134);

// The stops at which the lens touches, and the drive that it took.
struct ContactStops {
  StopValues drive, readings;
};

struct ReCalSection {
  static constexpr std::uint8_t kHasNeutral = 0x02, kHasFudgeFactor = 0x04;

  U8 flags, unused;  // The revision is the upper four bits.
  F16 fudgeFactor, neutral[2];
};

inline void ResonancesStore(const Section& stored, sOisCalData* ois) {
  ois->wexolXResFreq = stored.resonance[0];
  ois->wexolYResFreq = stored.resonance[1];
  ois->wexolXResQ = stored.resonanceQ[0];
  ois->wexolYResQ = stored.resonanceQ[1];
}

inline void FlagSet(sOisCalData* ois, sOisCalData::eFlags flag, bool on) {
  ois->calFlags = static_cast<std::uint8_t>(on ? ois->calFlags | flag : ois->calFlags & ~flag);
}

inline float Radians(double degrees) { return static_cast<float>(degrees * std::numbers::pi / 180); }

}  // namespace Nvm::Wexol
