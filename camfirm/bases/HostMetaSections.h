#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/ffw64_rtxc/ffw/CBuffer.h"
#include "interproc/HostMetaData.h"

// The sections of the host's metadata. The host and stored replay files depend on every offset here. A section is
// reached as `HostMetaDataOf(buffer).Get<sCIspMetaDataSharedAE>()`, which gives null if it is absent.
// Gains are 8.8 fixed point unless noted; a `reservedN` starts at byte N.

// Returns the record in a buffer, or an empty view for a null buffer.
inline HostMetaData HostMetaDataOf(const CBuffer* buffer) {
  return buffer ? HostMetaData(reinterpret_cast<void*>(buffer->address[0]), buffer->size[0]) : HostMetaData();
}

// Sections that start with a version word set this bit in it when their content is valid.
constexpr std::uint32_t kHostSectionValid = 0x10000;

struct sHostMbnr {
  std::uint32_t mode;
  std::uint8_t channelEnable;
  std::uint8_t strength[10];
  std::uint8_t reserved15;
};

struct sHostCrcNode {
  std::uint16_t crc;
  std::uint16_t length;
};

struct sHostDmaConfig {
  char name[32];  // Of the DMA's driver.
  std::uint8_t enabled;
  std::uint8_t pack;         // An eFEPixelPackType.
  std::uint8_t pixelFormat;  // An eDMAPixelFormat.
  std::uint8_t bitsPerPixel;
  std::uint16_t width;
  std::uint16_t height;
};
static_assert(sizeof(sHostDmaConfig) == 40);

struct sHostMotionSample {
  std::uint32_t words[25];
};

struct sHostCaptureEvent {
  std::uint32_t words[15];
};

// Describes the input frame.
struct sCIspMetaDataSharedInput {
  static constexpr eCISPMetaDataField kIndex = kHostMetaInput;
  static constexpr std::uint8_t kCropUnscaled = 2;  // A `cropMode`.
  static constexpr std::uint32_t kInputSensor = 0;  // Values of `inputMode`.
  static constexpr std::uint32_t kInputMemory = 1;
  static constexpr std::uint32_t kInputReplay = 2;
  static constexpr std::uint16_t kInputKindRaw = 5;
  static constexpr std::uint8_t kNoRequestedIndex = 0xff;

  std::uint32_t sensorId;
  std::uint32_t focusActuatorId;
  std::uint32_t strobeId;
  std::uint32_t lensId;
  std::uint32_t firstPixel;
  std::uint32_t readoutTime;  // Microseconds.
  std::uint16_t rawWidth;
  std::uint16_t rawHeight;
  std::uint16_t binningH;
  std::uint16_t binningV;
  sRect16 scalerCrop;
  std::uint16_t flashValue;  // The flash frames so far, as in `flashFrameCount`.
  std::uint8_t flashActive;
  std::uint8_t cropMode;  // 0 or kCropUnscaled.
  std::uint8_t processingBitDepth;
  std::uint8_t rawBitDepth;
  std::uint8_t configIndex;
  std::uint8_t lscTableSource;  // What the host has set.
  std::uint32_t frameRate;      // Frames per second, 8.8.
  sRect16 outputCrop;
  std::uint16_t moduleVersion[2];
  std::uint16_t binningFactor;
  std::uint16_t binningMode;
  std::uint16_t pixelFormat;
  std::uint16_t packing;
  std::uint8_t flashOption;  // Whether the flash was asked for several cameras.
  std::uint8_t hostRawSettings;
  std::uint8_t moduleSerial[8];
  std::uint16_t moduleBuild[2];
  sRect16 imageDataRegion;
  std::uint16_t rawStride;  // Bytes.
  char fwVersion[32];
  char fwLinkedTime[32];
  char fwToolChain[32];
  char fwRepositories[128];
  std::uint32_t setfileMainVersion;
  std::uint32_t setfileSubVersion;
  std::uint8_t reserved328[8];
  std::int16_t sensorTemperature;      // Degrees Celsius.
  std::uint8_t frameSkippingInterval;  // One frame of so many is processed.
  std::uint8_t previewMaster;
  std::uint32_t sensorConfigMode;
  std::uint32_t sensorCharacterization[6];
  std::uint32_t startConfigIndex;  // The configuration with which the stream started.
  std::uint32_t sensorContext;
  std::uint32_t blackLevel;  // In the raw bit depth.
  std::uint16_t strobeCurrents[2];
  std::uint16_t preflashCct;
  std::uint16_t hdrRatio;
  std::uint16_t rangeGain;
  std::uint16_t sifrRatio;
  std::uint32_t timestampFrequency;  // Hz
  std::uint32_t sourceCode;
  std::uint16_t inputKind;
  std::uint16_t flashFrameCount;
  sRect16 sensorCrop;
  std::uint16_t sensorOutputWidth;
  std::uint16_t sensorOutputHeight;
  std::uint32_t orientation;
  std::uint32_t oisStatusA;
  std::uint32_t oisStatusB;
  std::uint32_t oisMode;
  std::uint32_t pixelClock;  // Hz
  sRect16 fieldOfView;
  std::uint16_t zoomRatio[2];  // Of the two scalers, 6.10.
  std::uint32_t oisMeanJitter[2];
  std::uint16_t oisMeanCoilCurrent;
  std::uint16_t channel;
  std::uint8_t strobeStatus;  // From the flash driver's thermistor.
  std::uint8_t hdrConfiguration;
  std::uint8_t reserved462[2];
  std::uint32_t oisBoost;
  sHostU64 torchOnTime;
  sHostU64 torchOffTime;
  std::uint32_t oisGravityOffset[2];
  sRect16 crop;
  std::uint8_t decimationShift[2];
  std::uint8_t reserved502[2];
  std::uint32_t syncTag;
  sRect16 rawCrop;
  std::uint32_t lensState[7];
  std::uint16_t msOffset[2];
  sHostU64 preflashStartTime;
  sHostU64 preflashEndTime;
  std::int16_t relativeFieldOfView[4][2];  // The corners of the tele camera's, in thousandths of this one's.
  std::uint32_t decimationWords[2];        // The scale of the statistics' input, across and down; 16.16.
  std::uint16_t sensorVersion;
  std::uint8_t reserved590[2];
  std::uint32_t pairWord;
  std::uint32_t fodScore;
  std::int32_t fodProbability;  // 16.16
  std::uint8_t fodFlag;
  std::uint8_t sbsActive;
  std::uint8_t reserved606[2];
  std::uint32_t focalLength;  // 16.16
  std::uint32_t oisMeanPosition[2];
  std::uint32_t strobeValue;  // How often the flash driver's voltage monitor has tripped.
  sRect16 captureRect;
  std::uint8_t cropShift;  // How often the front-end scaler halves the width.
  std::uint8_t strobePulseCount;
  std::uint16_t captureErrors;
  std::uint32_t distortionWord;
  std::uint16_t ledWhitePoint[4];  // 2.14
  std::uint32_t inputMode;
  sRect16 reportedCrop;
  std::uint8_t compressed;
  std::uint8_t vhdrEnabled;
  std::uint8_t reserved662[2];
  std::uint32_t principalPoint[3];
  sRect16 reportedFieldOfView;
  std::uint32_t lensScale[3];
  sRect16 inputRect;
  std::uint16_t videoZoomRatio[2];  // Stills leave these as they are.
  std::uint16_t outputSize[2][2];   // Width and height for each scaler; 0 while its output is off.
  sRect16 yccCrop;
  sRect16 yccCropUnlimited;
  sRect16 stillCrop;
  sRect16 stillCropUnshifted;
  std::uint8_t sifrFrameType;
  std::uint8_t pairState;
  std::uint8_t requestedIndex;
  std::uint8_t reserved751[3];
  std::uint16_t fsclRatio;   // 6.10
  std::uint8_t focusFlag;    // A fixed-focus module, or a focus time-out.
  std::uint8_t compandType;  // As in sRawPixelInfo.
  std::uint8_t reserved758[2];
};
static_assert(sizeof(sCIspMetaDataSharedInput) == 760);
static_assert(offsetof(sCIspMetaDataSharedInput, binningV) == 30);
static_assert(offsetof(sCIspMetaDataSharedInput, outputCrop) == 52);
static_assert(offsetof(sCIspMetaDataSharedInput, imageDataRegion) == 86);
static_assert(offsetof(sCIspMetaDataSharedInput, previewMaster) == 339);
static_assert(offsetof(sCIspMetaDataSharedInput, sifrRatio) == 390);
static_assert(offsetof(sCIspMetaDataSharedInput, oisStatusB) == 424);
static_assert(offsetof(sCIspMetaDataSharedInput, torchOnTime) == 468);
static_assert(offsetof(sCIspMetaDataSharedInput, decimationWords) == 580);
static_assert(offsetof(sCIspMetaDataSharedInput, captureRect) == 624);
static_assert(offsetof(sCIspMetaDataSharedInput, principalPoint) == 664);
static_assert(offsetof(sCIspMetaDataSharedInput, requestedIndex) == 750);
static_assert(offsetof(sCIspMetaDataSharedInput, compandType) == 757);

