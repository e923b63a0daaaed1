#include "camfirm/filters/DCN/CDcnAttnTq11.h"

#include <algorithm>
#include <utility>
#include "camfirm/common/misc/Platform.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/ffw64_rtxc/ffw/Rounding.h"
#include "camfirm/filters/DCN/CDcnAttnTq11State.h"
#include "camfirm/protocol/CameraChannels.h"

using namespace AttentionFilter;

namespace {

constexpr std::uint32_t kClientTag = 0x61646d74;  // "admt"
constexpr Ticks kDrainTicks = 1000;

}  // namespace

CDcnAttnTq11::CDcnAttnTq11(const char* name, CObject* parent, int priority, std::uint32_t identifier,
                           std::uint64_t channels)
    : CDcnProcTq11(name, parent, priority, identifier, channels),
      control_(new ControlBlock),
      resource_(new Resource(this)) {
  FFW_ASSERT(control_ && resource_);
}

CDcnAttnTq11::~CDcnAttnTq11() {
  if (COzulClient* client = COzulClient::Ready()) client->UnRegIpcSapCallBacks(this);
  for (AttnFrameContext& context : resource_->contexts) {
    context.inUse = false;
    context.frame = {};
  }
  ReleaseResources();
  delete resource_;
  delete control_;
}

CDcnProcTq11::FrameContext* CDcnAttnTq11::ctxs(std::uint32_t index) {
  return index < kContexts ? &resource_->contexts[index] : nullptr;
}

int CDcnAttnTq11::Resource::Initialize(CDcnAttnTq11& owner, const ControlBlock& control) {
  if (!COzulClient::Ready()) {
    if (owner.LogsWarnings()) FFW_WARNING("[OzulIpc] ozulclient not initialized");
    return kFailed;
  }
  constexpr std::uint16_t kPrograms[kModels] = {OZUL_PROGRAM_ATTENTION, OZUL_PROGRAM_LANDMARKS, OZUL_PROGRAM_OBJECTS};
  for (const int i : {kAttention, kLandmarks, kObjects}) {
    models[i].programId = kPrograms[i];
    models[i].clientTag = kClientTag;
    if (NetInitialize(models[i], NetProcDone, &owner, i == kAttention ? IpcDownCb : nullptr) != 0) return kFailed;
  }
  const SysPlatformId platform = DetectorPlatformOf(PlatformId());
  if (platform == 0 && owner.DbgLevel() >= kDbgDetails) FFW_ERROR("Fw platform %d", PlatformId());
  if (IpcResourceAcquire() != 0 || runtime.Acquire() != 0) return kFailed;
  operation = new CIspOperationVisPipeTq11("Attn", &owner, nullptr, reinterpret_cast<void*>(pioMemory),
                                           CIspOperationVisPipeTq11::GetPIOMemroySize(nullptr, nullptr));
  pdp = new CISPPDPDrvTq11("VisPipe1PDP", &owner, runtime.Image(), kPdpRegisters);
  algorithms = new VukAttnAlgoContainer;
  if (!operation || !pdp || !algorithms) return kFailed;
  // Without object detection frames still pass.
  algorithms->initialize(platform, control.onlineCustomization, control.singleFrameMode);
  return 0;
}

