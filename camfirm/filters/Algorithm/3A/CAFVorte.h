#pragma once

#include "camfirm/bases/CAFBase.h"
#include "camfirm/filters/Algorithm/3A/Focus/FocusShared.h"

struct sCAFCameraFocusState;
struct sCIspAFScoreHistory;
struct sCIspCmdVorteChAFContinuousFocusEnable;
struct sCIspCmdVorteChAFFocusNow;
struct sCIspCmdVorteChAFMatrixModeConfigGet;
struct sCIspCmdVorteChAFMatrixModeConfigSet;
struct sCIspCmdVorteChAFMatrixModeDebugGet;

// The focus filter of all cameras.
//
// A channel's frame is processed once each of its bound statistics inputs has delivered; the newest result of phase
// detection and of the blur measure go with it. The step (Focus/FocusStep.h) posts an sAFMetaData to capture, which
// moves the lens and echoes the result in a later frame's record. A search waits for that echo before its next step.
//
// Channels are absolute numbers. A command for a channel that the filter does not serve does nothing.
class CAFVorte : public CAFBase {
 public:
  CAFVorte(const char* name, CObject* parent, int priority, std::uint64_t firstChannel, std::uint64_t channels);
  ~CAFVorte() override;
  int DbgLevelSet(int level) override;
  using CObject::Info;
  int Info() const override;

  int BindInput(std::uint64_t channel, std::uint64_t port, std::uint64_t pin, CPipe* pipe) override;
  int BindOutput(std::uint64_t channel, std::uint64_t port, std::uint64_t pin, CPipe* pipe) override;
  int BindBufferPool(std::uint64_t channel, std::uint64_t port, std::uint64_t slot, CBufferPool* pool) override;
  // Also resets the channel's driver, with its window weights and search positions.
  int ChannelStart(std::uint64_t channel) override;
  int ChannelStop(std::uint64_t channel, int timeout) override;

  // Searches.
  int PeakTrackingEnable(std::uint64_t channel, bool on, bool now);
  int PeakTrackingStart(std::uint64_t channel, std::uint32_t direction, std::uint32_t speed, bool now);
  int ContinuousFocusEnable(std::uint64_t channel, const sCIspCmdVorteChAFContinuousFocusEnable* record);
  int PDAFEnable(std::uint64_t channel, bool on);
  // After a pause: the scores of an unfinished search are out of date.
  int SearchRenew(std::uint64_t channel);
  int FocusHint(std::uint64_t channel);
  int FocusNow(std::uint64_t channel, const sCIspCmdVorteChAFFocusNow* record);
  // Returns once the lens is at rest and held for the bracket, or a channel stops.
  int FocusAndSuspendForBracket(std::uint64_t channel, bool allChannels);
  int FocusAndSuspendForBracketParams(std::uint64_t channel, std::uint32_t minWaitUs);

  // Settings.
  int FocusPosOverride(std::uint64_t channel, std::uint16_t position, bool now);
  int FocusModeSet(std::uint64_t channel, std::uint16_t mode, bool now);
  int FocusModeGet(std::uint64_t channel, std::uint16_t* mode, bool now);
  int MatrixModeConfigSet(std::uint64_t channel, sCIspCmdVorteChAFMatrixModeConfigSet* record, bool now);
  int MatrixModeConfigGet(std::uint64_t channel, sCIspCmdVorteChAFMatrixModeConfigGet* record, bool now);
  int FocusMultiCamBehaviorSet(std::uint64_t channel, eCAF_FOCUS_MULTICAM_BEHAVIOR behavior);
  // The table must outlive the filter.
  int FocusPeakTrackingSpeedTableSet(std::uint64_t channel, const sFocusPeakTrackingSpeedTable* table);

  // Results. `positions` has room for 256; the slave's values have 8 fractional bits.
  int MatrixModeDebugGet(std::uint64_t channel, sCIspCmdVorteChAFMatrixModeDebugGet* record, bool now);
  int ScanHistoryGet(std::uint64_t channel, std::uint32_t* count, std::uint16_t* positions,
                     sCIspAFScoreHistory* history);
  int FocusSlavePosGet(std::uint64_t channel, int* millimetres);
  int FocusSlaveDistGet(std::uint64_t channel, int* centimetres);

  // The task's hooks. Their channels count from the first that the filter serves.
  void Started() override;
  void ChannelStarted(std::uint64_t channel) override;
  void ChannelStopped(std::uint64_t channel) override;
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;
  int SignalProcessor(SemaphoreId semaphore) override;

 private:
  struct Commands;
  static constexpr std::uint32_t kBracketToken = 1;  // of the deferred bracket command

  void ChannelResetState(sCAFCameraFocusState& state);
  void CAFProcess(sCAFCameraFocusState& state);
  void BracketTimerStart();

  const std::uint64_t channelBaseNumber_;
  af::FocusShared shared_;
  _clkblk* bracketTimer_;  // may be null
  SemaphoreId bracketTimerExpired_;
};
