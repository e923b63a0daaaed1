#pragma once

#include "camfirm/drivers/Algorithm/3A/Focus/CAFAFE.h"
#include "camfirm/drivers/Algorithm/3A/Focus/WindowSums.h"

// The focus scores of generation 10.
//
// With the new statistics each window has a score for each of ten filters: the filter's sum over the window's Bayer
// cells. Under a flash that clips part of a window, it is divided by the window's squared brightness instead, since
// blurring the clipped part changes that. The noise of each colour channel also sets the weights with which the
// statistics unit forms luma in the following frames.
class CAFAFETq10 : public CAFAFE {
 public:
  using CAFAFE::CAFAFE;

  void ComputeWeightedAFScore(const sAFHostSections& host, const sMetaData& meta, bool newStats, bool afTiles,
                              bool blurM) override;
  virtual void ProcessAFTileStats();
  virtual void GetObjAFTileScore(std::uint32_t object);
  virtual void ProcessBlurMTileStats();
  virtual void GetObjBlurMTileScore(std::uint32_t object);

 private:
  static constexpr std::uint32_t kChannelWeights = 6;

  af::Scores GradientScore(std::uint32_t window) const;
  af::Scores FilterBankScores(std::uint32_t window);
  void ChannelsMeasure(std::uint32_t window, std::uint64_t cells);
  void LumaWeightsUpdate(const sAFHostSections& host, const sMetaData& meta);
  const std::uint32_t* DenseCell(std::uint32_t column, std::uint32_t row) const;

  float validPercent_[af::kWindows][af::WindowSums::kCounters] = {};
  float channelWeights_[af::kWindows][kChannelWeights] = {};  // for each green: red's, its own and blue's
};