// The buffers are at least as large as what this filter reads and writes, and as what the programs say.
int CDcnAttnTq11::Resource::IpcResourceAcquire() {
  using namespace AttentionNetworks;
  constexpr std::uint64_t kAlignment = 64;
  constexpr std::uint64_t kScratchUnit = 16384;
  constexpr std::uint64_t kImage16Bytes = kImageBytes * sizeof(std::uint16_t);
  const auto request = [&](std::uint64_t& address, std::uint64_t bytes, std::uint64_t described = 0) {
    allocator.request(&address, std::max(bytes, described), kAlignment);
  };
  for (AttnFrameContext& context : std::span(contexts, kContexts)) {
    request(context.attentionInput, kImageBytes, models[kAttention].inputSize);
    request(context.attentionOutput, kAttentionBytes, models[kAttention].outputSize);
    request(context.networkImage, kImageBytes, models[kLandmarks].inputSize);
    request(context.upright, kImage16Bytes);
    request(context.crop, kImage16Bytes);
    request(context.landmarkOutput, kLandmarkBytes, models[kLandmarks].outputSize);
    request(context.objectCrop, kImage16Bytes);
    request(context.objectInput, kImageBytes, models[kObjects].inputSize);
    request(context.objectOutput, kObjectBytes, models[kObjects].outputSize);
  }
  std::uint64_t scratchBytes = 0;
  for (const COzulModelInfo& model : models) scratchBytes = std::max(scratchBytes, model.sharedSize);
  request(scratch, RoundUp(scratchBytes, kScratchUnit));
  request(pioMemory, CIspOperationVisPipeTq11::GetPIOMemroySize(nullptr, nullptr));
  request(depth.address, AttentionModel::kDepthBytes);
  depth.Clear();
  return NetMemoryAllocate(allocator, memory);
}

void CDcnAttnTq11::Resource::Release() {
  profile.clear();
  delete std::exchange(algorithms, nullptr);
  delete std::exchange(pdp, nullptr);
  runtime.Release();  // first, since a run that has timed out may still end
  delete std::exchange(operation, nullptr);
  depth.Clear();
  allocator.deallocate();
  memory = {};
}

int CDcnAttnTq11::InitializeOnce() {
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

// The frames in flight go on without their networks' results.
void CDcnAttnTq11::ReleaseResources() {
  const CResourceLock lock(lock_);
  for (AttnFrameContext& context : std::span(resource_->contexts, kContexts)) {
    std::ranges::fill(context.awaited, false);
    if (!context.inUse) continue;
    resource_->MetaInitialize(context.frame);
    FrameDone(context, context.flags | kPostProcFailed);
  }
  resource_->Release();
  initialized_ = false;
}

void CDcnAttnTq11::IpcDownCb(void* owner) { static_cast<CDcnAttnTq11*>(owner)->ReleaseResources(); }

// Returns false if the coprocessor does not answer.
bool CDcnAttnTq11::NetworksAwait(const AttnFrameContext& context) {
  for (ffwMsg message; context.IsAwaited();)
    if (postProcPipe_->Pend(&message, kDrainTicks) != 0) return !context.IsAwaited();
  return true;
}

void CDcnAttnTq11::ChannelStarted(std::uint64_t channel) {
  if (channel == kInfraredChannel) {
    const CResourceLock lock(lock_);
    CLogger::Log("AD ChannelStarted %zu at 0x%llx\n", channel, static_cast<unsigned long long>(IspTimeCodeGet()));
    control_->wasEngaged = false;
    resource_->depth.Clear();
  }
  CDcnProcTq11::ChannelStarted(channel);
}

// Gives up the frames in flight. After one time-out the coprocessor counts as silent, and is not waited for again.
void CDcnAttnTq11::ChannelStopped(std::uint64_t channel) {
  constexpr int kDetail = 50;
  const CResourceLock lock(lock_);
  if (channel == kInfraredChannel && initialized_) {
    CLogger::Log("AD ChannelStopped %zu at 0x%llx\n", channel, static_cast<unsigned long long>(IspTimeCodeGet()));
    bool answers = true;
    for (AttnFrameContext& context : std::span(resource_->contexts, kContexts)) {
      if (!context.inUse) continue;
      FFW_WARNING("AD Outstanding Ctx %zu", static_cast<std::size_t>(PostProcContextOutstanding()));
      answers = answers && NetworksAwait(context);
      if (counters_.calls != counters_.completions)
        FFW_WARNING("AD ozulReq send %d rsvd %d", counters_.calls, counters_.completions);
      context.frame = {};
      PostProcContextRelease(context.index);
    }
    postProcPipe_->Drop();
    resource_->profile.summary(DbgLevel() >= kDbgDetails ? kDetail : 0);
    resource_->profile.clear();
  }
  CDcnProcTq11::ChannelStopped(channel);
}
