#pragma once

#include <cstdint>

#include "camfirm/bases/GeneralProcess.h"
#include "camfirm/bases/ProjectorRecords.h"
#include "camfirm/bases/sAEMetaData.h"
#include "camfirm/bases/sAFMetaData.h"
#include "camfirm/bases/sAWBMetaData.h"
#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"
#include "camfirm/protocol/CameraChannels.h"

class CBuffer;
namespace PDAF::ISP {
struct PDP;
}

// How a frame's raw pixels are stored, and where they came from.
struct sRawPixelInfo {
  static constexpr std::uint8_t kOriginMemory = 1;
  static constexpr std::uint8_t kOriginReprocess = 5;
  static constexpr std::uint8_t kOriginHostSingle = 6;

  std::uint8_t firstPixel;        // The Bayer order as the hardware encodes it.
  std::uint8_t frameOrigin;       // An eStreamingMode.
  std::uint8_t pixelFormat;       // An eFEPixelFormat.
  std::uint8_t sensorFirstPixel;  // The same in the sensor's own numbers.
  std::uint8_t packing;           // An eFEPixelPackType.
  std::uint8_t compandType;       // How the values are compressed; 0 if they are linear.
  std::uint8_t startMemoryInput;  // The statistics unit starts to read a frame from memory itself.
  std::uint8_t compressed;

  // Returns true for a raw frame that the host handed back.
  bool FromHost() const { return frameOrigin == kOriginReprocess || frameOrigin == kOriginHostSingle; }
};

// The values of the three phase words below. Outside a sequence they are PHASE_FINISHED.
enum eFlashPhase : std::uint32_t {
  PHASE_PREFLASH_DONE = 0,
  PHASE_FINISHED = 1,
  PHASE_PREFLASH1 = 2,
  PHASE_PREFLASH1_MEASURED = 3,
  PHASE_PREFLASH2 = 4,
  PHASE_PREFLASH2_MEASURED = 5,
  PHASE_MAIN_FLASH = 6,
};

// The progress of a flash sequence.
struct sFlashMetaData {
  std::uint32_t preflashStrength;  // 8.8
  std::uint16_t flashGain;         // 8.8
  std::uint16_t frameCount;        // The flash frames so far.
  std::uint32_t aeResult[2];       // The `result` of sAEFlashParams.
  std::uint32_t aePhase;           // How far exposure is, as an eFlashPhase.
  std::uint32_t awbPhase;          // The same of white balance.
  std::uint32_t strobePhase;       // The same of the flash.
  std::uint8_t preflashActive;     // The preflash is lit.
  std::uint8_t option;             // The host asked for a flash of several cameras.
  float intensity;                 // Of the light, from 0 to 1.
  float warmShare;                 // The warm LED's share of the current.
  std::uint32_t ledType;           // An eFlashLEDType.
  sPerModuleLEDCalibData ledCalibration;
  std::uint32_t commandValue;  // What came with the host's request.
  std::uint32_t cancelled;     // How many flashes have ended before their time, some of them without a frame.
};

// Black levels of the four colour channels as the sensor measured them, on a 16-bit scale.
struct sBlackLevels {
  std::int32_t average[4];        // Over the last frames.
  std::int32_t averageSecond[4];  // The same of the second exposure.
  std::int32_t current[4];        // In this frame.
  std::int32_t currentSecond[4];  // The same of the second exposure.
};

// A curve that linearises an HDR sensor's output.
struct sLinearisationCurve {
  static constexpr std::uint32_t kPoints = 257;

  std::uint32_t lut[kPoints];
  std::uint16_t level;  // The black level of the first curve, or the first white level of the second.
  std::uint16_t unityGain;
  std::int16_t gain;  // 8.8
};

// The region that the sensor reads out for split phase detection.
struct sSplitPdFrameInfo {
  std::uint8_t enabled;
  sBTRect roi;
  std::int32_t offsetX;
  std::int32_t offsetY;
  std::uint16_t pixelFormat;  // 2 is 12 bits, any other value 10.
  std::uint16_t stride;
  std::uint32_t flags;
  std::uint8_t dataType;
  std::uint8_t virtualChannel;
};

