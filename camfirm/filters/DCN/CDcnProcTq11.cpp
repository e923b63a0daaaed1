#include "camfirm/filters/DCN/CDcnProcTq11.h"
#include <algorithm>
#include <cstring>

#include "camfirm/common/Debug/CDebugUtility.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/protocol/CameraChannels.h"

namespace {

constexpr char kLogSource[] = "filters/DCN/CDcnProcTq11";
constexpr int kPipeDepth = 8;
constexpr Ticks kRetryTicks = 3;
constexpr int kAttempts = 2;  // Each waits up to 250 ms for the coprocessor.

COzulClient* ClientOrError() {
  COzulClient* client = COzulClient::Ready();
  if (!client) FFW_ERROR("ozulclient not ready");
  return client;
}

template <typename Request>
bool Answered(Request request) {
  for (int attempt = 0; attempt < kAttempts && COzulClient::Ready(); ++attempt) {
    if (request() == 0) return true;
    KS_delay(0, kRetryTicks);
  }
  return false;
}

}  // namespace

int sDcnPostProcMsg::PostTo(CPipe& pipe, int timeout) const {
  ffwMsg message{};
  message.WordSet(MsgWord(sizeof *this, frameTag, eMsgClass::Data));
  std::memcpy(message.data, this, sizeof *this);
  return pipe.Post(&message, timeout);
}

CDcnProcTq11::CDcnProcTq11(const char* name, CObject* parent, int priority, std::uint32_t identifier,
                           std::uint64_t channels)
    : CDcnProc(name, parent, priority, identifier, channels, kInputs, kOutputs, kPools),
      postProcPipe_(new CPipe("PostProcPipe", this, kPipeDepth)),
      contextPool_(new CIndexPool(kContexts)) {
  TaskSpawn();
  BindInput(kInfraredChannel, 0, kPostProcInput, postProcPipe_);
}

CDcnProcTq11::~CDcnProcTq11() {
  if (COzulClient* client = COzulClient::Ready()) client->UnRegIpcSapCallBacks(this);
  delete contextPool_;
  if (BindInput(kInfraredChannel, 0, kPostProcInput, nullptr) != 0 && LogsErrors()) FFW_ERROR("BindInput failed");
  delete postProcPipe_;
}

int CDcnProcTq11::NetInitialize(COzulModelInfo& model, COzulClient::DoneCallback done, void* owner,
                                COzulClient::DownCallback down) {
  COzulClient* client = ClientOrError();
  if (!client || client->RegIpcSapCallBack(model.clientTag, 0, done, owner, down) != 0) return kFailed;

  std::memset(&model.description, 0, sizeof model.description);
  const auto describe = [&] {
    const int result = client->GetProgramDescription(model.clientTag, 0, model.programId, &model.description);
    if (result != 0 && CDebugUtility::InstanceDbgLevel() >= kDbgDetails)
      FFW_WARNING("GetProgramDescription Model %d, waiting for 3ms", model.programId);
    return result;
  };
  if (!Answered(describe)) return kFailed;
  const std::uint32_t needed = kOzulModelContracts::versions[model.programId];
  if (model.description.contractVersion != needed)
    FFW_WARNING("Net %d Ver. mismatch 0x%x (need) vs. 0x%x (get)", model.programId, needed,
                model.description.contractVersion);

  model.context.handle = ~std::uint64_t{0};
  if (!Answered([&] { return client->LoadProgram(model.clientTag, 0, model.programId, &model.context); }))
    return kFailed;
  COzulClient::InfoProgramDesc(model.description, model, CDebugUtility::InstanceDbgLevel());
  return 0;
}

int CDcnProcTq11::NetMemoryAllocate(CAllocatorLinear& allocator, COzulSharedMemoryHandle& memory) {
  if (!allocator.allocate()) return kFailed;
  memory = {allocator.block(), allocator.size(), allocator.handle()};
  return 0;
}

void CDcnProcTq11::NetCallPrepare(sOzulIpcProgramCallParam& call, const COzulModelInfo& model, std::uint32_t handle,
                                  const NetBuffers& buffers, const sDcnPostProcMsg& tag) {
  call = {.count = 1,
          .message = {.command = OZUL_CALL_PROCEDURE,
                      .clientTag = model.clientTag,
                      .length = sizeof call.message,
                      .programId = model.programId,
                      .frameTag = static_cast<std::uint16_t>(tag.frameTag),
                      .contextIndex = static_cast<std::uint16_t>(tag.contextIndex)}};
  const std::uint64_t byType[] = {buffers.input, buffers.output, buffers.shared};
  for (const auto& buffer : model.CallBuffers()) {
    call.address[call.count] = buffer.type < std::size(byType) ? byType[buffer.type] : 0;
    call.size[call.count] = buffer.size;
    call.handle[call.count++] = handle;
  }
}

