#pragma once

#include "camfirm/bases/FrameMessages.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/filters/DCN/CDcnProcTq11.h"
#include "camfirm/filters/DCN/CDcnVUKMetaManager.h"
#include "camfirm/filters/DCN/CFDDcnProcTq11.h"
#include "camfirm/filters/DCN/FaceFrameLog.h"
#include "camfirm/filters/DCN/modules/fd/FwDetectorFdPostProc.h"

// The face filter's private records, for its own source files.

namespace FaceFilter {
inline constexpr char kLogSource[] = "filters/DCN/CFDDcnProcTq11";
inline constexpr std::uint32_t kContexts = 8;

// A box whose x, y, width and height are the bytes of a word, from the highest, in 256ths of the image.
inline sFwDetectorBox FakeBox(std::uint32_t word) {
  const auto part = [word](int shift) { return (word >> shift & 0xff) / 256.0f; };
  return {part(24) * kIRImageWidth, part(16) * kIRImageHeight, part(8) * kIRImageWidth, part(0) * kIRImageHeight};
}
}  // namespace FaceFilter

struct CFDDcnProcTq11::ControlBlock : ffwAllocated {
  static constexpr std::uint32_t kSourceTestInput = 2;
  static constexpr std::uint32_t kTypeIR = 1;
  static constexpr std::uint32_t kTypeDepth = 3;

  std::uint32_t inputSource = 0;
  std::uint32_t inputType = 0;
  bool outputDisconnected = false;
  bool singleFrameMode = false;
  FwDetectorOcStorage onlineCustomization = {};
  sCIspFwDetectorFdFov fov = {520, 656, 330};
  bool allowOnlineCustomization = false;
  bool fovDisabled = false;
  bool showLogAtStop = false;
  bool showLogWithPauses = false;
  bool saveIntermediate = false;
  bool performanceTest = false;
  bool bitPerfectTest = false;
  bool allFramesMatch = false;
  bool repeatedPostProcTest = false;
  bool bypassOzul = false;
  std::uint32_t testDecimation = 0;
  std::uint32_t fakeBox = 0;
  bool dummyFaceValid = false;
  sFwDetectorFaceHead dummyFace = {};

  // Since the channel's start. Times are of the ISP's time code.
  struct Run {
    struct Order {
      bool seen = false;
      std::uint32_t last = 0;
    };

    std::uint64_t channelStartTime = 0;  // In microseconds of system time.
    std::uint64_t firstFrameTime = 0, lastContextTime = 0;
    std::uint32_t frames = 0, queued = 0, released = 0, requests = 0, completions = 0;
    std::uint32_t lastFrameNumber = 0;
    bool fovMismatchReported = false;
    Order ir, depth;
  } run;
};

struct CFDDcnProcTq11::Frame {
  CBufferRef buffers[VisionResizeSlot::kCount];
  std::uint8_t sideData[ffwMsg::kContextMax] = {};
  std::uint64_t sideLength = 0;
  std::uint64_t channel = 0;
  std::uint64_t pin = 0;
  std::uint32_t number = 0;
  sDcnMetaView view;
  FaceFrameLog::Entry* log = nullptr;
};

// A context stays taken while the coprocessor may write its buffers, even if its frame has been given up.
struct CFDDcnProcTq11::FrameContext {
  Frame frame;
  bool taken = false;
  bool inUse = false;    // It holds a frame.
  bool awaited = false;  // The call is under way; the done callback clears this.
  bool hasOutput = false;
  sDcnPostProcMsg message = {};
  std::uint64_t netInput = 0;
  std::uint64_t netOutput = 0;
  std::uint64_t callTime = 0;
  std::uint64_t doneTime = 0;
  std::uint64_t completion = 0;
  sCIspFwDetectorFDResults results = {};
  sOzulIpcProgramCallParam call;
};

struct CFDDcnProcTq11::Resource : ffwAllocated {
  int Initialize(CFDDcnProcTq11& owner, const ControlBlock& control);
  int IpcResourceAcquire();
  void Release();
  FrameContext* ContextAcquire();
  void ContextReturn(FrameContext& context);
  std::uint64_t Outstanding() const { return FaceFilter::kContexts - indices.Count(); }

  struct State : ffwAllocated, FwDetectorFdPostProcState {};

  CAllocatorLinear allocator{0, ALLOCATOR_NEURAL_ENGINE};
  COzulModelInfo model;
  std::uint64_t sharedBuffer = 0;
  FwDetectorFdPostProc postProc;
  State* state = nullptr;
  FrameContext contexts[FaceFilter::kContexts];
  CIndexPool indices{FaceFilter::kContexts};
  FaceFrameLog log;
};
