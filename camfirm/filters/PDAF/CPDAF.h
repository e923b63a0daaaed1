#pragma once

#include <cstdint>

#include "camfirm/bases/PDAF/Sensor.h"
#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"

struct sCIspCmdVorteChAFFocusNow;
struct sCIspRectNormalized;

// Which cameras measure. With the last two, all results are posted together, and channel 0 leads.
enum class PDAFMultiCamBehavior : std::uint32_t {
  UNSET,
  MASTER_ONLY,
  WIDE_ONLY,
  TELE_ONLY,
  NONE,
  ANY,
  ALL,
  WIDE_MASTER
};

// Phase-detection focus for all channels. It measures the defocus of each frame, and sends a CPDAFResult to the
// channel's focus filter, which moves the lens. The operations pass a command to the filter's task; they return kFailed
// for a channel that cannot exist. Of two that don't wait, the later replaces one that the task has not taken yet.
class CPDAF : public CMultiFilter {
 public:
  CPDAF(const char* name, CObject* parent, int priority, std::uint64_t channels);
  ~CPDAF() override;

  enum eInput : std::uint32_t { INPUT_PIXELS, INPUT_AFE, INPUT_SHIFT_MAP, kInputs };
  enum eOutput : std::uint32_t { OUTPUT_FOCUS, OUTPUT_SPARE, kOutputs };  // the second asks for the next window
  enum ePool : std::uint32_t { POOL_RESULT, kPools };

  virtual int configure(std::uint64_t channel, const PDAF::Sensor& sensor);
  bool isEnabled(std::uint64_t channel) const;
  int setDebug(std::uint64_t channel, std::uint32_t mask, bool set);
  void rpcSetupChanged();
  int setVisibleRect(std::uint64_t channel, const sCIspRectNormalized& rect, bool wait);
  // Takes 16 windows and their weights. One weighted window, or all, mean a tap.
  int setUserDefinedROI(std::uint64_t channel, const sCIspRectNormalized* windows, const std::uint8_t* weights,
                        bool wait);
  int focusHint(std::uint64_t channel);
  int control(std::uint64_t channel, std::uint64_t control, const std::uint8_t* data);  // 36 bytes
  int setMultiCamBehavior(std::uint32_t behavior);                                      // a PDAFMultiCamBehavior
  int focusNow(std::uint64_t channel, sCIspCmdVorteChAFFocusNow* request);
  int PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value, int timeout);
  int PropertyRead(std::uint64_t channel, std::uint32_t id, std::uint32_t* value);  // none is readable: all give 0

  using CMultiFilter::Cmd;
  int Cmd(sCIOObjectCmd* command, int timeout) override;
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;
  void Started() override;
  void Stopped() override;
  void ChannelStarted(std::uint64_t channel) override;
  void ChannelStopped(std::uint64_t channel) override;
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;
  int SignalProcessor(SemaphoreId semaphore) override;

 private:
  class State;

  template <typename Command>
  int Send(std::uint64_t channel, const Command& command, int timeout);

  State* const state_;
};
