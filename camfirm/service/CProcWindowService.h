#pragma once

#include <cstdint>

#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// What each stage of the processing chain cuts out of its input. The stages after the front-end scaler (FES) take its
// output unless noted.
enum eProcWindowCrop : std::uint32_t {
  PROC_CROP_SENSOR = 0,     // of the sensor frame
  PROC_CROP_FES_ALIGN = 1,  // of PROC_CROP_SENSOR
  PROC_CROP_FES = 2,        // of PROC_CROP_FES_ALIGN
  PROC_CROP_MAIN = 3,
  PROC_CROP_SCL1 = 4,  // of the main output when the scalers are cascaded, unless it is still PROC_SIZE_FES
  PROC_CROP_CAPTURE = 5,
  PROC_CROP_YCC = 6,
  PROC_CROP_YCC_CAPTURE = 7,
  PROC_CROP_FACE = 8,
  PROC_CROP_THUMBNAIL = 9,
  PROC_CROP_VISION = 10,        // of the main output or not, by the two configurations below
  PROC_CROP_DEPTH = 11,         // of the vision output, unless the depth pipe takes its own input
  PROC_CROP_VISION_PIPE0 = 12,  // of the main output with VISION_PIPE_DEFAULT
  PROC_CROP_KEYPOINT = 13,      // of vision pipe 0's output
  PROC_CROP_MAIN_AUX = 14,      // of the main output
  PROC_CROPS = 15
};

// The output size of each stage. The numbers differ from those of the crops.
enum eProcWindowSize : std::uint32_t {
  PROC_SIZE_SENSOR = 0,
  PROC_SIZE_FES = 1,
  PROC_SIZE_MAIN = 2,
  PROC_SIZE_SCL1 = 3,
  PROC_SIZE_CAPTURE = 4,
  PROC_SIZE_YCC = 5,
  PROC_SIZE_YCC_CAPTURE = 6,
  PROC_SIZE_FACE = 7,
  PROC_SIZE_THUMBNAIL = 8,
  PROC_SIZE_VISION = 9,
  PROC_SIZE_DEPTH = 10,
  PROC_SIZE_VISION_PIPE0 = 11,
  PROC_SIZE_KEYPOINT = 12,
  PROC_SIZES = 13
};

// The coordinate spaces of the chain. From PROC_DOMAIN_FES on, each is the output of the stage of that name.
enum eProcWindowDomain : std::uint32_t {
  PROC_DOMAIN_SENSOR = 0,
  PROC_DOMAIN_SENSOR_CROP = 1,
  PROC_DOMAIN_FES_ALIGN = 2,
  PROC_DOMAIN_FES_INPUT = 3,  // the same in the scaler's columns, which may be double
  PROC_DOMAIN_FES_SBS = 4,    // the scaler's output, halved while SBS is on
  PROC_DOMAIN_FES = 5,
  PROC_DOMAIN_MAIN = 6,
  PROC_DOMAIN_SCL1 = 7,
  PROC_DOMAIN_CAPTURE = 8,
  PROC_DOMAIN_YCC = 9,
  PROC_DOMAIN_YCC_CAPTURE = 10,
  PROC_DOMAIN_FACE = 11,
  PROC_DOMAIN_THUMBNAIL = 12,
  PROC_DOMAIN_VISION = 13,
  PROC_DOMAIN_DEPTH = 14,
  PROC_DOMAIN_NONE = 15,
  PROC_DOMAIN_VISION_PIPE0 = 16,
  PROC_DOMAIN_KEYPOINT = 17,
};

enum eVisionPipe0Config : std::uint32_t {
  VISION_PIPE_FROM_FES = 0,
  VISION_PIPE_DEFAULT = 1,  // behind the main output
};
enum ePDEPipelineConfig : std::uint32_t {
  PDE_PIPELINE_FROM_VISION = 0,
  PDE_PIPELINE_DEFAULT = 1,  // beside the vision stage
};

struct sProcWindowRect {
  sBTRect crop[PROC_CROPS];
};

struct sProcWindowSize {
  sRectSize size[PROC_SIZES];
};

// The switches of a channel that are set apart from its geometry.
struct sProcWindowSwitches {
  bool sbsStill = false;
  bool fsclPreview = false;
  bool fsclStill = false;
  bool auxCascade = false;
  sBTRect ispInputCrop;  // offsets PROC_CROP_FES_ALIGN, and replaces it on the still path
};

// The geometry of one frame. The origins of crops are signed.
struct sProcWindowRectDatabase {
  static constexpr std::uint32_t kNoFrame = ~0u;

