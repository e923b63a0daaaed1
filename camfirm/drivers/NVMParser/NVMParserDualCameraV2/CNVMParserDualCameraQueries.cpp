// The container's answers, which it gets from the parsers of its sections.

#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/CNVMParserDualCamera.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/CNVMParserWexolCalBase.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace Nvm;

namespace {

constexpr const char* kLogSource = NVM_SECTION_SOURCE("CNVMParserDualCamera");

}  // namespace

// A missing section gives 0, which the caller cannot tell from a stored value of 0.
std::uint32_t CNVMParserDualCamera::BuildValueGet(BuildValue value) const {
  const auto* parser = Parser<CNVMParserBuildInfoBase>(kBuildInfo);
  return parser ? parser->BuildValueGet(value) : 0;
}

// The result is 1 without the section, and the four outputs then keep whatever the caller had in
// them.
int CNVMParserDualCamera::GetABSColorCal(std::uint16_t* bgA, std::uint16_t* bgD50, std::uint16_t* rgA,
                                         std::uint16_t* rgD50) const {
  const auto* parser = Parser<CNVMParserColorAFCalBase>(kColorAFCal);
  return parser ? parser->GetABSColorCal(bgA, bgD50, rgA, rgD50) : 1;
}

// Unlike GetABSColorCal, this gives 0 when its section is missing. The outputs are not written
// then either, so the caller has to set them beforehand.
int CNVMParserDualCamera::GetColorCalOverride(std::uint16_t* bgA, std::uint16_t* bgD50, std::uint16_t* rgA,
                                              std::uint16_t* rgD50) const {
  const auto* parser = Parser<CNVMParserOverrideCalBase>(kOverrideCal);
  return parser ? parser->GetColorCalOverride(bgA, bgD50, rgA, rgD50) : 0;
}

int CNVMParserDualCamera::GetDualColorReCalData(sDualColorReCalData* data) const {
  const auto* parser = Parser<CNVMParserColorReCalBase>(kColorReCal);
  return parser ? parser->GetDualColorReCalData(data) : 1;
}

// The focus limits share a section with the absolute colour calibration, so a module without it
// loses both.
int CNVMParserDualCamera::GetAFLimits(std::uint16_t* infinity, std::uint16_t* macro) const {
  const auto* parser = Parser<CNVMParserColorAFCalBase>(kColorAFCal);
  return parser ? parser->GetAFLimits(infinity, macro) : 1;
}

int CNVMParserDualCamera::GetAFPeakLimits(std::uint16_t* infinity, std::uint16_t* macro, std::uint16_t* third) const {
  const auto* parser = Parser<CNVMParserColorAFCalBase>(kColorAFCal);
  return parser ? parser->GetAFPeakLimits(infinity, macro, third) : 1;
}

std::size_t CNVMParserDualCamera::GetLSCSize() const {
  const auto* parser = Parser<CNVMParserColorShadingBase>(kColorShading);
  return parser ? parser->GetLSCSize() : 0;
}

// The length of the table is not passed in; GetLSCSize tells it, and gives 0 in the case where
// this returns 1 and writes nothing.
int CNVMParserDualCamera::GetLSC(std::uint8_t* table) const {
  const auto* parser = Parser<CNVMParserColorShadingBase>(kColorShading);
  return parser ? parser->GetLSC(table) : 1;
}

int CNVMParserDualCamera::GetLSCRevision(std::uint8_t* revision) const {
  const auto* parser = Parser<CNVMParserColorShadingBase>(kColorShading);
  return parser ? parser->GetLSCRevision(revision) : 1;
}

std::uint32_t CNVMParserDualCamera::GetD50HermitDefectCount() const {
  const auto* parser = Parser<CNVMParserMultiDPCTaggingBase>(kMultiDPCTagging);
  return parser ? parser->GetD50HermitDefectCount() : 0;
}

std::uint32_t CNVMParserDualCamera::GetDarkHermitDefectCount() const {
  const auto* parser = Parser<CNVMParserMultiDPCTaggingBase>(kMultiDPCTagging);
  return parser ? parser->GetDarkHermitDefectCount() : 0;
}

// Without the section this returns 0 and leaves the list untouched. GetD50HermitDefectCount is 0
// in the same case, so a caller that goes by the count reads no stale entries.
int CNVMParserDualCamera::GetD50HermitDefecList(std::uint8_t* list) const {
  const auto* parser = Parser<CNVMParserMultiDPCTaggingBase>(kMultiDPCTagging);
  return parser ? parser->GetD50HermitDefecList(list) : 0;
}

int CNVMParserDualCamera::GetDarkHermitDefecList(std::uint8_t* list) const {
  const auto* parser = Parser<CNVMParserMultiDPCTaggingBase>(kMultiDPCTagging);
  return parser ? parser->GetDarkHermitDefecList(list) : 0;
}

