// The filter's properties, with the tests and print-outs that some of them start.

#include <cstring>

#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/DCN/CFDDcnProcTq11State.h"
#include "camfirm/filters/DCN/CVukDebugUtils.h"
#include "camfirm/filters/DCN/FDProperties.h"
#include "camfirm/filters/DCN/modules/fd/FaceModel.h"
#include "camfirm/protocol/CameraChannels.h"

using namespace FaceFilter;

namespace {

using OnlineCustomization = ValueCmd<0, FwDetectorOcStorage>;

constexpr std::uint32_t kFlowEnrollment = 1;

void ContractsPrint() {
#define SIZE_PRINT(Record) CLogger::Print("%-40s | %zu\n", #Record, sizeof(Record))
  SIZE_PRINT(sCIspMetaDataSharedFDDCN);
  SIZE_PRINT(sCIspMetaDataSharedAttention);
  SIZE_PRINT(sCIspFwDetectorADMetaData);
  SIZE_PRINT(sCIspFwDetectorAdPostProcCheckpoint);
  SIZE_PRINT(sCIspFwDetectorUxFeedbackMetaData);
  SIZE_PRINT(sCIspFwDetectorUxFeedbackProcCheckpoint);
  SIZE_PRINT(sCIspFwDetectorOdMetaData);
  SIZE_PRINT(sCIspFwDetectorOdPostProcCheckpoint);
  SIZE_PRINT(sCIspFwDetectorTemporalFilterCheckpoint);
#undef SIZE_PRINT
  for (int i = 0; i < OZUL_PROGRAMS; ++i) CLogger::Print("net[%d] 0x%x\n", i, kOzulModelContracts::versions[i]);
}

// The value has three decimal digits each for the centre's x and y and the radius.
void FovSet(sCIspFwDetectorFdFov& fov, std::uint32_t value) {
  if (value >= 1'000'000'000) {
    CLogger::Print("FD: max supported center (999, 999), Radius (999)");
    return;
  }
  fov = {static_cast<float>(value / 1'000'000), static_cast<float>(value / 1000 % 1000),
         static_cast<float>(value % 1000)};
}

void IpcTest() {
  constexpr std::uint32_t kBytes = 4096;
  COzulClient* client = COzulClient::Ready();
  std::uint32_t handle;
  if (auto* bytes = client ? static_cast<std::uint8_t*>(client->GetIpcSharedBuffer(kBytes, handle)) : nullptr) {
    for (std::uint32_t i = 0; i < kBytes; ++i) bytes[i] = static_cast<std::uint8_t>(i + i / 255);
    client->ReturnIpcSharedBuffer(bytes, handle);
  }
  CLogger::Print("FD: testIpc \n");
}

}  // namespace

int CFDDcnProcTq11::CmdProcessor(std::int32_t code, std::uint64_t, std::uint64_t, void* data) {
  const CResourceLock lock(lock_);
  const CChannelCmd command(data);
  switch (code) {
    case OnlineCustomization::kCode:
      if (!control_->allowOnlineCustomization) return 0;
      control_->onlineCustomization = command.Get<OnlineCustomization>().value;
      resource_->postProc.setOnlineCustomization(control_->onlineCustomization);
      return 0;
    case DcnCmd::PropertyWrite::kCode:
      CmdPropertyWrite(command.Channel(), command.Get<DcnCmd::PropertyWrite>());
      return 0;
    case DcnCmd::Reserved::kCode:
      return 0;
  }
  CLogger::Print("FD unrecognized cmd %zu\n", static_cast<std::size_t>(code));
  return kFailed;
}

void CFDDcnProcTq11::SingleFrameModeSet(bool on) {
  control_->singleFrameMode = on;
  resource_->postProc.setSingleFrameMode(on);
}