// The results of back-end processing.
struct sCIspMetaDataSharedOutput {
  static constexpr eCISPMetaDataField kIndex = kHostMetaOutput;

  std::uint16_t version;
  std::uint16_t reprocessKind;
  std::uint16_t width;
  std::uint16_t height;
  std::uint8_t histogram[4100];  // The image of an sCIspHistMetaData.
  std::uint32_t luxLevel;
  std::uint32_t luxScale;
  std::uint16_t tnrAverageComplete;
  std::uint16_t luxAdaptationSuspended[5];
  std::uint16_t extraLines;
  sRect16 crop;
  std::uint16_t cropScale;
  sBTRegion mainValidRegion;
  sBTRect auxValidRect;
  sBTRect window;
  std::uint8_t stillInProgress;
  std::uint8_t gdcOn;
  std::uint8_t reserved4190[2];
  sBTRect validRects[3];
  std::uint32_t compressedSizes[6];
  std::uint32_t compressedTileOffset;  // Of the raw frame, in bytes.
  float hdrScore;
  float hdrRatio;
  float maxGdcStrength;
};
static_assert(sizeof(sCIspMetaDataSharedOutput) == 4280);
static_assert(offsetof(sCIspMetaDataSharedOutput, crop) == 4130);
static_assert(offsetof(sCIspMetaDataSharedOutput, maxGdcStrength) == 4276);

// Exposure. Capture writes the settings of the sensor, and auto-exposure the measurements.
struct sCIspMetaDataSharedAE {
  static constexpr eCISPMetaDataField kIndex = kHostMetaAE;