// What the lens controller reports about the stabiliser during the frame.
struct sOisReport {
  std::uint32_t mode;  // 0 if there is no report.
  std::uint32_t statusA;
  std::uint32_t statusB;
  std::uint32_t boost;
  std::uint16_t meanCoilCurrent;
  std::uint32_t meanJitter[2];
  std::uint32_t gravityOffset[2];
  std::uint32_t meanPosition[2];  // 24.8
};

// How the second, short exposure restores clipped highlights, and the thumbnail from which that is judged.
struct sHighlightRecovery {
  float gains[3];       // Red, green, blue.
  float exposureRatio;  // The main exposure over the second one.
  float aeFactor;       // How much of that ratio exposure control wants used.
  float blend;
  std::uint16_t sourceWidth;
  std::uint16_t sourceHeight;
  std::uint16_t thumbnailWidth;
  std::uint16_t thumbnailHeight;
  std::uint32_t downScaleX;
  std::uint32_t downScaleY;
  std::uint16_t clipLevel;
  float clipGain;
  std::uint16_t pedestal;   // The black level, on a 16-bit scale.
  float pedestalGain;       // Stretches what is above the pedestal to the full scale.
  std::uint16_t gainLimit;  // Of `hrGain`; 4.12.
};

// The optics of the frame's lens. Positions and lengths are pixels of the sensor unless noted.
struct sLensCalibrationReport {
  float opticalCentre[2];  // These two are the calibrated ones.
  float distortionCentre[2];
  float movedDistortionCentre[2];  // Where the lens has taken it.
  float postureShift[2];           // How far gravity has pulled the lens.
  float focalLength;
  std::int32_t imageDistance;  // From the lens, in mm * 256000; 0 if it is unknown.
  float focalScale;            // The host's corrections, and their name.
  float principalOffset[2];
  std::uint16_t correctionId;
  float gravity[3];  // g.
};

// The sensor's timing when the stream was prepared. Sizes are in lines.
struct sSensorTiming {
  std::uint32_t pixelClock;  // Hz
  std::uint32_t modeFrameSize;
  std::uint32_t minBracketFrameSize;
  std::uint32_t sifrHeightOffset;
};

// How much of its pipe each slave of a camera group is to run. The master's frames carry it.
struct sSlaveModes {
  struct Entry {
    std::uint16_t channel;
    std::uint32_t mode;
  };

  std::uint8_t present;
  std::uint8_t enqueue;  // The frame history stores the frames of slaves too.
  std::uint16_t count;
  Entry entries[4];
};

// Where a camera of the rear pair should focus, as the pair derives it from the other camera. Distances are in
// centimetres and positions in millimetres, with 8 fractional bits.
struct sPairFocusHint {
  std::uint32_t objectDistance;
  std::int32_t focusPosition;
  std::int32_t upperBound;
  std::int32_t lowerBound;
  std::uint32_t inverseDistance;  // 2^24 over the distance in centimetres.
  std::int32_t minPosition;       // The actuator's range.
  std::int32_t maxPosition;
};

// A map of the phase shifts over the picture, from which phase detection works if a block has made one.
struct sShiftMapReport {
  std::uint8_t valid;
  std::uint16_t stride;  // bytes
  std::uint16_t columns, rows;
  std::int16_t zeroValue;  // of a sample in focus
  std::uint16_t scale;     // in 1/32768
  sBTRect window;          // of the sensor
};

