// The results of the white-balance driver, for the pipeline and for the host.

#include <algorithm>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/WhiteBalanceReport.h"
#include "camfirm/drivers/Algorithm/3A/AWB/BayerGains.h"
#include "camfirm/drivers/Algorithm/3A/AWB/CAWBAFE.h"

using namespace awb;

namespace {

// The static_assert makes a length mismatch between source and record field a compile error.
// Lengths are checked but element types are not, so each element converts implicitly.
template <typename From, typename To, std::size_t size>
void Copy(const From& from, To (&to)[size]) {
  static_assert(sizeof from / sizeof from[0] == size);
  std::ranges::copy(from, to);
}

// Drops the second green.
void RgbStore(const std::uint16_t (&bayer)[4], std::uint16_t (&rgb)[3]) {
  // The four Bayer entries run red, green, second green, blue, so blue comes from index 3 and
  // index 2 is skipped.
  rgb[kRed] = bayer[0];
  rgb[kGreen] = bayer[1];
  rgb[kBlue] = bayer[3];
}

// Signed fixed point with eight fractional bits: 1.5 is stored as 384.
std::int16_t Q8(float value) { return FloatToFixed<8, std::int16_t>(value); }

void PointStore(Point point, std::int16_t (&fixed)[2]) {
  fixed[0] = Q8(point.x);
  fixed[1] = Q8(point.y);
}

}  // namespace

// Fills the record for one frame and, if there is a host section, the host's report from it. The
// calibration gains must be settled first, because the calibrated, skin and flash gains are all
// multiplied by them.
void CAWBAFE::GetMetaData(sAWBMetaData& record, sCIspMetaDataSharedAWB* host) {
  // Without a manual calibration the gains follow the colour temperature on every call. The result
  // is kept in `manual_`, so once `calibrated` is set the last gains stay in force.
  if (!manual_.calibrated) manual_.calibrationGains = GetNewCSensorCalGains(cct_, calibration_);
  calibrationGains_ = manual_.calibrationGains;
  calibratedGains_ = calibrationGains_.Apply(gains_);

  record.version = sAWBMetaData::kVersion;
  BayerGainsStore(gains_, record.gains);
  BayerGainsStore(calibratedGains_, record.calibratedGains);
  // Works on the record alone, so both gain sets have to be stored before it.
  GainsNormalise(record);
  record.gainScale = kCalibrationOne;
  Copy(GetCCM(), record.ccm);
  record.cct = cct_;
  record.calGainR = calibrationGains_.red;
  record.calGainB = calibrationGains_.blue;
  // Copies the record as filled so far. An assignment moved from above to below this line would no
  // longer reach the copy.
  record.reflow = record;

  record.manualGainMarker = manual_.gainMarker;
  record.manualCctMarker = manual_.cctMarker;
  record.rgbColorSpace = colourSpace_;
  record.spatialCcm = tuning_.spatialCcm || flashFrame_;
  BayerGainsStore(calibrationGains_.Apply(skinGains_), record.skinGains);
  record.flashFrame = flashFrame_;
  // The flash mix and gains are written for flash frames only. A reader has to check `flashFrame`
  // before using them.
  if (flashFrame_) {
    record.flashMix = flashMix_;
    BayerGainsStore(calibrationGains_.Apply(flashGains_), record.flashGains);
  }

  record.hostMetaDataPresent = host != nullptr;
  record.reportedCct = reportedCct_;
  Copy(cctColour_, record.cctRendering);
  record.stable = stable_;
  record.tooFewStatistics = estimate_.tooFewStatistics;
  record.enoughStatistics = estimate_.enoughStatistics;
  record.useTileHistogram = useTileHistogram_;
  Copy(gains_, record.rgbGains);
  Copy(greyWorldGains_, record.greyWorldGains);
  record.sceneLux = SceneLux();
  // Starts at the second element; the first is not among the companions.
  std::copy(lux_.begin() + 1, lux_.end(), record.sceneLuxCompanions);
  Copy(ambientLux_, record.ambientLux);
  Copy(rawMeans_, record.rawHistogramMeans);
  record.pixelFilterBlend = Q8(pixelFilterBlend_);
  record.lowLightDesaturation = Q8(lowLightDesaturation_);
  record.faceAssistStatus = faces_.status;
  record.faceAssistStrength = FloatToFixed<8>(faces_.appliedStrength);
  // `MainFace()` is null without faces or without a valid main one; an empty rectangle is stored
  // then.
  record.mainFace = faces_.MainFace() ? *faces_.MainFace() : sBTRect{};
  record.frameWord = frame_.word;
  record.sourceFrameNumber = frame_.number;
  // Twelve fractional bits here, so a coordinate of 2 is stored as 8192.
  record.rawWhitePoint[0] = FloatToFixed<12>(estimate_.rawWhite.x);
  record.rawWhitePoint[1] = FloatToFixed<12>(estimate_.rawWhite.y);
  // The record holds the inverse of each calibration factor.
  std::ranges::transform(calibration_, record.sensorCalibration, Reciprocal);
  // Comes last, because the report reads the white point, skin gains and flash gains back from the
  // finished record.
  if (host) HostReport(record, *host);
}