  std::uint32_t exposureTime;  // Microseconds.
  std::uint16_t analogGain;
  std::uint16_t ispGain;  // Includes the range gain.
  std::uint16_t sensorDigitalGain;
  std::uint16_t written;
  std::uint8_t bktValid;
  std::uint8_t bktIndex;
  std::uint8_t bktFirst;
  std::uint8_t bktLast;
  std::uint32_t isStable;
  std::uint32_t flickerFreq;  // Hz, 16.16
  std::uint32_t sceneChangeRecompute;
  std::uint32_t curSceneBrightnessEstimate;
  std::uint32_t targetSceneBrightness;
  std::uint32_t luxMean;
  std::uint32_t sceneAEResult[5];
  std::uint8_t sceneZoneWeights[512];
  std::uint32_t exposureMode;
  std::uint32_t exposureAtFrameMax;
  std::uint32_t frameSizeAtMax;
  std::uint32_t gainAtCap;
  std::uint16_t exposureBias;
  std::uint16_t meteringMode;
  std::uint8_t numTilesX;
  std::uint8_t numTilesY;
  std::uint16_t tileMatrixEnabled;
  std::uint16_t tileMatrix[512];
  std::uint32_t faceDebug[12];
  sHostU64 prevEIT;
  std::uint32_t prevSceneBrightnessEstimate;
  std::uint32_t suspended;
  std::uint16_t aeMode;
  std::uint16_t lockedEITRatio;
  sHostU64 lockedEIT;
  std::int32_t avgBrightness;
  std::uint32_t evMinusGain;
  std::uint32_t maxTileChange;
  std::uint32_t minTileBrightness;
  std::uint32_t maxTileBrightness;
  std::int16_t bktEV;
  std::uint8_t reserved1718[2];
  std::uint32_t luxP25;
  std::uint32_t luxP75;
  std::uint32_t bktRatio;
  std::uint8_t bktMode;
  std::uint8_t reserved1733[3];
  std::uint32_t inputExposureTime;  // This and the next three repeat the settings of a frame from memory.
  std::uint16_t inputAnalogGain;
  std::uint16_t inputIspGain;
  std::uint16_t inputSensorDigitalGain;
  std::uint8_t reserved1746[2];
  std::uint32_t faceMetering[55];
  std::uint32_t flickerFreqs[2];
  std::uint16_t flickerWordA[2];
  std::uint16_t flickerWordB[2];
  std::uint16_t flickerStatus;
  std::uint8_t reserved1986[2];
  std::uint32_t meteredFaces;
  std::uint32_t flashState[9];
  std::int32_t motion[2];
  std::uint16_t flashFractionMap[512];
  std::uint32_t requestId;
  std::uint32_t flashResults[16];
  std::uint32_t repeatIndex;
  std::uint32_t hostTag;
  std::uint8_t reserved3136[4];
  std::uint16_t flashOffTiles[512];
  std::uint16_t preflashTiles[512];
  std::uint32_t irWord;
  std::uint32_t slowSyncResults[3];
  std::uint32_t matchFace;
  std::uint8_t reserved5208[4];
  std::int32_t flashValue;
  std::uint32_t flashCaptureType;
  std::uint32_t flashCaptureFlag;
  std::uint16_t fdExposureRatio;
  std::uint8_t bktHostByte;
  std::uint8_t reserved5227[25];
  std::uint32_t ispGainWide;  // `ispGain` without its limit of 16 bits.
  std::uint32_t gainRatio;
};
static_assert(sizeof(sCIspMetaDataSharedAE) == 5260);
static_assert(offsetof(sCIspMetaDataSharedAE, isStable) == 16);
static_assert(offsetof(sCIspMetaDataSharedAE, frameSizeAtMax) == 580);
static_assert(offsetof(sCIspMetaDataSharedAE, prevSceneBrightnessEstimate) == 1676);
static_assert(offsetof(sCIspMetaDataSharedAE, bktEV) == 1716);
static_assert(offsetof(sCIspMetaDataSharedAE, flickerFreqs) == 1968);
static_assert(offsetof(sCIspMetaDataSharedAE, repeatIndex) == 3128);
static_assert(offsetof(sCIspMetaDataSharedAE, fdExposureRatio) == 5224);
static_assert(offsetof(sCIspMetaDataSharedAE, gainRatio) == 5256);

// Focus. Capture and the lens controller write the lens positions, and auto-focus the rest.
struct sCIspMetaDataSharedAF {
  static constexpr eCISPMetaDataField kIndex = kHostMetaAF;

  sHostU64 weightedScore;
  std::uint16_t reportedPosition;
  std::uint16_t driverPosition;
  sHostU64 earlyOutThreshold;
  std::uint16_t earlyOutParameter;
  std::uint16_t oneShotScanning;
  std::uint16_t focusStepTaken;
  std::uint16_t lensPosition;
  sHostU64 windowScores[16];
  std::uint16_t faceWindowIndex;
  std::uint8_t reserved158[2];
  sCIspRectNormalized faceWindow;
  std::uint32_t windowFocusValues[16][4];
  std::uint16_t moveInProgress;
  std::uint16_t peakTrackingActive;
  std::uint16_t matrixMode;
  std::uint16_t matrixParameters[3];
  std::uint32_t scanSteps;
  std::uint16_t scanPositions[16];    // of the first steps
  sHostU64 scanWindowScores[16][16];  // by window and step
  std::uint32_t matrixPeaks[16];
  std::int16_t matrixResult;
  std::int16_t matrixWindowCount;
  sHostU64 scanScores[16];
  std::uint8_t highFpsFocus;
  std::uint8_t reserved2717[3];
  std::uint16_t pdafContinuousActive;
  std::uint16_t written;
  std::uint32_t settledRequestId;
  std::uint32_t motionClass;
  std::uint8_t cafEnabledReport;
  std::uint8_t pdafEnabledReport;
  std::uint8_t restartedOnce;
  std::uint8_t reserved2735[1];
  std::uint32_t activityCode;
  std::uint32_t focusNowDoneReport;
  std::uint32_t pdafStatusReport;
  std::uint32_t previousActivityCode;
  sHostU64 designatedWindowScore;
  std::uint16_t designatedWindow;
  std::uint16_t recordedPosition;
  sHostU64 recordedScore;
  std::uint16_t manualActive;
  std::int16_t pdafDefocusReport;  // quarters of a lens position
  std::uint16_t pdafQualityReport;
  std::uint8_t reserved2778[2];
  std::uint16_t savedStatsConfig[5];
  std::uint8_t reserved2790[2];
  std::int32_t matrixSelectedWindow;
  std::uint8_t matrixWindows[16];
  std::uint8_t matrixWeights[16];
  std::uint8_t matrixValid[16];
  sBTRect windows[16];
  std::int32_t slaveWindowId;
  sBTRect latchedWindows[16];
  std::int32_t roiTypeReport;
  sCIspRectNormalized focusRoiRects[3];
  std::uint16_t driverWritten;
  std::uint16_t logicalPosition;
  std::uint8_t lensSafeMode;
  std::uint8_t reserved3393[3];
  sHostU64 filter9Scores[16];
  sCIspRectNormalized windowTable[16];
};
static_assert(sizeof(sCIspMetaDataSharedAF) == 3652);
static_assert(offsetof(sCIspMetaDataSharedAF, faceWindow) == 160);
static_assert(offsetof(sCIspMetaDataSharedAF, scanSteps) == 436 && offsetof(sCIspMetaDataSharedAF, scanScores) == 2588);
static_assert(offsetof(sCIspMetaDataSharedAF, matrixSelectedWindow) == 2792);
static_assert(offsetof(sCIspMetaDataSharedAF, filter9Scores) == 0xd44);
static_assert(offsetof(sCIspMetaDataSharedAF, restartedOnce) == 2734);
static_assert(offsetof(sCIspMetaDataSharedAF, slaveWindowId) == 3100);
static_assert(offsetof(sCIspMetaDataSharedAF, lensSafeMode) == 3392);

