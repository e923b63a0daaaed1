#pragma once

#include <cstdint>

#include "camfirm/bases/LensApsMode.h"

class CAutoFocusDevice;
struct sAFMetaData;

// The states and events of the machines that move, park and wake a lens.
enum eFocusState : int { kFocusIdle = 0, kFocusMoving = 1, kFocusParking = 2, kFocusWaking = 3 };

enum class eFocusEvent : int {
  Move = 0,
  Finished = 1,
  Timer = 2,
  NextStep = 3,
  Park = 4,
  ParkNow = 5,
  Wake = 6,
  Awake = 7,
};

// A move of the lens whose completion is reported some frames later, when the lens no longer blurs the image.
struct sTimeSensitiveUpdate {
  std::uint16_t framesToWait = 0;
  std::uint16_t moveSeq = 0;
  std::uint16_t target = 0;
  bool multiStep = false;
  bool finalSearchStep = false;  // Such a move costs one more frame.
};

// How the lens moves in one direction. The driver of the actuator knows what suits it.
struct sSoftLandingDirection {
  std::uint16_t vcmSoftLandingStepSize;
  std::uint16_t vcmSoftLandingLimit;
  std::uint32_t vcmSoftLandingDelay;      // The settling time in microseconds.
  std::uint32_t vcmSoftLandingStepDelay;  // Microseconds between steps.
  std::uint32_t buffer;
  std::uint16_t slrSoftLandingStepSize;
  std::uint16_t slrSoftLandingLimit;
  std::uint32_t slrSoftLandingStepDelay;
  bool stepControl;
  std::uint8_t maxStep;
  std::uint8_t rate;
};

// Plans a focus move in steps, so that the lens lands softly. Positions are logical; fractions count 1/65536 of one.
struct sSoftLanding {
  // What decides on the steps beside the settings.
  struct Conditions {
    eLCAbsolutePositionSystemMode apsRunMode;
    bool fineStepEnable;  // Small moves may be made in fractions of a position.
    bool wholeRange;      // Something else than auto-focus moves the lens: it goes straight to the target.
  };

  void SettingsLoad(const CAutoFocusDevice& focus);
  // Changes the setting that `key` selects; a key up to 0xff is itself the limit towards infinity. Returns false for an
  // unknown key.
  bool Configure(std::uint32_t key, std::uint32_t value, std::uint32_t delay, std::uint32_t stepDelay);

  void Begin(const CAutoFocusDevice& focus, std::uint16_t target);
  // Plans the first step, and returns the time of the move in microseconds.
  std::uint32_t PrepareToMove(const CAutoFocusDevice& focus, const Conditions& conditions, bool parks);
  void GetNextMove(const CAutoFocusDevice& focus, const Conditions& conditions);
  // Whether another step is due. A lens that doesn't get to its target, which may lie beyond its range, stays where it
  // is.
  bool StepsOn(std::uint16_t position);
  bool IsShort() const;
  // In the other modes of the position system a lens in standby must be woken in steps.
  static bool MovesFromStandby(eLCAbsolutePositionSystemMode apsRunMode);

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
  std::uint16_t nextFraction = 0;
  std::uint32_t stepDelayUs = 0;
  std::uint16_t lastStepRepeats = 0;
};

// Fills in what the focus algorithm must know about the actuator in its present mode.
void FocusDefaultsFill(CAutoFocusDevice& focus, eLCAbsolutePositionSystemMode apsRunMode, sAFMetaData& af);
