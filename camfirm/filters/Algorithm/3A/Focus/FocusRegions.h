#pragma once

#include <cstdint>

#include "camfirm/bases/FocusParams.h"
#include "camfirm/bases/PDAFTypes.h"
#include "camfirm/common/misc/Rectangles.h"

class CAFAFE;
struct _FE_3A_Stats_Tq11;
struct sAFMetaData;
struct sCIspMetaDataSharedAF;
struct sMetaData;

namespace af {

struct RegionFrame {
  const sMetaData& meta;
  const _FE_3A_Stats_Tq11& statistics;
  std::uint8_t channel;
};

inline sCIspRectNormalized NormalizedOf(const PDAF::Rect& rect) {
  return {static_cast<std::uint16_t>(rect.x), static_cast<std::uint16_t>(rect.y), static_cast<std::uint16_t>(rect.w),
          static_cast<std::uint16_t>(rect.h)};
}

// The statistics' focus windows in the coordinates of the sensor and of the image pyramid. Without the service of the
// processing windows, everything in thousandths is zero.
class FocusRegions {
 public:
  enum eRegion : std::uint32_t { kFocused, kChosenWindow, kSpare, kRegions };

  // The focused region is the face, or else the floating window if `followsPdaf`, or else the bounding box of the
  // windows that have a weight. When that box changes, the driver forgets which window it chose.
  void ComputeFocusRoi(const RegionFrame& frame, bool followsPdaf, CAFAFE& driver);
  sCIspRectNormalized InThousandths(const RegionFrame& frame, std::uint32_t region) const;

  // `host` may be null.
  void UpdatePyrAFWin(const RegionFrame& frame, bool withPyramid, sCIspMetaDataSharedAF* host);
  void WindowsReport(sAFMetaData& result) const;

 private:
  sBTRect focusRoiRects_[kRegions];  // sensor pixels
  sBTRect prevFocusRoi_;
  sCIspRectNormalized afWindowTable_[kFocusWindows];  // zero for a window that is not in use, like the next
  sCIspRectNormalized pyramidWindows_[kFocusWindows];
  bool layoutFifteen_ = false;
  bool layoutAltRoi_ = false;
  bool layoutFullWindow_ = false;
};

// Has the regions drawn into the preview. Returns false if a service is missing.
bool RecordFocusRoi(const RegionFrame& frame, const sCIspRectNormalized (&regions)[FocusRegions::kRegions]);

}  // namespace af
