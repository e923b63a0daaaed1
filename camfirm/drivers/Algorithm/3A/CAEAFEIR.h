#pragma once

#include "camfirm/bases/ProjectorRecords.h"
#include "camfirm/drivers/Algorithm/3A/CAEAFE.h"

// The exposure modes of the IR camera, which its filter keeps in `target.aeMode`.
enum eAEIRMode : std::uint32_t {
  AE_IR_NORMAL = AE_MODE_NORMAL,  // The flood illuminator comes on when the gain runs out.
  AE_IR_IDLE = 2,                 // No illuminator.
  AE_IR_FACE = 3,                 // The flood illuminator, metered on the face.
  AE_IR_HOLD = 4,                 // No illuminator, but the exposure stays ready for it.
  AE_IR_REPEAT = 5,               // Capture cycles through a pattern of illuminators.
  AE_IR_COACHING = 6,             // As AE_IR_FACE, with a projector frame before each flood frame.
  AE_IR_COACHING_FIRST = 7,
  AE_IR_LOCKED = 8,  // As AE_IR_FACE, but only the gain changes.
};

enum eVUKFaceDetectionStatus : std::uint32_t { VUK_FACE_SEARCHING = 1, VUK_FACE_FOUND = 2 };

struct sAEIRMiscParam {
  enum eKind : std::uint32_t { kVUKMode, kFaceStatus, kThrottled };

  eKind kind;
  std::uint32_t value;
  std::uint32_t extra = 0;
};

// The last frame's measurements and the decision for the next. Times are in microseconds, rates in 8.8.
struct irAEMetaData {
  static constexpr std::uint32_t kDefaultTarget = 48;
  static constexpr std::uint16_t kFullLevel = 255;

  struct Setting {
    std::uint32_t expTimeUs = 0;
    std::uint16_t analogGain = kUnityGain;
    std::uint16_t digitalGain = kUnityGain;
  };

  std::uint16_t frameRate = 0;
  std::uint32_t curExpTimeUs = 0;
  std::uint16_t minFrameRate = 0;
  std::uint16_t nominalFrameRate = 0;
  std::uint32_t maxExpTimeUs = 0;
  float maxEITUs = 0;
  std::uint16_t projectorLevelA = kFullLevel;  // For face identification.
  std::uint16_t projectorLevelB = kFullLevel;  // For AE_IR_NORMAL.
  sCIspFDRect statsWindow = {};

  std::uint32_t sceneBrightness = 0;
  std::int32_t faceBrightness = -1;  // -1 without a face.
  std::uint32_t meteredBrightness = 0;
  std::uint32_t targetBrightness = kDefaultTarget;
  std::int32_t p90Bin = -1;

  Setting next;
  float curEITUs = 0;
  std::uint16_t nextIlluminator = 0;  // A level; 0 is off.
  std::uint32_t frameCount = 0;       // Decisions so far.
  AE::TileMatrix irTiles = {};
  std::uint32_t irFaceCount = 0;
  sCIspFDRect irFaceRect = {};
  std::uint32_t prevSceneBrightness = 0;
  std::int32_t prevFaceBrightness = 0;
  std::uint32_t holdFrame = 0;  // The `frameCount` at which AE_IR_NORMAL switched the illuminator on.
};

// The exposure algorithm of the IR camera. It meters the face, or else the scene, and goes to the target in one step.
// The illuminator dominates a frame's light, so a measurement counts only if the next frame is lit like the measured
// one; otherwise the EIT is held. Time is spent before gain, up to the length of the illuminator's pulse.
class CAEAFEIR : public CAEAFE {
 public:
  static constexpr std::uint32_t kProjectorExposureUs = 2940;
  static constexpr std::uint32_t kNoVUKMode = 0xffffffff;
  static constexpr std::uint32_t kStrobeCoaching = 6;  // The projector's weakest pattern.

  CAEAFEIR(const char* name, CObject* parent);

  void Initialize() override;
  int InitExposureModeRanges(EITModeRanges* ranges) override;
  int PropertyWrite(std::uint32_t id, std::uint32_t value) override;
  int PropertyRead(std::uint32_t id, std::uint32_t* value) override;
  void SetMiscAEParams(const sAEIRMiscParam* param);
  void SetFaceData(const sCIspFDProcDescr* descr, const sCIspFDProcFaceDescr* faces,
                   sCIspMetaDataSharedAE* hostAE) override;

  std::uint32_t ExposureToExpTimeUS(std::uint64_t ticks) const;
  std::uint32_t VsizeToFrameRate(std::uint32_t lines) const;
  std::uint32_t FrameRateToVsize(std::uint32_t rate) const { return VsizeToFrameRate(rate); }

  // The exposure of face identification: the first one, and the one that its captures use.
  void initVUKAEParams(std::uint32_t expTimeUs, std::uint16_t gain, eStrobeType type);
  void StoreVUKAEParams(bool flood);
  void ResetVUKAEParams() { vuk_.vukValid = false; }

