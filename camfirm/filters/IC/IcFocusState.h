#pragma once

#include <cstdint>

// A move of the lens whose completion is reported some frames later, when the lens no longer blurs the image.
struct sTimeSensitiveUpdate {
  std::uint16_t framesToWait = 0;
  std::uint16_t moveSeq = 0;
  std::uint16_t target = 0;
  bool multiStep = false;
  bool finalSearchStep = false;  // Such a move costs one more frame.
};

// How the lens moves in one direction.
struct sSoftLandingDirection {
  std::uint16_t vcmSoftLandingStepSize;
  std::uint16_t vcmSoftLandingLimit;
  std::uint32_t vcmSoftLandingDelay;      // The settling time in microseconds.
  std::uint32_t vcmSoftLandingStepDelay;  // Microseconds between steps.
  std::uint32_t slewLimit;
  std::uint16_t slewStepSize;
  std::uint16_t rate;
  std::uint32_t slewStepDelay;
  bool stepEnable;
  std::uint8_t maxStep;
  std::uint8_t buffer;
};

// The settings and the progress of a move in steps (soft landing).
struct sSoftLanding {
  sSoftLandingDirection infinity = {6, 0, 25000, 3000, 0, 1, 80, 2000, false, 3, 1};  // Towards lower positions.
  sSoftLandingDirection macro = {6, 200, 5000, 1000, 0, 1, 200, 1000, false, 3, 1};
  bool multiStepEnable = false;
  bool logEnable = false;
  bool lateMoveCheck = true;  // A move that ends too late in its frame costs one more.

  bool moveActive = false;
  std::uint16_t startPosition = 0;
  std::uint16_t targetPosition = 0;
  std::int16_t delta = 0;  // The start less the target.
  bool finalMove = false;
  std::uint16_t nextPosition = 0;
  std::uint16_t nextFraction = 0;  // 1/65536 of a position.
  std::uint32_t stepDelayUs = 0;
};

// Moves of the focus actuator.
struct IcFocusState {
  static constexpr std::uint32_t kDelayedMax = 8;

  sSoftLanding move;
  bool multiStepAllowed = false;
  std::uint16_t resumePosition = 0;  // Where the lens stood when the stream stopped.
  std::uint16_t commandedPosition = 0;

  sTimeSensitiveUpdate delayed[kDelayedMax];  // Oldest first.
  std::uint32_t delayedCount = 0;
  std::uint16_t framesUntilValid = 0;  // Frames that the moving lens still blurs.

  bool movedByExposure = false;  // An exposure update has moved the lens, outside a bracket sequence.
  bool moved = false;            // Auto-focus did not own the lens for its latest result.

  // The host's latest request, and the one whose position the lens has reached.
  std::uint32_t latestRequestId = 0;
  std::uint32_t settledRequestId = 0;

  std::uint32_t apsTarget = 0;
  std::uint32_t apsStatus[2] = {};
};
