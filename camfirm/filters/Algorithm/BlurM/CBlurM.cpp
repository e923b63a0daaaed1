#include "camfirm/filters/Algorithm/BlurM/CBlurM.h"

#include <algorithm>
#include <cstring>

#include "camfirm/bases/FilterCommand.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/board/CachedView.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CMMU.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"
#include "camfirm/ffw64_rtxc/ffw/CSignalPool.h"
#include "camfirm/filters/Algorithm/BlurM/BlurM.h"

namespace {

constexpr char kLogSource[] = "filters/Algorithm/BlurM/CBlurM";
constexpr std::uint64_t kStackBytes = 4096;
constexpr int kCommandDepth = 8, kInputDepth = 2, kOutputs = 3, kEventRing = 8;
constexpr std::uint32_t kReadToken = 0;  // Of a property read that waits for the frame in flight.

enum eInputSlot { kPyramid, kMetaData };
enum eState { kCreated, kStandby, kReady, kBusy, kStopping };

struct Property {
  std::uint32_t id;
  std::uint32_t value;
};
using WriteCommand = ValueCmd<0, Property>;
using ReadCommand = ValueCmd<1, Property>;

// The focus filter indexes its arrays with these values, and the host may have written them.
bool IsPlausible(const sBlurMConfig& config) {
  if (config.useLevel >= kBlurMLevels) return false;
  const sBlurMRoiSet& set = config.roiSets[config.useLevel];
  for (std::uint32_t object = 0; object < kBlurMObjects; ++object) {
    const double columns = set.tilesX[object], rows = set.tilesY[object];
    if (set.enable[object] && !(columns >= 1 && rows >= 1 && columns * rows <= kBlurMTiles)) return false;
  }
  return true;
}

void FrameLog(const BlurM::Context& context, const sMetaData& meta) {
  CLogger::Print("BlurM: CH%d #%08d POS %3d LUX %4d isDEFAULT=%d isFD=%d isTTF=%d\n", meta.chIndex, meta.frameNumber,
                 context.lensPosition, context.lux, context.isDEFAULT, context.isFD, context.isTTF);
  CLogger::Print("BlurM: sizeof(pTask->pContext->buffers)=%lu\n", sizeof context.buffers);
  for (std::uint32_t i = 0; i < BlurM::kWindows; ++i) {
    const int x = context.winX[i], y = context.winY[i], width = context.winWidth[i], height = context.winHeight[i];
    CLogger::Print("BlurM: WIN[%d][sx,sy,ex,ey,w,h]=[%d, %d, %d, %d, %d, %d]\n", i, x, y, x + width, y + height, width,
                   height);
  }
}

}  // namespace

struct CBlurM::Machine {
  static CBlurM& Self(void* context) { return *static_cast<CBlurM*>(context); }

  static int FSMReset(void*) { return 0; }
  static int FSMStart(void*) { return 0; }

  static int FSMCmd(void* context) {
    Self(context).commandQueue_.ProcessCmd();
    return 0;
  }

  static int FSMStandby(void* context, int reentries) { return reentries == 0 ? FSMCmd(context) : 0; }
  static constexpr sCFSMElem::EntryExit FSMReady = FSMStandby;

  static void InputReturn(CBlurM& self, CMsgQueue::sEntry* input) {
    BuffersRelease({input->buffers, input->second});
    self.messagePool_.Return(input);
  }

  static int FSMDrop(void* context) {
    InputReturn(Self(context), Self(context).bufferQueue_.GetBuffRef());
    return 0;
  }

  static int FSMProcess(void* context) {
    CBlurM& self = Self(context);
    sBlurMTask& task = self.task_;
    CMsgQueue::sEntry* input = self.bufferQueue_.GetBuffRef();
    task.pyramid = CBufferRef::Share(input->buffers[kPyramid]);
    task.metaBuffer = CBufferRef::Share(input->buffers[kMetaData]);
    task.meta = BufferRecord<sMetaData>(task.metaBuffer);
    task.info = sFrameExtraInfo::From(input->contextLength >= sizeof task.info ? input->context : nullptr);
    InputReturn(self, input);

    task.contextBuffer = CBufferRef::Adopt(self.contextPool_->Get(0));
    task.contextAddress = task.contextBuffer->address[0];
    task.pContext = reinterpret_cast<BlurM::Context*>(BSP_SHARED_CACHED_VIRTUAL_VP(task.contextAddress));
    task.output = CBufferRef::Adopt(self.outputPool_->Get(0));
    self.Process(&task);
    return 0;
  }

