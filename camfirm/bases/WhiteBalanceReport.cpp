/*
 * Turns a white-balance result into the record that the host's metadata carries. Apart from the
 * written mark and the second gains, which are constants here, each value comes from the result
 * without any calculation.
 */
#include "camfirm/bases/WhiteBalanceReport.h"

#include <algorithm>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sAWBMetaData.h"
#include "camfirm/common/math/FixedPoint.h"

void WhiteBalanceReport(sCIspMetaDataSharedAWB& out, const sAWBMetaData& awb) {
  out.written = 1;
  out.useTileHistogram = awb.useTileHistogram;
  out.stable = awb.stable;
  out.cct = awb.cct;
  // The length comes from the source array alone, so here and in the copies below the destination
  // needs at least as many elements.
  std::ranges::copy(awb.rgbGains, out.gains);
  // Reported as 1.0, which is 4096 with 12 fractional bits, whatever the result holds.
  std::ranges::fill(out.secondGains, kFixedOne<12>);
  std::ranges::copy(awb.ccm, out.ccm);
  out.calGainR = awb.calGainR;
  out.calGainB = awb.calGainB;
  out.sceneLux = awb.sceneLux;
  std::ranges::copy(awb.sceneLuxCompanions, out.sceneLuxCompanions);
  out.tooFewStatistics = awb.tooFewStatistics;
  out.enoughStatistics = awb.enoughStatistics;
  out.ambientLuxMean = awb.ambientLux[0];
  out.ambientLuxP25 = awb.ambientLux[1];
  out.ambientLuxP75 = awb.ambientLux[2];
  std::ranges::copy(awb.rawHistogramMeans, out.rawHistogramMeans);
  out.pixelFilterBlend = awb.pixelFilterBlend;
  out.lowLightDesaturation = awb.lowLightDesaturation;
  out.faceAssistStatus = awb.faceAssistStatus;
  out.faceAssistStrength = awb.faceAssistStrength;
  out.mainFace = awb.mainFace;
  std::ranges::copy(awb.greyWorldGains, out.greyWorldGains);
  std::ranges::copy(awb.cctRendering, out.cctRendering);
  out.rgbColorSpace = awb.rgbColorSpace;
}