// The white balance that matches another camera to this one.
struct sHostSlaveMatch {
  std::uint16_t calGains[2];
  std::uint32_t cct;
  std::uint32_t gains[3];
  std::uint32_t calibratedGains[3];
  std::int32_t ccm[9];
};

// White balance, with 4.12 gains, and the state of lens shading.
struct sCIspMetaDataSharedAWB {
  static constexpr eCISPMetaDataField kIndex = kHostMetaAWB;

  std::uint16_t written;
  std::uint16_t useTileHistogram;
  std::uint16_t stable;
  std::uint16_t ltmReport;
  std::uint32_t cct;
  std::uint16_t gains[3];
  std::uint16_t secondGains[3];
  std::int16_t ccm[9];
  std::uint16_t calGainR;
  std::uint16_t calGainB;
  std::uint16_t snowScene;
  std::uint32_t locked;           // The frame does not take the newest white balance.
  std::uint32_t relativeEntropy;  // 20.12
  std::uint32_t sceneLux;
  std::uint32_t alsActive;
  std::uint32_t alsCct;
  std::uint16_t tooFewStatistics;
  std::uint8_t reserved70[2];
  std::uint32_t bracketCapture;
  std::uint32_t lscModulationEnable;
  std::uint16_t lscModulationMode;
  std::uint16_t lscModulationSuspend;
  std::uint32_t lscBrightnessTarget;
  std::uint32_t lscStrength;
  std::uint32_t ambientLuxMean;
  std::uint32_t rawHistogramMeans[4];
  std::uint16_t enoughStatistics;
  std::int16_t pixelFilterBlend;
  std::int16_t lowLightDesaturation;
  std::int16_t faceAssistStatus;
  std::int32_t faceAssistStrength;
  sBTRect mainFace;
  std::uint16_t greyWorldGains[3];
  std::uint16_t resultValid;
  std::uint32_t sceneCoordinates[2];
  std::uint32_t sceneLuxCompanions[2];
  std::uint32_t ambientLuxP25;
  std::uint32_t ambientLuxP75;
  std::uint16_t cctRendering[3];
  std::uint8_t lscPerNodeNormalization;
  std::uint8_t rgbColorSpace;
  std::uint16_t faceHistogramModified;
  std::uint16_t faceFrameCounter;
  std::uint16_t faceChromaPoints;
  std::int16_t faceSpread;
  std::int16_t faceSkinDistance;
  std::int16_t faceOverlap;
  std::int16_t faceSkinPoint[2];
  std::int16_t faceWhitePoint[2];
  std::int32_t rawWhitePoint[2];
  std::int16_t alsIndexHistory[16];
  std::int16_t alsIndexAge[16];
  std::uint32_t alsMethod;
  sHostSlaveMatch partnerMatch;
  std::uint32_t lscNormSelect;
  std::uint16_t sceneHints[32];
  std::uint16_t sceneHintIndex;
  std::uint8_t reserved414[1];
  std::uint8_t flickerStatus;
  std::int32_t flickerValues[3];
  std::int32_t photometer[14];
  std::uint8_t reserved484[64];
  std::int16_t faceWeight;
  std::int16_t finalWhitePoint[2];
  std::int16_t skinDesaturation;
  std::uint16_t skinGains[3];
  std::uint16_t flashFrame;
  std::uint16_t flashGains[3];
  std::uint8_t reserved570[34];
  std::uint8_t slaveMatchChannels[3];
  std::uint8_t slaveMatchCount;
  sHostSlaveMatch slaveMatches[3];
  std::uint8_t reserved812[64];
};
static_assert(sizeof(sCIspMetaDataSharedAWB) == 876);
static_assert(offsetof(sCIspMetaDataSharedAWB, calGainB) == 44);
static_assert(offsetof(sCIspMetaDataSharedAWB, lscModulationMode) == 80);
static_assert(offsetof(sCIspMetaDataSharedAWB, faceAssistStrength) == 120);
static_assert(offsetof(sCIspMetaDataSharedAWB, rgbColorSpace) == 179);
static_assert(offsetof(sCIspMetaDataSharedAWB, alsIndexHistory) == 208);
static_assert(offsetof(sCIspMetaDataSharedAWB, sceneHintIndex) == 412);
static_assert(offsetof(sCIspMetaDataSharedAWB, slaveMatchChannels) == 604);
static_assert(offsetof(sCIspMetaDataSharedAWB, slaveMatches) == 608);

