#include <algorithm>
#include <utility>
#include "camfirm/common/misc/Platform.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/DCN/CFDDcnProcTq11State.h"
#include "camfirm/filters/DCN/DetectorPlatform.h"
#include "camfirm/filters/DCN/modules/fd/FaceModel.h"
#include "camfirm/protocol/CameraChannels.h"

using namespace FaceFilter;

namespace {

constexpr std::uint32_t kClientTag = 0x66646972;  // "fdir"
constexpr int kPipeDepth = 10;
constexpr std::uint64_t kAlignment = 64;
constexpr Ticks kDrainTicks = 1000;

}  // namespace

CFDDcnProcTq11::CFDDcnProcTq11(const char* name, CObject* parent, int priority, std::uint32_t identifier,
                               std::uint64_t channels)
    : CFDDcnProc(name, parent, priority, identifier, channels, kInputs, kOutputs, kPools),
      control_(new ControlBlock),
      resource_(new Resource),
      postProcPipe_(new CPipe("PostProcPipe", this, kPipeDepth)) {
  FFW_ASSERT(control_ && resource_ && postProcPipe_);
  TaskSpawn();
  BindInput(kInfraredChannel, 0, kPostProcInput, postProcPipe_);
}

CFDDcnProcTq11::~CFDDcnProcTq11() {
  if (COzulClient* client = COzulClient::Ready()) client->UnRegIpcSapCallBacks(this);
  BindInput(kInfraredChannel, 0, kPostProcInput, nullptr);
  ReleaseResources();
  delete postProcPipe_;
  delete resource_;
  delete control_;
}

int CFDDcnProcTq11::Info() const {
  resource_->log.Show(true);
  return 0;
}

int CFDDcnProcTq11::Resource::Initialize(CFDDcnProcTq11& owner, const ControlBlock& control) {
  if (!COzulClient::Ready()) {
    if (owner.LogsWarnings()) FFW_WARNING("[OzulIpc] ozulclient not initialized");
    return kFailed;
  }
  model.programId = ModelIndexs;
  model.clientTag = kClientTag;
  if (CDcnProcTq11::NetInitialize(model, NetProcDone, &owner, IpcDownCb) != 0 || IpcResourceAcquire() != 0)
    return kFailed;

  const SysPlatformId platform = DetectorPlatformOf(PlatformId());
  if (platform == 0 && owner.DbgLevel() >= kDbgDetails) FFW_ERROR("Fw platform %d", PlatformId());
  state = new State;
  if (!state) return kFailed;
  // If the post-processing does not start, frames pass without faces.
  postProc.start(FaceModel::kConfig, control.onlineCustomization, *state, control.singleFrameMode, {}, platform);
  return 0;
}

// The buffers are at least as large as the tensors that this filter reads and writes, whatever the program says.
int CFDDcnProcTq11::Resource::IpcResourceAcquire() {
  for (FrameContext& context : contexts) {
    allocator.request(&context.netInput, std::max<std::uint64_t>(model.inputSize, FaceNetwork::kTensorBytes),
                      kAlignment);
    allocator.request(&context.netOutput, std::max<std::uint64_t>(model.outputSize, FaceNetwork::kTensorBytes),
                      kAlignment);
  }
  allocator.request(&sharedBuffer, model.sharedSize, kAlignment);
  return CDcnProcTq11::NetMemoryAllocate(allocator, model.memory);
}

void CFDDcnProcTq11::Resource::Release() {
  postProc.stop();
  delete std::exchange(state, nullptr);
  allocator.deallocate();
  model.memory = {};
}

CFDDcnProcTq11::FrameContext* CFDDcnProcTq11::Resource::ContextAcquire() {
  for (FrameContext& context : contexts) ContextReturn(context);
  const std::int64_t index = indices.Get();
  if (index < 0) return nullptr;
  FrameContext& context = contexts[index];
  context.taken = true;
  context.message.contextIndex = static_cast<std::uint32_t>(index);
  return &context;
}

