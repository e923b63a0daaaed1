#pragma once

#include <cstdint>
#include <span>

#include "camfirm/drivers/Algorithm/3A/Focus/WindowSearch.h"
#include "camfirm/filters/Algorithm/3A/Focus/FocusShared.h"

class CAFAFE;
struct _FE_3A_Stats_Tq11;
struct sAfSearchTuning;
struct sCIspCmdVorteChAFFocusNow;
struct sCIspMetaDataSharedCBAFDebug;
struct sMetaData;

namespace af {

struct SearchFrame {
  const FocusFilterState& options;
  const sMetaData& meta;
  const _FE_3A_Stats_Tq11& statistics;
  const sAfSearchTuning& tuning;
  const sCIspCmdVorteChAFFocusNow& focusNow;
  std::span<const std::uint8_t> pdafPositions;  // where phase detection suspects the peak
  float gainProduct;
  float gravityZ;  // in g
  bool objectFocus;
  std::uint32_t apsRunMode;
};

// The positions and parameters of the next search that the focus hint asks for.
//
// The positions are evenly spaced on a scale that a model of the lens stretches towards infinity, where a step changes
// the sharp distance most. The host, or phase detection, may narrow them to a part of the range.
struct SearchPlan {
  static constexpr std::uint32_t kClassicPositions = 13;

  void Reset();
  // Unless it faces down, the lens is never sharp at the very end of its travel.
  void getDefaultFocusScanRange(bool newStats, bool facingDown);
  void setupSearchPositions(const SearchFrame& frame, CAFAFE& driver);
  // Keeps a search that has yet to take its first step to the range that the host allows. What the host has set in the
  // driver stays for the next one.
  void restrictSearch(const SearchFrame& frame, CAFAFE& driver);
  void Report(sCIspMetaDataSharedCBAFDebug& debug) const;

  std::uint32_t scanMinStart = 0;
  std::uint32_t searchMax = kMaxPosition;
  std::uint32_t scanStartFloor = 13;
  std::uint32_t scanStart = 0;
  std::uint32_t scanStop = kMaxPosition;
  std::uint32_t scanStart2 = 0;  // the first position; those beyond the stop wrap round
  bool startsCoincide = true;
  float lensModelKnee = 70;
  float lensModelSlope = 1.2f;
  float lensModelFarSlope = 1;
  bool peakPredictionEnable = true;

  std::uint32_t restrictionMode = 0;  // to which the driver's positions keep
  float restrictLow = 1;              // fractions of the range
  float restrictHigh = 0;
  bool rangeRestricted = false;
  bool hintInitScan = false;  // the next list is narrowed to phase detection's positions

  std::uint32_t searchCount = kClassicPositions;
  std::uint8_t searchPositions[kSteps] = {};
  std::uint32_t tensorCount = 0;  // the list before it was narrowed
  std::uint8_t tensorPositions[kSteps] = {};
  sAFMatrixModeConfig matrixParams;
  TensorParameters tensor;

 private:
  void PositionsCompute(const SearchFrame& frame);
  void computeAFSearchPositions();
  void computeNewStatsAFSearchPositions(const SearchFrame& frame);
  void Narrow(int first, int last);
  void MatrixParamsChoose(const SearchFrame& frame);
  void TensorParamsChoose(const SearchFrame& frame);
};

}  // namespace af
