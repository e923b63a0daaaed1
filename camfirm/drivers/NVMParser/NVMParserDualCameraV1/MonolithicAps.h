#pragma once

#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/ApsLayout.h"

// The focus actuator's section in the monolithic layouts 1 to 3. From layout 4 on it is Aps::kFirstLayout. The record
// must hold the build information already.
namespace Nvm::Monolithic {

void FirstApsDecode(Bytes section, Bytes wexol, sApsCalData* aps);
void SecondApsDecode(Bytes section, sApsCalData* aps);
void ThirdApsDecode(Bytes section, sApsCalData* aps);

// Project 26 has no stabiliser. Those that have one take their registers only together with its section.
void RegistersDecode(Bytes section, Bytes wexol, std::initializer_list<std::uint32_t> stabilisedProjects,
                     sApsCalData* aps);
void CrossCouplingDecode(Bytes section, sApsCalData* aps);
// The conditions under which the focus peaks were found.
void PeakDistancesDecode(Bytes section, sApsCalData* aps);
void PeakTemperaturesDecode(Bytes section, sApsCalData* aps);
float FocusChartDistance(std::uint32_t project);  // mm; 0 outside the projects 23 to 26

}  // namespace Nvm::Monolithic
