#pragma once

#include <cstdint>
#include <span>

#include "camfirm/bases/FocusParams.h"
#include "camfirm/bases/sBlurMOutput.h"

// What contrast focus measures in a frame. Lens positions run from 0 (infinity) to kMaxPosition.
namespace af {

inline constexpr int kMaxPosition = 255;
inline constexpr std::uint32_t kWindows = kFocusWindows;
inline constexpr std::uint32_t kSteps = 256;  // of a scan
inline constexpr std::uint32_t kProbes = 3;   // the samples from which a direction is chosen
inline constexpr std::uint32_t kObjects = 4;
inline constexpr std::uint32_t kTiles = 16;  // of an object
inline constexpr std::uint32_t kWholeFrameObject = 0, kFaceObject = 1;

// The filter bank. The two band-pass filters are the main ones; the first of them gives the weighted score.
inline constexpr std::uint32_t kFilters = 10;
inline constexpr std::uint32_t kMainFilters[] = {2, 3};
inline constexpr std::uint32_t kLumaFilters = 6;  // the others work on one Bayer channel each
inline constexpr std::uint32_t kWindowWords = 4;

enum eBlurMeasure : std::uint32_t { kSharpnessL1, kSharpnessL2, kBlurConf, kBlurExtent, kMeasures };

// The searches answer 0 when they find nothing, so the end of the range is no result.
constexpr bool IsValidResult(int position) { return position >= 1 && position <= kMaxPosition; }

// The score of a window, or the weighted mean of several, and the same for each filter.
struct Scores {
  std::uint64_t weighted;
  std::uint64_t filter[kFilters];
};

// Windows are counted among those in use, without gaps.
struct sFilterBankMatrixAFScores {
  std::uint64_t filter[kWindows][kFilters];
  std::uint32_t words[kWindows][kWindowWords];
};

struct sFilterBankAFTileScores {
  std::uint64_t filter[kTiles][kFilters];
};

struct sBlurMTileScores {
  double tile[kTiles][kMeasures];
  double mean[kMeasures];
};

// Everything about one frame that only the filter-bank searches need.
struct DetailScores {
  sFilterBankMatrixAFScores windows;
  sFilterBankAFTileScores tiles[kObjects];
  sBlurMTileScores blur[kObjects];
};

struct FrameScores : DetailScores {
  Scores whole;
  Scores designated;  // the floating window, which follows phase detection
  Scores slave;       // the window that the other camera chose
  Scores single;      // the face window
  bool used[kWindows];
  std::uint32_t usedCount;
  std::uint32_t singlePlace;  // of the face window among those in use
  std::uint64_t usedScores[kWindows];
  std::uint32_t tileCount[kObjects];  // at most kTiles; 0 for an object that is off
  std::uint32_t blurTileCount[kObjects];
  bool blurValid[kObjects];
};

using Positions = std::span<const std::uint16_t>;

}  // namespace af
