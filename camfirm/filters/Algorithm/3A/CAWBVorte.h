#pragma once

#include <array>
#include <span>

#include "camfirm/bases/CAWBBase.h"
#include "camfirm/bases/WhiteBalanceTuning.h"

struct sAWBMetaData;
struct sCIspMetaDataSharedAWB;
struct sFEStatCSC2Config;
struct sFEStatCSCConfig;
struct sFEStatColorHistConfig;
struct sMetaData;
struct sSlaveCameraAWBParam;
namespace awb {
struct Channel;
}

// The channels that one white-balance filter serves.
enum eAWBMultiChUseCase : std::uint32_t {
  AWB_USECASE_SINGLE = 0,
  AWB_USECASE_FRONT_RGB = 1,
  AWB_USECASE_REAR = 2,
  AWB_USECASE_REAR_PAIR = 3,
  AWB_USECASE_REAR_THREE = 4,
};

// Matrices from raw colours to CIE XYZ, 4.12, and the colour temperatures for which they hold.
struct sAWBCalibrationMatrices {
  std::array<std::uint32_t, 2> ccts;
  std::array<std::array<std::int32_t, 9>, 2> matrices;
};

// The auto-white-balance filter. For each frame's statistics it runs the channel's driver (CAWBAFETq11), and sends an
// sAWBMetaData to capture; for flash and bracket frames also to algorithm control. A state machine for each channel
// decides by the frame's flash phase what is done (CAWBVorteFSM.cpp).
//
// The tuning operations send a command that runs at once, and wait for it; FilterCommand.h tells what they return.
// CAWBAFE and awb::Tuning explain their values.
class CAWBVorte : public CAWBBase {
 public:
  static constexpr std::uint32_t kSlots = 6;
  using Calibration = std::uint16_t[4];  // As AWBCalibration.

  CAWBVorte(const char* name, CObject* parent, int priority, eAWBMultiChUseCase useCase);
  ~CAWBVorte() override;
  int DbgLevelSet(int level) override;
  using CObject::Info;
  int Info() const override;
  bool ChannelInMF(std::uint64_t channel) const override;

  void Stopped() override;
  void ChannelStarted(std::uint64_t channel) override;
  void ChannelStopped(std::uint64_t channel) override;
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;

  // Gives a slave camera's frame the setting that the master's result holds for it. Returns false if it holds none.
  static bool SetStatsSlaveCameraAWBSetting(sMetaData* frame, const sAWBMetaData* masterResult);
  static void SlaveSettingApply(sMetaData* frame, const sSlaveCameraAWBParam& entry);

  // While this is on, a stable white balance is not computed again as long as exposure is stable. These two send no
  // command, and fail for a channel that the filter does not serve.
  int SuspendUponAEStableSet(std::uint64_t channel, bool on);
  int SuspendUponAEStableGet(std::uint64_t channel, bool* on) const;

  // The scheme and its results.
  int SchemeSet(std::uint64_t channel, eAWBScheme value);
  int SchemeGet(std::uint64_t channel, eAWBScheme* value);
  int RgbColorspaceSet(std::uint64_t channel, eAWBColorspace value);
  int RgbColorspaceGet(std::uint64_t channel, eAWBColorspace* value);
  int StableGet(std::uint64_t channel, std::uint8_t* value);
  int PreCCMGainGet(std::uint64_t channel, std::array<std::uint32_t, 3>* value);
  int CCMGet(std::uint64_t channel, std::array<std::int32_t, 9>* value);
  int CalibrationMatrixGet(std::uint64_t channel, sAWBCalibrationMatrices* value);

  // The sensor and its module. The forms with "Channel", and the file version, reach the drivers of all channels.
  int SensorCalBiasSet(std::uint64_t channel, const Calibration& ratios);
  int SensorCalBiasChannelSet(std::uint64_t channel, const Calibration& ratios);
  int SensorCalIdealChannelSet(std::uint64_t channel, const Calibration& ratios);
  int MultiSensorColorCalAbsSet(std::uint64_t channel, const Calibration& ratios);
  int SetFileVersionUpdate(std::uint64_t channel, std::uint32_t id, std::uint32_t version);
  int SensorClockFreqSet(std::uint64_t channel, std::uint32_t value);

  // The colour set-up of the statistics.
  int CSCConfigUpdate(std::uint64_t channel, const sFEStatCSCConfig* config);
  int CSC2ConfigUpdate(std::uint64_t channel, const sFEStatCSC2Config* config);
  int ColorHistConfigUpdate(std::uint64_t channel, const sFEStatColorHistConfig* config);