  static int FSMDone(void* context) {
    Self(context).Complete(&Self(context).task_);
    return FSMDiscard(context);
  }

  static int FSMStopping(void* context, int reentries) {
    if (reentries != 0) return 0;
    KS_wait(Self(context).done_);
    Self(context).Post(kFrameFinished);
    return 0;
  }

  static int FSMDiscard(void* context) {
    Self(context).task_ = {};
    return 0;
  }

  static constexpr sCFSMElem fsmDef[] = {
      sCFSMElem::Header(),

      sCFSMElem::State(kCreated),
      sCFSMElem::Transition(kSetUp, kStandby, FSMReset),

      sCFSMElem::State(kStandby, FSMStandby),
      sCFSMElem::Transition(kSetUp, kStandby),
      sCFSMElem::Transition(kStarted, kReady, FSMStart),
      sCFSMElem::Transition(kCommandQueued, kStandby, FSMCmd),
      sCFSMElem::Transition(kInputQueued, kStandby, FSMDrop),
      sCFSMElem::Transition(kTornDown, kCreated),

      sCFSMElem::State(kReady, FSMReady),
      sCFSMElem::Transition(kStopped, kStandby),
      sCFSMElem::Transition(kCommandQueued, kReady, FSMCmd),
      sCFSMElem::Transition(kInputQueued, kBusy, FSMProcess),

      sCFSMElem::State(kBusy),
      sCFSMElem::Transition(kStopped, kStopping),
      sCFSMElem::Transition(kCommandQueued, kBusy),
      sCFSMElem::Transition(kInputQueued, kBusy, FSMDrop),
      sCFSMElem::Transition(kFrameFinished, kReady, FSMDone),

      sCFSMElem::State(kStopping, FSMStopping),
      sCFSMElem::Transition(kCommandQueued, kStopping),
      sCFSMElem::Transition(kInputQueued, kStopping, FSMDrop),
      sCFSMElem::Transition(kFrameFinished, kStandby, FSMDiscard),

      sCFSMElem::End(),
  };
};

CBlurM::CBlurM(const char* name, CObject* parent, int priority, std::uint64_t channel)
    : CFilter(name, parent, priority, 1, 1, 0),
      channel_(channel),
      messagePool_(kCommandDepth + kInputDepth, sizeof(CMsgQueue::sEntry), alignof(CMsgQueue::sEntry)),
      commandQueue_(&messagePool_, this, kCommandDepth),
      bufferQueue_(&messagePool_, this, kInputDepth),
      done_(CSemaphorePool::instance->ObjectAcquire()) {
  char machineName[kNameBytes];
  fsm_ = CFSM::instance->Create(Machine::fsmDef, NameAppend(machineName, "FSM"), this, kCreated, kEventRing, 0,
                                kDbgErrors);

  const unsigned long alignment = CMMU::cacheLineSize;
  const unsigned long contextBytes = BlurM::Context::kBytes, outputBytes = sizeof(sBlurMOutput);
  contextMemoryBytes_ = CBufferPoolStatic::PoolSizeGet(1, 1, &contextBytes, &alignment);
  contextMemory_ = CSharedMemory::Malloc(contextMemoryBytes_, SharedMemoryTag("BLUR"), this, nullptr, CACHE_MODE_LEGACY,
                                         kLogSource, __LINE__);
  if (contextMemory_) {
    contextPool_ = new CBufferPoolStatic("BlurMContextPool", this, contextMemory_, contextMemoryBytes_, 1, 1,
                                         &contextBytes, &alignment, &contextBytes);
  }
  outputPool_ = new CBufferPoolStatic("BlurMOutputPool", this, kOutputs, 1, &outputBytes, &alignment, &outputBytes);
  FFW_ASSERT(fsm_ != nullptr && outputPool_ != nullptr);

  CSignalPool::instance->Acquire();
  Post(kSetUp);
  Spawn(kStackBytes, 1, &done_, true);
}