// The record that travels with every frame (pool "ICMeta"). Capture builds it from defaults for the first frame and
// copies it from frame to frame afterwards, so a field keeps its value until it is written. The host never sees it.
// Gains are 8.8 fixed point unless noted.
struct sMetaData {
  static constexpr std::uint32_t kUnityShadingGain = 0x2000;
  static constexpr std::uint32_t kSyncTagMask = 0x00ffffff;
  static constexpr std::uint32_t kSyncTagValid = 0x80000000;
  static constexpr std::uint32_t kEventOisCommand = 8;  // A bit of `eventFlags`.
  static constexpr std::uint32_t kScalers = 3;
  static constexpr std::uint32_t kFrameTypeNone = 1;  // A `frameType`: no statistics and no preview.
  static constexpr std::uint32_t kOutputBoth = 3;     // Values of `outputMode`.
  static constexpr std::uint32_t kOutputAuxDecimated = 4;
  static constexpr std::uint32_t kSifrFrame = 1;  // A `sifrFrameType`: the still shows the second exposure.

  static std::uint32_t ChannelsIn(std::uint32_t syncWord) { return syncWord >> 24 & 0xf; }
  std::uint32_t SyncTag() const { return syncTag & kSyncTagMask; }
  std::uint32_t ChannelsInSync() const { return ChannelsIn(syncTag); }
  std::uint32_t SyncWordWith(std::uint32_t channels) const {
    return (syncTag & ~(0xfu << 24)) | (channels & 0xf) << 24;
  }
  bool IsFromIRCamera() const { return chIndex == kInfraredChannel; }
  // The word by which the host tells from which frame a tone curve was computed.
  std::uint16_t ToneReport() const {
    const std::uint32_t flags =
        (ae.bktValid & 1) | (ae.bktIndex & 7) << 1 | (flashActive & 1) << 4 | (flash.frameCount & 7) << 5;
    return static_cast<std::uint16_t>(flags << 8 | (frameNumber & 0xff));
  }
  bool HasDots() const { return ae.strobe.type >= 4; }  // The projector's patterns follow the flood illuminator.

  // Identity and timing.
  std::uint32_t marker;       // 0 until capture has filled the record.
  std::uint32_t frameNumber;  // Counts from 0 with the stream.
  std::uint64_t timestamp;    // The start of the frame plus one period, in ticks of the ISP's time code.
  std::uint32_t readoutTime;  // Microseconds.
  std::uint16_t frameRate;    // Frames per second, 8.8.
  std::uint8_t chIndex;       // The camera's channel.
  std::uint8_t frameValid;
  std::uint8_t startingUp;    // One of the stream's first frames.
  std::uint32_t sensorId;     // It also selects the tuning parameters.
  std::uint16_t configIndex;  // The sensor configuration. It selects among the tuning parameters.
  std::uint32_t sensorConfigMode;
  std::uint32_t sensorCharacterization[6];  // The parameters of the sensor's noise.
  std::int16_t sensorTemperature;           // Degrees Celsius.
  sSensorTiming sensorTiming;
  std::uint32_t engineSourceMode;  // The data source from which the ISP engine reads the frame.
  std::uint32_t frameType;         // An eImageCaptureType.
  std::uint32_t statsDataSource;   // The one from which the statistics unit reads it.
  sRawPixelInfo rawPixelInfo;
  std::uint8_t binningH;
  std::uint8_t binningV;
  std::uint16_t binningMode;
  std::uint32_t eventFlags;      // See `kEventOisCommand`.
  std::uint32_t noGelThreshold;  // Micrometres.

  // The results of the three control loops.
  sAEMetaData ae;    // The settings in effect for this frame.
  sAFMetaData af;    // The move in effect for this frame.
  sAWBMetaData awb;  // The latest result.

