#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "camfirm/bases/WhiteBalanceParams.h"
#include "camfirm/drivers/Algorithm/3A/AWB/CAWBAFEFDAssist.h"
#include "camfirm/drivers/Algorithm/3A/AWB/Corrections.h"
#include "camfirm/drivers/Algorithm/3A/AWB/FrameStatistics.h"
#include "camfirm/drivers/Algorithm/3A/AWB/Tuning.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

class HostMetaData;
struct sAWBMetaData;
struct sCIspMetaDataSharedAWB;
struct sMetaData;
struct sSlaveCameraAWBParam;

// What the filter knows of one channel's sensor, for the other channels to match their white balance to it.
struct SensorConfigAWBParams {
  AWBCalibration ideal = {};
  AWBCalibration absolute = {};
  AWBCalibration bias = awb::kNeutralCalibration;
  AWBCalibration factors = awb::kNeutralCalibration;  // For the gains; the matching driver computes them.
  std::uint32_t fileId = 0;                           // Its low bits identify the sensor.
  std::uint32_t fileVersion = 0;
  sSlaveCameraColorConfig colour = awb::slaveCameraColorConfigDefault;
};

// The scene classifier's verdict for one frame.
struct sSceneDebugParam {
  std::uint32_t frameNumber;
  float confidence;
  float smallest;  // Of all classes' confidences.
  float largest;
  float secondConfidence;
};

struct sFlickerDetectionResult {
  eAWBFlickerDetectionStatus status;
  std::int32_t pair[2];  // 16.16
  std::int32_t valueC;   // 16.16
  std::uint32_t valueB;
  std::uint32_t valueF;  // 24.8
  std::uint32_t valueD;
};

// The working record of the histogram scheme's estimate.
struct sAWBInternalParams {
  std::uint16_t lux;
  bool enoughStatistics;  // In any frame so far.
  bool tooFewStatistics;  // In this frame.
  float daylightBlend;
  float mixedLighting;  // This and the next three are filtered over time.
  float tint;
  float faceWeight;
  awb::Point residual;
  awb::Point rawWhite;  // Before the corrections.
  awb::Point finalWhite;
};

// The white-balance algorithm of one camera channel. It turns a frame's statistics into a white point in the chroma
// plane (Chroma.h), and that into gains, a correlated colour temperature (CCT) and a colour-correction matrix (CCM).
//
// The first 16 frames after a reset follow the scene at once; from the 18th on the estimate is filtered. All calls
// come from the filter's task. InitialReset must come first, and then for each frame: SetFrameRoleByte, SetStats,
// SetFlashStateForHistAWB, SetFrameRateForHistAWB, Process, ProjectFlashWP if the flash fired, and GetMetaData.
//
// Setters copy their tables, which may lie in the host's memory. They cut a list that is too long, and ignore one
// that is too short to work with.
class CAWBAFE : public CObject {
 public:
  static constexpr std::uint32_t kSensors = 4;
  static constexpr std::uint32_t kMarkerUnset = 0xdeadbeef;
  using LuxLevels = CDualLEDsWhitePointProjector::LuxLevels;
  template <typename Entry>
  using List = std::span<const Entry>;

  CAWBAFE(const char* name, CObject* parent) : CObject(name, parent) {}
  using CObject::Info;
  int Info() const override;

  // Life cycle and the per-frame step: CAWBAFE.cpp.
  virtual void InitialReset(bool useTileHistogram);
  virtual void MinimalReset();  // At the start of a stream; the tuning stays.
  void Suspend(bool on);        // Freezes the gains for the room's light, and lets the manual settings take effect.
  bool IsSuspended() const { return suspended_; }
  virtual void SetFrameRoleByte(std::uint8_t) {}
  // The block holds `bytes` bytes, and must stay until the frame is done.
  void SetStats(const _FE_3A_Stats_Tq11* block, std::size_t bytes, const _FE_3A_Stats_Tq11* second);
  void SetFlashStateForHistAWB(bool flashOn, const LuxLevels& ambient);
  void SetFrameRateForHistAWB(std::uint16_t rate) { frameRate_ = rate; }  // Frames per second, 8.8.
  void SetFaceData(const sCIspFDProcDescr& description, const sCIspFDProcFaceDescr* faces);
  void SetSceneClassificationHint(bool snow, bool other, const sSceneDebugParam& scene);
  virtual void SetFlickerDetectionResult(const sFlickerDetectionResult& result);
  void UpdateMatchedWBGain(std::uint16_t red, std::uint16_t green, std::uint16_t blue) {
    appliedGains_ = {red, green, blue};
  }
  virtual void Process(const sMetaData& meta);
  virtual void ProjectFlashWP(float strength, float ratio, eFlashLEDType type, sPerModuleLEDCalibData calibration);
  // While a flash lights the scene, the white balance of the room's own light is kept. It is in effect again
  // afterwards.
  void SetLitByFlash(bool lit);
  bool IsLitByFlash() const { return room_.has_value(); }