void CFDDcnProcTq11::Resource::ContextReturn(FrameContext& context) {
  if (!context.taken || context.inUse || context.awaited) return;
  context.taken = false;
  indices.Return(context.message.contextIndex);
}

int CFDDcnProcTq11::InitializeOnce() {
  const CResourceLock lock(lock_);
  if (initialized_) return 0;
  initialized_ = resource_->Initialize(*this, *control_) == 0;
  if (!initialized_) {
    resource_->Release();
    return kFailed;
  }
  AnswerNote();  // the coprocessor has loaded the networks
  return 0;
}

void CFDDcnProcTq11::ReleaseResources() {
  const CResourceLock lock(lock_);
  for (FrameContext& context : resource_->contexts) {
    context.awaited = false;
    ContextRelease(context);
  }
  resource_->Release();
  initialized_ = false;
}

void CFDDcnProcTq11::IpcDownCb(void* owner) { static_cast<CFDDcnProcTq11*>(owner)->ReleaseResources(); }

void CFDDcnProcTq11::NetProcDone(const sOzulIpcProgramCallParam* call, std::uint32_t, void* owner) {
  CFDDcnProcTq11& filter = *static_cast<CFDDcnProcTq11*>(owner);
  const sOzulMessage& message = call->message;
  ++filter.control_->run.completions;
  filter.AnswerNote();
  if (message.contextIndex >= kContexts) return;
  FrameContext& context = filter.resource_->contexts[message.contextIndex];
  if (!context.awaited || message.frameTag != static_cast<std::uint16_t>(context.message.frameTag)) return;
  context.completion = message.completion;
  context.doneTime = IspTimeCodeGet();
  context.awaited = false;
  if (context.inUse && context.message.PostTo(*filter.postProcPipe_, 0) != 0)
    FFW_WARNING("FD: post processing pipe full");
}

void CFDDcnProcTq11::ContextRelease(FrameContext& context) {
  if (std::exchange(context.inUse, false)) ++control_->run.released;
  context.frame = {};
  resource_->ContextReturn(context);
}

void CFDDcnProcTq11::ChannelStarted(std::uint64_t channel) {
  if (channel == kInfraredChannel) {
    control_->run = {.channelStartTime = IspMicrosecondsGet(), .ir = {}, .depth = {}};
    resource_->log.Clear();
  }
  CFDDcnProc::ChannelStarted(channel);
  if (channel == kInfraredChannel)
    CLogger::Log("FD ChannelStarted %zu at 0x%llx\n", channel, static_cast<unsigned long long>(IspTimeCodeGet()));
}

void CFDDcnProcTq11::ChannelStopped(std::uint64_t channel) {
  const CResourceLock lock(lock_);
  if (channel == kInfraredChannel && initialized_) {
    CLogger::Log("FD ChannelStopped %zu at 0x%llx\n", channel, static_cast<unsigned long long>(IspTimeCodeGet()));
    Drain();
    if (control_->showLogAtStop) resource_->log.Show(control_->showLogWithPauses);
  }
  CFDDcnProc::ChannelStopped(channel);
}

// Gives up the frames in flight. After one time-out the coprocessor counts as silent, and is not waited for again.
void CFDDcnProcTq11::Drain() {
  if (resource_->Outstanding() == 0) return;
  FFW_WARNING("FD Outstanding Ctx %zu", resource_->Outstanding());
  const ControlBlock::Run& run = control_->run;
  bool answers = true;
  for (FrameContext& context : resource_->contexts) {
    if (!context.inUse) continue;
    for (ffwMsg message; context.awaited && answers;) answers = postProcPipe_->Pend(&message, kDrainTicks) == 0;
    if (run.requests != run.completions) CLogger::Log("FD ozulReq send %d rsvd %d", run.requests, run.completions);
    context.frame.log->releasedWithoutOutput = 1;
    ContextRelease(context);
  }
  postProcPipe_->Drop();
}