  // Camera pairs. A camera on its own has `statMS` and `prevMS` set.
  std::uint8_t statMS;           // This camera's statistics drive the control loops.
  std::uint8_t prevMS;           // This camera delivers the preview.
  std::uint32_t syncTag;         // Bits 0-23 count frames, bits 24-27 are the channels in sync, bit 31 marks it valid.
  std::uint8_t syncTagOverride;  // Another tag replaces `syncTag` when the frame goes out.
  std::uint8_t syncSolo;         // No other frame is waited for in the flow. All stills have it, also those of a pair.
  std::uint8_t masterChannel;    // The camera that the group follows.
  std::uint8_t channelsPresent;  // A bit for each channel of the pair that has begun a frame.
  std::uint8_t roleChangeMark;   // This camera has just become its group's master, or ceased to be.
  std::uint8_t noOrdering;       // The frame doesn't wait until its group's frames can leave in order.
  std::uint8_t skipDepth;        // The depth engine leaves this frame out.
  std::uint8_t syncWait;         // Algorithm control holds the frame back until `syncWaitDone` is set.
  std::uint8_t syncWaitDone;
  sSlaveModes slaveModes;
  std::uint16_t masterLux;  // In a frame of the IR camera: what its group's master has measured.
  sBTRect visionRect;       // What the group shows, in the sensor's pixels; x and y are signed.
  sPairFocusHint pairFocus;
  std::uint16_t msOffset[2];  // Reported to the host while cameras work as a pair.
  float fovRatios[4];         // Ratios between the fields of view of the two cameras.

  // Passes and steps of processing.
  std::uint32_t processingScope;    // The eDataSource at which a frame from the host enters the pipe, or 0.
  std::uint32_t passStepModes;      // Bits 0-3 passes, 4-7 pass index, 8-11 input kind, 12-15 mode, 16-18 flags.
  std::uint16_t stepWord;           // Bits 0-3 steps, 4-7 step index, 8-11 eMultiStepMode.
  std::uint64_t algoArrivalTime;    // When algorithm control received the frame, in ticks of the ISP's time code.
  std::uint8_t decimationReady[3];  // The frame is due for odometry, object detection, the blur measure.
  float decimationStep;            // How far the frame moves the duty cycles on, which pass at the rate of their group.
  std::uint32_t genHue;            // The hue map for highlight recovery must be made first.
  std::uint32_t pyramidWord;       // 1 if the auxiliary scaler makes an image pyramid.
  std::uint8_t pyramidFromMaster;  // A slave's frame gets a pyramid if its master's frames do.
  std::uint8_t pyramidBitDepth;
  std::uint32_t outputMode;  // 0 scalers, 1 none, 2 colour processing, 3 both, 4 auxiliary output decimated.
  std::uint8_t rawOutputOnFirstPass;
  std::uint32_t yccMode;  // What `outputMode` is without a decimated output.

  // Kinds of frame.
  std::uint8_t takesReference;   // The still is one of several of a bracketed capture: it gets the tone mapping and
                                 // colours of the reference frame, and the third set of quality settings.
  std::uint8_t quadraFullRes;    // The frame is read without binning, from a sensor with four pixels under each colour.
  std::uint8_t bracketNotFirst;  // A later frame of a bracket.
  std::uint8_t hrActive;         // Highlight recovery uses the second exposure.
  std::uint8_t hrStepRequest;    // The second stream of data takes a step of its own.
  sHighlightRecovery highlight;
  std::uint8_t sideData;          // The frame has a second stream of data.
  std::uint8_t secondRaw;         // The second exposure has a buffer of its own.
  std::uint32_t sifrFrameType;    // See `kSifrFrame`.
  std::uint8_t captureFrameType;  // Which exposures a still is to show, as an eCIspCaptureFrameType.
  sSplitPdFrameInfo splitPd;
  std::uint8_t reprocessed;   // The host has handed the frame back.
  std::uint8_t replayStatus;  // IC_PROPERTY_REPLAY_STATUS at a replayed frame.
  std::uint32_t replayIndex;

  // A frame of a general-process session.
  sGeneralProcessBuffers generalProcess;
  sRecordedSettings recorded;

  // Flash and projector.
  sFlashMetaData flash;
  std::uint8_t flashActive;        // The frame is the one that the main flash lit.
  std::uint8_t flashSecondOutput;  // The frame history sends the flash frame for the second time.
  std::uint8_t projectorActive;    // The projector shows dots.
  std::uint8_t projectorFault;     // An overcurrent was reported.
  std::uint32_t projectorMode;     // 0 or 0x1000 for a frame without dots.
  std::uint32_t projectorSubMode;
  std::uint32_t projectorProbeMode;
  float projectorTemperature;        // Degrees Celsius.
  std::uint32_t floodExposureLimit;  // The length of the flood illuminator's pulse in microseconds; 0 without one.
  std::uint8_t irTrace;              // The exposure updates are logged.
  std::uint32_t tarvekSignal;        // The last one from the proximity radar, which guards the projector.
  std::uint32_t tarvekState;         // What the radar's supervision has made of it.

