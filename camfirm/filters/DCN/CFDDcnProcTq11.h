#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"
#include "camfirm/filters/DCN/CDcnProc.h"

enum eFDDcnInput : std::uint32_t { CFDDCNPROC_INPUT_FRAME, CFDDCNPROC_INPUT_DEPTH };
enum eFDDcnOutput : std::uint32_t { CFDDCNPROC_OUTPUT_FRAME, CFDDCNPROC_OUTPUT_FRAME_D };

struct sCIspFwDetectorFDResults;
struct sDcnMetaView;
struct sOzulIpcProgramCallParam;

// Finds faces in the IR camera's frames with the face-detection network, writes them into the host's metadata, and
// passes each frame on to the attention filter. Up to eight frames wait for the coprocessor at a time. Depth frames
// pass with an empty result. The filter's task holds the lock while it works, so that the coprocessor's memory cannot
// be taken away under it.
class CFDDcnProcTq11 : public CFDDcnProc {
 public:
  static constexpr std::uint16_t ModelIndexs = 0;

  CFDDcnProcTq11(const char* name, CObject* parent, int priority, std::uint32_t identifier, std::uint64_t channels);
  ~CFDDcnProcTq11() override;
  using CObject::Info;
  int Info() const override;

 protected:
  virtual int FilterStarted() { return 0; }
  virtual int FilterStopped() { return 0; }
  void Started() override { FilterStarted(); }
  void Stopped() override { FilterStopped(); }
  void ChannelStarted(std::uint64_t channel) override;
  void ChannelStopped(std::uint64_t channel) override;
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;
  void DataProcessor(std::uint64_t pin, std::uint64_t length, void* data) override;
  bool OverdueComplete() override;
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;

 private:
  struct ControlBlock;
  struct Frame;
  struct FrameContext;
  struct Resource;

  static void NetProcDone(const sOzulIpcProgramCallParam* call, std::uint32_t length, void* owner);
  static void IpcDownCb(void* owner);
  int InitializeOnce();
  void ReleaseResources();
  void Drain();

  // Frames.
  bool Admit(Frame& frame, std::uint64_t count);
  bool IsOfItsPin(const Frame& frame);
  void Stamp(const Frame& frame);
  void DepthFramePass(const Frame& frame);
  void NetProcess(FrameContext& context);
  void FrameComplete(FrameContext& context);
  void PostProcess(FrameContext& context);
  void ResultsTest(FrameContext& context);
  void FrameLinePrint(const FrameContext& context) const;
  void FrameSend(const Frame& frame, eFDDcnOutput output);
  void ContextRelease(FrameContext& context);

  // Properties.
  void CmdPropertyWrite(std::uint64_t channel, DcnCmd::PropertyWrite property);
  bool TestPropertyWrite(std::uint32_t id, std::uint32_t value);
  void PipelineConfigSet(std::uint32_t value);
  void SingleFrameModeSet(bool on);
  void MemoryPrint() const;
  static void PostProcTest(int runs);

  bool initialized_ = false;
  CPooledLock lock_;
  ControlBlock* control_;
  Resource* resource_;
  CPipe* postProcPipe_;
};
