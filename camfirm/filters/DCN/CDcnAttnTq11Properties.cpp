// The filter's properties. Most serve tests: they leave out stages, replace results or save them.

#include "camfirm/common/Debug/CDebugUtility.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/DCN/AttentionProperties.h"
#include "camfirm/filters/DCN/CDcnAttnTq11State.h"
#include "camfirm/filters/DCN/CVukDebugUtils.h"
#include "camfirm/protocol/CameraChannels.h"

using namespace AttentionFilter;

int CDcnAttnTq11::CmdPropertyWrite(CObject*, std::int32_t, std::uint64_t, void* record) {
  const CChannelCmd command(record);
  const std::uint64_t channel = command.Channel();
  const auto [id, value] = command.Get<DcnCmd::PropertyWrite>();
  if (channel != kWideChannel && channel != kInfraredChannel) {
    if (LogsErrors()) FFW_ERROR("DCN Propertywrite only for ch. 3 (0 as well for historial reasons");
    return 0;
  }
  const CResourceLock lock(lock_);
  ControlBlock& control = *control_;
  const bool on = value != 0;
  switch (id) {
    case ATTENTION_PROPERTY_PIPELINE_CONFIG:
      PipelineConfigSet(value);
      break;
    case ATTENTION_PROPERTY_DEBUG_LEVEL:
      if (value & 1 << 0) DbgLevelSet(kDbgDetails);
      if (value & 1 << 1) DbgLevelSet(kDbgVerbose);
      if (value & 1 << 10) DbgLevelSet(kDbgWarnings);
      break;
    case ATTENTION_PROPERTY_DUMMY_RESULTS:
      control.hasDummyResults = getDummyADResult(control.dummyResults);
      if (!control.hasDummyResults)
        CLogger::Print("Fail:Check if dummy result file is in device, or its format is correct\n");
      break;
    case ATTENTION_PROPERTY_RELEASE:
      // While the coprocessor may still write to the buffers, they stay.
      for (const AttnFrameContext& context : std::span(resource_->contexts, kContexts))
        if (!NetworksAwait(context)) return kFailed;
      ReleaseResources();
      break;
    case ATTENTION_PROPERTY_OUTPUT_MODE:
      if (LogsWarnings()) FFW_WARNING("Attn: output mode for A0 obsolete");
      break;
    case ATTENTION_PROPERTY_PERFORMANCE_TEST:
      CLogger::Print("Attn: Perf Test %d\n", control.performanceTest = on);
      break;
    case ATTENTION_PROPERTY_FAKE_ATTENTION:
      CLogger::Print("Attn: fake attn %d\n", control.fakesAttention = on);
      break;
    case ATTENTION_PROPERTY_ENABLE:
      if (value == 1 && !control.bypassesNetworks && InitializeOnce() == 0) CLogger::Print("AD: enabled models\n");
      break;
    case ATTENTION_PROPERTY_ATTENTION_ENABLE:
      control.skipsAttention = !on;
      CLogger::Print("Attn: Enable %d skipAdNet %d\n", value, control.skipsAttention);
      break;
    case ATTENTION_PROPERTY_RETRY_TYPE:
      CLogger::Print("Attn: RetryType %d\n", control.retryType = value);
      break;
    case ATTENTION_PROPERTY_SAVE_INTERMEDIATE:
      control.saveIntermediate = true;
      break;
    case ATTENTION_PROPERTY_SESSION_START:
      control.wasEngaged = false;
      CLogger::Print("Attn: FlowType %d Reset Engagement\n", value);
      break;
    case ATTENTION_PROPERTY_SESSION_STOP:
      CLogger::Print("Attn: VUK stopped\n");
      break;
    case ATTENTION_PROPERTY_BIT_EXACT_TEST:
      CLogger::Print("Attn: bit Perfect Test %d\n", control.bitExactTest = on);
      break;
    case ATTENTION_PROPERTY_DEPTH_INPUT:
      control.takesDepth = on;
      break;
    case ATTENTION_PROPERTY_FORCE_OBJECTS:
      CLogger::Print("Attn: force OD %d\n", control.forcesObjects = on);
      break;
    case ATTENTION_PROPERTY_PDP:
      if (value <= 1) control.pdpDisabled = value == 0;
      break;
    case ATTENTION_PROPERTY_PRINT_MEMORY:
      MemoryPrint();
      break;
    case ATTENTION_PROPERTY_VISION_PIPE_TEST:
      CLogger::Print("Vispipe Operation starts\n");
      for (int pass = 0; pass < 3; ++pass) VisionPipeTest();
      CLogger::Print("Vispipe Operation ends\n");
      break;
  }
  return 0;
}

