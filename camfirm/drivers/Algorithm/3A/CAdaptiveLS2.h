#pragma once

#include <span>

#include "camfirm/drivers/Algorithm/3A/CAdaptiveLS.h"

// Adapts a shading profile by choosing among candidate corrections.
//
// A candidate is two gain maps, A for plane 2 and B for plane 3. The owner measures the two colour ratios of each block
// of a thumbnail, and marks the blocks that seem to show one surface. Of the candidates that were measured near the
// scene's white point, the one that leaves the least variance in those blocks wins. A search scores three candidates
// a frame, and the applied maps approach the winner's by 1/32 a frame.
class CAdaptiveLS2 : public CAdaptiveLS {
 public:
  static constexpr std::uint32_t kMaps = 2;
  static constexpr std::uint32_t kBlocksAcrossMax = 32;
  static constexpr std::uint32_t kBlocksDownMax = 24;
  static constexpr std::uint32_t kBlocksMax = kBlocksAcrossMax * kBlocksDownMax;
  static constexpr std::uint16_t kUnitMapGain = 32768;
  static constexpr std::int16_t kNoCandidate = -1;

  CAdaptiveLS2();
  ~CAdaptiveLS2() override;

  void getALS2state(sALS2state* state) const override;
  // Takes the calibration's grid. Without profiles from the host it selects the channel's built-in ones.
  void SetCameraChannel(std::uint32_t channel, std::uint16_t width, std::uint16_t height, std::uint16_t stepX,
                        std::uint16_t stepY, std::uint16_t columns, std::uint16_t rows) override;
  // Samples every candidate at the thumbnail's blocks, unless the arguments are those of the last call. The scales are
  // 16.16, from the sensor to the statistics. Returns 1 if the maps are ready, and 0 without profiles or blocks.
  int prepareThumbnailGainMaps(std::uint16_t width, std::uint16_t height, std::uint16_t blockWidth,
                               std::uint16_t blockHeight, std::uint8_t shiftX, std::uint8_t shiftY,
                               std::uint32_t scaleX, std::uint32_t scaleY) override;
  // Runs one frame at the white point (x, y), which is 20.12, and applies the maps. With `fixed` it applies candidate
  // `index` instead, and needs no thumbnails or masks.
  void ApplyALS2(std::uint32_t x, std::uint32_t y, std::int16_t index, sLensShadingProfile* profile,
                 const float* thumbA, const float* thumbB, const std::uint8_t* maskA, const std::uint8_t* maskB,
                 bool fixed, bool normalised) override;
  // Applies the same maps to a second profile. With `half` they are known to have only every second column of it.
  void ApplyALS2BaseProfile(std::int16_t index, sLensShadingProfile* profile, bool fixed, bool normalised,
                            bool half) override;
  // Copies the host's profiles. Invalid ones are ignored.
  void ProfileSet(const sCIspCmdChAls2ProfileSet* record) override;
  // Samples the applied maps at the thumbnail's blocks, for InverseThumbMap.
  void getInvThumbMap() override;

  std::span<const float> InverseThumbMap(std::uint32_t map) const;  // Needs a prepared thumbnail.
  bool IsSearchIdle() const { return search_.state == kIdle; }
  // The exposure of the frame that starts a search decides which list the following search uses.
  void SearchStart(std::uint32_t exposure, std::uint16_t level);

 private:
  using Profile = sLensShadingProfile;
  static constexpr std::uint32_t kCandidatesMax = sALS2Profiles::kCandidatesMax;
  static constexpr std::uint32_t kHistory = 16;

  enum eMapState { kRunning = 0, kReset = 1, kJustReset = 2 };
  enum eSearchState { kSearching = 1, kChoosing = 2, kIdle = 3 };
  enum eList { kAllCandidates = 0, kListA = 1, kListB = 2 };

