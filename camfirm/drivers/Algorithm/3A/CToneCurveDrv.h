#pragma once

#include <array>
#include <cstdint>

#include "camfirm/bases/StatMessages.h"
#include "camfirm/bases/ToneCurveRecords.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// Whether the light levels of the adaptation tables are lux, or its base-2 logarithm in 4.4.
enum eLuxScale : std::uint32_t { LUX_SCALE_LINEAR = 0, LUX_SCALE_LOG2 = 1 };

// Computes the global tone curve from a frame's histograms.
//
// The 0.1 % and 98.5 % points of the colour histogram, weighted by the curve parameters, give a black and a white
// point. The share of pixels around the mid-tone gives the slopes at both ends. In the Rec. 709 encoded domain the
// curve is the cubic between the two points that has those slopes. It follows its target only after that has moved
// noticeably, and then in small steps.
class CToneCurveDrv : public CObject {
 public:
  using Params = std::array<std::int16_t, kToneCurveParams>;  // by eToneCurveParam; 8.8
  static constexpr int kModeNormal = 0, kModeMultiFrame = 1;

  CToneCurveDrv(const char* name, CObject* parent);
  using CObject::Info;
  int Info() const override;

  // Both load default tables and parameters, and make the next frame apply its targets at once.
  void Reset();
  void Initialize(int mode);
  // The next frame is of another scene, and applies its targets at once, too.
  void Restart() {
    firstFrame_ = true;
    converging_ = false;
  }

  void BuildHistogram(const sRGBHistStats* stats, eHistSelSrc source, bool histogramOnly);
  // Returns 1 if it has made a new curve, else 0. The gain is 8.8.
  int Process(std::uint16_t lux, std::uint16_t gain);

  void GetMetaData(sToneCurveMetaData* out) const;
  void GetHostMetaData(sCIspMetaDataSharedToneCurve* out) const;  // Accepts null, and leaves `updateSuspended` alone.
  void MakeRGBYHistogram(const sRGBHistStats* stats, sCIspHistMetaData* out) const;

  void SetCurveParam(const Params& params) { params_ = manualParams_ = params; }
  const Params& GetCurveParam() const { return params_; }
  void SetManualControl(bool on) { manualControl_ = on; }

  // Both ignore a parameter that does not exist, and the first also a table without 1 to 8 points.
  void SetLuxAdaptationTable(eToneCurveParam param, const sToneCurveLuxAdapationTable* table,
                             const sToneCurveLuxAdapationTableBias* bias);
  void GetLuxAdaptationTable(eToneCurveParam param, sToneCurveLuxAdapationTable* table,
                             sToneCurveLuxAdapationTableBias* bias) const;
  void SetLuxAdaptationTableLuxScale(eLuxScale scale) { luxScale_ = scale; }
  eLuxScale GetLuxAdaptationTableLuxScale() const { return luxScale_; }

  static std::uint8_t EstimateLog2(std::uint32_t x);  // 4.4, for x up to 65535
  static std::int16_t LuxAdaptation(const sToneCurveLuxAdapationTable* table,
                                    const sToneCurveLuxAdapationTableBias* bias, std::uint16_t lux);

 private:
  static constexpr std::uint32_t kBins = sRGBHistStats::kBins;

  // The cubic, in the encoded domain. All four are 8.8.
  struct Shape {
    std::int16_t black = 0;
    std::int16_t scale = 0;
    std::int16_t slope0 = 0;
    std::int16_t slope1 = 0;
    bool operator==(const Shape&) const = default;
  };
  struct Defaults;

  void DefaultsLoad(const Defaults& defaults);
  void ParamsLookUp(std::uint16_t lux, std::uint16_t gain);
  Shape TargetCompute() const;
  bool HasMoved() const;
  Shape NextStep() const;
  void CurveGenerate();

  Shape state_;
  Shape target_;
  Shape reported_;
  bool reportedChanged_ = false;
  std::int16_t reportedBlackLevel_ = 0;
  bool firstFrame_ = true;
  bool converging_ = false;

  Params params_ = {};
  Params manualParams_ = {};
  bool manualControl_ = false;
  eLuxScale luxScale_ = LUX_SCALE_LOG2;
  sToneCurveLuxAdapationTable tables_[kToneCurveParams];
  sToneCurveLuxAdapationTableBias biases_[kToneCurveParams];

  std::uint32_t sum_[kBins] = {};  // of the three colours
  std::uint32_t cumulativeSum_[kBins] = {};
  std::uint32_t cumulativeLuminance_[kBins] = {};
  std::uint16_t cubic_[kBins] = {};
  std::uint16_t output_[kBins] = {};
};
