#pragma once

#include <cstddef>
#include <cstdint>

#include "interproc/HostMetaData.h"

// The results of face, attention and object detection on the IR camera, and their sections of the host's metadata.
// Boxes are in pixels of the IR image and angles in degrees.

inline constexpr std::uint32_t kIRImageWidth = 1104;
inline constexpr std::uint32_t kIRImageHeight = 1312;
inline constexpr std::uint32_t kDetectorFacesMax = 16;

// The quarter turn that is nearest to a face's rotation within the image.
enum eCIspFwDetectorFaceOrientation : std::uint32_t {
  kFaceOrientationNone,
  kFaceUpright,
  kFaceTurnedPositive,
  kFaceTurnedNegative,
  kFaceUpsideDown,
};

struct sFwDetectorBox {
  float x, y, width, height;
};

struct sFwDetectorFaceHead {
  std::uint8_t selected;
  sFwDetectorBox box;
  float score;
  eCIspFwDetectorFaceOrientation orientation;
};
static_assert(sizeof(sFwDetectorFaceHead) == 28);

struct sCIspFwDetectorFace : sFwDetectorFaceHead {
  float pose[2];
  float angle;
  eCIspFwDetectorFaceOrientation filteredOrientation;
  float distance;
  std::uint32_t detailWord;
  std::uint8_t newTrack;
  sFwDetectorFaceHead detected;  // As detected, before any landmark regression.
};
static_assert(sizeof(sCIspFwDetectorFace) == 84);

struct sCIspFwDetectorFdFov {
  float centerX, centerY;
  float radius;  // 0 or less: the field of view is not limited.
};

struct sCIspFwDetectorTemporalFilterCheckpoint {
  std::uint32_t count;  // Of samples, up to 2.
  float level;
  float trend;
};

// The tracking state from before a frame, with which that frame can be processed again.
struct sCIspFwDetectorFdPostProcCheckpoint {
  enum eFilter { kPose0, kPose1, kAngle, kDistance, kFilters };

  std::uint8_t trackValid;
  sFwDetectorFaceHead previousFace;
  sHostU64 lastTimeCode;
  sHostU64 elapsed;
  sCIspFwDetectorTemporalFilterCheckpoint filters[kFilters];
};
static_assert(sizeof(sCIspFwDetectorFdPostProcCheckpoint) == 96);

struct sCIspFwDetectorFDDMetaData {
  float selectThreshold;
  float candidateThreshold;
  std::uint8_t singleFrame;
  float distanceScale;
  float distanceOffset;
  sCIspFwDetectorFdPostProcCheckpoint checkpoint;
};
static_assert(sizeof(sCIspFwDetectorFDDMetaData) == 116);

struct sCIspFwDetectorFDResults {
  char version[8];
  char decoderVersion[8];
  sCIspFwDetectorFace faces[kDetectorFacesMax];
  std::uint32_t faceCount;
  std::uint32_t acceptedCount;
  sCIspFwDetectorFDDMetaData metaData;
};
static_assert(sizeof(sCIspFwDetectorFDResults) == 1484);

// The state of each post-processing from before a frame, like the face detector's checkpoint.
struct sCIspFwDetectorAdPostProcCheckpoint {
  sCIspFwDetectorTemporalFilterCheckpoint attention;
  std::uint32_t reserved[6];
};
struct sCIspFwDetectorUxFeedbackProcCheckpoint {
  std::uint8_t trackValid;
  sFwDetectorFaceHead previousFace;
  sHostU64 lastDepthTime;  // Of the last depth map in which the face was measured. Times are of the ISP's time code.
  sCIspFwDetectorTemporalFilterCheckpoint distance;
  float lastDistance;  // -1 without one.
  std::uint32_t lastFpdStatus;
  sHostU64 lastDistanceTime;
  sHostU64 lastFpdTime;
};
struct sCIspFwDetectorOdPostProcCheckpoint {
  sHostU64 lastTimeCode;  // 0 before the first frame.
  sHostU64 elapsed;
  sCIspFwDetectorTemporalFilterCheckpoint score;
};