  // Results: CAWBAFEMetaData.cpp. `host` may be null.
  virtual void GetMetaData(sAWBMetaData& record, sCIspMetaDataSharedAWB* host);
  static void GetHostMetaData4Reprocess(const sAWBMetaData& record, const HostMetaData& host);
  virtual void ProcessMatchSlaveAWB(std::uint64_t, SensorConfigAWBParams&, sSlaveCameraAWBParam&,
                                    sCIspMetaDataSharedAWB*) {}
  bool GetStability() const { return stable_; }
  awb::Rgb GetMeanColour() const;  // Of the last frame, linear. Black without statistics.
  std::uint32_t GetCurrentCCT() const { return cct_; }
  const awb::Gains& GetPreCCMGain() const { return gains_; }
  const awb::Gains& Get2ndGain() const { return secondGains_; }
  awb::Ccm GetCCM() const { return awb::RGBColorSpaceConversion(colourSpace_, ccm_); }
  // Matrices from raw colours to CIE XYZ, for two illuminants.
  void GetCalibrationMatrix(std::array<std::uint32_t, 2>& ccts, std::array<awb::Ccm, 2>& matrices) const;

  // Control and tuning: CAWBAFESettings.cpp.
  void PropertyWrite(std::uint32_t id, std::uint32_t value);
  std::uint32_t PropertyRead(std::uint32_t id);  // 0 if unknown.
  void SetScheme(eAWBScheme scheme);
  eAWBScheme GetScheme() const { return scheme_; }
  void SetRgbColorspace(eAWBColorspace space) { colourSpace_ = space; }
  eAWBColorspace GetRgbColorspace() const { return colourSpace_; }
  void SetManualCCT(const sCAWBManualCCT& manual);
  static void GetManualCCTRange(std::uint32_t* min, std::uint32_t* max);
  void SetManualWBGain(const sCAWBManualWBGain& manual);
  void SetManualColorCalGain(const sCAWBManualColorCalGain& manual);
  void SetManual2ndGain(const sCAWBManual2ndGain& manual);

  void SensorCalBiasSet(const AWBCalibration& ratios);
  void SensorCalBiasChannelSet(std::uint64_t channel, const AWBCalibration& ratios);
  void MultiSensorColorCalAbsSet(std::uint64_t channel, const AWBCalibration& ratios);
  void SensorCalIdealChannelSet(std::uint64_t channel, const AWBCalibration& ratios);
  void SetFileVersionUpdate(std::uint64_t channel, std::uint32_t id, std::uint32_t version);
  void SetSensorClockFreq(std::uint32_t frequency) { sensorClock_ = frequency; }
  void UpdateCSCConfig(const sFEStatCSCConfig& config) { plane_.Configure(config); }
  void UpdateColorHistConfig(const sFEStatColorHistConfig& config) { plane_.Configure(config); }