  using CAEAFE::EstimateCurrentBrightness;
  void EstimateCurrentBrightness() override;
  virtual void fdIrAE(const sMetaData& meta);
  using CAEAFE::SetParamsToMeetTargetEIT;
  // Ignores `eit` and `frameSize`: the decision is the algorithm's own.
  void SetParamsToMeetTargetEIT(std::uint64_t eit, EITUpdateParams* update, std::uint32_t frameSize) override;
  void SplitFrozen(std::uint64_t eit) override;

  // All results must be sAEMetaDataIR.
  void GetMetaData(const sMetaData* meta, sAEMetaData* out, sCIspMetaDataSharedAE* hostAE,
                   const sFlashMetaData* flashMeta, const sCIspMetaDataSharedCTMStats* ctm) override;
  void GetIntermediateGain(const sMetaData*, sAEMetaData*) override {}
  void GetMetaDataExpManual(const sMetaData* meta, sAEMetaDataExt* out, CAEManualExposureGainSet* request,
                            sCIspMetaDataSharedAE* hostAE, const sCIspMetaDataSharedCTMStats* ctm,
                            const SensorConfigParams* sensor) override;

  // Sequences (CAEAFEIRSequences.cpp).
  void GetMetaDataBracketing(const AE::BracketRequest& request, const sAEBracketingParams& params) override;
  void AdjustBracketingVsizeForFocus(const AE::BracketRequest& request, const sAEBracketingParams& params) override;
  virtual void SetProjectorRepeatSequence(const sAEProjectorRepeatSequenceParams& params, sAEMetaDataExt* out,
                                          sCIspMetaDataSharedAE* hostAE, const sMetaData* meta);

  // Tells whether each frame is logged.
  bool LogsFrames(const sMetaData& meta) const;

  irAEMetaData irMeta;

 private:
  class Sequence;

  // A face that is farther away than this needs the denser pattern.
  static constexpr std::uint32_t kFarFaceDistance = 400;
  static constexpr std::uint32_t kDefaultMinExpTimeUs = 1800;

  struct VUKExposure {
    std::uint32_t vukExposure = 0;  // Ticks.
    std::uint16_t vukGain = kUnityGain;
    std::uint32_t vukIlluminator = 0;
    std::uint32_t vukFaceMeasure = 0;
    bool vukValid = false;
  };

  std::uint32_t ControlledBrightness() const override { return irMeta.meteredBrightness; }

  void initIRMeta();
  void IRLimitsUpdate();
  std::uint32_t NearestTicks(std::uint64_t microseconds) const;
  std::uint32_t FaceDistance() const;
  bool IsFloodLit() const;
  std::uint32_t IlluminatorLimitUs() const;

  void computeIRExposureParameters(const std::uint32_t* histogram, std::span<const sCIspFDRect> faces);
  std::uint32_t calculateFaceAverage(const sCIspFDRect& rect) const;
  irAEMetaData::Setting SplitUs(std::uint64_t eit, std::uint32_t capUs) const;
  void calculateNextSettings();
  void NextSettingsWrite(EITUpdateParams* update);
  std::uint32_t WithIlluminatorRest(std::uint32_t frameSize, std::uint32_t expTimeUs, std::uint32_t lastExpTimeUs,
                                    std::uint32_t periodUs) const;

  void DoubletWrite(sAEMetaDataExt& out) const;
  void UpdateLog(const sAEMetaDataExt& out) const;
  void ReportIR(sAEMetaData& out, sCIspMetaDataSharedAE* hostAE) const;
  void SetUpBktProjectorEitUpdateParam(std::uint32_t exposure, std::uint32_t frameSize, std::uint16_t gain,
                                       std::uint32_t index, std::uint32_t count, std::uint64_t baseEIT,
                                       std::uint32_t mode);
  void SourceExposureTake();
  void SequenceRest(sAEMetaDataExt& out, std::uint32_t count) const;

  std::uint32_t minExpTimeUs_ = kDefaultMinExpTimeUs;
  std::uint32_t minExpTimeUsSetting_ = kDefaultMinExpTimeUs;  // 0 leaves it to the sensor.
  std::uint32_t projectorExposure_ = 0;                       // Ticks.
  std::uint32_t vukMode_ = kNoVUKMode;
  std::uint32_t vukArgument_ = 0;
  std::uint32_t faceStatus_ = 0;
  std::uint32_t faceCode_ = 0;
  bool patternFourOff_ = false;
  bool allPatternSix_ = false;  // The projector is throttled.
  std::uint32_t probeCount_ = 0;
  bool doubletPending_ = false;
  bool doubletMode7_ = false;
  VUKExposure vuk_;
  irAEMetaData::Setting second_;  // What would meet the target, while AE_IR_HOLD keeps the exposure.
  bool secondValid_ = false;
  ProjectorMode projectorMode_ = {};  // Of the last bracket or manual exposure that had one.
};
