#include "camfirm/drivers/Algorithm/3A/CAEAFE.h"

// UNBUILT: everything in this file.

using namespace AE;

void CAEAFE::SetBracketingConstraints(std::uint32_t, std::int16_t) {}
void CAEAFE::RestoreBracketingConstraints() {}
void CAEAFE::RestoreBracketLimits() {}
void CAEAFE::SetUpBktEitUpdateParam(std::uint32_t, std::uint32_t, std::uint16_t, std::uint8_t, std::uint8_t,
                                    std::uint64_t) {}
void CAEAFE::GetMetaDataBracketing(const BracketRequest&, const sAEBracketingParams&) {}
void CAEAFE::GetMetaDataRGBIRBracketing(const BracketRequest&, const sAEBracketingParams&) {}
void CAEAFE::AdjustBracketingVsizeForFocus(const BracketRequest&, const sAEBracketingParams&) {}
void CAEAFE::GetMetaDataUnifiedBracketing(const BracketRequest&, const sAEUnifiedBracketingParams&) {}
void CAEAFE::GetMetaDataMultiChUnifiedBracketing(const BracketRequest&, const sAEMultiChUnifiedBracketingParams&,
                                                 std::uint32_t, std::uint32_t) {}
void CAEAFE::MultiChBracketingSetFrameTime(sAEMetaDataExt*) {}