  void SetHistogramWeight(List<sCIspCmdVorteChAWBHistogramWeightEntry> entries);
  void SetProjectionPoint(List<awb::Vertex> points);
  void SetDaylightProjectionPoint(List<awb::Vertex> points);
  void SetSnowSceneProjectionPoint(List<awb::Vertex> points);
  void SetHistogramXToCCTLut(awb::CctTable entries);
  void SetPostTintParam(List<sCIspCmdVorteChAWBPostTintParamEntry> entries);
  void SetSkinToWhiteLut(List<sCIspCmdVorteChAWBSkinToWhiteLUTEntry> entries);
  void SetLowLightWPBlending(const sTuningCurvePoint& curve);
  void SetCCMStrengthTuningTable(const sTuningCurvePoint& curve);
  void SetTemporalCoherenceFilter(bool on);
  void SetCCMDesatForSkinEnable(bool on, std::uint16_t strength);
  void SetCCM2DCoefficient(const AWBMatrixBases& bases) { tuning_.ccmBases = bases; }
  void SetCCMLuxClip(std::uint16_t lux) { tuning_.ccmLuxClip = lux; }
  void SetCCMDesatThreshold(const std::array<std::uint16_t, 3>& values) { tuning_.ccmDesaturation = values; }
  void SetMixLightingXLoc(const std::array<std::uint16_t, 3>& values) { tuning_.mixLightingX = values; }
  void SetMixLightingCCM(const std::array<std::int16_t, 9>& values) { tuning_.mixLightingCcm = values; }
  void SetTileStatsYThreshold(const std::array<std::uint16_t, 2>& values) { tuning_.tileLumaRange = values; }
  void SetRatioSpace2ndGainThreshold(const std::array<std::uint16_t, 2>& values) { tuning_.residualWindow = values; }
  void SetPFMixThreshold(const std::array<std::uint16_t, 2>& values) { tuning_.pixelFilterMix = values; }
  void SetHistogramTrimFilterV(const std::array<std::uint16_t, 13>& values) { tuning_.trimFilterV = values; }
  void SetHistogramTrimFilterH(const std::array<std::uint16_t, 3>& values) { tuning_.trimFilterH = values; }
  void SetHistogramTrimScaleProfile(const std::array<std::uint16_t, awb::kSide>& values) { tuning_.trimScale = values; }
  void SetFDAWBEnable(bool on) { tuning_.faces = on; }
  void SetSpatialCCMEnable(bool on) { tuning_.spatialCcm = on; }
  void SetFlickerAWBEnable(bool on) { tuning_.photometer = on; }
  void SetUnlockWPEnable(bool on) { tuning_.unlockWhitePoint = on; }
  void SetFlashProjectionConfig(const sCIspCmdVorteChAWBFlashProjectionConfigSetEntry& entry) {
    tuning_.flash.Load(entry);
  }
  virtual void SetSlaveCameraColorMatchingModel(const awb::MatchingModel&) {}
  virtual void SetSlaveCameraColorConfig(const sSlaveCameraColorConfig&) {}

 protected:
  static constexpr std::uint16_t kStartUpFrames = 16;
  static constexpr std::uint16_t kSettledFrame = 18;
  static constexpr std::uint32_t kNewFrameWeight = 10;  // In the histogram, out of TemporalLength.
  static constexpr std::uint32_t kDefaultCct = 4000;
  static constexpr awb::Gains kDefaultGains = {7611, 4096, 9183};  // For that CCT.
  static constexpr awb::Ccm kDefaultCcm = {6876, -2423, -357, -1144, 6600, -1361, 189, -3088, 6996};
  static constexpr awb::Point kCentre = {15.5f, 15.5f};

  // In which the generations' estimates differ.
  struct EstimateRules {
    bool correctsFewStatistics;  // Correct even a white point that was only held.
    bool tintsAtFlashChange;
  };

  bool StartingUp() const { return frameCounter_ <= kStartUpFrames; }
  // The estimate may be filtered with that of the frame before.
  bool Steady() const { return frameCounter_ == kSettledFrame && !flashChanged_ && !seeded_; }
  std::uint16_t SceneLux() const { return lux_[0]; }
  std::uint32_t CctAt(awb::Point white) const { return awb::GetCCTFromColorRatio(white.x, tuning_.Illuminants()); }
  awb::Polygon PolygonAt(const awb::Polygons& polygons, int lux) const {
    return awb::PolygonAt(polygons, tuning_.nodes, lux);
  }

  bool* Property(std::uint32_t id);  // Null if unknown.

  // The steps of Process: CAWBAFE.cpp.
  bool FrameBegin(const sMetaData& meta);  // False if the result is held.
  bool SeedTake(const sMetaData& meta);
  void LightLevelsTake(const sMetaData& meta, bool replayed);
  void SchemeRun(const sMetaData& meta);
  void FrameEnd();
  static awb::Ccm InterpCCMfromBases(awb::Point white, std::uint32_t lux, const sTuningCurvePoint& strength,
                                     const AWBMatrixBases& bases, float desaturation = 1);
  void LowLightDesaturate(const sMetaData& meta);
  void calculateRGBFromCCT(std::uint32_t cct);
  awb::Ccm GetRawRGBtoXYZCCM(std::uint32_t cct) const;
  void FlickerValuesTake(const sFlickerDetectionResult& result);

