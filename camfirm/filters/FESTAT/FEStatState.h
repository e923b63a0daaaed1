#pragma once

#include <cstdint>
#include <span>

#include "camfirm/bases/FrameMessages.h"
#include "camfirm/bases/PDAF/Sensor.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/filters/FESTAT/CFEStatRecords.h"
#include "camfirm/filters/FESTAT/Geometry.h"

struct sMetaData;
class HostMetaData;

// What the statistics filter keeps, by topic.
namespace festat {

// The kinds of statistics that complete on their own. kAll stands for the end of all transfers.
enum eCategory : std::uint32_t { kAE, kAWB, kAF, kLTM, kHR, kAll };
inline constexpr std::uint32_t kCategories = kAll;
constexpr std::uint32_t Bit(std::uint32_t index) { return 1u << index; }

// The task's trigger semaphores. The first two only wake it.
enum eTrigger : std::uint32_t {
  kTriggerData,
  kTriggerWindowRecords,
  kTriggerCategory0,
  kTriggerAll = kTriggerCategory0 + kAll,
  kTriggerStopTimer,
  kTriggers
};

// A frame from its programming to its completion.
struct FrameSlot {
  bool InUse() const { return buffers[ICStatSlot::kMetaData].Get() != nullptr; }
  sMetaData& Meta() const;
  HostMetaData Host() const;
  bool IsFromMemory() const;
  _FE_3A_Stats_Tq11* Header() const { return reinterpret_cast<_FE_3A_Stats_Tq11*>(address); }

  CBufferRef buffers[ICStatSlot::kCount];
  sFrameExtraInfo info;
  CBufferRef statistics;  // empty if they go into the host's metadata
  CBufferRef rawOutput;
  std::uint8_t* address = nullptr;  // of the statistics; null if there was no room, and the frame is not measured
  std::uint32_t suspensions = 0;    // before the frame
};

// The interrupt handlers collect status bits until a category has all that it expects. In the masks of AE, AWB and AF
// the low half is for the window interrupt and the high half for the DMA interrupt; LTM and HR have only DMA bits.
struct Progress {
  std::uint64_t expected[kCategories] = {};
  std::uint64_t collected[kCategories] = {};
  std::uint32_t expectedCategories = 0;  // a Bit for each eCategory
  std::uint32_t completedCategories = 0;
  bool awaitsSecondPass = false;
  std::uint32_t passes = 0;
};

// What was asked for, in input pixels, so that it can be programmed again when the geometry changes.
struct Requests {
  sBTRect aeawbWindows[kFEStatsAEAWBWindows];
  sBTRect afWindows[kFEStatsAFWindows];
  sBTRect regions[kFEStatComponents];
  sRectSize tile;
  sRectSize thumbnailStep;
  sRectSize localHistBlock;
  sCLSCConfig shading;
  sCFEStatFPNSConfig fpns;
};

// That of the frame that was programmed last.
struct ProgrammedGeometry {
  sBTRect crop;
  bool dirty = true;  // the next frame has to set it up anew
};

struct FaceFocus {
  bool InUse() const { return window != saved; }

  std::uint16_t index = kFEStatsNoWindow;
  bool enabled = false;
  bool largeEnough = false;
  bool sourceOverridden = false;
  std::uint64_t source = 0;
  sCIspRectNormalized thousandths;
  sBTRect window;  // input pixels
  sBTRect saved;   // where the window lies without a face
};

struct FaceWhiteBalance {
  std::uint16_t scale = 4096;  // of the window over the face, 4.12
  sBTRect face;                // input pixels; empty without a face
};

struct FloatingWindow {
  std::uint16_t index = kFEStatsNoWindow;
  sBTRect window;
};

struct BracketWindows {
  bool configured = false;
  bool restorePending = false;
  bool haveSaved = false;
  sBTRect windows[kFEStatsAFWindows];
  sCFEStatAFWindowsSet saved;
};

// The coefficients that each frame multiplies by its gains, and the levels to which it adds its own.
struct ColourBase {
  std::int16_t ccm[9] = {};
  std::int16_t csc2[9] = {};
};
struct Levels {
  std::uint32_t black[4] = {};  // on a 16-bit scale
  std::uint32_t secondBlack[4] = {};
};
// The stages that the host has switched on. Some frames go without them. The defaults are those of the unit.
struct Stages {
  bool blackLevel = true;
  bool shading = false;
};
struct FocusBase {
  std::int16_t bayerToLuma[3] = {4899, 9617, 1868};
  std::int16_t horizontal[4][4] = {
      {-871, -1149, -1358, 6757}, {-871, -1149, -1358, 6757}, {-871, -1149, -1358, 6757}, {-871, -1149, -1358, 6757}};
};

struct Outputs {
  static constexpr std::uint32_t kNoPixels = ~0u;

  std::uint32_t pixelSource = 7;
  sCFEStatsOutConfig switches;
};

}  // namespace festat
