#pragma once

#include "camfirm/bases/FaceResult.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/filters/DIDuv/kelbo1/AcV1FrameInput.h"
#include "camfirm/filters/DIDuv/kelbo1/CAICamAlgoContainerKelbo1.h"
#include "camfirm/service/RoiRecords.h"

class CBufferPool;
struct sMetaData;

// The record that the host receives with each frame's faces.
struct sCIspKelboMeta {
  static constexpr std::uint32_t kVersion = 0x10080000;
  static constexpr std::uint32_t kFacesMax = 32;

  sCIspFDProcDescr header;
  sCIspFDProcFaceDescr faces[kFacesMax];
  sCIspFDProcFaceDescr unscaled[kFacesMax];  // In the pixels of the detector's input.
  float scale;
  std::uint32_t associated[kFacesMax];
  AcV1ModelInfo modelInfo;
  std::uint8_t reserved[5619];
};
static_assert(sizeof(sCIspKelboMeta) == 12672 && offsetof(sCIspKelboMeta, modelInfo) == 6840);

// The head of the debug area, which may follow the record and holds what is needed to replay the frame.
struct sCIspKelboDebugHeader {
  enum eSection : std::uint32_t { kLevel0, kStages = 3, kTracker, kUsed, kSections = 24 };
  struct Section {
    std::uint32_t size;
    std::uint32_t offset;  // From this header; 0 if the section is absent.
  };

  std::uint8_t hasReplayData;
  std::uint32_t size;
  Section sections[kSections];
};
static_assert(sizeof(sCIspKelboDebugHeader) == 200);

struct sCIspFDProcMsgExtraInfo {
  std::uint32_t frameNumber;
  sRectSize size;
  std::uint32_t faceCount;
};

// Reports one frame's faces to the host and to the region-of-interest service.
class CAICamMetaKelbo1 {
 public:
  enum eStage : std::uint32_t { kDetPre, kDetPost, kTrkPre, kTrkPost, kAttrPre, kAttrPost, kStages };

  static constexpr std::uint32_t KelboDebugDataSize() { return 3'006'592; }

  // The buffers must outlive the frame. The second may be null.
  void Initialize(const CBuffer* frameMeta, const CBuffer* hostMeta, int logLevel);
  // Returns kFailed without a buffer. One that is too small for the debug area goes without it.
  int AcquireKelboMeta(CBufferPool* pool, bool debug);
  void ReportROI(const AcV1Result& result, std::uint32_t channel);
  int WriteResult(const AcV1Result& result, sCIspFDProcMsgExtraInfo& info, std::uint32_t channel);

  // These do nothing without a debug area.
  int WriteReplayData(const AcV1FrameInput& input);
  void WriteStage(eStage stage, const AcV1Result& result);
  sCIspKelboDebugTrkExtState* TrackerSection() const;

  std::uint32_t OutputBytes() const { return sizeof(sCIspKelboMeta) + (debug_ ? KelboDebugDataSize() : 0); }

  const sMetaData* frameMeta = nullptr;
  std::uint32_t frameNumber = ~0u;
  std::uint32_t sourceChannel = 0;  // This and the next are from the host's metadata.
  std::uint32_t inputMode = 0;
  CBufferRef output;

 private:
  sRectSize Window(std::uint32_t channel) const;
  sFloatRect RawRect(const sBTRect& rect, std::uint32_t channel) const;
  std::uint8_t* Section(std::uint32_t index) const;

  int logLevel_ = 20;
  sCIspKelboDebugHeader* debug_ = nullptr;
  _sROIInfoNode node_;
};

// Points the input at the pyramid in a recorded record, and gives the tracker's state if the record has one. Returns
// kFailed for a record without a debug area, or with sections that do not fit.
int AcV1ReplayLoadInput(std::span<const std::uint8_t> record, AcV1FrameInput& input,
                        const sCIspKelboDebugTrkExtState*& tracker);
void AcV1WindowInfo(std::uint64_t channel, std::uint32_t frame, int logLevel);
