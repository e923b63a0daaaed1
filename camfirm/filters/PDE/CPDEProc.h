#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"

class CPDEDrv;
enum eCPDERegsType : std::uint32_t;
enum ePDERMACh : std::uint32_t;
enum ePDETrigger : std::uint32_t;
struct sCIspCmdChDataFileLoad;
struct sCIspCmdChTolvinCalibration;
struct sPDE_GMSOutputConfig;
namespace pde {
enum class Pass : std::uint32_t;
struct InputSet;
struct Road;
struct State;
struct sCPDEProcTolvinSingleRef;
}  // namespace pde

enum eCPDEUseCase : std::uint32_t {
  CPDEPROC_USECASE_TOLVIN,  // Structured light.
  CPDEPROC_USECASE_SDOF,    // The rear pair.
  CPDEPROC_USECASE_FRONT_STEREO,
  CPDEPROC_USECASE_SPLIT_PD,
  CPDEPROC_USECASE_NONE
};

enum ePDEProcInput : std::uint32_t {
  CPDEPROC_INPUT_VIDEO,
  CPDEPROC_INPUT_SYNC,
  CPDEPROC_INPUT_VUK,
  CPDEPROC_INPUT_STILL,
  CPDEPROC_INPUT_SPLIT_PD,
  CPDEPROC_INPUT_GMS_LOOP,
  kPDEProcInputs
};
enum ePDEProcOutput : std::uint32_t {
  CPDEPROC_OUTPUT_FRAME,
  CPDEPROC_OUTPUT_IC,
  CPDEPROC_OUTPUT_DEPTH,
  CPDEPROC_OUTPUT_DEPTH_NORMALIZED,
  CPDEPROC_OUTPUT_AEIR,
  kPDEProcOutputs = 7
};
enum ePDEProcPool : std::uint32_t {
  CPDEPROC_POOL_DX,
  CPDEPROC_POOL_DY,
  CPDEPROC_POOL_GMS_POINTS,
  CPDEPROC_POOL_NORMALIZED,
  CPDEPROC_POOL_DEPTH,
  CPDEPROC_POOL_VUK,
  CPDEPROC_POOL_NORMALIZED2,
  CPDEPROC_POOL_SPLIT_PD0,
  CPDEPROC_POOL_SPLIT_PD1,
  CPDEPROC_POOL_META,
  CPDEPROC_POOL_GMS_LOOP_IN,
  CPDEPROC_POOL_GMS_INTERNAL,
  kPDEProcPools
};

struct sPDEOutputConfig {
  // Bits of `format`.
  static constexpr std::uint32_t kRgbView = 1, kHalfFloat = 2;
  static constexpr std::uint32_t kGmsMode = 4;  // The disparity maps are the result, and give the size.

  std::uint16_t output;
  std::uint16_t width;
  std::uint16_t height;
  std::uint16_t stride;  // bytes
  std::uint32_t format;
};

// Computes depth on the one depth engine, for three roads: the IR camera against the projector's reference frames, the
// rear pair, and the RGB against the IR camera. While a frame occupies the engine, or waits for the host's correction
// of the calibration (GMC), further frames wait in a ring for each channel. The engine is powered from the first frame
// that needs it until the last channel stops.
class CPDEProc : public CMultiFilter {
 public:
  static constexpr std::uint64_t kChannels = 4;

  CPDEProc(const char* name, CObject* parent, int priority, std::uint32_t option);
  ~CPDEProc() override;
  int DbgLevelSet(int level) override;