// The state of the tone curve.
struct sCIspMetaDataSharedToneCurve {
  static constexpr eCISPMetaDataField kIndex = kHostMetaToneCurve;

  std::uint16_t changed;
  std::uint16_t blackLevel;
  std::int16_t black;
  std::int16_t scale;
  std::int16_t slope0;
  std::int16_t slope1;
  std::uint32_t updateSuspended;
  std::int16_t whiteWeight;
  std::int16_t linearityWhite;
  std::int16_t maxAdjustment;
  std::int16_t linearityBlack;
};
static_assert(sizeof(sCIspMetaDataSharedToneCurve) == 24);
static_assert(offsetof(sCIspMetaDataSharedToneCurve, maxAdjustment) == 20);
static_assert(offsetof(sCIspMetaDataSharedToneCurve, linearityBlack) == 22);

// The geometry of the local tone-mapping grid.
struct sCIspMetaDataSharedLtmGrid {
  static constexpr eCISPMetaDataField kIndex = kHostMetaLtmGrid;

  std::uint16_t x0;
  std::uint16_t x1;
  std::uint16_t y0;
  std::uint16_t y1;
  std::uint16_t cellWidth;
  std::uint16_t cellHeight;
  std::uint32_t offsetX;  // 16.16
  std::uint32_t offsetY;
  std::uint16_t report;
  std::uint8_t reserved22[2];
};
static_assert(sizeof(sCIspMetaDataSharedLtmGrid) == 24);
static_assert(offsetof(sCIspMetaDataSharedLtmGrid, report) == 20);

// How the raw and noise blocks were configured. White-balance gains are 4.12.
struct sCIspMetaDataSharedRawProc {
  static constexpr eCISPMetaDataField kIndex = kHostMetaRawProc;

  std::uint8_t reserved0[61];
  std::uint8_t ctfEnabled;
  std::uint8_t rnfEnabled;
  std::uint8_t dpcEnabled;
  std::uint8_t reserved64[2];
  std::uint8_t rnfKnob;
  std::uint8_t reserved67[2];
  std::uint8_t ctfBypassed;
  std::uint8_t rnfBypassed;  // This and the other bypasses count only with `hostRawSettings`.
  std::uint8_t dpcBypassed;
  std::uint8_t rnfBypassA;
  std::uint8_t reserved73[2];
  std::uint8_t rnfBypassB;
  std::uint16_t totalSensorGain;
  std::uint16_t ispGain;
  std::uint16_t blcState;
  std::uint8_t reserved82[2];
  std::uint32_t rnfWord;
  std::uint16_t gains[3];
  std::int16_t ccm[9];
  std::uint16_t calGainR;
  std::uint16_t calGainB;
  std::uint16_t calibratedGains[3];
  std::uint16_t normalizedGains[3];
  std::uint8_t hrEnabled;
  std::uint8_t reserved129[1];
  std::uint8_t toneCurve709Active;
  std::uint8_t toneCurveType;
  std::uint8_t reserved132[2];
  std::uint16_t noiseWbGains[3];
  std::uint32_t exposureGainB;
  std::uint32_t exposureGainFlags;
  std::uint32_t exposureGainA;
  std::uint16_t analogGain;
  std::uint16_t sensorDigitalGain;
  std::uint32_t cct;
  std::uint8_t fpcEnabled;
  std::uint8_t pdpBypassed;
  std::uint8_t softwareBlc;
  std::uint8_t pdpEnabled;
  std::uint32_t motionScale;  // Of the temporal filter, 16.16.
  std::uint16_t zeroBias;
  std::uint8_t reserved170[6];
  std::int32_t measuredBlack[5];
  std::int32_t measuredBlackThird[5];
  std::uint16_t blcRangeGain;
  std::uint16_t blcOffset;
  std::int32_t measuredBlackSecond[5];
  std::uint8_t blcOverride;
  std::uint8_t reserved241[2];
  std::uint8_t kind;
  sHostMbnr mbnr[3];
  std::uint16_t focusReport[4];
  std::uint32_t focusReportWords[3];
  std::int32_t blackAverage[4];
  std::uint8_t reserved328[20];
  std::int32_t blackAverageSecond[4];
  std::int32_t blackCurrent[4];
  std::int32_t blackCurrentSecond[4];
};
static_assert(sizeof(sCIspMetaDataSharedRawProc) == 396);
static_assert(offsetof(sCIspMetaDataSharedRawProc, blcState) == 80);
static_assert(offsetof(sCIspMetaDataSharedRawProc, toneCurveType) == 131);
static_assert(offsetof(sCIspMetaDataSharedRawProc, pdpEnabled) == 163);
static_assert(offsetof(sCIspMetaDataSharedRawProc, focusReport) == 292);
static_assert(offsetof(sCIspMetaDataSharedRawProc, blackCurrentSecond) == 380);

// How the colour and tone blocks were configured.
struct sCIspMetaDataSharedColorProc {
  static constexpr eCISPMetaDataField kIndex = kHostMetaColorProc;

  std::uint32_t demosaicParam;
  std::uint16_t totalGain;
  std::uint8_t colorRange[18];
  std::uint8_t colorOffsets[12];
  std::uint16_t toneCurve[257];
  std::uint16_t digitalGainRatio;
  std::uint8_t ltcEnabled;
  std::uint8_t temporalFilterLocked;
  std::uint8_t clutEnabled;
  std::uint8_t sqrtToneCurveActive;
  std::uint32_t ltmCurveReport;
  std::uint32_t toneReport;
  std::int32_t ltmFrameCount;
  std::uint8_t ltmMode;
  std::uint8_t reserved569[7];
  std::int32_t ctfMotionParams[16];  // 16.16
  std::uint8_t ltmCcmOn;
  std::uint8_t ltmReportF;
  std::uint8_t ltmCurveParams[66];
  std::uint8_t reserved708[64];
};
static_assert(sizeof(sCIspMetaDataSharedColorProc) == 772);
static_assert(offsetof(sCIspMetaDataSharedColorProc, sqrtToneCurveActive) == 555);
static_assert(offsetof(sCIspMetaDataSharedColorProc, ltmCurveParams) == 642);

