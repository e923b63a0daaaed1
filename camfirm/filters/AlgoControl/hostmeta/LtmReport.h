#pragma once

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sLTMMetaDataBuffer.h"

// How a result of local tone mapping appears in the host metadata.
namespace algoctl {

struct LtmGridView {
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

// Writes the grid, with or without its padding, and the exposure that `ltm` was computed for. A grid that does not fit
// into the section is reported as absent.
void LtmGridReport(sCIspMetaDataSharedLtm& section, const LtmGridView& grid, const sLTMMetaData& ltm, bool padded);

// Writes the global local-tone curve of a result whose grid is valid.
void LtmCurveReport(sCIspMetaDataSharedColorProc& section, const sLTMMetaData& ltm);

}  // namespace algoctl
