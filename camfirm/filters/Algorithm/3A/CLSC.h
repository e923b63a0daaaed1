#pragma once

#include "camfirm/bases/CAFilterBase.h"
#include "camfirm/bases/LensShadingCommands.h"
#include "camfirm/bases/LensShadingParams.h"
#include "camfirm/drivers/Algorithm/3A/CAdaptiveLS2.h"
#include "camfirm/filters/Algorithm/3A/ShadingModulation.h"

class CLensShading;

// Lens shading. ALS is its adaptation to the light.
//
// The filter is silent until it has a calibration and a crop. A new crop gives a record at once; after that capture
// returns each record with a frame's metadata, and gets the next one. The profiles are regenerated only when something
// that shapes them has changed.
class CLSC : public CAFilterBase {
 public:
  enum eInput : std::uint32_t { INPUT_CAPTURE, INPUT_STATISTICS, kInputs };
  enum eOutput : std::uint32_t { OUTPUT_RESULT, kOutputs };
  enum ePool : std::uint32_t { POOL_RESULT, kPools };

  ~CLSC() override;
  using CObject::Info;
  int Info() const override;

  // The record must hold as many bytes as its Length() says. It is copied, and one with an unusable grid is ignored.
  int LSParamsFullImageSet(const sCIspCmdVorteChLSCConfigure* calibration);
  virtual int LSParamsCroppedImageSet(const sLSParamsCropped* crop, bool now);
  virtual int LensShadingEnableSet(bool on, bool now);
  virtual int LensShadingModeSet(eLSMode mode, bool now);
  int FlashLSCEnable(bool on, bool now);
  // Makes a record for a frame from the host, with the state that `record` or else `hostMetaData` has saved. Any of the
  // buffers may be null.
  int ConfigRawReprocessLSC(CBuffer* metaData, CBuffer* hostMetaData, CBuffer* record, bool now);

  // The tables must outlive the filter. `luxTable` may be null.
  virtual int LensShadingModulationTableSet(const sLSCModulationTable* table, const sLSCLuxModulationTable* luxTable,
                                            bool now);
  void LensShadingModulationModeSelect(eLSModulationMode mode) { modulation_.mode = mode; }
  int LSCModulationEnableSet(bool on, bool now = kApplyNow);

  // See CAdaptiveLS.
  virtual int ALSEnableSet(bool on, eCIspALSMethod method, bool now);
  virtual int ALSCOperationModeSet(eALSCOpMode mode, bool now);
  virtual int ALSCCTFilterSet(eALSCCCTFilter filter, bool now);
  virtual int ALSCCTThresholdSet(std::uint32_t threshold, bool now);
  virtual int ALSCCTConvSpeedSet(std::uint32_t speed, std::uint32_t scale, bool now);
  int ALSCCTTableSet(std::uint8_t count, const std::uint32_t* ccts, bool now);
  int ALSCCTLimitSet(std::uint32_t low, std::uint32_t high, bool now);
  int ALSManualCCTSet(std::uint32_t valid, std::uint32_t cct, bool now);
  int ALSPolynomialTableSet(std::uint8_t index, std::uint8_t count, std::uint32_t cct, const std::int64_t* coefficients,
                            bool now);
  int ALSPolynomialTableGet(std::uint8_t index, std::uint8_t* count, std::uint32_t* cct, std::int64_t* coefficients);
  int ALSTestPatternSet(eALSTestPattern pattern, bool now);
  int ALSFastmodeEnable(bool on, bool now);
  virtual int ALS2ProfileSet(const sCIspCmdChAls2ProfileSet*) { return 0; }

  // These three do not wait for the filter.
  int ALSSuspend(bool now);
  int ALSResume(bool now);
  int LSCModulationSuspendSet(bool suspend, bool now);

  void Started() override;
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;

 protected:
  // One colour ratio of the thumbnail, without the correction that was in effect.
  struct RatioThumbnail {
    float ratio[CAdaptiveLS2::kBlocksMax] = {};
    std::uint8_t mask[CAdaptiveLS2::kBlocksMax] = {};  // marks the blocks near the mean
    float mean = 1;
  };

  CLSC(const char* name, CObject* parent, int priority);
  virtual void Initialization();  // The subclass calls it when it has created the two helpers.

  CLensShading* lensShading_ = nullptr;
  CAdaptiveLS2* adaptiveLS_ = nullptr;
  RatioThumbnail thumbnails_[CAdaptiveLS2::kMaps];

 private:
  struct Handlers;

  bool IsReady() const { return enabled_ && hasCrop_ && calibration_; }
  bool Normalises() const { return mode_ == LS_MODE_NORMALISED; }
  void StateRestart();
  void GenerateLS4CroppedImage();
  void ConfigLSC(CBuffer* metaData, CBuffer* hostMetaData, CBuffer* record);
  void ProcessLSC(const sLsConfigMeta& frame, const sLensShadingMeta* previous, bool startsStream, bool fixed);
  bool PendingSettingsTake();
  void ProfilesGenerate(sLensShadingMeta& record, bool adaptive);
  void ProfilesNormalize(sLensShadingMeta& record);
  void ProfilesReuse(sLensShadingMeta& record, const sLensShadingMeta& previous) const;
  void ProfilesAdapt(sLensShadingMeta& record, bool fixed);
  void RecordSend(CBuffer* buffer, sLensShadingMeta& record);

  const sCIspCmdVorteChLSCConfigure* calibration_ = nullptr;  // the copy in `lensShading_`
  sLSParamsCropped crop_;
  bool hasCrop_ = false;
  bool enabled_ = false;
  eLSMode mode_ = LS_MODE_FULL;
  ShadingModulation modulation_;
  std::uint32_t debugFlags_ = 0;

  sLensShadingState state_ = {};
  std::uint32_t settingCounter_ = 0;
  std::uint32_t sceneCoordinates_[2] = {};  // the last that capture has returned
  sBTRect geometry_;                        // of the frame for which the profiles were generated

  // The normalisation that the next record is to have.
  bool perNodeRequested_ = false;
  eLSNormSelect normSelectRequested_ = LS_NORM_BY_FLAGS;
  bool normalizationPending_ = false;
  bool forceRegeneration_ = true;

  sCIOObjectCmd alsSuspendCmd_;
  sCIOObjectCmd modulationSuspendCmd_;
};
