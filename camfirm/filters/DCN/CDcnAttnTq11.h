#pragma once

#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"
#include "camfirm/filters/DCN/CDcnProcTq11.h"

enum eDcnInput : std::uint32_t { CDCNPROC_INPUT_0, CDCNPROC_INPUT_1 };  // Frames, and depth maps.
enum eDcnOutput : std::uint32_t { CDCNPROC_OUTPUT_0, CDCNPROC_OUTPUT_1 };

struct sCIspFwDetectorADResults;
struct sMetaData;

// Judges whether the user whom the IR camera sees engages with the device. The selected face of a frame is cropped,
// turned upright and given to the attention and landmark networks. On some boards a frame without a face goes to the
// object network instead, which tells whether something covers the camera. The latest depth map adds the distance.
//
// The results go into the host's metadata, which leaves for the exposure of the IR camera. Each frame's leaves once,
// whatever the coprocessor does; without an answer the face's pose and distance alone decide. Only a channel stop gives
// up the frames that still wait.
//
// The filter's task holds the lock while it works, so that the coprocessor's memory cannot be taken away under it.
class CDcnAttnTq11 : public CDcnProcTq11 {
 public:
  CDcnAttnTq11(const char* name, CObject* parent, int priority, std::uint32_t identifier, std::uint64_t channels);
  ~CDcnAttnTq11() override;

 protected:
  void ChannelStarted(std::uint64_t channel) override;
  void ChannelStopped(std::uint64_t channel) override;
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;
  FrameContext* ctxs(std::uint32_t index) override;
  int PostProcessor(std::uint32_t index) override;
  bool OverdueComplete() override;
  int CmdPropertyWrite(CObject* owner, std::int32_t command, std::uint64_t length, void* record) override;
  int CmdReserved(CObject*, std::int32_t, std::uint64_t, void*) override { return 0; }

 private:
  struct ControlBlock;
  struct Resource;
  struct Frame;
  struct AttnFrameContext;

  static void IpcDownCb(void* owner);
  int InitializeOnce();
  void ReleaseResources();
  bool NetworksAwait(const AttnFrameContext& context);

  // Frames.
  void SectionReset();
  void DepthKeep(const Frame& frame);
  bool SkipsAttention() const;
  void AdFrameProcessor(AttnFrameContext& context);
  void OdFrameProcessor(AttnFrameContext& context);
  bool NetworksCall(AttnFrameContext& context, std::initializer_list<std::uint32_t> models);
  void AdPostProcessor(AttnFrameContext& context);
  void OdPostProcessor(AttnFrameContext& context);
  void NetworksRecord(const AttnFrameContext& context, const std::uint8_t* attention,
                      const std::uint8_t* landmarks) const;
  void ResultsReplace(sCIspFwDetectorADResults& results) const;
  std::uint64_t JudgeWithoutNetworks(AttnFrameContext& context);
  void FrameDone(AttnFrameContext& context, std::uint64_t flags);
  void FrameLinePrint(const AttnFrameContext& context) const;
  void HostMetaSend(const Frame& frame);

  // Images.
  bool PreProcessor(AttnFrameContext& context);
  bool OdPreProcessor(AttnFrameContext& context);
  bool FaceCrop(AttnFrameContext& context);
  void PdpSet(const sMetaData& meta);

  // Properties.
  void PipelineConfigSet(std::uint32_t value);
  void MemoryPrint() const;
  static void VisionPipeTest();

  bool initialized_ = false;
  CPooledLock lock_;
  ControlBlock* control_;
  Resource* resource_;
};