// How noise filtering, sharpening and local contrast were configured.
struct sCIspMetaDataSharedNoiseProc {
  static constexpr eCISPMetaDataField kIndex = kHostMetaNoiseProc;

  std::uint8_t reserved0[2];
  std::uint8_t shKnob;
  std::uint8_t reserved3[1];
  std::uint8_t cnfEnabled;
  std::uint8_t cnfKnob;
  std::uint8_t reserved6[154];
  std::uint16_t gainRatio;
  std::uint8_t nfKnob;
  std::uint8_t reserved163[1];
  std::uint16_t gains[3];
  std::uint8_t reserved170[2];
  std::uint32_t exposureTime;
  std::uint32_t sceneBrightness;
  std::uint32_t targetBrightness;
  std::uint8_t lceKnob;
  std::uint8_t reserved185[3];
};
static_assert(sizeof(sCIspMetaDataSharedNoiseProc) == 188);
static_assert(offsetof(sCIspMetaDataSharedNoiseProc, lceKnob) == 184);

// The stabiliser's calibration, and a pair of simultaneous readings of the sensor processor's and the ISP's clocks.
struct sCIspMetaDataSharedOisCalibration {
  static constexpr eCISPMetaDataField kIndex = kHostMetaOisCalibration;

  sHostU64 remoteMicroseconds;
  sHostU64 timeCode;
  std::int16_t hardStops[4];
  std::int16_t neutralHallPosition[2];
  std::int16_t micronsToB[2];
  std::uint16_t hallOffsetTrim[2];
  std::int32_t radiansFromXtoH[2];  // 8.24, like the next two.
  std::int32_t radiansFromXtoB[2];
  std::int32_t calFudgeFactor;
  std::uint16_t controllerVersion;
  std::uint8_t autofocusDampingGel;
  std::uint8_t wexolDampingGel;
  std::uint8_t calFlags;
  std::uint8_t reserved61[3];
};
static_assert(sizeof(sCIspMetaDataSharedOisCalibration) == 64);
static_assert(offsetof(sCIspMetaDataSharedOisCalibration, calFlags) == 60);

// The local tone-mapping grid and its global curve.
struct sCIspMetaDataSharedLtm {
  static constexpr eCISPMetaDataField kIndex = kHostMetaLtm;

  std::uint16_t gridEnable;
  std::uint16_t gridCols;
  std::uint16_t gridRows;
  std::uint16_t grid[17664];
  std::uint16_t paddedGrid;
  std::uint16_t paddedCols;
  std::uint16_t paddedRows;
  std::uint16_t pitch;  // Bytes.
  std::uint16_t cellEntries;
  std::uint16_t padding[4];
  std::uint16_t globalCurve[257];
  std::uint16_t curveEntries;
  std::uint16_t ccmEntries;
  std::uint8_t reserved35870[2];
  std::uint32_t sequence;
  std::uint16_t digitalGainRef;
  std::uint16_t stillCellWidth;
  std::uint16_t stillCellHeight;
  std::uint8_t reserved35882[2];
  sHostU64 exposureRef;
  std::uint16_t reportD;
  std::uint16_t exposureRatioRef;
  std::uint8_t reportE;
  std::uint8_t reserved35897[3];
};
static_assert(sizeof(sCIspMetaDataSharedLtm) == 35900);
static_assert(offsetof(sCIspMetaDataSharedLtm, padding) == 35344);
static_assert(offsetof(sCIspMetaDataSharedLtm, exposureRatioRef) == 35894);
static_assert(offsetof(sCIspMetaDataSharedLtm, reportE) == 35896);

// The local histograms of colour processing.
struct sCIspMetaDataSharedLocalHistogram {
  static constexpr eCISPMetaDataField kIndex = kHostMetaLocalHistogram;

  std::uint16_t enabled;
  std::uint16_t bins;
  std::uint16_t blockWidth;
  std::uint16_t blockHeight;
  std::uint16_t columns;
  std::uint16_t rows;
  std::uint16_t counts[3072];
};

// The thumbnails of colour processing, as far as they fit.
struct sCIspMetaDataSharedThumbnail {
  static constexpr eCISPMetaDataField kIndex = kHostMetaThumbnail;

  std::uint16_t width;
  std::uint16_t height;
  std::uint16_t enabled[6];
  std::uint16_t downsampleX;
  std::uint16_t downsampleY;
  std::uint16_t samples[4608];
};

// The brightness histogram of a region.
struct sCIspMetaDataSharedHistogram {
  static constexpr eCISPMetaDataField kIndex = kHostMetaHistogram;

  std::uint16_t valid;
  std::uint16_t bins;
  std::uint16_t x0;
  std::uint16_t y0;
  std::uint16_t x1;
  std::uint16_t y1;
  std::uint32_t counts[256];
};

// The start of the section kHostMetaAFStatistics. The data of both raw-scale units' focus pixels follows it.
struct sHostAFStatisticsHead {
  struct Area {
    std::uint32_t offset;  // From the end of this head.
    std::uint32_t size;
    std::uint8_t reserved8[264];
  };
  struct Unit {
    std::uint8_t reserved0[16384];
    Area areas[2];
  };

  Unit units[2];
};
static_assert(sizeof(sHostAFStatisticsHead) == 33856);

// The motion samples that arrived during the frame.
struct sCIspMetaDataSharedMotion {
  static constexpr eCISPMetaDataField kIndex = kHostMetaMotion;
  static constexpr std::uint16_t kVersion = 1;
  static constexpr std::uint16_t kSamplesMax = 110;

