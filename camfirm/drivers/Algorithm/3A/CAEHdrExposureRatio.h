#pragma once

#include <cstdint>

#include "camfirm/bases/StatMessages.h"
#include "camfirm/bases/ToneCurveRecords.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

struct sMetaData;

// Advises exposure on the ratio between an HDR sensor's exposures, or else on the exposure bias.
//
// For each colour it counts the pixels that the tone curve clips and nearly clips. A weighted sum of the fourth roots
// of those shares is the score, which is filtered over time. While the score stays above or below a band around its
// target, the ratio rises by 2 % or falls by 1 % a step, or the bias moves by an eighth of a stop.
class CAEHdrExposureRatio : public CObject {
 public:
  using CObject::CObject;

  void Initialize();  // The next frame's ratio or bias becomes the starting point.
  void BuildEndHist(const sRGBHistStats* stats, const sToneCurveMetaData* curve);
  int Process(const sMetaData* frame, sAEHDRExposureOutputMeta* out);

  // Both ignore other identifiers. Values are limited to what is usable.
  void PropertyWrite(std::uint32_t id, std::uint32_t value);
  void PropertyRead(std::uint32_t id, std::uint32_t* value) const;
  bool SearchesBias() const { return searchMode_ == sAEHDRExposureOutputMeta::kBias; }

 private:
  struct Clipping {
    float near;
    float clipped;
  };
  struct Model {
    Clipping weights[3];  // red, green, blue
    float constant;
    float target;
    float alpha;  // the weight of the previous score
    float upFactor;
    float downFactor;
    std::uint16_t clipThreshold;  // of 255
  };

  void Restart();
  bool TakesManualValue(const sMetaData& frame) const;
  void ScoreUpdate(const sMetaData& frame);
  float RatioLimit(std::uint32_t lux) const;
  void RatioSearch(const sMetaData& frame, sAEHDRExposureOutputMeta& out);
  void BiasSearch(const sMetaData& frame, sAEHDRExposureOutputMeta& out);
  void ValueReport(float value, sAEHDRExposureOutputMeta& out);

  std::uint32_t searchMode_ = sAEHDRExposureOutputMeta::kRatio;
  Model model_ = {
      {{0.29835f, 0.16013f}, {-0.09528f, 0.65193f}, {0.51854f, 0.36083f}}, 0.018096f, 0.36f, 0.5f, 1.1f, 1.2f, 254};
  Clipping counts_[3] = {};
  float filteredScore_ = 0;
  bool resetFilter_ = true;
  bool first_ = true;

  std::int16_t direction_ = 0;  // Counts frames above the band up, and those below it down.
  std::int16_t upThreshold_ = 1;
  std::int16_t downThreshold_ = 1;

  float ratio_ = 1;
  float minRatio_ = 1;
  float maxRatio_ = 8;
  float bias_ = 1;
  std::uint16_t ladderIndex_ = 0;
  std::uint16_t lastValue_ = 0;

  bool hold_ = false;
  bool manualRequest_ = false;
  float manualValue_ = 1;
};
