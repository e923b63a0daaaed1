#pragma once

#include <array>
#include <cstdint>

#include "camfirm/bases/DefectRecords.h"
#include "camfirm/common/misc/sSensorNoiseModel.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/ffw64_rtxc/ffw/CFilter.h"

struct _dpcCoord {
  std::int32_t x;
  std::int32_t y;
};

struct sDPCCaptureInfo {
  std::uint32_t words[2] = {};
};

// What the latest request said about its frame.
struct sDPCPerFrameParams {
  std::uint32_t rawSize = 0;  // height << 16 | width
  std::uint32_t lux = 0;      // in the low half
  std::uint32_t exposure = 0;
  std::uint32_t frameSize = 0;
  std::uint16_t gains[3] = {};  // analog, sensor digital, ISP
};

namespace dpc {

struct WordOverride {
  std::uint32_t value = 0;
  bool enable = false;
};
struct ChannelOverride {
  std::uint16_t value[kDPCBayerChannels] = {};
  std::uint8_t mask = 0;
};
// In the order of their command codes.
enum eChannelOverride : int {
  kDynamic0,
  kDynamic1,
  kDespeckle0,
  kDespeckle1,
  kCorner,
  kEdge,
  kCenter,
  kChannelOverrides
};

}  // namespace dpc

// Defect-pixel correction control of one channel. It answers every request on its input with the settings for that
// frame's gains, light level and white balance. This class computes those of the earlier hardware generation.
//
// The public operations are commands to the filter's task. They return 0, or kFailed when the arguments are refused.
class CDPCVorte : public CFilter {
 public:
  static constexpr std::uint32_t kChannels = 4;
  static constexpr std::uint32_t kStaticDefectsMax = 600;
  static constexpr std::uint32_t kPropertyDisableCorrection = 1152;
  static constexpr std::uint32_t kGainPoints = 4;
  using Coefficients = std::array<std::int16_t, sRawProcDPCSettings::kCoefficients>;  // 6.10
  enum eCoefficientTable : std::uint32_t { kTableHigh, kTableLow, kTableThird };

  CDPCVorte(const char* name, CObject* parent, int priority, std::uint64_t channel);
  ~CDPCVorte() override;

  int CaptureInfoSet(const sDPCCaptureInfo& info);
  int CaptureInfoGet(sDPCCaptureInfo* info);
  // The entries are 32 bits each and need no alignment. Only the first kDPCOutputDefectsMax reach the hardware.
  int StaticDefectsTableSet(const void* table, std::uint32_t count);
  int Lux2KnobTableSet(const sDPCLux2KnobTable& table);
  int Knob2SettingsTableSet(const sDPCKnob2SettingsTable& table);
  int PerFrameParamsGet(sDPCPerFrameParams* params);
  int SensorNoiseModelSet(const sSensorNoiseModel& model);
  int CorrectionModeSet(std::uint8_t mode);
  // `index` is 1 for frames with sensor digital gain, else 0.
  int CoefficientsSet(eCoefficientTable table, std::uint32_t index, const Coefficients& coefficients);
  int GainCapSet(std::uint16_t totalGain, std::uint16_t digitalGain);
  int LowLightLuxSet(std::uint16_t lux, bool enable);
  int PropertyWrite(std::uint32_t id, std::uint32_t value);
  int PropertyRead(std::uint32_t id, std::uint32_t* value);

  // The overrides act only on the earlier generation's settings. Bit n of `mask` makes value n apply to Bayer channel
  // n.
  int CtrlValueOverride(int value, bool enable);
  int MaxDynCountOverride(std::uint32_t value, bool enable);
  int DynThreshold0Override(std::uint16_t v0, std::uint16_t v1, std::uint16_t v2, std::uint16_t v3, std::uint8_t mask);
  int DynThreshold1Override(std::uint16_t v0, std::uint16_t v1, std::uint16_t v2, std::uint16_t v3, std::uint8_t mask);
  int DespThreshold0Override(std::uint16_t v0, std::uint16_t v1, std::uint16_t v2, std::uint16_t v3, std::uint8_t mask);
  int DespThreshold1Override(std::uint16_t v0, std::uint16_t v1, std::uint16_t v2, std::uint16_t v3, std::uint8_t mask);
  int MaxCornerOverride(std::uint8_t v0, std::uint8_t v1, std::uint8_t v2, std::uint8_t v3, std::uint8_t mask);
  int MaxEdgeOverride(std::uint8_t v0, std::uint8_t v1, std::uint8_t v2, std::uint8_t v3, std::uint8_t mask);
  int MaxCenterOverride(std::uint8_t v0, std::uint8_t v1, std::uint8_t v2, std::uint8_t v3, std::uint8_t mask);

  void Started() override;
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;

  // The mean of the two ordinates, each weighted by the distance of x from the other point; 0 if x is at both points.
  static int LinearInterpolate(const _dpcCoord* a, const _dpcCoord* b, int x);

  inline static constinit CDPCVorte* inst[kChannels] = {};

 protected:
  virtual void DpcBufferProcessor(const sDPCRequest& request);
  virtual void Gain2Thresholds(std::uint16_t analogGain, sRawProcDPCSettings* settings);
  virtual void SetCorrectionCoefficients(std::uint16_t analogGain, std::uint16_t digitalGain, std::uint16_t ispGain,
                                         std::uint16_t lux, const sBTRGGB16* wbGains, sRawProcDPCSettings* settings);
  virtual void SetConfiguration(sRawProcDPCSettings* settings);

  // Waits for an output buffer, has `compute` fill in the settings, and posts it.
  template <typename Settings, typename Compute>
  void Answer(Compute compute) {
    using Output = sDPCOutputOf<Settings>;
    const CBufferRef buffer = OutputTake();
    Output* output = BufferRecord<Output>(buffer);
    if (!output) return;
    output->knob = output->pad = 0;
    output->settings.staticDefectCount = StaticDefectsCopy(output->staticDefects);
    compute(*output);
    output->nextFrame = NextFrame();
    OutputPost(buffer, sizeof(Output));
  }

  const std::uint64_t channel_;
  std::uint16_t lowLightLux_ = 5;
  bool disableCorrection_ = false;

 private:
  void NoiseModelApply(const sSensorNoiseModel& model);
  std::uint8_t KnobAt(std::uint16_t lux) const;
  void OverridesApply(sRawProcDPCSettings& settings) const;
  CBufferRef OutputTake();
  std::uint32_t StaticDefectsCopy(std::uint32_t* to) const;
  std::uint32_t NextFrame() const;
  void OutputPost(CBuffer* buffer, std::uint32_t bytes);

  std::uint32_t staticDefects_[kStaticDefectsMax] = {};
  std::uint32_t staticDefectCount_ = 0;
  sDPCLux2KnobTable lux2Knob_;
  sDPCCaptureInfo captureInfo_;
  sDPCPerFrameParams perFrame_;
  std::uint8_t correctionMode_ = 1;
  std::uint32_t frameNumber_ = ~0u;
  dpc::WordOverride ctrlOverride_;
  dpc::WordOverride maxDynCountOverride_;
  dpc::ChannelOverride channelOverrides_[dpc::kChannelOverrides];
  sSensorNoiseModel noiseModel_{};
  std::uint16_t gainThresholds_[sRawProcDPCSettings::kIntensities][kGainPoints] = {};
  Coefficients activeCoeffs_;
  Coefficients coeffSetLow_[2];
  Coefficients coeffSetHigh_[2];
  std::array<std::uint16_t, 2> gainCap_ = {2048, 512};  // the gains at which the high sets apply alone, 8.8
};