  std::uint16_t version;
  std::uint16_t count;
  std::uint32_t packetErrors;
  sHostMotionSample samples[110];
};
static_assert(sizeof(sCIspMetaDataSharedMotion) == 11008);
static_assert(offsetof(sCIspMetaDataSharedMotion, samples) == 8);

// The configurations of the DMA channels that wrote the frame's buffers.
struct sCIspMetaDataSharedDmaConfig {
  static constexpr eCISPMetaDataField kIndex = kHostMetaDmaConfig;
  static constexpr std::uint32_t kEntriesMax = 16;

  std::uint32_t count;
  sHostDmaConfig entries[16];
};
static_assert(sizeof(sCIspMetaDataSharedDmaConfig) == 644);
static_assert(offsetof(sCIspMetaDataSharedDmaConfig, entries) == 4);

struct sHostKeyPoint {
  std::uint16_t x;
  std::uint16_t y;
  std::int32_t magnitude;
};

// Algorithm control describes the detector's set-up, and the key-point filter adds what it found.
struct sCIspMetaDataSharedKeyPoints {
  static constexpr eCISPMetaDataField kIndex = kHostMetaKeyPoints;

  std::uint32_t version;
  std::uint8_t active;
  std::uint8_t reserved5[3];
  sBTRect region;  // The key-point image, within the sensor's crop.
  std::uint8_t reserved24[80];
  std::uint8_t responseShift;
  std::uint8_t keyOutShift;
  std::uint16_t thresholds[25];
  std::uint8_t reserved156[2];
  std::uint16_t startX;
  std::uint16_t startY;
  std::uint16_t blockWidth;
  std::uint16_t blockHeight;
  std::uint16_t width;
  std::uint16_t height;
  std::uint16_t marginX;
  std::uint16_t marginY;
  std::uint16_t stepsX;
  std::uint16_t stepsY;
  std::uint16_t stepX;
  std::uint16_t stepY;
  std::uint16_t blockCounts[25];
  std::uint8_t reserved232[4];
  std::uint32_t clipCount;
  std::uint32_t keyCount;
  sHostKeyPoint keys[4096];  // Those from `keyCount` on are zero.
};
static_assert(sizeof(sCIspMetaDataSharedKeyPoints) == 33012);
static_assert(offsetof(sCIspMetaDataSharedKeyPoints, blockCounts) == 182);

// The optics of the frame's lens. Values are in millionths unless noted.
struct sCIspMetaDataSharedLensCalibration {
  static constexpr eCISPMetaDataField kIndex = kHostMetaLensCalibration;
  static constexpr std::uint32_t kVersion = 0x1007;

  std::uint32_t version;
  sRect16 depthCrop;  // What the depth engine's input covers.
  sRect16 crop;
  std::int32_t focalLength;  // Thousandths.
  std::int32_t opticalCentre[2];
  std::int32_t distortionCentre[2];
  std::int32_t postureShift[2];
  std::int32_t focalScale;
  std::int32_t principalOffset[2];
  std::uint16_t correctionId;
  std::uint8_t reserved62[2];
  std::int32_t gravity[3];
  std::int32_t movedDistortionCentre[2];
  std::uint8_t reserved84[12];
};
static_assert(sizeof(sCIspMetaDataSharedLensCalibration) == 96);
static_assert(offsetof(sCIspMetaDataSharedLensCalibration, movedDistortionCentre) == 76);

// Readings of the power supply.
struct sCIspMetaDataSharedPower {
  static constexpr eCISPMetaDataField kIndex = kHostMetaPower;
  static constexpr std::uint16_t kVersion = 0x1000;

  std::uint16_t version;
  std::uint16_t valid;
  sHostU64 timestamp;
  std::int32_t temperatures[4];  // 1/32 degree Celsius.
  std::int32_t levels[4];        // Ten-thousandths.
};
static_assert(sizeof(sCIspMetaDataSharedPower) == 44);
static_assert(offsetof(sCIspMetaDataSharedPower, levels) == 28);

// Capture's most recent events, oldest first.
struct sCIspMetaDataSharedEventRing {
  static constexpr eCISPMetaDataField kIndex = kHostMetaEventRing;
  static constexpr std::uint32_t kEvents = 64;

  std::uint16_t version;
  std::uint16_t count;
  std::uint32_t value;
  sHostCaptureEvent events[64];
};
static_assert(sizeof(sCIspMetaDataSharedEventRing) == 3848);
static_assert(offsetof(sCIspMetaDataSharedEventRing, events) == 8);

// A checksum over the start of each section.
struct sCIspMetaDataSharedCRC {
  static constexpr eCISPMetaDataField kIndex = kHostMetaCrc;
  static constexpr std::uint32_t kLengthMax = 512;

  sHostCrcNode nodes[62];
};
static_assert(sizeof(sCIspMetaDataSharedCRC) == 248);

// Time codes of the frame's interrupts.
struct sCIspMetaDataSharedTimes {
  static constexpr eCISPMetaDataField kIndex = kHostMetaTimes;

  sHostU64 risingVsync;
  sHostU64 fallingVsync;
  sHostU64 frameDone;
};
static_assert(sizeof(sCIspMetaDataSharedTimes) == 24);
static_assert(offsetof(sCIspMetaDataSharedTimes, frameDone) == 16);

// The second exposure of the frame.
struct sCIspMetaDataSharedSifr {
  static constexpr eCISPMetaDataField kIndex = kHostMetaSifr;

  std::uint16_t present;
  std::uint16_t hrActive;
  sHostU64 readoutOffset;      // Microseconds from the start of the frame.
  std::uint32_t exposureTime;  // Microseconds.
  std::uint16_t analogGain;
  std::uint16_t ispGain;
  std::uint16_t sensorDigitalGain;
  std::uint16_t hrGain;         // 4.12
  std::uint16_t exposureRatio;  // 6.10
  std::uint8_t reserved26[2];
  std::uint32_t lensPosition[2];
  std::uint32_t ispGainWide;
};
static_assert(sizeof(sCIspMetaDataSharedSifr) == 40);
static_assert(offsetof(sCIspMetaDataSharedSifr, lensPosition) == 28);
static_assert(offsetof(sCIspMetaDataSharedSifr, ispGainWide) == 36);