  // These run in the filter's task, and wait for it.
  int PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value);
  int PropertyRead(std::uint64_t channel, std::uint32_t id, std::uint32_t* value);
  int OutputConfig(std::uint64_t channel, const sPDEOutputConfig* config);
  int EnableOutOfBoundDepth(std::uint64_t channel, bool enable);
  // Both take the host's whole record, and return kFailed if it is too short.
  int CalDataGet(std::uint64_t channel, void* record, std::uint32_t length);
  int CalDataSet(std::uint64_t channel, void* record, std::uint32_t length);

  // These run in the caller's task without a lock: the host loads its files before it streams. The files must lie in
  // the shared window, and stay there. One that is refused is ignored.
  int TolvinSetRef(const sCIspCmdChDataFileLoad* load);
  int TolvinSetCalib(const sCIspCmdChDataFileLoad* load);
  int TolvinSetSpotDB(const sCIspCmdChDataFileLoad* load);

  void ChannelStarted(std::uint64_t channel) override;
  void ChannelStopped(std::uint64_t channel) override;
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;
  int SignalProcessor(SemaphoreId semaphore) override;

 private:
  // CPDEProc.cpp: admission and completion. Admit returns true if a queued set should have its turn.
  static int ISR(void* filter);
  eCPDEUseCase GetUseCaseFromPin(std::uint64_t pin);
  bool Admit(pde::InputSet set);
  bool Dispatch(eCPDEUseCase useCase);
  void PushToFilterQueue(pde::InputSet& set);
  void PopAndHandleFromFilterQueue();
  void SaveOutputBuffers(eCPDEUseCase useCase);
  void FreeOutputRefs(eCPDEUseCase useCase);
  void FreeInputRefs(eCPDEUseCase useCase);
  void StoreAdjacentInputBuffers(eCPDEUseCase useCase);
  void FrameEnd(eCPDEUseCase useCase);
  void PassDone();
  void GmcReplied();
  void OutputPost(const pde::Road& road, std::initializer_list<ePDEProcPool> lastPools = {});
  // Returns false if the engine cannot make a map of the road's size.
  bool EngineProgram(const pde::Road& road, const sCIspCmdChTolvinCalibration& calibration, eCPDERegsType kind);
  // Returns false, and starts nothing, if the engine would read beyond a buffer.
  bool EngineStart(pde::Pass pass, ePDETrigger trigger);
  std::uint32_t GmsCountStore(CBuffer* list);
  void PDEPowerUp(std::uint64_t channel);
  void PDEPowerDown();
  void StreamReset();
  void ResetVars();
  static std::uint64_t GetTimePassed(std::uint64_t start);

  // CPDEProcCommands.cpp
  void CalibrationReplace(const std::uint8_t* calibration);
  void PropertyApply(std::uint32_t id, std::uint32_t value);
  void OutputConfigApply(std::uint64_t channel, const sPDEOutputConfig& config);

  // CPDEProcTolvin.cpp. Here and below a frame's handler returns false if the set is to be released.
  bool TolvinAdmit();
  bool TolvinHandleFrame(eCPDEUseCase useCase);
  bool TolvinHandleReprocessFrame(eCPDEUseCase useCase);
  void TolvinHandleFrameDone(eCPDEUseCase useCase);
  void TolvinHandleReprocessFrameDone(eCPDEUseCase useCase);
  void TolvinHandleFrameDoneMetaData(const pde::Road& road, const pde::InputSet& frame, bool clear, std::uint32_t bin0,
                                     bool verdict);
  const pde::sCPDEProcTolvinSingleRef& TolvinReferenceSelect(std::uint32_t subMode, float temperature);
  bool TolvinInputFormatSet(const pde::InputSet& frame);
  void TolvinReconfigurePDE(eCPDEUseCase useCase, std::uint32_t subMode);
  void TolvinWriteChannelsSet(pde::Road& road);
  void TolvinSetSmartRef(ePDERMACh channel, const pde::sCPDEProcTolvinSingleRef& reference);
  int TolvinDepthPost(const pde::Road& road, const pde::InputSet& frame, std::uint16_t width, std::uint16_t height);
  void TolvinSendToFD(const pde::Road& road, const pde::InputSet& frame);
  static bool TolvinFPDRun(std::uint32_t subMode, std::uint32_t bin0);
  void TolvinFPDNotifySafety(const pde::InputSet& frame, bool verdict);
  void TolvinGetLastFace(const pde::InputSet& frame, bool colour);
  bool TolvinPPDRunPossible() const;
  int TolvinPPDRun(const pde::Road& road, const pde::InputSet& frame, bool& valid);

  // CPDEProcGMC.cpp
  bool TolvinGMCRunPossible() const;
  void TolvinGMCCheckReRun(const pde::InputSet& frame);
  void TolvinGMCColorRun(const pde::InputSet& frame);
  void TolvinGMCTargetsSet(const pde::Road& road);
  void TolvinGMCRun(const pde::Road& road, const pde::InputSet& frame);
  void TolvinGMCNotify();
  void TolvinGMCProcessResults(eCPDEUseCase useCase);
  void TolvinGMCProcessResultsIrProjector();
  void TolvinGMCCalibrationAccept(std::uint32_t flags);
  void TolvinGMCScanStep();
  void TolvinGMCScanAbandon();

  // CPDEProcSDoF.cpp
  bool SDoFMustWait(const pde::InputSet& set) const;
  bool SDoFAdmit(const pde::InputSet& set);
  void SDoFInputCopy(const pde::InputSet& frame);
  void SDoFFrameStore();
  bool SDoFHandleFrameWide();
  bool SDoFHandleFrameTele();
  bool SDoFCheckAndUseOutOfBoundMetaData(bool flag, bool mp);
  bool SDoFProduceTeleWideDepth(std::uint64_t completingChannel);
  void SDoFGMSPointsTake();
  void SDoFHandleFramesSIP0Done();
  void SDoFHandleFramesDone();
  void SDoFGMSLoopFitLine();
  void SDoFUpdateGMSLoopResults(const sPDE_GMSOutputConfig& result);
  bool FrontStereoHandleFrameIr();
  bool FrontStereoHandleFrameRGB();
  void FrontStereoHandleFrameFirstPassDone();
  void FrontStereoHandleFrameSecondPassDone();
  void FrontStereoHandleFrameDoneMetaData(std::uint32_t bin0);

  pde::State& s_;
  CPDEDrv* driver_;
};