struct sCIspFwDetectorADMetaData {
  std::uint8_t hasAttentionOutput;
  std::uint8_t hasLandmarkOutput;
  float attentionThreshold;
  sCIspFwDetectorAdPostProcCheckpoint checkpoint;
  std::uint32_t scoreFlags;
};
static_assert(sizeof(sCIspFwDetectorADMetaData) == 48);

struct sCIspFwDetectorUxFeedbackMetaData {
  std::uint8_t singleFrame;
  float minValidFraction;
  float distance;  // Measured in this frame; -1 without a measurement.
  sHostU64 depthTimeCode;
  sHostU64 timeCode;
  std::uint32_t fpdStatus;
  sCIspFwDetectorUxFeedbackProcCheckpoint checkpoint;
};
static_assert(sizeof(sCIspFwDetectorUxFeedbackMetaData) == 108);

struct sCIspFwDetectorOdMetaData {
  std::uint8_t hasOutput;
  float pixelThreshold;
  float scoreThreshold;
  std::uint8_t singleFrame;
  sCIspFwDetectorOdPostProcCheckpoint checkpoint;
};
static_assert(sizeof(sCIspFwDetectorOdMetaData) == 44);

struct sFwDetectorLandmark {
  float x, y, score;
};

struct sFwDetectorCropBox {
  std::int16_t x, y;
  std::uint16_t width, height;
};

struct sFwDetectorEyeScores {
  float closed;
  std::uint32_t reservedWord;
  float reservedScore;
  float gaze;
};

inline constexpr std::uint32_t kDetectorLandmarks = 7;
inline constexpr std::uint32_t kOcclusionCells = 12 * 12;

// Why the user does not engage with the device, as bits of `attentionStatus`.
enum eVukEngagementStatus : std::uint32_t {
  kVukNoFace = 1 << 0,
  kVukTooClose = 1 << 1,
  kVukTooFar = 1 << 2,
  kVukPoseOutOfRange = 1 << 3,
  kVukNotAttentive = 1 << 4,
  kVukFaceOccluded = 1 << 5,
  kVukCameraObstructed = 1 << 6,
  kVukDepthObstructed = 1 << 8,
  kVukDepthFailed = 1 << 9,
};

struct sCIspFwDetectorADResults {
  char version[8];
  char detectorVersion[8];
  std::uint32_t faceIndex;
  sFwDetectorCropBox crop;
  std::uint8_t attended;
  float attentionScore;
  std::uint8_t glasses;
  float glassesScore;
  std::uint8_t eyesClosed;
  sFwDetectorEyeScores eyes;
  float angles[4];
  sFwDetectorLandmark landmarks[kDetectorLandmarks];
  std::uint8_t occluded;
  float occlusionMap[kOcclusionCells];
  std::uint32_t occlusionBits;
  float regionScores[4];
  std::uint32_t faceCount;  // 0 or 1.
  std::uint8_t engaged;
  std::uint32_t attentionStatus;
  std::uint32_t uxStatus;
  sCIspFwDetectorADMetaData metaData;
  sCIspFwDetectorUxFeedbackMetaData uxMetaData;
};

struct sCIspFwDetectorOdResults {
  char version[8];
  char secondVersion[8];
  std::uint8_t found;
  float score;
  sCIspFwDetectorOdMetaData metaData;
};

struct sCIspMetaDataSharedFDDCN {
  static constexpr eCISPMetaDataField kIndex = kHostMetaFaces;
  static constexpr std::uint16_t kVersion = 16;
  enum eState : std::uint16_t { kHasResults = 1, kIsDepthFrame = 2 };
  enum eFrameFlag : std::uint32_t { kDetected = 1, kDepthFrame = 2, kBoxRegressed = 4 };

  struct Face {
    std::uint32_t selected : 1;
    std::uint32_t orientation : 4;
    std::uint32_t newTrack : 1;
    float pose[2];
    float angle;
    float distance;
    sFwDetectorBox box;
    float score;
    eCIspFwDetectorFaceOrientation filteredOrientation;
  };
  struct Detail {
    std::uint32_t word;
    sFwDetectorBox box;  // As detected, before any landmark regression.
    std::uint8_t reserved20[6];
    std::uint8_t regressed;
    std::uint8_t reserved27[489];
  };

