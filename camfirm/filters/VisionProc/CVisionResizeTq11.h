#pragma once

#include <memory>

#include "camfirm/bases/FrameMessages.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/ffw64_rtxc/ffw/CFSM.h"
#include "camfirm/ffw64_rtxc/ffw/CTypedFifo.h"
#include "camfirm/ffw64_rtxc/ffw/CTypedPool.h"
#include "camfirm/filters/VisionProc/CVisionResize.h"

class CVisionStatsDrvTq11;
enum class eAispInterruptSource : std::uint32_t;
struct sMetaData;

// Capture announces each frame before the sensor sends it, and waits until the filter has programmed a vision unit for
// it. The frame is finished when the unit's DMA is done; a stop waits for that, up to a quarter of a second. The IR
// camera has a second unit, which writes a copy at full size.
class CVisionResizeTq11 : public CVisionResize {
 public:
  CVisionResizeTq11(const char* name, CObject* parent, int priority, std::uint64_t count, std::uint64_t channel,
                    bool withIROutput);
  ~CVisionResizeTq11() override;
  using CObject::Info;
  int Info() const override;

  void Started() override;
  void Stopped() override;
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t infoLength,
                       void* info) override;
  int SignalProcessor(SemaphoreId semaphore) override;

  virtual void DMAInfo() {}
  virtual void InterruptsMask();
  virtual void InterruptsUnmask();

 private:
  struct sVisionResizeFrameDescr {
    CBufferRef buffers[ICVisionSlot::kCount];
    sFrameExtraInfo info;
    sRectSize outputSize;
    CBufferRef image;
    CBufferRef irImage;
  };

  template <void (CVisionResizeTq11::*step)()>
  static int Action(void* filter) {
    (static_cast<CVisionResizeTq11*>(filter)->*step)();
    return 0;
  }
  static int ReadyEntry(void* filter, int selfTransitions);
  static int DmaDoneCallback(void* filter, std::uint32_t bits, eAispInterruptSource source);
  static const sCFSMElem kMachine[];

  void Post(int event);
  void InputProcess();
  bool InputProcessCommon(sVisionResizeFrameDescr& frame, const sMetaData& meta);
  bool OutputBuffersGet(sVisionResizeFrameDescr& frame, const sMetaData& meta);
  void PhasePixelsSetup(CVisionStatsDrvTq11& unit, const sMetaData& meta) const;
  void FixedIRSetup();
  void ResizeSetup(const sMetaData& meta);
  void IRCopySetup(const CBuffer& image, const sMetaData& meta);
  void DmasDisable();
  void ProcessCompleted();
  void OutputFrame(const sVisionResizeFrameDescr& frame);
  void StopDefer();
  void StopAcknowledge();
  void StopAfterFrame();
  void QueueFlush();
  // Without a pool there can be no copy, and the resized images go on alone.
  bool WritesIRCopy() const { return irUnit_ && irOutput_ && Pool(kPoolIR); }

  static constexpr std::uint64_t kFramesMax = 4;  // with the one in the unit

  std::unique_ptr<CVisionStatsDrvTq11> unit_;
  std::unique_ptr<CVisionStatsDrvTq11> irUnit_;
  CTypedPool<sVisionResizeFrameDescr> framePool_{kFramesMax};
  CTypedFifo<sVisionResizeFrameDescr> frameQ_{kFramesMax};
  sVisionResizeFrameDescr* current_ = nullptr;
  CFSM::Machine* fsm_;
  SemaphoreId dmaDone_;
  int interruptHandle_;
};
