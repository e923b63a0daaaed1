#pragma once

#include "camfirm/filters/DCN/modules/fd/FwDetectorFdPostProc.h"
#include "camfirm/filters/DCN/modules/fd/FwDetectorMtPreProc.h"
#include "interproc/AttentionNetworks.h"

// The output of a network as the filter hands it over. Without an address the network did not run.
struct FwDetectorMetaBuffer {
  std::uint64_t data;
  std::uint32_t size;
  std::uint32_t offsets[FwDetectorAdPreProcParams::kOutputsMax];  // Of the tensors.
  std::uint32_t tensors;
};

struct FwDetectorMtPostProcConfig {
  char version[8];
  std::uint32_t imageHeight;
  std::uint32_t imageWidth;
  float boxRegressionThreshold;
  std::uint32_t smoothsAttention;
  float attentionThreshold;
  AttentionNetworks::Range attentionLogits;
  float glassesThreshold;
  AttentionNetworks::Range glassesLogits;
  float eyesClosedThreshold;
  AttentionNetworks::Range eyesClosedLogits;
  float occlusionThreshold;
  AttentionNetworks::Range landmarkLogits;
  FwDetectorBufferPixelFormatType outputFormat;  // Of the networks: floats, or else signed bytes.
  std::uint32_t regressesBox;
  std::uint32_t reserved80[12];
};
static_assert(sizeof(FwDetectorMtPostProcConfig) == 128);

// The memory in which the post-processing works.
struct FwDetectorMtPostProcState {
  static constexpr std::uint32_t kGrid = AttentionNetworks::kLandmarkGrid;

  float heat[kGrid][kGrid * AttentionNetworks::kLandmarkPlanes];  // Each cell has its planes together.
  float mask[kGrid][kGrid];
  float dilated[kGrid][kGrid];
};

enum eFwDetectorScoreFlag : std::uint32_t {
  kScoreLenient = 1,  // The frame belongs to a burst that was asked for, so a lower attention score will do.
  kScoreRetry = 2,    // A second attempt: the face must be at a better distance, and must not be covered.
};

// Judges the selected face of a frame by what the attention and landmark networks found: where its landmarks are, what
// covers it, and whether the user engages with the device. The landmarks also refine the face's box. It allocates
// nothing. Failures are logged and return false.
//
// The landmark network sees the face upright. Its results are turned back into the image as the face lies in it.
class FwDetectorMtPostProc {
 public:
  struct Scores {
    float attention = -1;  // -1: not computed.
    float glasses = -1;
    float eyesClosed = -1;
  };

  // The state must live as long as this object is used.
  bool start(const FwDetectorMtPostProcConfig& config, const FwDetectorAdPreProcParams& params,
             const FwDetectorOcStorage& storage, FwDetectorMtPostProcState& state, SysPlatformId platform);
  bool process(const FwDetectorMetaBuffer& attentionOut, const FwDetectorMetaBuffer& landmarkOut,
               std::uint32_t scoreFlags, std::uint32_t faceIndex, sCIspFwDetectorFace& face,
               sCIspFwDetectorADResults& results);

  Scores computeAttnGlassesEyesClosedScores(const FwDetectorBuffer& view, bool isNewTrack);
  // The storage has nothing for this post-processing yet.
  void setAttentionOnlineCustomization(const FwDetectorOcStorage&) { clearAttentionOnlineCustomization(); }
  void clearAttentionOnlineCustomization() { attentionThreshold_ = config_.attentionThreshold; }
  void recordAttentionCheckpoint(sCIspFwDetectorAdPostProcCheckpoint& checkpoint) const {
    checkpoint.attention = smoothing_.state;
  }
  void resumeAttentionFromCheckpoint(const sCIspFwDetectorAdPostProcCheckpoint& checkpoint) {
    smoothing_.state = checkpoint.attention;
  }

 private:
  using Landmarks = sFwDetectorLandmark[kDetectorLandmarks];
  using Views = FwDetectorBuffer[FwDetectorAdPreProcParams::kOutputsMax];

  bool postProcessAttention(const Views& views, std::uint32_t count, std::uint32_t faceIndex,
                            const sCIspFwDetectorFace& face, sCIspFwDetectorADResults& results);
  bool postProcessLO(const Views& views, std::uint32_t count, sFwDetectorFaceHead& face,
                     sCIspFwDetectorADResults& results);
  void setEngagementStatus(const sCIspFwDetectorFace& face, sCIspFwDetectorADResults& results) const;

  void heatRead(const FwDetectorBuffer& view);
  void landmarksFind(Landmarks& landmarks) const;
  void outerOcclusionRemove();
  bool boxRegress(const Landmarks& landmarks, sFwDetectorFaceHead& face) const;
  // Fills the mask with what covers the new box of a face that was cropped by its old one.
  void occlusionResample(const sFwDetectorCropBox& crop, const sFwDetectorFaceHead& face);

  // The square that is cropped round a box, in whole pixels of the image.
  sFwDetectorCropBox CropOf(const sFwDetectorBox& box) const;
  bool IsPlatformIn(SysPlatformId first, SysPlatformId last) const { return platform_ >= first && platform_ <= last; }
  bool HasFloatOutputs() const { return config_.outputFormat == kFwDetectorFormatFloat; }

  FwDetectorMtPostProcConfig config_ = {};
  FwDetectorAdPreProcParams params_ = {};
  FwDetectorMtPostProcState* state_ = nullptr;
  FwDetectorDblExpTemporalFilter smoothing_;
  float attentionThreshold_ = 0;
  SysPlatformId platform_ = 0;
};

// Makes a view of each of a network's output tensors.
bool fwDetectorMetaBufferViews(const FwDetectorMetaBuffer& buffer, const FwDetectorTensorShape* shapes,
                               std::uint32_t count, FwDetectorBuffer (&views)[FwDetectorAdPreProcParams::kOutputsMax]);

// What covers the regions of a face: the two eyes, the nose and the mouth.
struct FwDetectorOcclusion {
  std::uint32_t bits;  // The regions whose score is above the threshold.
  float scores[4];
};
// The map is a window of n x n cells; the landmarks are fractions of it.
FwDetectorOcclusion occlusionFlag(const void* map, std::uint32_t cellStride, std::uint32_t rowStride, std::uint32_t n,
                                  const sFwDetectorLandmark (&landmarks)[kDetectorLandmarks], float threshold);