  std::uint32_t frame = 0;
  sBTRect crop[PROC_CROPS];
  sRectSize size[PROC_SIZES];
  sFloatRect normalizedCrop[PROC_CROPS];  // in fractions of the sensor frame
  eVisionPipe0Config vision = VISION_PIPE_FROM_FES;
  ePDEPipelineConfig depth = PDE_PIPELINE_FROM_VISION;
  bool sbs = false;
  bool doubleWidth = false;     // a column of the scaler's input is two sensor columns
  bool hasScalerStage = false;  // without it the front-end scaler is skipped while SBS is on
  sProcWindowSwitches switches;
};

// The geometry of each channel's processing chain, and the mapping of rectangles between its stages. A channel has one
// current record until its first record by frame number, and then a history of them until FlushData. A frame without a
// record gets the newest one, or the oldest if it is older than the history's depth. The service takes no lock, and a
// channel that does not exist is a programming error.
class CProcWindowService : public CObject {
 public:
  static constexpr std::uint32_t kAll = ~0u;
  struct WindowFlags {
    bool sbs = false;  // the picture is split into sub-bands side by side
    bool doubleWidth = false;
    bool setVision = false;  // or `vision` is ignored
    bool setDepth = false;   // or `depth` is ignored
  };

  CProcWindowService(const char* name, CObject* parent, std::uint8_t channels, std::uint16_t depth);
  ~CProcWindowService() override;

  void FlushData(std::uint8_t channel);
  // These take effect in the current record at once, and in the history with the next ProcWindowSet.
  void FsclEnableSet(std::uint8_t channel, bool preview, bool still);
  void SbsStillEnableSet(std::uint8_t channel, bool on);
  void AuxSclCascadeEn(std::uint8_t channel, bool on);
  void ISPInputCropSet(std::uint8_t channel, const sBTRect* crop);

  // Stores the crops and sizes whose bits are set in the masks; an array whose mask is 0 may be null. With `byFrame`
  // they go into the frame's record, which starts as a copy of the one before. Without it they go into the current
  // record, or nowhere once the history is in use.
  void ProcWindowSet(std::uint8_t channel, std::uint32_t frame, const sProcWindowRect* crops,
                     const sProcWindowSize* sizes, bool byFrame, std::uint32_t cropMask, std::uint32_t sizeMask,
                     eVisionPipe0Config vision, ePDEPipelineConfig depth, const WindowFlags& flags);
  static void UpdateNormailizedCropDatabase(sProcWindowRectDatabase* record, std::uint32_t cropMask);

  // Never null. Later writes change what they point to: copy it at once.
  const sRectSize* ProcWindowOutputSizeGet(std::uint8_t channel, eProcWindowSize size, std::uint32_t frame) const;
  const sBTRect* ProcWindowAbsoluteCropGet(std::uint8_t channel, eProcWindowCrop crop, std::uint32_t frame) const;

  // Maps a rectangle through the sensor frame into another domain, clipped to the crops on its way there and rounded
  // to pixels. `in` and `out` may be the same.
  void MapAbsoluteRect(std::uint8_t channel, eProcWindowDomain from, eProcWindowDomain to, const sBTRect* in,
                       sBTRect* out, std::uint32_t frame, bool still) const;
  // Converts sensor pixels to fractions of the sensor frame.
  void NormalizeRawRect(std::uint8_t channel, const sBTRect* in, sFloatRect* out, std::uint32_t frame) const;
  // Maps a rectangle of the full field of view into the centred window that keeps the fraction `zoom` of it, and clips
  // it there. A rectangle outside the window becomes all zero.
  static void MapRawNormalizedRect(float zoom, const sCIspRectNormalized* in, sCIspRectNormalized* out);
  // Gives the corners of channel A's crop, shrunk about the centre by `zoom`, in fractions of channel B's same crop:
  // top left, top right, bottom left, bottom right, each as x and y.
  void GetRelativeFOV(std::uint8_t channelA, std::uint8_t channelB, eProcWindowCrop crop, std::uint32_t frameA,
                      std::uint32_t frameB, float zoom, float corners[4][2]) const;

  static CProcWindowService* instance;

 private:
  using Record = sProcWindowRectDatabase;
  struct Channel {
    bool historyInUse;
    std::uint16_t writeIndex;
    Record current;
    Record* history;
  };

  Channel& ChannelGet(std::uint8_t channel) const;
  Record& Previous(const Channel& channel, std::uint32_t back) const;
  Record* FindExact(const Channel& channel, std::uint32_t frame) const;
  const Record& Find(std::uint8_t channel, std::uint32_t frame) const;

  const std::uint8_t channelCount_;
  const std::uint16_t depth_;
  Channel* const channels_;
};