  // The estimate of the white point.
  int HistogramWeightSet(std::uint64_t channel, std::uint32_t count,
                         const sCIspCmdVorteChAWBHistogramWeightEntry* entries);
  int ProjectionPointSet(std::uint64_t channel, std::uint32_t count,
                         const sCIspCmdVorteChAWBProjectionPointEntry* entries);
  int DaylightProjectionPointSet(std::uint64_t channel, std::uint32_t count,
                                 const sCIspCmdVorteChAWBProjectionPointEntry* entries);
  int SnowSceneProjectionPointSet(std::uint64_t channel, std::uint32_t count,
                                  const sCIspCmdVorteChAWBProjectionPointEntry* entries);
  int HistogramXToCCTLutSet(std::uint64_t channel, std::uint32_t count,
                            const sCIspCmdVorteChAWBHistogramXToCCTLutEntry* entries);
  int TileStatsYThresholdSet(std::uint64_t channel, const std::uint16_t (&values)[2]);
  int PFMixThresholdSet(std::uint64_t channel, const std::uint16_t (&values)[2]);
  int HistogramTrimFilterVSet(std::uint64_t channel, const std::uint16_t (&values)[13]);
  int HistogramTrimFilterHSet(std::uint64_t channel, const std::uint16_t (&values)[3]);
  int HistogramTrimScaleProfileSet(std::uint64_t channel, const std::uint16_t (&values)[32]);
  int MixLightingXLocSet(std::uint64_t channel, const std::uint16_t (&values)[3]);
  int MixLightingCCMSet(std::uint64_t channel, const std::int16_t (&values)[9]);
  int RatioSpace2ndGainThresholdSet(std::uint64_t channel, const std::uint16_t (&values)[2]);
  int PostTintParamSet(std::uint64_t channel, std::uint32_t count, const sCIspCmdVorteChAWBPostTintParamEntry* entries);
  int LowLightWPBlendingSet(std::uint64_t channel, std::uint32_t points, const std::uint32_t* x,
                            const std::uint32_t* y);
  int UnlockWPEnableSet(std::uint64_t channel, bool on);
  int TemporalCoherenceFilterSet(std::uint64_t channel, bool on);

  // The colour-correction matrix.
  int CCM2DCoefficientSet(std::uint64_t channel, const AWBMatrixBases& bases);
  int CCMStrengthTuningTableSet(std::uint64_t channel, std::uint32_t points, const std::uint32_t* x,
                                const std::uint32_t* y);
  int CCMLuxClipSet(std::uint64_t channel, std::uint16_t value);
  int CCMDesatThresholdSet(std::uint64_t channel, const std::uint16_t (&values)[3]);
  int SpatialCCMEnableSet(std::uint64_t channel, bool on);
  int CCMDesatForSkinEnableSet(std::uint64_t channel, bool on, std::uint16_t strength);

  // Faces, photometer and flash.
  int FDAWBEnableSet(std::uint64_t channel, bool on);
  int SkinToWhiteLutSet(std::uint64_t channel, std::uint32_t count,
                        const sCIspCmdVorteChAWBSkinToWhiteLUTEntry* entries);
  int FlickerAWBEnableSet(std::uint64_t channel, bool on);
  int FlickerDetectionResultSet(std::uint64_t channel, eAWBFlickerDetectionStatus status, const int* pair, int valueC,
                                std::uint32_t valueB, std::uint32_t valueF, std::uint32_t valueD);
  int FlashProjectionConfigSet(std::uint64_t channel, const sCIspCmdVorteChAWBFlashProjectionConfigSetEntry* entry);

  // Matching of other cameras.
  int SlaveCameraColorMatchingModelSet(std::uint64_t channel,
                                       const sCIspCmdVorteChAWBSlaveCameraColorMatchingModelSetEntry* entry);
  int SlaveCameraListColorMatchingModelSet(std::uint64_t channel, std::uint32_t count,
                                           const sCIspCmdVorteChAWBSlaveCameraListColorMatchingModelSetEntry* entries);
  int SlaveCameraColorConfigSet(std::uint64_t channel, const sCIspCmdVorteChAWBSlaveCameraColorConfigSetEntry* entry);

  // For the filter's own task. ChannelAt returns null for a slot that is not served.
  awb::Channel* ChannelAt(std::uint64_t slot) const { return slot < kSlots ? slots_[slot] : nullptr; }
  std::span<awb::Channel* const> Served() const { return {served_.data(), servedCount_}; }

 private:
  struct Machine;
  struct FaceInput;
  friend awb::Channel;

  bool RequestOutputBuffer(awb::Channel& channel);
  void FrameProcess(awb::Channel& channel, const sMetaData& meta);
  void ProcessFDInput(awb::Channel& channel, const sMetaData& meta);
  void Process(awb::Channel& channel);
  void ProcessMatchingSlaveCameraAWBParam(awb::Channel& channel, sAWBMetaData& result, sCIspMetaDataSharedAWB* host);
  void ResultSend(const awb::Channel& channel, CBuffer* result, eCAWBOutput output);
  void InputsCount(awb::Channel& channel);

  std::array<awb::Channel*, kSlots> slots_ = {};
  std::array<awb::Channel*, kSlots> served_ = {};
  std::size_t servedCount_ = 0;
  FaceInput* faceInput_;
};