  // Levels and gains beside those of `ae`.
  std::uint16_t blackLevel;  // The pedestal, on a 16-bit scale.
  sBlackLevels blackLevelPerChannel;
  std::uint32_t rawPedestal;    // The same in the sensor's own values.
  std::uint16_t postGain;       // The inverse black-level gain as the statistics set-up rewrites it.
  std::uint16_t blcRangeGain;   // Expands the range above the measured black level.
  std::uint32_t gainWord4;      // The fourth factor of the total gain, beside the three of `ae`; 8.8.
  std::uint16_t exposureGainA;  // Scales the levels in the noise models; 8.8.
  std::uint16_t exposureGainB;  // Scales the colour conversion of the statistics; 8.8.
  std::uint16_t gainCapMin;     // The focus filters follow the total gain at least up to this one; 8.8.
  std::uint16_t hrGain;         // 4.12
  std::uint16_t hdrRatio;       // Between the exposures of an HDR sensor; 8.8.
  std::uint8_t slinEnable;      // `slin` linearises the sensor's output.
  std::uint8_t statsUseSlin;    // The statistics take the black level off with the linearisation curve.
  sLinearisationCurve slin;
  sLinearisationCurve slinSecond;
  std::uint32_t slinWhiteLevel;

  // Colour and shading.
  std::uint16_t wbGains[4];       // Red, green, green, blue; 4.12.
  std::uint8_t useAltAwbGains;    // The picture gets the calibrated gains of `awb`, not `wbGains`.
  std::uint8_t awbReflowRequest;  // This and the next are what the host wants of a bracket's frame.
  std::uint8_t awbReflowMerge;
  std::uint8_t awbMatched;  // `awb` has been matched to another camera's white balance.
  float awbSeedX;           // The matched white point, from which this camera goes on when `statMSChanged` is set.
  float awbSeedY;
  float awbSeedDaylight;
  std::uint32_t shadingGain;  // The scale of the statistics' sums; 3.13 like the next two, and never 0.
  std::uint32_t wbGainScale;
  std::uint32_t lscGainSaved;
  std::uint32_t lscOutput;  // 1 sends the shading record on to the statistics.
  CBuffer* lscBuffer;

  // Geometry, from the sensor to the outputs.
  std::uint32_t frameWidth;
  std::uint32_t frameHeight;
  sBTRect imageDataRegion;
  std::int32_t rawOriginX;  // Where the read-out starts on the sensor's array.
  std::int32_t rawOriginY;
  sRect16 zoomCrop;    // What the sensor interface keeps of the read-out window.
  sBTRect activeRect;  // The read-out window.
  sBTRect inputRect;   // The part of it that the back end processes for a preview, relative to its corner.
  sBTRect captureCrop;
  sBTRect fsclCrop;              // The input of the front-end scaler.
  sRectSize fsclOutSize;         // Its output.
  sBTRect scalerCrop[kScalers];  // What each output shows.
  sBTRect outRect[kScalers];     // The picture's place in each output.
  sRectSize outSize[kScalers];
  sBTRect outOffsetRect[kScalers];
  std::uint8_t out0SizeOverride;
  std::uint8_t previewScaler;  // The window that is displayed: scaler 0, scaler 1, or else the video crop.
  sBTRect yccCropVideo;
  sBTRect yccCropStill;
  sBTRect fdRect;  // What face detection sees.
  sRectSize fdRequestSize;
  std::uint8_t fdRequestValid;
  sBTRect cameraControlRoi;    // Thousandths of the frame.
  std::uint16_t zoomScale[2];  // The zoom of each back-end scaler; 1024 is 1.0.
  std::uint32_t zoomSequence;  // The zoom whose crops the frame has.
  std::uint8_t cascadeSub;     // A warped preview keeps the size of the back end's input.
  std::uint8_t unscaledInput;
  std::uint32_t compressedHeight;  // Lines times 256; 0 if the raw frame is not compressed.
  std::uint8_t validRegion;        // The crop that the host is told ends where `activeRect` does.
  std::uint8_t visionResizeRequest;
  sLensCalibrationReport lensCal;

