#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"
#include "camfirm/filters/DCN/CDcnProc.h"

enum eDIDuvPin : std::uint32_t {
  CBEFDPROCESSORTq11_INPUT_0 = 0,
  CBEFDPROCESSORTq11_OUTPUT_0 = 0,
  CBEFDPROCESSORTq11_POOL_0 = 0
};

struct AcV1CropResizeCfg;
struct sOzulIpcProgramCallParam;

namespace DIDuvCmd {

using PropertyWrite = PropertyCmd<0>;
using Reserved = PlainCmd<1>;

}  // namespace DIDuvCmd

class CAICamProc : public CDetectionFilter {
 public:
  CAICamProc(const char* name, CObject* parent, int priority, std::uint32_t identifier, std::uint64_t channels,
             std::uint64_t inputs, std::uint64_t outputs, std::uint64_t pools)
      : CDetectionFilter(name, parent, priority, identifier, channels, inputs, outputs, pools) {}

  int PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value) {
    return CChannelCmd::Send(*this, channel, DIDuvCmd::PropertyWrite{id, value});
  }
};

// Detects, tracks and judges faces in each channel's image pyramid with the DIDuv networks. It reports them to the
// region-of-interest service, and in one output buffer for each frame. Frames are processed one at a time: the task
// waits for every network, and holds the lock meanwhile.
class CAICamProcKelbo1 : public CAICamProc {
 public:
  static constexpr std::uint16_t ModelIndexs[] = {4, 5, 6, 7};

  CAICamProcKelbo1(const char* name, CObject* parent, int priority, std::uint32_t identifier, std::uint64_t channels);
  ~CAICamProcKelbo1() override;

  std::uint32_t MetaDataSize() const;  // bytes of one result

 protected:
  void ChannelStarted(std::uint64_t channel) override;
  void ChannelStopped(std::uint64_t channel) override;
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;
  void DataProcessor(std::uint64_t pin, std::uint64_t length, void* data) override;
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;

 private:
  enum eNetwork : std::uint32_t { kDetector, kExemplar, kCorrelation, kAttributes, kNetworks };
  struct ControlBlock;
  struct FrameContext;
  struct Resource;
  struct Channel;

  static void NetProcDone(const sOzulIpcProgramCallParam* call, std::uint32_t length, void* owner);
  static void IpcDownCb(void* owner);
  // Tries once to load the networks. Returns 1 if they are loaded already, else 0 or kFailed.
  int Enable();
  void CmdPropertyWrite(std::uint64_t channel, DIDuvCmd::PropertyWrite property);
  void DebugOptionsSet(ControlBlock& control, std::uint32_t value);

  bool FrameBegin(FrameContext& frame);
  bool ReplayLoad(FrameContext& frame);
  void FrameRun(FrameContext& frame);
  void FrameDone(FrameContext& frame);
  void PyramidSave(const FrameContext& frame, std::uint32_t number) const;

  // The stages. Those that return bool tell whether their network's output is there.
  void AcV1SetFrameInfo(FrameContext& frame);
  bool AcV1CropFromYuvPyramid(const AcV1CropResizeCfg& order, const FrameContext& frame, std::uint64_t destination,
                              const char* title);
  template <typename Batch>
  bool CropBatch(const Batch& batch, const FrameContext& frame);
  bool NetRun(eNetwork network, const FrameContext& frame, std::initializer_list<std::uint64_t> buffers,
              std::uint32_t procedure);
  bool PreProcessor(FrameContext& frame);
  void DetPostProcessor(FrameContext& frame);
  bool TrkPreProcessor(FrameContext& frame);
  void TrkPostProcessor(FrameContext& frame, bool hasScores);
  bool AttrPreProcessor(FrameContext& frame);
  void AttrPostProcessor(FrameContext& frame);

  bool enabled_ = false;
  bool linkDown_ = false;
  CPooledLock lock_;
  Resource* resource_;
};