void CFDDcnProcTq11::CmdPropertyWrite(std::uint64_t channel, DcnCmd::PropertyWrite property) {
  if (channel != kWideChannel && channel != kInfraredChannel) {
    CLogger::Print("FD Propertywrite only for ch. 3 (0 as well for historial reasons");
    return;
  }
  const auto [id, value] = property;
  if (TestPropertyWrite(id, value)) return;
  ControlBlock& control = *control_;
  switch (id) {
    case FD_PROPERTY_INPUT_TYPE:
      CLogger::Print("FD: set input type %d \n", control.inputType = value);
      break;
    case FD_PROPERTY_OUTPUT_CONNECT:
      control.outputDisconnected = value == 0;
      CLogger::Print("FD: output disconnected \n");
      break;
    case FD_PROPERTY_SINGLE_FRAME_MODE:
      SingleFrameModeSet(value != 0);
      CLogger::Print("FD: force single frame mode %s\n", value ? "True" : "False");
      break;
    case FD_PROPERTY_ENABLE:
      if (value == 1 && !control.bypassOzul && InitializeOnce() == 0) CLogger::Print("FD: enabled models\n");
      break;
    case FD_PROPERTY_FLOW_TYPE:
      resource_->postProc.setFov(value == kFlowEnrollment && !control.fovDisabled ? control.fov
                                                                                  : sCIspFwDetectorFdFov{});
      CLogger::Print("FD: FlowType %d\n", value);
      break;
    case FD_PROPERTY_FLOW_STOP:
      CLogger::Print("FD: VUK stopped\n");
      break;
    case FD_PROPERTY_SKIP_3D_CHECK:
      CLogger::Print("FD: skip fd3d for match %d\n", value != 0);
      break;
    case FD_PROPERTY_FOV:
      FovSet(control.fov, value);
      break;
    case FD_PROPERTY_ALL_FRAMES_MATCH:
      CLogger::Print("FD: all valid Vuk Frames match %d\n", control.allFramesMatch = value != 0);
      break;
    case FD_PROPERTY_PIPELINE_CONFIG:
      PipelineConfigSet(value);
      break;
    case FD_PROPERTY_DEBUG_LEVEL:
      if (value & 1 << 0) DbgLevelsSet(kDbgDetails);
      if (value & 1 << 1) DbgLevelsSet(kDbgVerbose);
      if (value & 1 << 10) DbgLevelsSet(kDbgWarnings);
      break;
    case FD_PROPERTY_RELEASE:
      Drain();
      ReleaseResources();
      break;
  }
}

bool CFDDcnProcTq11::TestPropertyWrite(std::uint32_t id, std::uint32_t value) {
  constexpr int kPostProcRuns = 100;
  ControlBlock& control = *control_;
  switch (id) {
    case FD_PROPERTY_INPUT_SOURCE:
      CLogger::Print("FD: set input source %d \n", control.inputSource = value);
      break;
    case FD_PROPERTY_PRINT_CONTRACTS:
      ContractsPrint();
      break;
    case FD_PROPERTY_PERFORMANCE_TEST:
      CLogger::Print("FD: PerfTest %d\n", control.performanceTest = value != 0);
      break;
    case FD_PROPERTY_FAKE_BOX: {
      const sFwDetectorBox box = FakeBox(control.fakeBox = value);
      CLogger::Print("FD: fakeBox %x, (x %.3f y %.3f w %.3f h %.3f) (IR scale)\n", value, double{box.x}, double{box.y},
                     double{box.width}, double{box.height});
      break;
    }
    case FD_PROPERTY_PRINT_TEST:
      for (const double number : {3.1415927, -0.0012345}) CLogger::Print("%f %.6f %.3f\n", number, number, number);
      break;
    case FD_PROPERTY_SAVE_INTERMEDIATE:
      control.saveIntermediate = true;
      CLogger::Print("FD: save intermediate results\n");
      break;
    case FD_PROPERTY_BIT_PERFECT_TEST:
      control.bitPerfectTest = control.allFramesMatch = true;
      CLogger::Print("FD: net input source %d \n", control.inputSource);
      CLogger::Print("FD: net input type forced as %d \n", control.inputType = ControlBlock::kTypeIR);
      CLogger::Print("FD: test network output %d\n", control.bitPerfectTest);
      break;
    case FD_PROPERTY_REPEATED_POST_PROC_TEST:
      CLogger::Print("FD: test repeated post processing %d\n", control.repeatedPostProcTest = value != 0);
      break;
    case FD_PROPERTY_TEST_DECIMATION:
      CLogger::Print("FD: testDecimation %d\n", control.testDecimation = value);
      break;
    case FD_PROPERTY_IPC_TEST:
      IpcTest();
      break;
    case FD_PROPERTY_PRINT_MEMORY:
      MemoryPrint();
      break;
    case FD_PROPERTY_PRINT_LOG:
      resource_->log.Show(true);
      break;
    case FD_PROPERTY_LOG_AT_STOP:
      control.showLogAtStop = control.showLogWithPauses = value != 0;
      break;
    case FD_PROPERTY_POST_PROC_TEST:
      CLogger::Print("FD: test postprocessing\n");
      PostProcTest(kPostProcRuns);
      break;
    case FD_PROPERTY_DUMMY_FACE:
      control.dummyFaceValid = getDummyFDResult(control.dummyFace);
      if (!control.dummyFaceValid)
        CLogger::Print("Fail:Check if dummy result file is in device, or its format is correct\n");
      break;
    case FD_PROPERTY_NETWORK_TEST:
      if (auto* test = new CVukNetworkTest) {
        test->verifyNet(this, {ModelIndexs, FaceModel::kTestInput, FaceModel::kTestOutput});
        delete test;
      }
      break;
    default:
      return false;
  }
  return true;
}