  // The chroma histogram: CAWBAFEHistogram.cpp.
  awb::Point GetBinIndices(const awb::Rgb& colour, eAWBStatState state) const;
  virtual void ComputeAWBChromaHistogram(std::uint16_t lux, std::uint16_t gain);
  virtual std::uint32_t ComputeChromaHistfromTile();  // Returns the pixels that lie within the weight map.
  float ComputePixelFilterBlendingFactor() const;
  void TrimHistogram(const awb::Histogram& histogram, std::uint16_t lux);
  void ActiveMapSelect(std::uint16_t lux);
  void ActiveMapBlend(int lower, std::uint32_t share);
  bool HistogramBuild();  // True if it remains to be filtered over time.
  std::uint32_t TilesAdd(float bias);
  std::uint32_t TemporalLength(std::uint16_t gain) const;
  void FlickerFilter();
  void ComputeSkinColor_fdProbApproach(awb::Histogram& histogram);

  // The histogram scheme's white point: CAWBAFEWhitePoint.cpp.
  virtual bool ComputeAWBGains(std::uint16_t lux, std::uint16_t gain);  // True if the white point stays.
  virtual void ComputeAWBGainsCore(const awb::Histogram& histogram, const awb::Polygons& points,
                                   sAWBInternalParams& params);
  std::uint16_t ComputeAmbientLuxLevel(std::uint16_t lux) const;
  awb::Projection ComputeProjection(std::uint16_t lux, awb::Point white, const awb::Polygons& points) const {
    return awb::Project(PolygonAt(points, lux), white);
  }
  void ComputeChannelGainsfromHistWP();
  awb::Polygons DaylightBlend(float share) const;
  bool WhitePointUpdate(std::uint16_t lux, std::uint16_t gain, awb::Polygons& points);
  bool TargetLimit();
  void Estimate(const awb::Histogram& histogram, const awb::Polygons& points, sAWBInternalParams& params,
                EstimateRules rules);
  std::uint64_t RawEstimate(const awb::Polygons& points, sAWBInternalParams& params);
  void ComputePriorCCMResidualTileGains(std::uint64_t count, awb::Point& residual);
  void FaceBlend(sAWBInternalParams& params);

  // The other schemes, and what is measured beside them: CAWBAFESchemes.cpp.
  void ProcessScheme2dHist(std::uint16_t lux, std::uint16_t gain);
  void ProcessSchemeGrayworld();
  void ProcessSchemeTapToWB();
  void ProcessSchemeManualWB();
  void ComputeAWBGainsGrayworld();
  void ComputeAWBGainsGrayworld(std::uint32_t windowX, std::uint32_t windowY);  // In 1/256 of the grid.
  bool ComputeNeutralTargetAWB();
  void ApplyManualWBGains();
  void ComputeAWBGainsfromCCT();
  void WhitePointSet(awb::Point white);
  void ProcessRawHistogram();
  void EstimateCurrentSceneLuxLevel(const sMetaData& meta);
  void calculateSkinOnlyWBGain(std::uint16_t lux);

  // CAWBAFEMetaData.cpp
  void HostReport(const sAWBMetaData& record, sCIspMetaDataSharedAWB& host) const;
  void HostFacesReport(const sAWBMetaData& record, sCIspMetaDataSharedAWB& host) const;