  std::uint16_t version;
  std::uint16_t state;
  std::uint16_t acceptedCount;
  Face faces[kDetectorFacesMax];
  Detail details[kDetectorFacesMax];
  char postProcVersion[20];
  char detectorVersion[20];
  sCIspFwDetectorFDDMetaData metaData;
  std::uint8_t reserved9124[128];
  sHostU64 postProcTimeCode;
  std::uint32_t faceCount;
  std::uint32_t frameFlags;
  std::uint32_t reserved9268;
  sHostU64 frameTime;  // This and the next are system times in microseconds.
  sHostU64 channelStartTime;
  sCIspFwDetectorFdFov fov;
  sHostU64 startTimeCode;
  sHostU64 endTimeCode;
  sHostU64 networkTicks;
  std::uint32_t resizeCount;  // The statistics of the resized image.
  std::uint32_t reserved9328;
  sHostU64 resizeSum;
  std::uint8_t reserved9340[692];
};
static_assert(sizeof(sCIspMetaDataSharedFDDCN) == 10032 && offsetof(sCIspMetaDataSharedFDDCN, details) == 712 &&
              offsetof(sCIspMetaDataSharedFDDCN, metaData) == 9008 && offsetof(sCIspMetaDataSharedFDDCN, fov) == 9288 &&
              offsetof(sCIspMetaDataSharedFDDCN, resizeSum) == 9332);

struct sCIspMetaDataSharedFDDebug {
  static constexpr eCISPMetaDataField kIndex = kHostMetaFaceId;
  static constexpr std::uint16_t kVersion = 8;

  std::uint16_t version;
  std::uint8_t reserved2[3];
  std::uint8_t overridesTimeCode;
  sHostU64 timeCode;
  std::uint8_t reserved16[148008];
};

struct sCIspMetaDataSharedAttention {
  static constexpr eCISPMetaDataField kIndex = kHostMetaAttention;
  static constexpr std::uint16_t kVersion = 20;

  std::uint32_t version : 16;
  std::uint32_t written : 1;
  std::uint32_t engaged : 1;
  std::uint32_t objectFound : 1;
  std::uint32_t reserved19 : 1;
  std::uint32_t depthFailed : 1;  // The latest depth map failed the projector's safety check.
  std::uint32_t attentionSkipped : 1;
  std::uint32_t faceCount;
  std::uint32_t attentionStatus;
  std::uint32_t attended : 1;
  std::uint32_t occluded : 1;
  std::uint32_t glasses : 1;
  std::uint32_t eyesClosed : 1;
  float attentionScore;
  float occlusionMap[kOcclusionCells];
  std::uint32_t faceIndex;
  float glassesScore;
  sFwDetectorCropBox crop;
  float angles[4];
  sFwDetectorLandmark landmarks[kDetectorLandmarks];
  std::uint8_t reserved712[12];
  char resultVersion[20];
  char detectorVersion[20];
  sCIspFwDetectorADMetaData metaData;
  std::uint8_t reserved812[160];
  sHostU64 frameFlags;
  std::uint32_t occlusionBits;
  sFwDetectorEyeScores eyes;
  std::uint8_t reserved1000[44];
  sHostU64 arrivalTimeCode;
  sHostU64 doneTimeCode;
  sHostU64 networkTicks;
  std::uint32_t uxStatus;
  float gazeScore;
  float eyesClosedScore;
  std::uint32_t scoreFlags;
  std::uint32_t depthFrameNumber;  // Of the depth map in use; all ones without one.
  sCIspFwDetectorUxFeedbackMetaData uxMetaData;
  float objectScore;
  sCIspFwDetectorOdMetaData objectMetaData;
  char objectVersion[20];
  char objectSecondVersion[20];
  std::uint8_t reserved1284[504];
};
static_assert(sizeof(sCIspMetaDataSharedAttention) == 1788 && offsetof(sCIspMetaDataSharedAttention, metaData) == 764 &&
              offsetof(sCIspMetaDataSharedAttention, uxStatus) == 1068 &&
              offsetof(sCIspMetaDataSharedAttention, uxMetaData) == 1088 &&
              offsetof(sCIspMetaDataSharedAttention, objectVersion) == 1244);