// Here the fallback is the base class's answer instead of a fixed result.
int CNVMParserDualCamera::GetFPDCCoeffs(std::uint32_t* revision, uCIspFPDCCoeff* coeffs,
                                        std::uint32_t* crcValid) const {
  const auto* parser = Parser<CNVMParserFPDCBase>(kFPDC);
  return parser ? parser->GetCoeffs(revision, coeffs, crcValid)
                : CNVMParserBase::GetFPDCCoeffs(revision, coeffs, crcValid);
}

// This is the offset as the header stores it, not a pointer to the section's bytes.
std::uint16_t CNVMParserDualCamera::GetFocusPixelXtalkAddress() const {
  return headers_[0].As<U16>(HeaderField(kFPCXTalkMap, 1));
}

// The answer is a copy of the stored record, and success depends on the section being present, not
// on its being understood. A caller must therefore check the version even when the result is 0.
int CNVMParserDualCamera::GetDistortionCalData(sDistortionCalData* data) const {
  if (!data || !sections_[kDistCal]) return 1;
  *data = distortion_;
  return 0;
}

int CNVMParserDualCamera::GetExtBaseCalData(sExtBaseCalData* data) const {
  if (!data || !sections_[kExtCal]) return 1;
  *data = extrinsic_;
  return 0;
}

// The sections write into the same record one after another, so the order of the calls must stay.
// The result is 0 even if none of the three exists and nothing was written.
int CNVMParserDualCamera::GetOISCalData(sOisCalData* data) const {
  const auto* calibration = Parser<CNVMParserWexolCalBase>(kWexolCal);
  const auto* recalibration = Parser<CNVMParserWexolReCalBase>(kWexolReCal);
  // The factor is settled first because the calibration takes it as an argument, although it comes
  // from the recalibration when there is one.
  const float fudgeFactor = recalibration ? recalibration->GetFudgeFactor() : CNVMParserWexolCalBase::kOwnFudgeFactor;
  if (calibration) calibration->GetOISCalData(data, fudgeFactor);
  // The calibration handed over here is null if that section is missing.
  if (recalibration) recalibration->GetOISCalData(data, calibration);
  if (const auto* focus = Parser<CNVMParserColorAFCalBase>(kColorAFCal)) focus->GetOISCalFromColorAFCal(data);
  return 0;
}

const CNVMParserAPSComCalBase* CNVMParserDualCamera::ApsParserChoose(eLensApsCalibrationSource source) const {
  const auto* bracket = Parser<CNVMParserAPSComCalBase>(kAPSComCal);
  const auto* single = Parser<CNVMParserAPSComCalBase>(kAPSSingleCal);
  if (source == APS_CAL_BRACKET) return bracket;
  if (source == APS_CAL_SINGLE) return single;
  if (source != APS_CAL_AUTOMATIC) return nullptr;
  // With both sections present, kWide57 gets the single calibration and other projects the bracket
  // one. If only one is present it is taken whatever the project, and if neither is, the result is
  // null.
  return single && (!bracket || GetBuildInfoCameraProject() == kWide57) ? single : bracket;
}

int CNVMParserDualCamera::GetAPSCalData(sApsCalData* data, eLensApsCalibrationSource source) const {
  // Sources above the last known one are refused before anything is written to the record.
  if (source > APS_CAL_BRACKET) {
    CLogger::Print("%s: %s: Unhandled source: %d\n", Name(), __func__, source);
    return 1;
  }
  const CNVMParserAPSComCalBase* aps = ApsParserChoose(source);
  const bool loaded = aps && aps->GetAPSCalData(data) == 0;
  if (loaded) {
    // Comparing the pointers shows which calibration was really used, which the source alone does
    // not tell when the choice was automatic.
    CLogger::Print(
        aps == parsers_[kAPSSingleCal].get() ? "%s: %s: Loading single cal\n" : "%s: %s: Loading bracket cal\n", Name(),
        __func__);
  } else if (aps && LogsErrors()) {
    // Only a parser that exists but fails is reported here; a missing section is not.
    FFW_ERROR("%s: %s: APSComCal load failed", Name(), __func__);
  }

  if (const auto* stabiliser = Parser<CNVMParserWexolCalBase>(kWexolCal)) stabiliser->GetAPSCalData(data);
  if (const auto* distortion = Parser<CNVMParserDistCalBase>(kDistCal))
    distortion->GetAPSCalData(data);
  else
    outputter_("Some APS data not updated due to distortion calibration data not available.\n");
  // Past this point a parser was found, though it may have failed. The focus and extrinsic
  // sections then still add their fields, so a result of 1 does not mean that the record is
  // unchanged.
  if (!aps) return 1;
  if (const auto* focus = Parser<CNVMParserColorAFCalBase>(kColorAFCal)) focus->GetAPSCalFromColorAFCal(data);
  if (const auto* extrinsic = Parser<CNVMParserExtCalBase>(kExtCal)) extrinsic->GetAPSCalData(data);
  return loaded ? 0 : 1;
}
