#pragma once

#include "camfirm/IspEngine/Tq11/CIspOperationCvPipeTq11.h"
#include "camfirm/common/util/CProfileUtility.h"
#include "camfirm/filters/DCN/CDcnProcTq11.h"
#include "camfirm/filters/DIDuv/kelbo1/CAICamMetaKelbo1.h"
#include "camfirm/filters/DIDuv/kelbo1/CAICamProcKelbo1.h"

// The DIDuv filter's private records, for its own source files.

namespace DIDuv {

inline constexpr char kLogSource[] = "filters/DIDuv/kelbo1/CAICamProcKelbo1";
inline constexpr std::uint64_t kChannelsMax = 4;
inline constexpr std::uint32_t kTrackerBatchMax = 5;
inline constexpr AcV1TensorShape kDetectorInput = {kAcInputWidth, kAcInputHeight, 4};

enum eProfileNode {
  kDetPre = 0,
  kIpcMalloc = 2,
  kNetInit,
  kCrop,
  kDetNet = 6,
  kDetPost,
  kTrkPre,
  kTrkCrop,
  kTrkNet,
  kTrkPost,
  kAttrNet,
  kAttrPre,
  kAttrCrop,
  kAttrPost,
  kFileWrite,
  kMetaWrite,
};

using Timed = ProfiledScope;

// Returns the batch size for `count` objects: the smallest allowed one that holds them, or else the largest. Bit k of
// the mask allows k + 1.
constexpr std::uint32_t BatchFor(std::uint32_t count, std::uint32_t limit, std::uint32_t mask) {
  std::uint32_t batch = limit;
  for (std::uint32_t size = 1; size <= limit; ++size) {
    if (!(mask >> (size - 1) & 1)) continue;
    batch = size;
    if (size >= count) break;
  }
  return batch;
}

}  // namespace DIDuv

struct CAICamProcKelbo1::ControlBlock {
  // Since the channel's first start. Times are of the ISP's time code.
  struct Counters {
    std::uint64_t startTime = 0, lastBufferTime = 0;
    std::uint32_t frames = 0, lastFrameNumber = 0, processed = 0;
  } counters;
  std::uint32_t startCount = 0;

  bool bypass = false;
  bool unitTestInput = false;
  bool testBitPerfect = false;
  bool offlineEvalMode = false;
  bool loadExternalArgb = false;
  bool appendCornerFaces = false;
  bool enableTrk = true;
  bool enableDaOnly = false;
  bool restart = false;
  bool enableAttr = false;
  bool enableAttrOfflineTest = false;
  bool metaEnableDebug = false;
  bool metaEnableReplay = false;
  bool skipTrkRestoreExtState = false;
  bool notifyTimeout = false;
  bool profileSummary = false;
  bool saveIntermediateOutput = false;
  std::uint32_t saveInputCount = 0;
  std::uint8_t frameDecimation = 0;
  std::uint16_t attrBatchMask = 0;
  std::uint16_t trkBatchMask = 0;
};

struct CAICamProcKelbo1::Channel {
  ControlBlock control;
  CPipe* postProcPipe = nullptr;
  AcV1AlgorithmContainer* nodes = nullptr;
  AcDetV1Control detControl = {};
  AcTrkV1Control trkControl = {};
  AcAttrV1Control attrControl = {};
  sCIspSymbolBuffer detSymbols = {};
};

struct CAICamProcKelbo1::FrameContext {
  std::uint32_t channelIndex = 0;
  Channel* channel = nullptr;
  AcV1FrameInput input;
  CAICamMetaKelbo1 meta;
  AcV1Result result = {};
  std::uint32_t replayIndex = 0;
  bool runDetector = false;
};

struct CAICamProcKelbo1::Resource : ffwAllocated {
  static constexpr std::uint16_t kHistory = 500;
  static constexpr std::uint16_t kSkippedNoContext = 4;

  int Initialize(CAICamProcKelbo1& owner);
  int CropCreate();
  int BuffersAllocate();
  void Release();
  std::uint32_t AttrSetNetOutputSym(Channel& channel, std::uint32_t objects) const;
  std::span<Channel> Channels() { return {channels, channelCount}; }

  Channel channels[DIDuv::kChannelsMax];
  std::uint64_t channelCount = 0;
  FrameContext frame;
  COzulModelInfo models[kNetworks];

  CAllocatorLinear allocator{0, ALLOCATOR_NEURAL_ENGINE};
  COzulSharedMemoryHandle memory;
  std::uint64_t detInput = 0, detOutput = 0, auxiliary = 0;
  sRectSize detContent;  // what the latest frame has filled of the detector's input

  // The one call that may be under way. While it is awaited, its buffers are the coprocessor's and no frame is taken,
  // unless its answer was lost.
  sOzulIpcProgramCallParam call;
  bool awaited = false;
  std::uint64_t callTime = 0, doneTime = 0;
  CPooledSemaphore done;

  struct Crop : ffwAllocated {
    CIspOperationCvPipeTq11* operation = nullptr;
    CIspOperationCvPipeTq11::Config config = {};
    CIspOperationCvPipeTq11::RunTimeResource runTime;
    void* pioMemory = nullptr;
  }* crop = nullptr;
  std::uint32_t crops = 0;

  CProfileUtility profile;
  std::span<std::uint8_t> replayArea;
  std::uint32_t received = 0;
  std::uint16_t history[kHistory] = {};
  std::uint16_t historyIndex = 0;
};