CBlurM::~CBlurM() {
  delete outputPool_;
  delete contextPool_;
  if (contextMemory_) {
    CachedViewClean(contextMemory_, contextMemoryBytes_);
    CSharedMemory::Free(contextMemory_);
  }
  CFSM::instance->Delete(fsm_);
}

int CBlurM::SetupExecute() {
  Post(kSetUp);
  return CFilter::SetupExecute();
}

int CBlurM::TearDownExecute() {
  Post(kTornDown);
  return CFilter::TearDownExecute();
}

void CBlurM::Started() {
  Post(kStarted);
  CFilter::Started();
}

void CBlurM::Stopped() {
  Post(kStopped);
  CFilter::Stopped();
}

void CBlurM::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                             void* context) {
  const bool usable = pin == BLURM_INPUT_PIN_FRAME && contextPool_ && CFSM::instance->Get(fsm_) != kCreated &&
                      count > kMetaData && buffers[kPyramid] && BufferRecord<sMetaData>(buffers[kMetaData]);
  if (usable && bufferQueue_.Put(pin, count, buffers, contextLength, context) == 0)
    Post(kInputQueued);
  else
    CFilter::BufferProcessor(pin, count, buffers, contextLength, context);
}

int CBlurM::SignalProcessor(SemaphoreId semaphore) {
  if (semaphore == done_) Post(kFrameFinished);
  return 0;
}

int CBlurM::PropertyWrite(std::uint32_t id, std::uint32_t value, int timeout) {
  return CFilterCmd::Send(*this, WriteCommand{{id, value}}, kApplyNow, timeout);
}

int CBlurM::PropertyRead(std::uint32_t id, std::uint32_t* value) {
  ReadCommand command = {{id, *value}};
  const int result = CFilterCmd::Ask(*this, &command);
  if (result == 0) *value = command.value.value;
  return result;
}

int CBlurM::CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t, void* data) {
  if (code != WriteCommand::kCode && code != ReadCommand::kCode) {
    if (LogsErrors()) FFW_ERROR("unexpected command with id = %zu\n", static_cast<std::size_t>(code));
    return kFailed;
  }
  // Commands only wait while a frame is in flight. The sender of a read then waits too, for its answer.
  const bool isRead = code == ReadCommand::kCode;
  if (isRead && CFSM::instance->Get(fsm_) != kBusy) {
    CmdPropertyRead(data);
    return 0;
  }
  const CMsgQueue::Callback run = [](void* owner, std::uint64_t queuedCode, std::uint64_t, void* copy) {
    CBlurM& self = *static_cast<CBlurM*>(owner);
    if (queuedCode == WriteCommand::kCode) return self.CmdPropertyWrite(copy);
    if (void* reply = self.CmdDeferredReply(kReadToken)) self.CmdPropertyRead(reply);
    self.CmdAcknowledgeDeferred(kReadToken);
  };
  if (commandQueue_.Put(code, length, data, run) != 0) return kFailed;
  if (isRead) CmdDefer(kReadToken);
  Post(kCommandQueued);
  return 0;
}

void CBlurM::CmdPropertyWrite(void* data) {
  const auto [id, value] = CFilterCmd(data).Get<WriteCommand>().value;
  switch (id) {
    case ISP_PROPERTY_BLURM_WRITE:
      CLogger::Print("BlurM: set ISP_PROPERTY_BLURM_WRITE = %d\n", value);
      writeCount = value;
      break;
    case ISP_PROPERTY_BLURM_LOG:
      CLogger::Print("BlurM: set ISP_PROPERTY_BLURM_LOG = 0x%08X\n", value);
      logFlags = value;
      break;
    case ISP_PROPERTY_BLURM_RPC_MODE:
      if (value > BLURM_ON_HOST) {
        CLogger::Print("BlurM: invalid RPC mode (%d), property ISP_PROPERTY_BLURM_RPC_MODE not set\n", value);
        break;
      }
      CLogger::Print("BlurM: set ISP_PROPERTY_BLURM_RPC_MODE = %d\n", value);
      rpcMode = eBlurMRpcMode{value};
      break;
    default:
      if (LogsErrors()) FFW_ERROR("unexpected property with id = 0x%08X\n", id);
  }
}

