#pragma once

#include <cstdint>
#include <span>

#include "camfirm/common/misc/BoardDesign.h"
#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/common/misc/sConnectivity.h"

// A picture's width, and its height in the shape 4:3 and in a wide one.
struct sPictureSizes {
  std::uint16_t width = 0;
  std::uint16_t height4x3 = 0;
  std::uint16_t heightWide = 0;
};

// What the boards of one design have. A member's default is what a board has whose design is unknown. The rest of the
// firmware asks for a member and never for the design, except for a driver's own tables.
struct sBoard {
  static constexpr std::uint32_t kMaxChannels = 6;
  static constexpr std::uint32_t kMaxGroups = 2;
  static constexpr std::uint32_t kCameras = 4;  // with lines in the ISP's GPIO block
  static constexpr std::uint32_t kBuses = 4;

  enum class eRearLenses : std::uint8_t { kWideTele, kUltraWideWide, kUltraWideWideTele };
  enum class eGpio : std::uint8_t { kIsp, kPowerSupply, kNone };
  enum class ePowerSupply : std::uint8_t { kDorvik, kDorvikBrenk, kDorvikHemko, kWithoutChip };
  enum class eInfraredSupply : std::uint8_t { kNone, kWithTele, kCommon };
  enum class eFlashBus : std::uint8_t { kOfProbe, kBus3, kWired };
  enum class eScreenFlash : std::uint8_t { kNone, kDisplay, kVemmo };

  eBoard design;

  // How the cameras are connected.
  std::span<const sConnectivity> channels;
  std::span<const sMultiChannelGroup> groups;
  std::span<const sSMBSetupRegs, kBuses> buses;
  std::uint32_t resetLines[kCameras] = {0x204, 0x224, 0x244, 0x264};  // offsets in the ISP's GPIO block
  std::uint32_t clockLines[kCameras] = {0x214, 0x234, 0x254, 0x254};
  bool selectsExternalInterrupt = false;
  bool filtersBuses = false;  // with the filter that `buses` gives

  // Which cameras there are. Masks have a bit for each channel.
  std::uint32_t startMask = 0;     // what START starts if the host names no cameras; 0: the same as last time
  std::uint32_t rearGroup = 0x03;  // the rear cameras that run in step where no session says otherwise
  std::uint32_t rearFacing = 0x01;
  eRearLenses rearLenses = eRearLenses::kWideTele;
  bool startsLensesOneByOne = false;  // The picture needs a lens's calibration before the pair's other camera starts.

  // The ISP.
  std::uint32_t engineImages = 30;  // of its registers
  bool dithersClock = false;
  std::uint16_t rearPairRawLimit = 1024;  // pixels in a line
  std::uint16_t otherRawLimit = 1024;

  // Depth, and the correction of distortion for it.
  sPictureSizes depthInput = {640, 512, 400};  // of the wide camera
  sPictureSizes distortionWindow = {};         // Empty: the board is not supported.
  bool hasLargeSuperWideWindow = false;
  bool hasLowModuleWindow = false;  // Its modules' windows have the shape 5:4 instead of 4:3.
  sRectSize depthFrame = {832, 512};
  bool hasInfraredPool = false;
  bool hasTurnedRearPair = false;

  // Exposure.
  bool hasOtherExposureTables = false;
  bool hasThirdBracketTableForWide = false;
  bool raisesGainCapInBrackets = false;
  bool raisesGainCapInPairedBrackets = false;
  bool sendsExposureWithFrameSize = false;
  bool heedsSteadyLight = true;  // that the photometer reports
  float flashFallOff = 0.6f;     // from the picture's centre to its corners

  // Focus and detection.
  bool hasFocusTiles = false;
  bool hasBlurMeasure = false;
  bool hasFocusMap = false;
  bool hasObjectDetection = false;

  // Sensors and modules.
  bool hasPairedModuleMemory = false;  // The older sensors' modules too have the memory of a pair's.
  bool trimsContactStops = false;      // of one series of stabilised modules
  bool hasSupplyNoise = false;
  bool hasOneLaneTele = false;
  bool hasSlowSensorClock = false;  // 24 MHz
  bool hasSlowSensorRails = false;
  bool timesSensorRail = false;  // The power supply knows since when the sensor has had power.
  bool hasSensorCompanion = false;
  bool choosesLinkRate = false;

  // Power and lines.
  ePowerSupply powerSupply = ePowerSupply::kDorvik;
  eInfraredSupply infraredSupply = eInfraredSupply::kNone;  // on a Dorvik chip
  bool mayHavePowerOnBus1 = true;
  bool turnsOnAllRails = false;  // when it starts
  bool hasSpmi = false;
  eGpio gpio = eGpio::kIsp;
  bool measuresTeleLens = true;  // the current that its coils draw

  // Flashes.
  eFlashBus flashBus = eFlashBus::kOfProbe;  // of the LM3566
  bool hasTq12Flash = false;
  std::uint32_t flashP1Revisions[2] = {};  // of the board, for the LM3567
  std::uint32_t strobeNtcMillivolts = 400;
  std::uint32_t strobeIvfmMillivolts = 3100;
  bool hasLowFlashThresholds = false;
  bool boostsFlash = false;
  bool signalsPreFlash = false;    // to an LM3566
  bool splitsFlashColors = false;  // Each chip drives one colour.
  eScreenFlash screenFlash = eScreenFlash::kNone;
  std::uint32_t vemmoRatio = 0;  // of main flash to pre-flash, in 1/256; 0: it has no Vemmo
  bool hasDisplayLine = false;   // that lights the screen
};

// A platform without a design gets what most boards have.
const sBoard& BoardOf(std::uint32_t platform);

// The board that the host named at boot.
const sBoard& ThisBoard();
