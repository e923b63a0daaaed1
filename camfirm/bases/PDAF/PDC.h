#pragma once

#include <cstdint>

#include "camfirm/bases/PDAF/Sensor.h"
#include "camfirm/bases/PDAF/SensorUnit.h"

// The register images of the phase-pixel correction stage in the raw-scaling block.
namespace PDAF::ISP {

inline constexpr int kNoiseTableEntries = 65;

// Describes the phase-pixel data that a unit writes to memory. Coordinates are relative to the read-out's origin.
struct StreamLayout {
  static constexpr int kEntriesMax = 16;

  struct Entry {
    std::int16_t type, x, y, countX, countY, stepX, stepY;
  };

  void EntriesSet(const FocusLayout& layout);
  void ReadOutSet(const Rect& window, int binningX, int binningY);

  std::uint32_t size;  // bytes per frame; 0: the unit writes nothing
  std::uint32_t reserved4;
  std::uint16_t reserved8;
  std::uint16_t lineCode;
  std::int16_t x0, y0, x1, y1;                   // the written window
  std::int16_t stepX, stepY;                     // the pitch of the focus grid
  std::int16_t fullX0, fullY0, fullX1, fullY1;   // the largest possible window
  Entry entries[kEntriesMax];                    // sorted by y and then x; unused ones are zero
  std::int16_t x, y, width, height, binX, binY;  // the read-out
};
static_assert(sizeof(StreamLayout) == 4 * 67);

// Removes what leaks into phase pixels from their neighbours.
struct FPX {
  struct Input {
    std::int32_t x, y, binX, binY;
    bool enable;
    bool loadTables;
  };

  void Gen(const Sensor& sensor, const Input& input);
  void GenTables(const SensorUnit* unit);  // null clears them
  void GenBypass();

  std::uint32_t control;
  std::uint32_t xtalk[kPixelKinds][kNeighbours][kCrosstalkNodes * kCrosstalkNodes];
  std::uint32_t format;
  std::uint32_t nodeStepX;
  std::uint32_t nodeStepY;
  std::uint32_t nodeOrigin;
};
static_assert(sizeof(FPX) == 4 * 1301);

// Replaces phase pixels in the image by interpolation, and writes them to memory.
struct FPC {
  static constexpr int kKernelTaps = 5 * 5;

  struct Input {
    std::int32_t x, y, width, height, binX, binY;
    std::uint8_t binPhase;
    std::uint32_t strength;
    std::uint16_t scaleA, scaleB;
    std::uint32_t scaleC;
    std::uint16_t gainR, gainG, gainB;
    bool enable;
    bool streams;
    bool forceLimit;
  };

  void Gen(const Sensor& sensor, const Input& input, const std::uint32_t* noiseTable);
  void GenBypass();

  std::uint32_t control;
  std::uint32_t thresholds[33];
  std::uint32_t kernelG[kKernelTaps];
  std::uint32_t kernelPass[kKernelTaps];
  std::uint32_t kernelB[kKernelTaps];
  std::uint32_t kernelGT[kKernelTaps];
  std::uint32_t blend;
  std::uint32_t reserved0;
  std::uint32_t limit;
  std::uint32_t reserved1[5];
  StreamLayout streamLayout;
};
static_assert(sizeof(FPC) == 4 * 209);

// Writes the phase pixels of a window to memory, for the pixel engine.
struct AFE {
  struct Input {
    std::int32_t x, y, width, height, binX, binY;
    std::uint32_t strength;
    std::int16_t blackLevel;  // in sixteenths
    std::uint16_t level;
    bool extract;
    bool streams;
    Rect roi;
    std::uint16_t altMode;
    std::uint16_t alignment;  // of the window's left and right edges; 0: none
    std::uint16_t marginX, marginY;
    std::uint32_t bytesPerSite;
    std::uint32_t granule;  // the stream's size is a multiple of it
  };

  void Gen(const Sensor& sensor, const Input& input, const std::uint32_t* noiseTable);
  void GenBypass();

  std::uint32_t control;
  std::uint32_t window0;
  std::uint32_t window1;
  std::uint32_t vWindow0;
  std::uint32_t vWindow1;
  std::uint32_t vStep;
  std::uint32_t clip0;
  std::uint32_t clip1;
  std::uint32_t coefA[4];
  std::uint32_t coefB[4];
  std::uint32_t coefC[4];
  std::uint32_t coefD[4];
  std::uint32_t unity;
  std::uint32_t norm0;
  std::uint32_t shift;
  std::uint32_t scaleQ4;
  std::uint32_t invNoise[kNoiseTableEntries];
  StreamLayout streamLayout;
};
static_assert(sizeof(AFE) == 4 * 160);

struct PDC {
  // Gains, scales and the level have 4096 as 1.0.
  struct Input {
    std::int32_t x = 0;  // the read-out window, in full-resolution sensor pixels
    std::int32_t y = 0;
    std::int32_t width = 0;
    std::int32_t height = 0;
    std::int32_t binX = 1;
    std::int32_t binY = 1;
    std::uint8_t binPhase = 0;
    std::uint32_t strength = 1000;
    std::uint32_t noiseA = 0x40000;  // the sensor's noise model, 16.16
    std::uint32_t noiseB = 0x20000;
    std::uint32_t noiseGain = 0x2000;
    std::uint16_t scaleA = 4096;
    std::uint16_t scaleB = 4096;
    std::uint32_t scaleC = 0;
    std::int16_t blackLevel = 0;
    std::uint16_t level = 0;
    std::uint16_t gainR = 0;
    std::uint16_t gainG = 0;
    std::uint16_t gainB = 0;
    bool fpxEnable = false;
    bool fpcEnable = false;
    bool fpcStreams = false;
    bool afeExtract = false;
    bool afeStreams = false;
    bool afeOn = false;
    Rect roi;  // limits the extracted window; a side below 1 sets no limit
    std::uint16_t afeAltMode = 0;
  };

  // Both rewrite the fields that depend on the frame, and leave all other bits as they are.
  void Gen(const Sensor& sensor, const Input& input);
  void GenBypass();

  FPX fpx;
  FPC fpc;
  AFE afe;
  std::uint32_t noiseTable[kNoiseTableEntries];
};

}  // namespace PDAF::ISP