int CDcnProcTq11::NetCall(sOzulIpcProgramCallParam& call) {
  COzulClient* client = ClientOrError();
  return client ? client->CallProcedure(call.message.clientTag, 0, call.message.programId, &call) : kFailed;
}

int CDcnProcTq11::NetProcessor(FrameContext& context, std::uint32_t contextIndex, const COzulModelInfo& model,
                               const COzulSharedMemoryHandle& memory, std::uint32_t slot) {
  context.message = {contextIndex, context.frameTag};
  context.callTime = IspTimeCodeGet();
  const NetBuffers buffers = slot < kNetworksMax ? NetBuffers{context.input[slot], context.output[slot], context.shared}
                                                 : NetBuffers{.shared = context.shared};
  NetCallPrepare(context.calls[slot], model, memory.handle, buffers, context.message);
  context.done[model.programId] = false;
  context.awaited[model.programId] = true;  // The answer may come before the call returns.
  if (NetCall(context.calls[slot]) == 0) return 0;
  context.awaited[model.programId] = false;
  return kFailed;
}

bool CDcnProcTq11::IsDone(const FrameContext& context) {
  return std::ranges::all_of(std::span(context.programIds, context.networkCount),
                             [&](auto id) { return context.done[id]; });
}

void CDcnProcTq11::NetProcDone(const sOzulIpcProgramCallParam* call, std::uint32_t, void* owner) {
  CDcnProcTq11& filter = *static_cast<CDcnProcTq11*>(owner);
  const sOzulMessage& message = call->message;
  ++filter.counters_.completions;
  filter.AnswerNote();
  if (message.contextIndex >= kContexts || message.programId >= OZUL_PROGRAMS) return;
  FrameContext& context = *filter.ctxs(message.contextIndex);
  if (message.frameTag != static_cast<std::uint16_t>(context.frameTag) || !context.awaited[message.programId]) return;
  context.doneTime = IspTimeCodeGet();
  context.done[message.programId] = true;
  context.awaited[message.programId] = false;
  if (!context.inUse || !IsDone(context)) return;
  if (context.message.PostTo(*filter.postProcPipe_, kForEver) != 0) FFW_WARNING("Dcn post processing pipe full");
}

std::int64_t CDcnProcTq11::PostProcContextAcquire() {
  for (std::uint32_t i = 0; i < kContexts; ++i) PostProcContextReturn(i);
  const std::int64_t index = contextPool_ ? contextPool_->Get() : -1;
  if (index >= 0) ctxs(static_cast<std::uint32_t>(index))->taken = true;
  return index;
}

void CDcnProcTq11::PostProcContextRelease(std::uint32_t index) {
  ctxs(index)->inUse = false;
  PostProcContextReturn(index);
}

void CDcnProcTq11::PostProcContextReturn(std::uint32_t index) {
  FrameContext& context = *ctxs(index);
  if (!context.taken || context.inUse || (context.IsAwaited() && !Reclaim(context.callTime))) return;
  std::ranges::fill(context.awaited, false);
  context.taken = false;
  contextPool_->Return(index);
}

std::int64_t CDcnProcTq11::PostProcContextOutstanding() const {
  if (contextPool_) return kContexts - contextPool_->Count();
  FFW_ERROR("DCN: context pool not init.");
  return -1;
}

void CDcnProcTq11::DataProcessor(std::uint64_t, std::uint64_t length, void* data) {
  if (length != sizeof(sDcnPostProcMsg)) return;
  const auto& [index, frameTag] = *static_cast<const sDcnPostProcMsg*>(data);
  const FrameContext* context = ctxs(index);
  // The message may be for an earlier frame, which has been given up since.
  if (!context || (context->inUse && (context->frameTag != frameTag || !IsDone(*context)))) return;
  if (PostProcessor(index) < 0 && LogsErrors()) FFW_ERROR("Net post-processing failed");
}

int CDcnProcTq11::CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t, void* data) {
  if (code == DcnCmd::PropertyWrite::kCode) return CmdPropertyWrite(this, code, length, data);
  if (code == DcnCmd::Reserved::kCode) return CmdReserved(this, code, length, data);
  CLogger::Print("DCN Unrecognized CMD\n");
  return kFailed;
}

void CDcnProcTq11::ChannelStarted(std::uint64_t channel) {
  counters_ = {};
  CDcnProc::ChannelStarted(channel);
}