  // Lens, phase detection and defects.
  std::uint8_t lensControlState;
  std::int32_t lensPosX256;  // How far the stabiliser has moved the lens; 24.8.
  std::int32_t lensPosY256;
  sOisReport ois;
  float objectDistance;
  SemaphoreId afMetaDataDone;  // Signalled when the host's focus metadata is complete; 0 if nobody waits.
  const PDAF::ISP::PDP* pdpParams;
  sBTRect pdpWindow[2];
  sBTRect pdcWindowA[2];
  sBTRect pdcWindowB[2];
  std::uint32_t pdcWindowFlag;  // The phase pixels are compared vertically.
  std::uint8_t pdRateMode;      // Their output keeps the rate of kFocusPixels, not of kSecondFocusPixels.
  sShiftMapReport shiftMap;
  CBuffer* recordedDpcBuffer;  // The defect settings that were recorded with a replayed frame.
  std::uint8_t recordedDpcValid;

  // Statistics.
  std::uint8_t frontEndStatistics;  // They are gathered while the frame is read, and not later from memory.
  std::uint8_t afStatsHold;         // The focus filters and windows stay as they are.
  std::uint8_t afStatsHoldAux;
  std::uint8_t afClipConfigMode;  // 1 takes the focus filters' clips from the tuning, unless the next is set.
  std::uint8_t afClipFromConfigOff;
  std::uint8_t afClipInstance1;    // The second statistics instance clips its default focus filters.
  std::uint8_t afFaceCheckEnable;  // Focus ignores faces outside the dense focus tiles.
  std::uint8_t denseGridFaceRoi;   // The dense focus tiles cover a face.
  std::uint8_t statMSChanged;      // This camera has just become the one whose statistics drive white balance.
  std::uint8_t statsTwoPass;       // The statistics unit sees the frame twice, at frameWidth x frameHeight.

  // Noise filters.
  std::uint32_t tfControl;  // 1 switches the temporal filter on; 2 and 3 leave it as it is.
  std::uint32_t ctfMode;

  // Tone mapping.
  CBuffer* frameToneCurveBuffer;  // The curve that the host gave with the frame, or null.
  std::uint32_t ltmProcModeOut;   // The tone-mapping mode that was chosen for the frame.
  std::uint8_t ltmDisable;
  std::uint8_t ltmReset;  // The hardware's grid has to be set again.
  std::uint16_t ltmReportValue;
  float luxRatio;  // The HDR factor of the newest result.
  CBuffer* ltmBuffer;
  // How algorithm control has scaled the statistics of local tone mapping.
  float ltmReferenceGain;      // The ISP gain that the next grid is to be computed for.
  float ltmGainRatio;          // The frame's ISP gain over that, at least 1; the thumbnails' gain.
  float ltmHistogramScale;     // Of the local histograms.
  std::uint8_t ltmStaticClut;  // The colour table comes from the sensor's tuning.
  std::uint8_t ltmStill;       // The tone-mapping statistics are a still's.

  // Face detection and depth; written by algorithm control.
  std::uint32_t fdMapInfo[7];  // Where each map for the detector begins in their buffer, in bytes.
  std::uint32_t fdPreMapSize;  // All the maps, in bytes.
  std::uint16_t fdInputSize[2];
  std::uint16_t fdOutputSize[2];
  std::uint16_t fdMapDims[2];
  std::uint16_t fdConfigId;
  sRect16 pdeCrop;
  sRect16 pdeSourceRect;
  std::uint8_t pdeGdcTables[2][1024];
  float pdeMaxGdcStrength;
  std::uint32_t pdeGdcMode;
};