  // Settings.
  awb::Tuning tuning_;
  awb::ChromaPlane plane_;
  eAWBScheme scheme_ = AWB_SCHEME_GRAYWORLD;
  bool hostSetScheme_ = false;
  eAWBColorspace colourSpace_ = AWB_COLORSPACE_SRGB;
  bool useTileHistogram_ = false;
  bool hold_ = false;
  bool suspended_ = false;
  std::uint32_t sensorClock_ = 0;
  AWBCalibration calibration_ = {};  // Factors for the gains.
  struct Sensor {
    AWBCalibration calibration = awb::kNeutralCalibration;
    AWBCalibration absolute = {};
    AWBCalibration ideal = {};
    std::uint32_t fileId = 0;
    std::uint32_t fileVersion = 0;
  };
  std::array<Sensor, kSensors> sensors_;  // By channel.
  struct Manual {
    enum { kApplied, kCct, kGains } source = kApplied;  // `appliedGains_`, or what the lock holds.
    std::uint32_t cct = kDefaultCct;
    std::array<std::uint16_t, 3> gains = {};
    std::uint32_t cctMarker = kMarkerUnset;  // The host's tags.
    std::uint32_t gainMarker = kMarkerUnset;
    bool calibrated = false;  // `calibrationGains` replace the module's calibration.
    awb::CalibrationGains calibrationGains;
    bool secondGainsOn = false;
    awb::Gains secondGains = awb::kUnityGains;
  } manual_;

  // The frame.
  awb::FrameStatistics statistics_;
  struct Frame {
    std::uint32_t number = 0;
    std::uint32_t word = 0;  // Its low bits and its flash state, for the record.
    std::uint8_t channel = 0;
  } frame_;
  std::uint16_t frameRate_ = 0;
  std::uint16_t frameCounter_ = 0;  // Stops at kSettledFrame.
  bool seeded_ = false;             // This frame starts from another camera's white point.
  bool flashOn_ = false;
  bool flashChanged_ = false;
  bool flashFrame_ = false;    // The flash's white is reported beside the gains, not mixed into them.
  LuxLevels ambientLux_ = {};  // Before the flash.
  LuxLevels lux_ = {};
  std::uint16_t previousLux_ = 0;
  std::uint64_t firstExposure_ = 0;
  std::uint32_t digitalGain_ = 0;  // 8.8; high in low light.
  std::uint32_t brightness_ = 0;

  // Hints about the scene.
  bool snow_ = false;
  std::array<std::uint16_t, 32> sceneHints_ = {};  // The frame number's low byte, above the confidence in 1/256.
  std::uint16_t sceneHintIndex_ = 0;
  struct Flicker {
    static constexpr int kDaylightMax = 64;
    void Count(int step) { daylight = Clamp(daylight + step, 0, kDaylightMax); }

    eAWBFlickerDetectionStatus status = AWB_FLICKER_UNKNOWN;
    std::array<float, 3> values = {};
    enum { kUndecided, kArtificial, kDaylight } state = kUndecided;
    int daylight = 0;  // The evidence so far.
  } flicker_;
  fdAWBMetaData faces_;
  CAWBAFEFDAssist faceAssist_;
  CDualLEDsWhitePointProjector projector_;

  // The estimate.
  awb::Histogram current_;  // This frame's; after TrimHistogram the trimmed one.
  awb::Histogram filtered_;
  awb::WeightMap activeMap_;
  float pixelFilterBlend_ = 1;  // The main pixel filter's share.
  awb::TemporalCoherence coherence_;
  sAWBInternalParams estimate_ = {};
  awb::Point target_;  // This frame's estimate.
  awb::Point white_;   // The white point in effect.
  struct Room {
    awb::Histogram filtered;
    sAWBInternalParams estimate;
    awb::Point white;
    awb::Gains gains;
  };
  std::optional<Room> room_;
  static constexpr std::uint32_t kLuxTilesMax = 512;
  std::array<std::uint32_t, kLuxTilesMax> tileLevels_;

  // Results.
  bool stable_ = false;
  awb::RelativeGains relativeGains_;
  awb::Gains gains_ = {};
  awb::Gains calibratedGains_ = {};
  awb::CalibrationGains calibrationGains_;
  std::array<std::uint16_t, 3> appliedGains_ = {};  // What the manual scheme keeps. A follower's are its leader's.
  awb::Gains secondGains_ = {};
  awb::Gains greyWorldGains_ = {};
  awb::Gains skinGains_ = {};
  float skinWeight_ = 0;
  awb::Gains flashGains_ = {};
  float flashMix_ = 0;
  std::uint32_t cct_ = 0;
  std::uint16_t reportedCct_ = 0;
  std::array<std::uint16_t, 3> cctColour_ = {};
  awb::Ccm ccm_ = {};  // Into sRGB.
  float lowLightDesaturation_ = 1;
  float skinDesaturation_ = 1;
  std::array<std::uint32_t, 4> rawMeans_ = {};  // 8.8
};
