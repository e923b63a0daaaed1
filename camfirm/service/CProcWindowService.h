#pragma once

#include <cstdint>

#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

enum eProcWindowCrop : std::uint32_t {
  PROC_CROP_SENSOR = 0,
  PROC_CROP_FES_ALIGN = 1,
  PROC_CROP_FES = 2,
  PROC_CROP_MAIN = 3,
  PROC_CROP_SCL1 = 4,
  PROC_CROP_CAPTURE = 5,
  PROC_CROP_YCC = 6,
  PROC_CROP_YCC_CAPTURE = 7,
  PROC_CROPS = 15
};

enum eProcWindowSize : std::uint32_t {
  PROC_SIZE_SENSOR = 0,
  PROC_SIZE_FES = 1,
  PROC_SIZE_MAIN = 2,
  PROC_SIZE_SCL1 = 3,
  PROC_SIZE_CAPTURE = 4,
  PROC_SIZES = 13
};

enum eVisionPipe0Config : std::uint32_t { VISION_PIPE_DEFAULT = 1 };
enum ePDEPipelineConfig : std::uint32_t { PDE_PIPELINE_DEFAULT = 1 };

struct sProcWindowRect {
  sBTRect crop[PROC_CROPS];
};

struct sProcWindowSize {
  sRectSize size[PROC_SIZES];
};

// What each stage of a channel's processing cuts out of its input, and how large its output is. Nothing is kept yet.
class CProcWindowService : public CObject {
 public:
  static constexpr std::uint32_t kAll = ~0u;

  CProcWindowService(const char* name, CObject* parent);
  ~CProcWindowService() override;
  virtual void FsclEnableSet(std::uint8_t channel, bool preview, bool still);
  virtual void SbsStillEnableSet(std::uint8_t channel, bool on);
  // Stores the crops and sizes whose bits are set in the masks.
  virtual void ProcWindowSet(std::uint8_t channel, std::uint32_t frame, const sProcWindowRect* crops,
                             const sProcWindowSize* sizes, bool newRecord, std::uint32_t cropMask,
                             std::uint32_t sizeMask, eVisionPipe0Config vision, ePDEPipelineConfig depth,
                             bool sideBySide, bool doubleWidth, bool setVision, bool setDepth);

  static CProcWindowService* instance;
};