void CDcnAttnTq11::PipelineConfigSet(std::uint32_t value) {
  ControlBlock& control = *control_;
  const auto bit = [value](int index) { return (value >> index & 1) != 0; };
  CLogger::Print("AD PCSet: single frame mode %d\n", control.singleFrameMode = bit(0));
  CLogger::Print("AD PCSet: save intermediate outputs %d\n", control.saveIntermediate = bit(2));
  CLogger::Print("AD PCSet: skip AD Nets %d\n", control.skipsAttention = bit(3));
  CLogger::Print("AD PCSet: disable Pdp %d\n", control.pdpDisabled = bit(5));
  CLogger::Print("AD PCSet: fake output %d\n", control.fakesAttention = bit(6));
  CLogger::Print("AD PCSet: bypass OZUL %d\n", control.bypassesNetworks = bit(7));
  CLogger::Print("AD PCSet: force usability %d\n", control.forcesUsability = bit(8));
}

void CDcnAttnTq11::MemoryPrint() const {
  std::size_t total = 0;
  vukMemCount(total, "AD Filter Obj", sizeof *this);
  vukMemCount(total, "AD Resource Obj", sizeof(Resource));
  vukMemCount(total, "AD ControlBlock Obj", sizeof(ControlBlock));
  vukMemCount(total, "AD shared memory Obj", resource_->allocator.size());
  vukMemCount(total, "AD Algo Container Obj", sizeof(VukAttnAlgoContainer));
  VukAttnAlgoContainer::memCount();
}

// Passes an image through the vision pipe, with an operation and memory of its own.
void CDcnAttnTq11::VisionPipeTest() {
  using Operation = CIspOperationVisPipeTq11;
  constexpr std::uint16_t kSide = 512;
  constexpr std::uint64_t kAlignment = 64;
  constexpr int kAll = 255;
  struct Bench : ffwAllocated {
    Operation::RunTimeResource runtime;
    CAllocatorLinear allocator{0, ALLOCATOR_SHARED_MEMORY};
    std::uint64_t source = 0, destination = 0, pioMemory = 0;
    Operation::Key key;
  };
  const std::uint32_t pioBytes = Operation::GetPIOMemroySize(nullptr, nullptr);
  Bench* bench = new Bench;
  if (!bench) return;
  bench->runtime.Acquire();
  bench->runtime.Release();
  if (CDebugUtility::instance) CDebugUtility::instance->DbgLevelSet(kAll);

  for (std::uint64_t* image : {&bench->source, &bench->destination})
    bench->allocator.request(image, std::uint64_t{kSide} * kSide, kAlignment);
  bench->allocator.request(&bench->pioMemory, pioBytes, kAlignment);
  if (bench->runtime.Acquire() == 0 && bench->allocator.allocate()) {
    ResizeConfig resize;
    Operation::getResizeConfig(resize, {kSide, kSide, kSide, kSide, 0, 0, kSide, kSide});
    Operation::configReset(bench->key);
    Operation::configRes(bench->key, resize, true);
    auto* operation =
        new Operation("resizeTest", nullptr, &bench->key, reinterpret_cast<void*>(bench->pioMemory), pioBytes);
    const auto image = [&](std::uint64_t address) { return sCIspBuffer{address, 1, kSide, kSide, kSide, 0, 0}; };
    if (operation) {
      operation->DbgLevelSet(kAll);
      operation->Operate(bench->runtime, image(bench->source), image(bench->destination), nullptr);
    }
    delete operation;
  }
  delete bench;
}