  struct Point {
    float x = 0, y = 0;
    bool IsValid() const;
  };
  struct ThumbnailParams {
    std::uint16_t width, height, blockWidth, blockHeight;
    std::uint8_t shiftX, shiftY;
    std::uint32_t scaleX, scaleY;
    bool operator==(const ThumbnailParams&) const = default;
  };
  struct Thumbnails {
    const float* ratio[kMaps];
    const std::uint8_t* mask[kMaps];
  };
  struct ThumbnailMaps : ffwAllocated {
    std::uint16_t candidate[kCandidatesMax][kMaps][kBlocksMax];
    float inverse[kMaps][kBlocksMax];
  };
  struct Search {
    eSearchState state = kIdle;
    bool ready = false;  // One has been started.
    eList list = kAllCandidates;
    std::uint32_t progress = 0;
    Point at;
    std::uint32_t exposure = 0;
    std::uint16_t level = 0;
    double scores[kCandidatesMax] = {};
  };

  // Where a position lies between two breakpoints.
  struct Interval {
    std::uint32_t lower;
    std::uint32_t upper;
    float fraction;
  };
  static Interval Locate(std::span<const std::uint16_t> breakpoints, float position);
  template <typename From, typename To>
  void Resample(const From* from, std::span<const std::uint16_t> fromX, std::span<const std::uint16_t> fromY, To* to,
                std::span<const std::uint16_t> toX, std::span<const std::uint16_t> toY);

  void calcGainMap(std::uint32_t candidate, std::uint32_t map, std::span<const std::uint16_t> x,
                   std::span<const std::uint16_t> y, std::uint16_t* out);
  std::int16_t determineALSprofile(const Thumbnails& thumbnails);
  double Score(std::uint32_t candidate, const Thumbnails& thumbnails) const;
  void ProfilesChanged();
  void MapColumnsSet(std::uint32_t columns);
  void MapsReset();
  void Track(Point whitePoint);
  void ChoiceTake(std::int16_t index);
  bool TargetsCompute(std::int16_t index);
  void MapsApply(Profile& profile, bool fixed, bool normalised, bool half) const;
  bool IsRunning() const { return enabled_ && !suspended_; }
  std::span<const std::uint16_t> MapX() const { return {mapX_, mapColumns_}; }
  std::span<const std::uint16_t> MapY() const { return {mapY_, rows_}; }
  std::uint32_t Blocks() const { return blocksAcross_ * blocksDown_; }

  sALS2Profiles profiles_ = {};
  bool hasProfiles_ = false;
  bool profilesFromHost_ = false;

  // The calibration's grid. The maps lie on the adjusted profile's, which may have only every second column of it.
  std::uint16_t width_ = 0;
  std::uint16_t height_ = 0;
  std::uint16_t stepX_ = 0;
  std::uint32_t columns_ = 0;
  std::uint32_t rows_ = 0;
  std::uint32_t mapColumns_ = 0;
  std::uint16_t mapX_[Profile::kColumnsMax] = {};
  std::uint16_t mapY_[Profile::kRowsMax] = {};
  std::uint16_t target_[kMaps][Profile::kNodesMax] = {};
  float applied_[kMaps][Profile::kNodesMax] = {};
  eMapState mapState_ = kReset;

  ThumbnailParams thumbnailParams_ = {};
  bool thumbnailReady_ = false;
  std::uint32_t blocksAcross_ = 0;
  std::uint32_t blocksDown_ = 0;
  std::uint16_t blockX_[kBlocksAcrossMax] = {};
  std::uint16_t blockY_[kBlocksDownMax] = {};
  ThumbnailMaps* thumbnailMaps_ = nullptr;  // Only an object that searches needs them.

  Point filtered_;
  Search search_;
  std::uint32_t frameCounter_ = 0;
  std::int16_t history_[kHistory];  // of the choices, newest first
  std::uint32_t historyFrame_[kHistory] = {};

  // Work areas that are too large for the stack.
  std::uint16_t coarseMap_[sALS2Profiles::kGridPoints] = {};
  Interval across_[Profile::kColumnsMax] = {};
};
