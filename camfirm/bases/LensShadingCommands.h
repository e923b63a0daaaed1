#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/bases/sLensShadingMeta.h"

// The host's records that configure lens shading. Gains are 3.13; steps and origins are in Bayer cells.

// The grid on which one Bayer colour was calibrated.
struct sLSCalibrationChannel {
  std::uint16_t maxGain;
  std::uint16_t stepX;
  std::uint16_t stepY;
  std::uint16_t offset;  // of the first gain in `data`
  std::uint16_t stride;  // bytes
  std::uint16_t originX;
  std::uint16_t originY;
  std::uint16_t columns;
  std::uint16_t rows;
};

struct sLSCalibrationHead {
  static constexpr std::uint32_t kChannels = 4;

  std::uint32_t commandHeader[2];
  std::uint32_t channelWord;
  std::uint16_t reserved12;
  std::uint16_t width;  // of the image on which the calibration was taken
  std::uint16_t height;
  sLSCalibrationChannel channels[kChannels];  // row by row through the Bayer cell
  std::uint16_t reserved90;
};
static_assert(sizeof(sLSCalibrationHead) == 92 && offsetof(sLSCalibrationHead, channels) == 18);

// A module's calibration. The host sends only as much of `data` as the grids need.
struct sCIspCmdVorteChLSCConfigure : sLSCalibrationHead {
  // Returns the length that the record must have, or 0 if its grids fit neither a profile nor a gain table.
  std::size_t Length() const;
  bool FitsIn(std::size_t length) const {
    return length >= sizeof(sLSCalibrationHead) && Length() && Length() <= length;
  }

  std::uint16_t data[kChannels * sLensShadingProfile::kNodesMax];
};

// The fall-off of the flash: a single plane on the grid of channel 0.
struct sCIspCmdVorteChFlashLSCConfigure : sLSCalibrationHead {
  std::size_t Length() const;
  bool FitsIn(std::size_t length) const {
    return length >= sizeof(sLSCalibrationHead) && Length() && Length() <= length;
  }

  std::uint16_t data[sLensShadingProfile::kNodesMax];
};

// Bytes between the lines of the hardware's gain table. A line holds two colours of every node.
constexpr std::uint32_t LSGainTablePitch(std::uint32_t columns) { return (columns * 4 + 63) / 64 * 64; }

// Candidate corrections of colour shading. Each is two gain maps, for planes 2 and 3 of a profile.
struct sALS2Profiles {
  static constexpr std::uint32_t kCandidatesMax = 63;
  static constexpr std::uint32_t kGridWidth = 65;
  static constexpr std::uint32_t kGridHeight = 49;
  static constexpr std::uint32_t kGridPoints = kGridWidth * kGridHeight;
  static constexpr unsigned kCoordinateBits = 27;

  struct List {
    std::uint16_t count;
    std::uint16_t index[kCandidatesMax];
  };
  // One map of every candidate, as its mean plus a weighted sum of two basis maps that all candidates share.
  struct Decomposition {
    std::uint16_t mean[kCandidatesMax];  // 1.15
    std::int16_t offset;                 // A basis value is offset * 65536 + scale * basis.
    std::uint16_t scale;
    std::uint16_t basis[2][kGridPoints];
    std::int16_t weight[2][kCandidatesMax];
    std::uint16_t amplitude;
  };

  bool IsValid() const;

  std::uint32_t upperExposure;
  std::uint32_t lowerExposure;
  std::uint16_t levelThreshold;
  std::uint16_t candidates;
  List listA;
  List listB;
  Decomposition maps[2];
  std::uint16_t breakX[kGridWidth];  // where the grid's points lie, in pixels
  std::uint16_t breakY[kGridHeight];
  std::uint16_t gridWidth;
  std::uint16_t gridHeight;
  std::uint32_t reserved;
  std::uint32_t x[kCandidatesMax];  // the white point at which each candidate was measured
  std::uint32_t y[kCandidatesMax];
};

struct sCIspCmdChAls2ProfileSet {
  std::uint32_t commandHeader[4];
  sALS2Profiles profiles;
};
static_assert(offsetof(sCIspCmdChAls2ProfileSet, profiles.maps[0].basis) == 414 &&
              offsetof(sCIspCmdChAls2ProfileSet, profiles.maps[1]) == 13408 &&
              offsetof(sCIspCmdChAls2ProfileSet, profiles.breakX) == 26532 &&
              offsetof(sCIspCmdChAls2ProfileSet, profiles.x) == 26768 && sizeof(sCIspCmdChAls2ProfileSet) == 27272);