// Combines the finished record with driver state that the record does not carry, such as the scene
// hints and the flicker values.
void CAWBAFE::HostReport(const sAWBMetaData& record, sCIspMetaDataSharedAWB& host) const {
  WhiteBalanceReport(host, record);
  host.resultValid = 1;
  host.locked = 0;
  Copy(secondGains_, host.secondGains);
  host.snowScene = snow_;
  host.relativeEntropy = coherence_.entropy;
  Copy(record.rawWhitePoint, host.rawWhitePoint);
  // Eight fractional bits, unlike the raw white point above: a coordinate of 2 gives 512 here and
  // 8192 there.
  host.finalWhitePoint[0] = Rounded<std::int16_t>(estimate_.finalWhite.x * 256);
  host.finalWhitePoint[1] = Rounded<std::int16_t>(estimate_.finalWhite.y * 256);
  Copy(sceneHints_, host.sceneHints);
  host.sceneHintIndex = sceneHintIndex_;
  host.flickerStatus = flicker_.status;
  std::ranges::transform(flicker_.values, host.flickerValues, [](float value) { return Rounded(value * 65536); });
  // Depends on the face count alone, so faces without a valid main one are still reported.
  if (faces_.description.faceCount != 0) HostFacesReport(record, host);
  // Uses the same condition under which the record's flash gains were filled.
  if (flashFrame_) {
    host.flashFrame = 1;
    RgbStore(record.flashGains, host.flashGains);
  }
}

void CAWBAFE::HostFacesReport(const sAWBMetaData& record, sCIspMetaDataSharedAWB& host) const {
  host.faceHistogramModified = faces_.histogramModified;
  host.faceFrameCounter = faces_.faceFrames;
  // By now this counts only the skin samples whose point fell inside the chroma plane.
  host.faceChromaPoints = faces_.count;
  host.faceSpread = Q8(faces_.spread);
  host.faceSkinDistance = Q8(faces_.smallestDistance);
  host.faceOverlap = Q8(faces_.overlap);
  PointStore(faces_.smoothedSkin, host.faceSkinPoint);
  PointStore(faces_.smoothedWhite, host.faceWhitePoint);
  host.faceWeight = Rounded<std::int16_t>(estimate_.faceWeight * 256);
  RgbStore(record.skinGains, host.skinGains);
}

// Takes everything from the stored record and nothing from the driver's current state, so a
// reprocessed frame gets the results that belong to it. Does nothing if the host has no section
// for raw processing.
void CAWBAFE::GetHostMetaData4Reprocess(const sAWBMetaData& record, const HostMetaData& host) {
  auto* section = host.Get<sCIspMetaDataSharedRawProc>();
  if (!section) return;
  RgbStore(record.gains, section->gains);
  Copy(record.ccm, section->ccm);
  section->calGainR = record.calGainR;
  section->calGainB = record.calGainB;
  RgbStore(record.calibratedGains, section->calibratedGains);
  RgbStore(record.normalizedGains, section->normalizedGains);
}

int CAWBAFE::Info() const {
  CObject::Info();
  // The tile layout is printed only while statistics are bound.
  if (statistics_.bound) {
    outputter_("  numTilesX=%d, numTilesY=%d, tileW=%d, tileH=%d, windowSize=%d\n", statistics_.columns,
               statistics_.rows, statistics_.tileRegion.width, statistics_.tileRegion.height,
               statistics_.mainWindowSize.Word());
  }
  outputter_("  newCCTEstimate=%d \n", cct_);
  outputter_(" stable = %s\n", stable_ ? "YES" : "NO");
  return 0;
}
