/*
 * Fills the tone-mapping parts of the host metadata from a frame's result. LtmGridInForce picks
 * the source of the grid and of the global curve and returns a view that owns no data.
 * LtmGridReport writes that view's geometry and, if the cells fit, the cells and the curve.
 * LtmCurveReport fills another section straight from the result and needs no view.
 */
#include "camfirm/filters/AlgoControl/hostmeta/LtmReport.h"

#include <algorithm>
#include <cstring>

#include "camfirm/common/math/FixedPoint.h"

namespace algoctl {
namespace {

constexpr std::uint16_t kPaddingBefore = LtmGridView::kPaddingBefore, kPaddingAfter = LtmGridView::kPaddingAfter;

// Returns false if the grid does not fit.
bool CellsCopy(sCIspMetaDataSharedLtm& section, const LtmGridView& grid, std::size_t cellEntries, bool padded) {
  // PaddedBytes saturates instead of wrapping, so a huge pitch still fails the size check below.
  const std::size_t paddedBytes = grid.PaddedBytes();
  const std::size_t pitch = grid.pitch / sizeof *grid.cells;
  const std::size_t rowEntries = grid.columns * cellEntries;
  if (!grid.cells || paddedBytes > sizeof section.grid || rowEntries + kPaddingBefore * cellEntries > pitch)
    return false;
  if (padded) {
    std::memcpy(section.grid, grid.cells, paddedBytes);
    return true;
  }
  // Skips one padding row and one padding cell: with a pitch of 512 entries and 64 entries per
  // cell, the copy starts at entry 576. The rows are packed without gaps, so they need less room
  // than the padded size checked above.
  const std::uint16_t* first = grid.cells + kPaddingBefore * (pitch + cellEntries);
  for (std::size_t row = 0; row < grid.rows; ++row)
    std::copy_n(first + row * pitch, rowEntries, section.grid + row * rowEntries);
  return true;
}

}  // namespace

LtmGridView LtmGridInForce(const Topic<ManualFields>& manual, const sLTMMetaData& result) {
  LtmGridView grid = LtmGridView::Of(result);
  // The two manual switches are independent: a grid set by hand keeps the result's global curve
  // unless that is set by hand too.
  if (manual.manualMode[ManualFields::kLtmGrid] == ManualFields::kByHand)
    grid = {true,
            manual.ltmDataFlag,
            ManualFields::kLtmColumns,
            ManualFields::kLtmRows,
            manual.ltmDataCount,
            reinterpret_cast<const std::uint16_t*>(manual.pLTMData),
            grid.globalCurve};
  if (manual.manualMode[ManualFields::kLtmToneCurve] == ManualFields::kByHand)
    grid.globalCurve = manual.ltmGtcManual.data();
  return grid;
}

void LtmGridReport(sCIspMetaDataSharedLtm& section, const LtmGridView& grid, const sLTMMetaData& ltm, bool padded) {
  constexpr std::uint16_t kPadding[] = {kPaddingBefore, kPaddingAfter, kPaddingBefore, kPaddingAfter};
  const std::uint16_t cellEntries = grid.CellEntries();
  section.gridCols = grid.columns;
  section.gridRows = grid.rows;
  section.paddedGrid = padded;
  section.paddedCols = grid.PaddedColumns();
  section.paddedRows = grid.PaddedRows();
  std::ranges::copy(kPadding, section.padding);
  // Remains the source pitch even for an unpadded copy, whose rows follow each other every
  // gridCols * cellEntries entries.
  section.pitch = grid.pitch;
  section.cellEntries = cellEntries;
  section.curveEntries = sLTMMetaData::kCurveKnots;
  section.ccmEntries = cellEntries - sLTMMetaData::kCurveKnots;
  section.digitalGainRef = FloatToFixed<8>(ltm.digitalGainRef);
  section.exposureRatioRef = FloatToFixed<8>(ltm.exposureRatioRef);
  section.exposureRef = ltm.exposureRef;
  section.reportD = ltm.sceneLevel;
  section.reportE = ltm.hdr;

  const bool copied = grid.enabled && CellsCopy(section, grid, cellEntries, padded);
  section.gridEnable = copied;
  // The geometry is already written here, while sequence and globalCurve keep their earlier
  // contents.
  if (!copied) return;
  section.sequence = ltm.sequence;
  std::copy_n(grid.globalCurve, sLTMMetaData::kTableEntries, section.globalCurve);
}

void LtmCurveReport(sCIspMetaDataSharedColorProc& section, const sLTMMetaData& ltm) {
  section.ltmCurveReport = ltm.frameFlags;
  section.ltmReportF = ltm.rgbToneCurveValid;
  std::memcpy(section.ltmCurveParams, ltm.curveParams, sizeof section.ltmCurveParams);
}

}  // namespace algoctl
