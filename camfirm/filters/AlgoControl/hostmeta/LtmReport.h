#pragma once

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sLTMMetaDataBuffer.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/filters/AlgoControl/params/ToneParams.h"

// How a result of local tone mapping appears in the host metadata.
namespace algoctl {

struct LtmGridView {
  static constexpr std::uint16_t kCcmEntries = 27;
  static constexpr std::uint16_t kPaddingBefore = 1, kPaddingAfter = 2;  // cells, in each direction

  std::uint16_t CellEntries() const { return sLTMMetaData::kCurveKnots + (withCcm ? kCcmEntries : 0); }
  std::uint32_t PaddedColumns() const { return columns + kPaddingBefore + kPaddingAfter; }
  std::uint32_t PaddedRows() const { return rows + kPaddingBefore + kPaddingAfter; }
  std::uint32_t PaddedBytes() const { return Saturate<std::uint32_t>(std::uint64_t{pitch} * PaddedRows()); }

  bool enabled;
  bool withCcm;
  std::uint16_t columns;  // without the padding
  std::uint16_t rows;
  std::uint32_t pitch;  // in bytes
  const std::uint16_t* cells;
  const std::uint16_t* globalCurve;

  static LtmGridView Of(const sLTMMetaData& ltm) {
    return {ltm.gridEnable, ltm.gridCcmOn, ltm.gridCols, ltm.gridRows, ltm.gridPitch, ltm.gridData, ltm.globalCurve};
  }
};

// The grid and the global curve of a result, or in their place those that the host has set by hand.
LtmGridView LtmGridInForce(const Topic<ManualFields>& manual, const sLTMMetaData& result);

// Writes the grid, with or without its padding, and the exposure that `ltm` was computed for. A grid that does not fit
// into the section is reported as absent.
void LtmGridReport(sCIspMetaDataSharedLtm& section, const LtmGridView& grid, const sLTMMetaData& ltm, bool padded);

// Writes the global local-tone curve of a result whose grid is valid.
void LtmCurveReport(sCIspMetaDataSharedColorProc& section, const sLTMMetaData& ltm);

}  // namespace algoctl