void CBlurM::CmdPropertyRead(void* data) {
  const CFilterCmd block(data);
  auto [id, value] = block.Get<ReadCommand>().value;
  switch (id) {
    case ISP_PROPERTY_BLURM_WRITE:
      value = writeCount;
      CLogger::Print("BlurM: get ISP_PROPERTY_BLURM_WRITE = %d\n", value);
      break;
    case ISP_PROPERTY_BLURM_LOG:
      value = logFlags;
      CLogger::Print("BlurM: get ISP_PROPERTY_BLURM_LOG = 0x%08X\n", value);
      break;
    case ISP_PROPERTY_BLURM_RPC_MODE:
      value = rpcMode;
      CLogger::Print("BlurM: get ISP_PROPERTY_BLURM_RPC_MODE = %d\n", value);
      break;
    default:
      if (LogsErrors()) FFW_ERROR("unexpected property with id = 0x%08X\n", id);
  }
  block.Reply(ReadCommand{{id, value}});
}

void CBlurM::ContextFill(const sBlurMTask& task) const {
  BlurM::Context& context = *task.pContext;
  context.logFlags = static_cast<std::uint8_t>(logFlags);
  context.inputCount = kBlurMLevels;
  context.frameWidth = task.info.width;
  context.frameHeight = task.info.height;
  for (std::uint8_t level = 0; level < kBlurMLevels; ++level) {
    context.inputs[level] = {level, BlurM::LevelExtent(task.info.width, level),
                             BlurM::LevelExtent(task.info.height, level), task.pyramid->size[level],
                             task.pyramid->stride[level]};
  }

  const sMetaData& meta = *task.meta;
  context.channel = meta.chIndex;
  context.frameNumber = task.info.frameNumber;
  context.lensPosition = meta.af.targetPosition;
  context.lensPositionFlag = !meta.af.moveInProgress;
  context.lux = meta.ae.luxMean;
  std::ranges::copy(meta.af.pyrWinX, context.winX);
  std::ranges::copy(meta.af.pyrWinY, context.winY);
  std::ranges::copy(meta.af.pyrWinW, context.winWidth);
  std::ranges::copy(meta.af.pyrWinH, context.winHeight);
  context.isDEFAULT = meta.af.pyrLayoutFlags[0];
  context.isFD = meta.af.pyrLayoutFlags[1];
  context.isTTF = meta.af.pyrLayoutFlags[2];
}

void CBlurM::Process(sBlurMTask* task) {
  if (writeCount != 0) PyramidWrite(*task);
  task->status = BlurM::kHostOk;
  ContextFill(*task);
  if (logFlags & BlurM::kLogDetails) FrameLog(*task->pContext, *task->meta);
  BlurM::Prepare(task->pContext, CLogger::Print);

  if (!RemoteStart(*task)) {
    const std::uint8_t* levels[kBlurMLevels] = {};
    for (std::uint32_t level = 0; level < std::min<std::uint64_t>(kBlurMLevels, task->pyramid->planes); ++level) {
      levels[level] =
          reinterpret_cast<const std::uint8_t*>(BSP_SHARED_CACHED_VIRTUAL_VP(task->pyramid->address[level]));
      InvalidateDataCacheRange(levels[level], task->pyramid->size[level]);
    }
    BlurM::Process(task->pContext, levels, CLogger::Print);
    WriteBackDataCacheRange(task->pContext,
                            writeCount != 0 ? BlurM::Context::kBytes : offsetof(BlurM::Context, buffers));
  }
  if (!task->request.noWait) Post(kFrameFinished);
}

void CBlurM::Complete(sBlurMTask* task) {
  const BlurM::Context& context = *task->pContext;
  InvalidateDataCacheRange(&context, offsetof(BlurM::Context, channel));
  InvalidateDataCacheRange(&context.output, sizeof context.output);
  if (writeCount != 0) ContextWrite(*task);

  auto* output = BufferRecord<sBlurMOutput>(task->output);
  if (task->status == BlurM::kHostOk && context.result == BlurM::kMeasured && output) {
    std::memcpy(output, &context.output, sizeof *output);
    task->output->PayloadSet(sizeof *output);
    task->output->WriteBack();
    if (IsPlausible(output->config)) BuffersPost(BLURM_OUTPUT_PIN_CAF, {task->output});
  }
  if (task->status == BlurM::kHostTearsDown) Post(kStopped);
}
