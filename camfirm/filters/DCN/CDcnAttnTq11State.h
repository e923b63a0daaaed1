#pragma once

#include "camfirm/IspEngine/Tq11/CIspOperationVisPipeTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPPDPDrvTq11.h"
#include "camfirm/bases/FrameMessages.h"
#include "camfirm/common/util/CProfileUtility.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/filters/DCN/CDcnAttnTq11.h"
#include "camfirm/filters/DCN/CDcnVUKMetaManager.h"
#include "camfirm/filters/DCN/VukAttnAlgoContainer.h"

// The attention filter's private records, for its own source files.

namespace AttentionFilter {
inline constexpr char kLogSource[] = "filters/DCN/CDcnAttnTq11";
inline constexpr std::uint32_t kNoFace = 0xffff;
inline constexpr std::uint32_t kPdpRegisters = 0x6'002c;

// What became of a frame. The host finds these bits in the attention section.
enum eFrameFlag : std::uint64_t {
  kPostProcessed = 0x1,
  kSkippedAttention = 0x2,
  kNoContext = 0x4,
  kHasContext = 0x8,
  kPreProcFailed = 0x400,
  kPostProcFailed = 0x800,
  kSawNoFace = 0x1000,
  kObjectsDone = 0x1'0000,
  kObjectPreProcFailed = 0x2'0000,
  kObjectPostProcFailed = 0x4'0000,
};

enum eProfileNode {
  kAttentionPre = 0,
  kAttentionCrop = 1,
  kObjectPre = 6,
  kObjectCrop = 7,
  kObjectPost = 9,
  kObjectShift
};

// The types of face identification in which the user's attention counts.
inline bool IsIdentification(std::uint32_t flowType) { return flowType == 0 || flowType == 3; }
}  // namespace AttentionFilter

struct CDcnAttnTq11::ControlBlock : ffwAllocated {
  static constexpr std::uint32_t kRetryStrict = 2;

  bool skipsAttention = false;
  bool performanceTest = false;  // Every other frame goes without the attention network.
  bool bitExactTest = false;
  bool forcesObjects = false;
  bool takesDepth = false;
  bool fakesAttention = false;
  bool skipsWhenEngaged = true;
  bool saveIntermediate = false;
  bool singleFrameMode = false;  // Takes effect when the networks are loaded.
  bool forcesUsability = false;
  bool pdpDisabled = false;  // Crops keep their phase-detection pixels.
  bool bypassesNetworks = false;
  FwDetectorOcStorage onlineCustomization = {};
  std::uint32_t retryType = 0;
  bool wasEngaged = false;  // Since the channel's or the session's start.
  bool hasDummyResults = false;
  sCIspFwDetectorADResults dummyResults = {};
};

struct CDcnAttnTq11::Frame {
  CBufferRef buffers[VisionResizeSlot::kCount];
  std::uint64_t channel = 0;
};

struct CDcnAttnTq11::AttnFrameContext : FrameContext {
  std::uint32_t index = 0;
  Frame frame;
  std::uint64_t flags = 0;
  bool isBracket = false;
  bool skipsAttention = false;

  // Buffers that the coprocessor and the vision pipe see.
  std::uint64_t crop = 0;
  std::uint64_t upright = 0;
  std::uint64_t networkImage = 0;
  std::uint64_t attentionInput = 0;
  std::uint64_t attentionOutput = 0;
  std::uint64_t landmarkOutput = 0;
  std::uint64_t objectCrop = 0;
  std::uint64_t objectInput = 0;
  std::uint64_t objectOutput = 0;

  sCIspFwDetectorFace face = {};
  std::uint32_t faceIndex = AttentionFilter::kNoFace;
  sCIspFwDetectorADResults results = {};
  sCIspFwDetectorOdResults objects = {};
};

struct CDcnAttnTq11::Resource : ffwAllocated {
  enum eModel { kAttention, kLandmarks, kObjects, kModels };

  // The latest depth map.
  struct Depth {
    std::uint64_t address = 0;
    std::uint64_t timeCode = 0;  // 0 without one.
    std::uint32_t frameNumber = ~0u;
    eFwDetectorFpdStatus fpdStatus = kFpdUnknown;

    void Clear() { *this = {.address = address}; }
  };

  explicit Resource(CObject* parent) : meta(parent) {
    for (std::uint32_t i = 0; i < std::size(contexts); ++i) contexts[i].index = i;
  }
  int Initialize(CDcnAttnTq11& owner, const ControlBlock& control);
  int IpcResourceAcquire();
  void Release();
  void MetaInitialize(const Frame& frame) {
    meta.initialize(frame.buffers[VisionResizeSlot::kMetaData], frame.buffers[VisionResizeSlot::kHostMetaData]);
  }

  CAllocatorLinear allocator{0, ALLOCATOR_NEURAL_ENGINE};
  CDcnVUKMetaManager meta;  // Of the frame that is being worked on.
  COzulModelInfo models[kModels];
  COzulSharedMemoryHandle memory;
  std::uint64_t scratch = 0;
  std::uint64_t pioMemory = 0;
  Depth depth;
  CIspOperationVisPipeTq11::RunTimeResource runtime;
  CIspOperationVisPipeTq11* operation = nullptr;
  CISPPDPDrvTq11* pdp = nullptr;  // It writes into the runtime's registers.
  CIspOperationVisPipeTq11::Key key;
  CIspOperationVisPipeTq11::Statistics statistics = {};
  VukAttnAlgoContainer* algorithms = nullptr;
  AttnFrameContext contexts[kContexts + 1];  // The last is for frames that find no other free.
  CProfileUtility profile;
};
