#pragma once

#include "camfirm/bases/CAlgorithmFrontEnd.h"
#include "camfirm/bases/FocusParams.h"

// The front end of the focus filter, and its output buffer. Each public operation sends the command of its name
// (FocusCommands.h) and waits for the acknowledgement.
class CAFBase : public CAlgorithmFrontEnd {
 public:
  enum eInput : std::uint32_t { INPUT_STATISTICS, INPUT_SECOND_STATISTICS, INPUT_PDAF, INPUT_BLUR, kInputs };
  enum eOutput : std::uint32_t { OUTPUT_CAPTURE, OUTPUT_LENS_CONTROLLER, kOutputs };
  enum ePool : std::uint32_t { POOL_RESULT, kPools };

  CAFBase(const char* name, CObject* parent, int priority, std::uint64_t channels);
  void Stopped() override;

  // Windows and search positions. The weights are those of kFocusWindows windows.
  int WindowWeightSet(std::uint64_t channel, const std::uint8_t* weights, bool now);
  int WindowWeightGet(std::uint64_t channel, std::uint8_t* weights);
  int SearchPositionSet(std::uint64_t channel, const sAFSearchPos* positions, bool now);
  int SearchPositionGet(std::uint64_t channel, sAFSearchPos* positions);

  // Moves.
  int OneShot(std::uint64_t channel, bool now);
  int ManualPositionSet(std::uint64_t channel, std::uint32_t mode, std::uint16_t position, bool now);

  // Options of the search. The filter sees the caller's record in a Get, and replaces it.
  int EarlyOutParamSet(std::uint64_t channel, const sAFEarlyOutParams* params, bool now);
  int EarlyOutParamGet(std::uint64_t channel, sAFEarlyOutParams* params);
  int PeakPredictEnable(std::uint64_t channel, bool on, bool now);
  int FocusNowHintFWParamsSet(std::uint64_t channel, const sAFFocusNowHintFWParams* params, bool now);
  int FocusNowHintFWParamsGet(std::uint64_t channel, sAFFocusNowHintFWParams* params);
  int NewCBAFStatsParamsSet(std::uint64_t channel, const sAFNewCBAFStatsParams* params, bool now);
  int NewCBAFStatsParamsGet(std::uint64_t channel, sAFNewCBAFStatsParams* params);
  int NewCBAFSearchParamsSet(std::uint64_t channel, const sAFNewCBAFSearchParams* params, bool now);
  int NewCBAFSearchParamsGet(std::uint64_t channel, sAFNewCBAFSearchParams* params);
  int BrovixParamsSet(std::uint64_t channel, const sAFBrovixParams* params, bool now);
  int BrovixParamsGet(std::uint64_t channel, sAFBrovixParams* params);
  int FocusRangeRestrictionModeSet(std::uint64_t channel, const sAFFocusRangeRestrictionModeParams* params, bool now);
  int FocusRangeRestrictionModeGet(std::uint64_t channel, sAFFocusRangeRestrictionModeParams* params);
  int FocusNowHintPreFlashFWGet(std::uint64_t channel, sAFFocusNowHintPreFlashFWParams* params);
  int AllocateAFHistoryBuffers(std::uint64_t channel, std::uint32_t count, bool now);

 protected:
  // Takes an output buffer from the channel's pool without waiting, and returns whether one is held now. The caller
  // has sent or released the previous one.
  bool RequestOutputBuffer(std::uint64_t channel = 0);
  void ReleaseOutputBuffer();

  void* outputPayload_ = nullptr;  // the sAFMetaData in the buffer
  CBuffer* outputBuffer_ = nullptr;
};