void CFDDcnProcTq11::PipelineConfigSet(std::uint32_t value) {
  enum : std::uint32_t { kSingleFrame = 1, kCustomize = 2, kSave = 4, kNoFov = 0x10, kHardcode = 0x40, kBypass = 0x80 };
  constexpr std::uint32_t kHardcodedBox = 0x30308080;
  if (!initialized_) {
    InitializeOnce();
    CLogger::Print("FD PCSet: init FD \n");
  }
  SingleFrameModeSet(value & kSingleFrame);
  control_->allowOnlineCustomization = value & kCustomize;
  control_->saveIntermediate = value & kSave;
  control_->fovDisabled = value & kNoFov;
  control_->fakeBox = value & kHardcode ? kHardcodedBox : 0;
  control_->bypassOzul = value & kBypass;
  CLogger::Print("FD PCSet: single frame mode %d\n", control_->singleFrameMode);
  CLogger::Print("FD PCSet: allow online customization %d\n", value & kCustomize);
  CLogger::Print("FD PCSet: save intermediate outputs %d\n", value & kSave);
  CLogger::Print("FD PCSet: disable fov %d\n", value & kNoFov);
  CLogger::Print("FD PCSet: hardcode output %d\n", value & kHardcode);
  CLogger::Print("FD PCSet: bypass OZUL %d\n", control_->bypassOzul);
}

void CFDDcnProcTq11::MemoryPrint() const {
  static constexpr struct {
    const char* text;
    std::uint32_t bytes;
  } kSizes[] = {
      {"FD Meta data size", kHostMetaSectionSizes[kHostMetaFaces]},
      {"FD Debug Meta data size", kHostMetaSectionSizes[kHostMetaFaceId]},
      {"VUK Meta data size", kHostMetaSectionSizes[kHostMetaFocusHint]},
      {"VUK Debug Meta data size", kHostMetaSectionSizes[kHostMetaReserved39]},
      {"MT Meta size", kHostMetaSectionSizes[kHostMetaAttention]},
      {"MT Meta Debug size", kHostMetaSectionSizes[kHostMetaFaceIdData]},
      {"sCIspFwDetectorADMetaData size", sizeof(sCIspFwDetectorADMetaData)},
      {"sCIspFwDetectorFdPostProcCheckpoint size", sizeof(sCIspFwDetectorFdPostProcCheckpoint)},
      {"sCIspFwDetectorAdPostProcCheckpoint size", sizeof(sCIspFwDetectorAdPostProcCheckpoint)},
      {"sCIspFwDetectorFDDMetaData size", sizeof(sCIspFwDetectorFDDMetaData)},
  };
  for (const auto& [text, bytes] : kSizes) CLogger::Print("%s: %d\n", text, bytes);
  CLogger::Print("FwDetectorFdPostProc size %zu\n", sizeof(FwDetectorFdPostProc));
  CLogger::Print("FwDetectorFdPostProcState size %zu\n", sizeof(FwDetectorFdPostProcState));

  std::size_t total = 0, test = 0;
  vukMemCount(total, "FD Filter Obj", sizeof *this);
  vukMemCount(total, "FD Resource Obj", sizeof(Resource) - sizeof(FwDetectorFdPostProc));
  vukMemCount(total, "FD ControlBlock Obj", sizeof(ControlBlock));
  vukMemCount(total, "FD shared memory Obj", resource_->allocator.size());
  vukMemCount(total, "FD Proc Obj", sizeof(FwDetectorFdPostProc) + sizeof(FwDetectorFdPostProcState));
  vukMemCount(total, "FD Config", sizeof FaceModel::kConfig);
  vukMemCount(test, "FD testVector", 2 * sizeof(FaceModel::Tensor) + sizeof FaceModel::kTestResults);
  CLogger::Print("FD: mem %zu test %zu\n", total, test);
}

// Runs a post-processing of its own on the stored network output.
void CFDDcnProcTq11::PostProcTest(int runs) {
  constexpr SysPlatformId kPlatform = 3;
  struct Bench : ffwAllocated {
    FwDetectorFdPostProc postProc;
    FwDetectorFdPostProcState state;
    sCIspFwDetectorFDResults results;
  };
  Bench* bench = new Bench;
  if (!bench) return;
  bench->postProc.start(FaceModel::kConfig, {}, bench->state, true, {}, kPlatform);
  for (int run = 0; run < runs; ++run) {
    std::memset(&bench->results, 0, sizeof bench->results);
    bench->postProc.process(FaceModel::OutputView(FaceModel::kTestOutput.data()), 0, kFdSensitivityNormal,
                            bench->results);
    if (compareFDResult(bench->results, FaceModel::kTestResults) != 0)
      FFW_WARNING("FD: run %d differs from the stored test", run);
  }
  bench->postProc.stop();
  delete bench;
}