// What the projector, or the time-of-flight laser, did for the frame.
struct sCIspMetaDataSharedProjector {
  static constexpr eCISPMetaDataField kIndex = kHostMetaProjector;
  static constexpr std::uint16_t kVersion = 0x100A;
  static constexpr unsigned kTemperatureBits = 5;  // Temperatures are degrees Celsius with this many fraction bits.
  enum eKind : std::uint16_t { kDots = 1, kFlood = 3, kNone = 8 };

  std::uint16_t version;
  std::uint16_t fired;
  std::uint16_t kind;
  std::uint16_t index;  // Within a repeated group of the host's sequence.
  std::uint32_t reserved8;
  std::uint32_t pulseWidth;       // Microseconds.
  std::uint32_t mainCurrents[3];  // mA, in the order of a ProjectorMode's groups.
  std::uint16_t pattern;          // An eProjectorPattern.
  std::uint16_t auxiliary;        // A bit for each of the two small outputs.
  std::int32_t ntcIdle;
  std::int32_t ntcActive;
  std::int32_t dieIdle;
  std::int32_t dieActive;
  std::int32_t ntcStandby;
  std::int32_t dieStandby;
  std::uint32_t auxCurrents[2];
  std::int32_t pukko;
  std::uint16_t inserted;  // A dark frame between two of the sequence.
  std::uint16_t reserved70;
  std::uint32_t throttle;
  std::uint32_t errors[2];
  std::uint8_t reserved84[32];
};
static_assert(sizeof(sCIspMetaDataSharedProjector) == 116);
static_assert(offsetof(sCIspMetaDataSharedProjector, ntcActive) == 36);
static_assert(offsetof(sCIspMetaDataSharedProjector, throttle) == 72);

// The region that was read out for split phase detection.
struct sCIspMetaDataSharedSplitPd {
  static constexpr eCISPMetaDataField kIndex = kHostMetaSplitPd;

  std::uint8_t reserved0[8];
  std::uint32_t version;
  std::uint32_t flags;
  std::uint16_t pixelFormat;
  std::uint16_t stride;
  sBTRect roi;
  std::uint8_t dataType;
  std::uint8_t virtualChannel;
  std::uint8_t enabled;
  std::uint8_t reserved39[25];
};
static_assert(sizeof(sCIspMetaDataSharedSplitPd) == 64);
static_assert(offsetof(sCIspMetaDataSharedSplitPd, enabled) == 38);

// The depth engine's input and results.
struct sCIspMetaDataSharedDepth {
  static constexpr eCISPMetaDataField kIndex = kHostMetaDepth;

  std::uint16_t width;
  std::uint16_t height;
  std::uint8_t reserved4[1437696];
  std::int16_t gdcTable[256];  // Zero if the input's distortion was not corrected.
  std::uint8_t reserved1438212[15000];
};
static_assert(offsetof(sCIspMetaDataSharedDepth, gdcTable) == 1437700);

// Extracts from the metadata of a slave camera's frame, under the names that they have there.
struct sHostSlaveCamera {
  std::uint16_t version;
  std::uint16_t rangeGain;
  std::uint32_t lensState;
  std::uint32_t pairWord;
  std::uint32_t sensorCharacterization[4];
  std::uint32_t oisStatus;
  std::uint16_t rawWidth;
  std::uint16_t rawHeight;
  std::uint32_t lastSensorCharacterization;
  std::uint16_t outputWidth;
  std::uint16_t outputHeight;
  std::uint16_t analogGain;
  std::uint16_t ispGain;
  std::uint16_t sensorDigitalGain;
  std::uint8_t fullyProcessed;
  std::uint8_t flashValue;
  std::uint32_t exposureTime;
  std::int16_t bktEV;
  std::uint16_t exposureBias;
  std::uint32_t curSceneBrightnessEstimate;
  std::uint32_t gainAtCap;
  std::uint32_t luxMean;
  std::uint32_t motionClass;
  std::uint32_t isStable;  // The master's.
  std::uint16_t lensPosition;
  std::uint8_t reserved82[2];
  std::uint32_t activityCode;
  std::uint8_t focusEstimator[28];
  std::uint32_t lensStateRest[2];
  std::uint32_t oisMeanPosition[2];
  std::uint32_t oisMode;
  std::uint16_t projectorPattern;  // Of the IR camera.
  std::uint8_t focusHistory[32];
  std::uint8_t reserved170[2];
  std::uint32_t distortionWord;
  std::uint16_t logicalPosition;
  std::uint8_t reserved178[2];
  std::uint32_t previousActivityCode;
  std::uint8_t oisStatistics[100];
  std::uint8_t apsStatistics[40];
  std::uint8_t motionStatistics[32];
  sCIspMetaDataSharedSifr sifr;
  std::uint8_t pairState;
  std::uint8_t sifrFrameType;
  std::uint16_t channel;
  std::uint32_t ispGainWide;
};
static_assert(sizeof(sHostSlaveCamera) == 404 && offsetof(sHostSlaveCamera, exposureTime) == 52);
static_assert(offsetof(sHostSlaveCamera, lensStateRest) == 116 && offsetof(sHostSlaveCamera, oisStatistics) == 184);

// The slaves that were captured together with this frame of a master camera.
struct sCIspMetaDataSharedSlaveCameras {
  static constexpr eCISPMetaDataField kIndex = kHostMetaSlaveCameras;

  sHostSlaveCamera records[3];
  std::uint32_t count;
};
