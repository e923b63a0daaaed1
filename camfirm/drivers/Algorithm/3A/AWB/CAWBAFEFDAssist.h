#pragma once

#include <array>
#include <cstdint>

#include "camfirm/bases/FaceResult.h"
#include "camfirm/drivers/Algorithm/3A/AWB/FrameStatistics.h"
#include "camfirm/drivers/Algorithm/3A/AWB/Tuning.h"

// What the face assist knows about one channel's faces.
struct fdAWBMetaData {
  enum eStatus : std::uint32_t { kModified = 0, kNotModified = 1, kNotRun = 5 };  // Of the chroma histogram.
  static constexpr std::uint32_t kGridSide = 16;
  static constexpr std::uint32_t kTiles = kGridSide * kGridSide;
  static constexpr std::uint32_t kSamplesMax = kTiles + 2;
  static constexpr std::uint32_t kFacesMax = 10;

  // Null without faces, or if none is the main one.
  const sBTRect* MainFace() const {
    const auto index = static_cast<std::uint32_t>(description.mainFace);
    return description.faceCount != 0 && index < kFacesMax ? &faces[index] : nullptr;
  }

  // Drops what earlier frames' skin said about the light.
  void SkinForget(eStatus reason);

  eStatus status;
  float appliedStrength;

  // The colours of this frame.
  std::array<awb::Rgb, kTiles> tileColours;
  std::array<awb::Rgb, 2> windowColours;
  std::uint16_t windowCount;
  std::array<awb::Rgb, kSamplesMax> colours;   // Of skin.
  std::array<awb::Point, kSamplesMax> points;  // Those colours in the chroma plane; the driver fills them.
  std::uint16_t count;                         // Of `colours`, and then of `points`.

  sCIspFDProcDescr description;
  std::array<sBTRect, kFacesMax> faces;
  std::uint32_t faceFrames;  // Consecutive frames with a main face.
  bool histogramModified;
  std::array<std::uint8_t, kTiles> tileProbability;  // That a tile shows skin.

  awb::Point smoothedSkin;
  awb::Point weightedSkin;
  awb::Point smoothedWhite;
  awb::Point rawWhite;
  float strength;  // Follows `rawStrength` at a limited rate.
  float rawStrength;
  float spread;            // Of the skin points, in bins.
  float smallestDistance;  // From the skin point to the table, in bins.
  float overlap;           // The share of the camera's histogram that agrees with the faces.
  float countFactor;
  float spreadFactor;
  float distanceFactor;
  float overlapFactor;
  std::uint32_t cameraSum;
  std::uint32_t faceWhiteSum;
  std::uint32_t overlapSum;
};

// Infers the light's white point from the colour of skin.
//
// Skin samples come from two windows on the main face, and from the tiles that faces have covered for several frames.
// Their robust mean is mapped to a white point through a table. A typical distribution of whites round that point is
// then added to the chroma histogram, the more strongly the more samples there are, the better they agree with each
// other and with the table, and the more the scene's own histogram supports the result.
class CAWBAFEFDAssist {
 public:
  // These three gather the frame's skin colours, in this order.
  static void GetfdWindowRGB(fdAWBMetaData& state, const awb::FrameStatistics& statistics);
  static void GetfdTileRGB_fdProbApproach(fdAWBMetaData& state, std::span<const _TILE_Stat_Elem> tiles);
  static void UpdateFDTileProbTable(fdAWBMetaData& state, const awb::FrameStatistics& statistics);

  // Fewer than two skin points leave the histogram as it is. Nothing is smoothed across a change of the flash.
  void ModifyColorHistogramFD_fdProbApproach(fdAWBMetaData& state, const awb::SkinToWhiteTable& table,
                                             awb::Histogram& histogram, bool flashChanged);

 private:
  enum eStatus : std::uint8_t { kFound = 0, kNoEntryNear = 2 };

  void MapSkinColorToWhite_weighted(fdAWBMetaData& state, const awb::SkinToWhiteTable& table);
  void MapSkinColorToWhite_probWeighted(fdAWBMetaData& state, const awb::SkinToWhiteTable& table);
  void calculateWhiteColorHist();
  void StrengthUpdate(fdAWBMetaData& state, const awb::Histogram& histogram) const;

  eStatus status_ = kFound;
  awb::Point skin_;
  awb::Point white_;
  awb::Histogram whiteHistogram_ = {};
};
