#pragma once

#include "camfirm/bases/CAMFBase.h"
#include "camfirm/bases/WhiteBalanceParams.h"

struct sAWBBracketingParams;

enum eCAWBOutput : std::uint32_t { CAWB_OUTPUT_CAPTURE, CAWB_OUTPUT_ALGOCONTROL, kCAWBOutputs };

// The front end of the white-balance filter. Each public operation sends the command of its name
// (WhiteBalanceCommands.h) and waits for the acknowledgement.
class CAWBBase : public CAMFBase {
 public:
  enum eInput : std::uint32_t { INPUT_STATISTICS, INPUT_SECOND_STATISTICS, kInputs };
  enum ePool : std::uint32_t { POOL_RESULT, POOL_SECOND_RESULT, kPools };

  // The filter has pins for the channels below `channels`.
  CAWBBase(const char* name, CObject* parent, int priority, std::uint64_t channels);
  bool ChannelInMF(std::uint64_t channel) const override { return channel < channels_; }

  // Manual white balance. CCT is the correlated colour temperature, in kelvin.
  int ManualCCTSet(std::uint64_t channel, const sCAWBManualCCT* cct, bool now);
  int CurrentCCTGet(std::uint64_t channel, std::uint32_t* value);
  int ManualCCTRangeGet(std::uint64_t channel, std::uint32_t* min, std::uint32_t* max);
  int ManualWBGainSet(std::uint64_t channel, const sCAWBManualWBGain* gains, bool now);
  int ManualColorCalGainSet(std::uint64_t channel, const sCAWBManualColorCalGain* gains, bool now);
  int Manual2ndGainSet(std::uint64_t channel, const sCAWBManual2ndGain* gains, bool now);
  int Current2ndGainGet(std::uint64_t channel, std::uint32_t* red, std::uint32_t* green, std::uint32_t* blue);

  // Flash, bracketing and multi-camera sessions.
  int PreflashRunCntSet(std::uint64_t channel, std::uint8_t firstFrames, std::uint8_t secondFrames, bool now);
  int GainsUnderFlashSet(std::uint64_t channel, const sBTRGB16* gains, bool now);
  int BracketingParamsSet(std::uint64_t channel, const sAWBBracketingParams* params, bool now);
  int MultiCamSessionSet(std::uint64_t channel, std::uint8_t count, const std::uint8_t* sessions);

  // High-resolution updates.
  int HRUpdateSuspend(std::uint64_t channel, bool now);
  int HRUpdateResume(std::uint64_t channel, bool now);
  int HRParamSet(std::uint64_t channel, const void* params, bool now);

 protected:
  // Posts the output message without waiting. Fails if the output is unbound or its pipe is full.
  int OutputData(std::uint64_t channel, eCAWBOutput output);

  const std::uint64_t channels_;
};
