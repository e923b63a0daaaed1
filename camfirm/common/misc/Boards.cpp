#include "camfirm/common/misc/Boards.h"

#include <algorithm>

#include "camfirm/common/misc/Platform.h"

namespace {

using enum eSensorList;
constexpr std::uint32_t kRedirect = sConnectivity::kRedirect;
constexpr std::uint64_t kMbps = 1'000'000;

// The lines of each channel give its I2C buses, its path into the ISP, its lanes, and its sensors and link.
// clang-format off
constexpr sConnectivity kZuvek[] = {
    {.sensor = 4, .focus = 4, .strobeA = 4, .strobeB = 4,
     .SIF = 0, .MIPI = 0, .link = 0, .backEnd = 0, .sideBandIn = -1, .sideBandOut = {-1, -1},
     .lpdpLanes = {0, 1, -1, -1, -1, -1, -1, -1}, .AUX = 0,
     .sensorList = sensorArrayZuvekWide, .lpdpOutputLevel = 450, .linkRate = 7900 * kMbps,
     .linkTraining = {1, 12, 15, 7},
     .name = "BackWide", .powerChannel = kRedirect | 0},
    {.sensor = -1, .focus = -1, .strobeA = -1, .strobeB = -1,
     .SIF = 2, .MIPI = 0, .link = 2, .backEnd = 2, .sideBandIn = 1, .sideBandOut = {-1, -1},
     .lpdpLanes = {0, 1, -1, -1, -1, -1, -1, -1}, .AUX = 0,
     .sensorList = none, .lpdpOutputLevel = 400, .linkRate = 5400 * kMbps, .linkTraining = {1, 12, 10, 7},
     .name = "BackTele", .powerChannel = kRedirect | 1},
    {.sensor = 2, .focus = 2, .strobeA = -1, .strobeB = -1,
     .SIF = 2, .MIPI = 0, .link = 2, .backEnd = 2, .sideBandIn = 1, .sideBandOut = {-1, -1},
     .lpdpLanes = {2, 3, -1, -1, -1, -1, -1, -1}, .AUX = 2,
     .sensorList = sensorArrayZuvekFront, .lpdpOutputLevel = 300, .linkRate = 5400 * kMbps,
     .linkTraining = {1, 12, 10, 7},
     .name = "FrontRGB", .powerChannel = kRedirect | 2},
    {.sensor = 1, .focus = 1, .strobeA = 3, .strobeB = 3,
     .SIF = 3, .MIPI = 0, .link = -1, .backEnd = 1, .sideBandIn = 1, .sideBandOut = {-1, -1},
     .lpdpLanes = {0, 1, -1, -1, -1, -1, -1, -1}, .AUX = -1,
     .sensorList = sensorArraySelvo_CH3, .lpdpOutputLevel = 400, .linkRate = 5400 * kMbps,
     .linkTraining = {1, 12, 10, 7},
     .name = "FrontIR", .powerChannel = kRedirect | 3},
    {.sensor = 7, .focus = -1, .strobeA = 4, .strobeB = 4,
     .SIF = 1, .MIPI = 0, .link = 1, .backEnd = 1, .sideBandIn = 1, .sideBandOut = {-1, -1},
     .lpdpLanes = {4, 5, -1, -1, -1, -1, -1, -1}, .AUX = 1,
     .sensorList = sensorArrayZuvekSWide, .lpdpOutputLevel = 450, .linkRate = 7900 * kMbps,
     .linkTraining = {1, 12, 15, 7},
     .name = "BackSWide", .powerChannel = kRedirect | 4},
    {.sensor = 5, .focus = 5, .strobeA = -1, .strobeB = -1,
     .SIF = -1, .MIPI = 0, .link = 3, .backEnd = 3, .sideBandIn = 3, .sideBandOut = {0, -1},
     .lpdpLanes = {6, -1, -1, -1, -1, -1, -1, -1}, .AUX = 3,
     .sensorList = sensorArrayTurvoMorrit, .lpdpOutputLevel = 350, .linkRate = 2700 * kMbps,
     .linkTraining = {1, 12, 15, 7},
     .name = "BackMorrit", .powerChannel = kRedirect | 5},
};

constexpr sConnectivity kBoard167[] = {
    {.sensor = 0, .focus = 0, .strobeA = 0, .strobeB = 0,
     .SIF = 0, .MIPI = 0, .link = 0, .backEnd = 0, .sideBandIn = 0, .sideBandOut = {0, 1},
     .lpdpLanes = {0, 1, -1, -1, -1, -1, -1, -1}, .AUX = 0,
     .sensorList = sensorArray, .lpdpOutputLevel = 450, .linkRate = 7900 * kMbps, .linkTraining = {1, 12, 15, 7}},
    {.sensor = 3, .focus = 3, .strobeA = -1, .strobeB = -1,
     .SIF = 2, .MIPI = 0, .link = 2, .backEnd = 2, .sideBandIn = 1, .sideBandOut = {-1, -1},
     .lpdpLanes = {0, 1, -1, -1, -1, -1, -1, -1}, .AUX = 0,
     .sensorList = sensorArray, .lpdpOutputLevel = 400, .linkRate = 5400 * kMbps, .linkTraining = {1, 12, 10, 7}},
    {.sensor = 2, .focus = 2, .strobeA = -1, .strobeB = -1,
     .SIF = 2, .MIPI = 1, .link = 2, .backEnd = 2, .sideBandIn = 1, .sideBandOut = {-1, -1},
     .lpdpLanes = {2, 3, -1, -1, -1, -1, -1, -1}, .AUX = 2,
     .sensorList = sensorArray, .lpdpOutputLevel = 300, .linkRate = 5400 * kMbps, .linkTraining = {1, 12, 10, 7},
     .powerChannel = kRedirect | 2},
    {.sensor = 1, .focus = 1, .strobeA = 3, .strobeB = 3,
     .SIF = 3, .MIPI = 0, .link = -1, .backEnd = 1, .sideBandIn = 1, .sideBandOut = {-1, -1},
     .lpdpLanes = {0, 1, -1, -1, -1, -1, -1, -1}, .AUX = -1,
     .sensorList = sensorArraySelvo_CH3, .lpdpOutputLevel = 400, .linkRate = 5400 * kMbps,
     .linkTraining = {1, 12, 10, 7}},
};

constexpr sConnectivity kKopri[] = {
    {.sensor = 0, .focus = 0, .strobeA = -1, .strobeB = -1,
     .SIF = 0, .MIPI = 0, .link = 0, .backEnd = 0, .sideBandIn = 0, .sideBandOut = {0, 1},
     .lpdpLanes = {0, 1, -1, -1, -1, -1, -1, -1}, .AUX = -1,
     .sensorList = sensorArrayKopri_RCAM, .lpdpOutputLevel = 450, .linkRate = 7900 * kMbps,
     .linkTraining = {1, 12, 15, 7}},
    {.sensor = 3, .focus = 3, .strobeA = -1, .strobeB = -1,
     .SIF = 2, .MIPI = 0, .link = 2, .backEnd = 2, .sideBandIn = 1, .sideBandOut = {-1, -1},
     .lpdpLanes = {0, 1, -1, -1, -1, -1, -1, -1}, .AUX = 0,
     .sensorList = sensorArray, .lpdpOutputLevel = 400, .linkRate = 5400 * kMbps, .linkTraining = {1, 12, 10, 7}},
    {.sensor = 2, .focus = 2, .strobeA = -1, .strobeB = -1,
     .SIF = 2, .MIPI = 1, .link = 2, .backEnd = 2, .sideBandIn = 1, .sideBandOut = {-1, -1},
     .lpdpLanes = {2, 3, -1, -1, -1, -1, -1, -1}, .AUX = -1,
     .sensorList = sensorArrayKopri_FCAM, .lpdpOutputLevel = 300, .linkRate = 5400 * kMbps,
     .linkTraining = {1, 12, 10, 7}},
    {.sensor = -1, .focus = -1, .strobeA = -1, .strobeB = -1,
     .SIF = 3, .MIPI = 0, .link = -1, .backEnd = 1, .sideBandIn = 1, .sideBandOut = {-1, -1},
     .lpdpLanes = {0, 1, -1, -1, -1, -1, -1, -1}, .AUX = -1,
     .sensorList = sensorArraySelvo_CH3, .lpdpOutputLevel = 400, .linkRate = 5400 * kMbps,
     .linkTraining = {1, 12, 10, 7}},
};

constexpr sConnectivity kBelqo[] = {
    {.sensor = 0, .focus = 0, .strobeA = -1, .strobeB = -1,
     .SIF = 0, .MIPI = 0, .link = 0, .backEnd = 0, .sideBandIn = 0, .sideBandOut = {0, 1},
     .lpdpLanes = {0, 1, -1, -1, -1, -1, -1, -1}, .AUX = -1,
     .sensorList = sensorArrayBelqo_RCAM, .lpdpOutputLevel = 450, .linkRate = 7900 * kMbps,
     .linkTraining = {1, 12, 15, 7},
     .name = "BackWide"},
    {.sensor = -1, .focus = -1, .strobeA = -1, .strobeB = -1,
     .SIF = 0, .MIPI = 0, .link = 2, .backEnd = 1, .sideBandIn = 1, .sideBandOut = {2, 3},
     .lpdpLanes = {0, 1, -1, -1, -1, -1, 0, 0}, .AUX = 2,
     .sensorList = none, .lpdpOutputLevel = 400},
    {.sensor = 2, .focus = -1, .strobeA = -1, .strobeB = -1,
     .SIF = 2, .MIPI = 1, .link = 0, .backEnd = 0, .sideBandIn = 0, .sideBandOut = {-1, -1},
     .lpdpLanes = {0, -1, -1, -1, -1, 0, 0, 0}, .laneMap = {0, 0, 0, 0}, .AUX = -1,
     .sensorList = sensorArrayBelqo_FCAM,
     .name = "FrontRGB"},
    {.sensor = -1, .focus = -1, .strobeA = -1, .strobeB = -1,
     .SIF = 0, .MIPI = 0, .link = 2, .backEnd = 1, .sideBandIn = 1, .sideBandOut = {2, 3},
     .lpdpLanes = {0, 1, -1, -1, -1, -1, 0, 0}, .AUX = 2,
     .sensorList = none, .lpdpOutputLevel = 400},
};

constexpr sConnectivity kParvo[] = {
    {.sensor = 0, .focus = 0, .strobeA = 3, .strobeB = 3,
     .SIF = 0, .MIPI = 0, .link = 0, .backEnd = 0, .sideBandIn = 0, .sideBandOut = {0, 1},
     .lpdpLanes = {0, 1, 2, -1, -1, -1, -1, -1}, .AUX = 0,
     .sensorList = sensorArray, .lpdpOutputLevel = 300, .linkRate = 7900 * kMbps, .linkTraining = {1, 15, 13, 7}},
    {.sensor = 1, .focus = 1, .strobeA = 1, .strobeB = 1,
     .SIF = 1, .MIPI = 1, .link = 3, .backEnd = 1, .sideBandIn = 1, .sideBandOut = {2, 3},
     .lpdpLanes = {3, 4, 5, -1, -1, -1, -1, -1}, .AUX = 1,
     .sensorList = sensorArray, .lpdpOutputLevel = 300, .linkRate = 5400 * kMbps, .linkTraining = {1, 15, 13, 7}},
    {.sensor = 2, .focus = 2, .strobeA = -1, .strobeB = -1,
     .SIF = 2, .MIPI = 1, .link = 2, .backEnd = 2, .sideBandIn = 1, .sideBandOut = {-1, -1},
     .lpdpLanes = {6, 7, -1, -1, -1, -1, -1, -1}, .AUX = 7,
     .sensorList = sensorArrayParvo_CH2, .lpdpOutputLevel = 300, .linkRate = 5400 * kMbps,
     .linkTraining = {1, 15, 14, 7}},
    {.sensor = 2, .focus = 2, .strobeA = 3, .strobeB = -1,
     .SIF = 3, .MIPI = 0, .link = -1, .backEnd = 1, .sideBandIn = 1, .sideBandOut = {-1, -1},
     .lpdpLanes = {-1, -1, -1, -1, -1, -1, 0, 0}, .AUX = -1,
     .sensorList = sensorArraySelvo_CH3, .linkRate = 5400 * kMbps, .linkTraining = {1, 12, 10, 7}},
};

constexpr sConnectivity kBoard160[] = {
    {.sensor = 0, .focus = 0, .strobeA = 3, .strobeB = 3,
     .SIF = 0, .MIPI = 0, .link = 0, .backEnd = 0, .sideBandIn = 0, .sideBandOut = {0, 1},
     .lpdpLanes = {0, 1, 2, -1, -1, -1, 0, 0}, .AUX = 0,
     .sensorList = sensorArray, .lpdpOutputLevel = 325, .linkRate = 5400 * kMbps, .linkTraining = {1, 14, 9, 7}},
    {.sensor = -1, .focus = -1, .strobeA = -1, .strobeB = -1,
     .SIF = 1, .MIPI = 0, .link = 3, .backEnd = 1, .sideBandIn = 1, .sideBandOut = {2, 3},
     .lpdpLanes = {4, 5, 3, -1, -1, -1, 0, 0}, .AUX = 3,
     .sensorList = sensorArray},
    {.sensor = 2, .focus = 2, .strobeA = 2, .strobeB = 2,
     .SIF = 2, .MIPI = 0, .link = -1, .backEnd = 1, .sideBandIn = 1, .sideBandOut = {-1, -1},
     .lpdpLanes = {0, 1, -1, -1, -1, -1, 0, 0}, .AUX = -1,
     .sensorList = sensorArraySelvo_CH2},
    {.sensor = 2, .focus = 2, .strobeA = 3, .strobeB = 3,
     .SIF = 3, .MIPI = 0, .link = -1, .backEnd = 1, .sideBandIn = 1, .sideBandOut = {-1, -1},
     .lpdpLanes = {0, 1, -1, -1, -1, -1, 0, 0}, .dphyClockInvert = true, .AUX = -1,
     .sensorList = sensorArraySelvo_CH3},
};

constexpr sConnectivity kBoard161[] = {
    {.sensor = 0, .focus = 0, .strobeA = 3, .strobeB = 3,
     .SIF = 0, .MIPI = 0, .link = 0, .backEnd = 0, .sideBandIn = 0, .sideBandOut = {0, 1},
     .lpdpLanes = {0, 1, 2, -1, -1, -1, 0, 0}, .AUX = 0,
     .sensorList = sensorArray, .lpdpOutputLevel = 400, .linkRate = 5400 * kMbps, .linkTraining = {1, 14, 9, 7}},
    {.sensor = 1, .focus = 1, .strobeA = 3, .strobeB = 3,
     .SIF = 1, .MIPI = 0, .link = 3, .backEnd = 1, .sideBandIn = 1, .sideBandOut = {2, 3},
     .lpdpLanes = {4, 5, 3, -1, -1, -1, 0, 0}, .laneMap = {1, 2, 0, 3}, .AUX = 3,
     .sensorList = sensorArray, .lpdpOutputLevel = 400, .linkRate = 5400 * kMbps, .linkTraining = {1, 14, 9, 7}},
    {.sensor = 2, .focus = 2, .strobeA = -1, .strobeB = -1,
     .SIF = 2, .MIPI = 0, .link = -1, .backEnd = 1, .sideBandIn = 1, .sideBandOut = {-1, -1},
     .lpdpLanes = {0, 1, -1, -1, -1, -1, 0, 0}, .AUX = -1,
     .sensorList = sensorArraySelvo_CH2, .linkRate = 5400 * kMbps, .linkTraining = {1, 14, 9, 7}},
    {.sensor = 2, .focus = 2, .strobeA = 3, .strobeB = 3,
     .SIF = 3, .MIPI = 0, .link = -1, .backEnd = 1, .sideBandIn = 1, .sideBandOut = {-1, -1},
     .lpdpLanes = {0, 1, -1, -1, -1, -1, 0, 0}, .dphyClockInvert = true, .AUX = -1,
     .sensorList = sensorArraySelvo_CH3, .linkRate = 5400 * kMbps, .linkTraining = {1, 14, 9, 7}},
};

constexpr sConnectivity kBoard162[] = {
    {.sensor = 0, .focus = 0, .strobeA = 3, .strobeB = 3,
     .SIF = 0, .MIPI = 0, .link = 0, .backEnd = 0, .sideBandIn = 0, .sideBandOut = {0, 1},
     .lpdpLanes = {0, 1, 2, -1, -1, -1, 0, 0}, .AUX = 0,
     .sensorList = sensorArray, .lpdpOutputLevel = 400, .linkRate = 5400 * kMbps, .linkTraining = {1, 14, 9, 7}},
    {.sensor = 1, .focus = 1, .strobeA = 3, .strobeB = 3,
     .SIF = 1, .MIPI = 1, .link = 3, .backEnd = 1, .sideBandIn = 1, .sideBandOut = {2, 3},
     .lpdpLanes = {3, 4, 5, -1, -1, -1, 0, 0}, .AUX = 3,
     .sensorList = sensorArray, .lpdpOutputLevel = 400, .linkRate = 5400 * kMbps, .linkTraining = {1, 14, 9, 7}},
    {.sensor = 2, .focus = 2, .strobeA = -1, .strobeB = -1,
     .SIF = 2, .MIPI = 1, .link = -1, .backEnd = 1, .sideBandIn = 1, .sideBandOut = {-1, -1},
     .lpdpLanes = {-1, -1, -1, -1, -1, -1, 0, 0}, .dphyDataPolarity = 0x3, .AUX = -1,
     .sensorList = sensorArraySelvo_CH2, .linkRate = 5400 * kMbps, .linkTraining = {1, 14, 9, 7}},
    {.sensor = 2, .focus = 2, .strobeA = 3, .strobeB = 3,
     .SIF = 3, .MIPI = 0, .link = -1, .backEnd = 1, .sideBandIn = 1, .sideBandOut = {-1, -1},
     .lpdpLanes = {-1, -1, -1, -1, -1, -1, 0, 0}, .dphyClockInvert = true, .AUX = -1,
     .sensorList = sensorArraySelvo_CH3, .linkRate = 5400 * kMbps, .linkTraining = {1, 14, 9, 7}},
};

constexpr sConnectivity kBoard164[] = {
    {.sensor = 0, .focus = 0, .strobeA = 3, .strobeB = 3,
     .SIF = 0, .MIPI = 0, .link = 0, .backEnd = 0, .sideBandIn = 0, .sideBandOut = {0, 1},
     .lpdpLanes = {0, 1, 2, -1, -1, -1, 0, 0}, .AUX = 0,
     .sensorList = sensorArray, .lpdpOutputLevel = 400, .linkRate = 5400 * kMbps, .linkTraining = {1, 14, 9, 7}},
    {.sensor = 1, .focus = 1, .strobeA = 3, .strobeB = 3,
     .SIF = 1, .MIPI = 1, .link = 3, .backEnd = 1, .sideBandIn = 1, .sideBandOut = {2, 3},
     .lpdpLanes = {3, -1, -1, -1, -1, -1, 0, 0}, .AUX = 3,
     .sensorList = sensorArray, .lpdpOutputLevel = 400, .linkRate = 5400 * kMbps, .linkTraining = {1, 14, 9, 7}},
    {.sensor = 2, .focus = 2, .strobeA = -1, .strobeB = -1,
     .SIF = 2, .MIPI = 1, .link = 3, .backEnd = 2, .sideBandIn = 1, .sideBandOut = {-1, -1},
     .lpdpLanes = {4, 5, -1, -1, -1, -1, 0, 0}, .laneMap = {1, 2, 0, 0}, .AUX = 4,
     .sensorList = sensorArray, .lpdpOutputLevel = 400, .linkRate = 5400 * kMbps, .linkTraining = {1, 14, 9, 7}},
    {.sensor = 2, .focus = 2, .strobeA = 3, .strobeB = 3,
     .SIF = 3, .MIPI = 0, .link = -1, .backEnd = 1, .sideBandIn = 1, .sideBandOut = {-1, -1},
     .lpdpLanes = {0, 1, -1, -1, -1, -1, 0, 0}, .dphyClockInvert = true, .AUX = -1,
     .sensorList = sensorArraySelvo_CH3, .linkRate = 5400 * kMbps, .linkTraining = {1, 14, 9, 7}},
};

constexpr sConnectivity kHemko[] = {
    {.sensor = 0, .focus = 0, .strobeA = 3, .strobeB = 3,
     .SIF = 0, .MIPI = 0, .link = 0, .backEnd = 0, .sideBandIn = 0, .sideBandOut = {0, 1},
     .lpdpLanes = {4, 3, 2, -1, -1, -1, -1, -1}, .AUX = 0,
     .sensorList = sensorArray, .lpdpOutputLevel = 300, .linkRate = 7900 * kMbps, .linkTraining = {1, 15, 13, 7}},
    {.sensor = 3, .focus = 3, .strobeA = -1, .strobeB = -1,
     .SIF = 2, .MIPI = 0, .link = 2, .backEnd = 2, .sideBandIn = 1, .sideBandOut = {-1, -1},
     .lpdpLanes = {6, 7, -1, -1, -1, -1, -1, -1}, .AUX = 3,
     .sensorList = sensorArray, .lpdpOutputLevel = 300, .linkRate = 5400 * kMbps, .linkTraining = {1, 15, 13, 7}},
    {.sensor = 1, .focus = 1, .strobeA = -1, .strobeB = -1,
     .SIF = 2, .MIPI = 1, .link = 2, .backEnd = 2, .sideBandIn = 1, .sideBandOut = {-1, -1},
     .lpdpLanes = {0, 1, -1, -1, -1, -1, -1, -1}, .AUX = 7,
     .sensorList = sensorArray, .lpdpOutputLevel = 300, .linkRate = 5400 * kMbps, .linkTraining = {1, 15, 14, 7}},
    {.sensor = 2, .focus = 2, .strobeA = 3, .strobeB = 3,
     .SIF = 3, .MIPI = 0, .link = -1, .backEnd = 1, .sideBandIn = 1, .sideBandOut = {-1, -1},
     .lpdpLanes = {-1, -1, -1, -1, -1, -1, -1, -1}, .AUX = -1,
     .sensorList = sensorArray, .lpdpOutputLevel = 400, .linkRate = 5400 * kMbps, .linkTraining = {1, 12, 10, 7}},
};

constexpr sConnectivity kDefault[] = {
    {.sensor = 0, .focus = 0, .strobeA = 0, .strobeB = 0,
     .SIF = 0, .MIPI = 0, .link = 0, .backEnd = 0, .sideBandIn = 0, .sideBandOut = {0, 1},
     .lpdpLanes = {0, 1, -1, -1, -1, -1, -1, -1}, .laneMap = {0, 0, 0, 0}, .AUX = 0,
     .sensorList = sensorArray, .lpdpOutputLevel = 400},
    {.sensor = 2, .focus = 2, .strobeA = 2, .strobeB = 2,
     .SIF = 1, .MIPI = 0, .link = -1, .backEnd = 1, .sideBandIn = 1, .sideBandOut = {-1, -1},
     .lpdpLanes = {0, 1, -1, -1, -1, -1, 0, 0}, .dphyDataPolarity = 0x3, .AUX = -1,
     .sensorList = sensorArray},
    {.sensor = 2, .focus = 2, .strobeA = 2, .strobeB = 2,
     .SIF = 0, .MIPI = 0, .link = -1, .backEnd = 1, .sideBandIn = 1, .sideBandOut = {-1, -1},
     .lpdpLanes = {0, 1, -1, -1, -1, -1, 0, 0}, .AUX = -1,
     .sensorList = sensorArray},
    {.sensor = 3, .focus = 3, .strobeA = 3, .strobeB = 3,
     .SIF = 0, .MIPI = 0, .link = -1, .backEnd = 1, .sideBandIn = 1, .sideBandOut = {-1, -1},
     .lpdpLanes = {0, 1, -1, -1, -1, -1, 0, 0}, .AUX = -1,
     .sensorList = sensorArray},
};
// clang-format on

constexpr sMultiChannelGroup kRearPair[] = {{.tot = 2, .members = {0, 1}}};
constexpr sMultiChannelGroup kBothPairs[] = {{.tot = 2, .members = {0, 1}}, {.tot = 2, .members = {2, 3}}};
constexpr sMultiChannelGroup kRearTriple[] = {{.tot = 3, .members = {0, 4, 5}}, {.tot = 2, .members = {2, 3}}};

constexpr sSMBSetupRegs kFastPlus = {1'000'000, 0x3333'23a9, 0x5104'0020, 0x5100'6020};
constexpr sSMBSetupRegs kFast = {400'000, 0x4444'33a9, 0x4624'0020, 0x4633'6020};
constexpr sSMBSetupRegs kAllFastPlus[] = {kFastPlus, kFastPlus, kFastPlus, kFastPlus};
constexpr sSMBSetupRegs kKopriBuses[] = {kFast, kFastPlus, kFast, kFast};
constexpr sSMBSetupRegs kBelqoBuses[] = {{1'000'000, 0x3333'23a9, 0x5104'0000, 0x4633'6020},
                                         {1'000'000, 0x3333'23a9, 0x5104'0000, 0x5100'6020},
                                         {1'000'000, 0x3333'23a9, 0x5104'0000, 0x4633'6020},
                                         {100'000, 0x3333'23a9, 0x5104'0000, 0x4633'6020}};
constexpr sSMBSetupRegs kDefaultBuses[] = {
    kFastPlus, kFastPlus, kFast, {400'000, 0x4333'43a9, 0x4624'0020, 0x4633'6020}};

constexpr sPictureSizes kLowWindow = {640, 512, 400};
constexpr sPictureSizes kUsualWindow = {672, 480, 360};
constexpr std::uint32_t kAllRear = 0x13;

using enum sBoard::eRearLenses;
using enum sBoard::eInfraredSupply;
using Gpio = sBoard::eGpio;
using PowerSupply = sBoard::ePowerSupply;
using FlashBus = sBoard::eFlashBus;
using ScreenFlash = sBoard::eScreenFlash;

// clang-format off
constexpr sBoard kDefaultBoard = {
     .design = eBoard::Unknown,
     .channels = kDefault, .groups = kRearPair, .buses = kDefaultBuses};

// Each group of members in sBoard begins a line here. What a row leaves out is as on the default board.
constexpr sBoard kBoards[] = {
    {.design = eBoard::Belqo,
     .channels = kBelqo, .groups = kRearPair, .buses = kBelqoBuses,
     .resetLines = {0x4004, 0x4000, 0x4000, 0x4000}, .clockLines = {0x200, 0x220, 0x220, 0x240},
     .selectsExternalInterrupt = true,
     .startMask = 0x05,
     .engineImages = 27,
     .distortionWindow = kLowWindow,
     .hasFocusTiles = true,
     .hasSensorCompanion = true, .choosesLinkRate = true,
     .turnsOnAllRails = true, .gpio = Gpio::kNone,
     .screenFlash = ScreenFlash::kDisplay},
    {.design = eBoard::Zuvek,
     .channels = kZuvek, .groups = kRearTriple, .buses = kAllFastPlus,
     .resetLines = {0x400c, 0x4000, 0x4000, 0x4004}, .clockLines = {0x200, 0x260, 0x220, 0x240},
     .selectsExternalInterrupt = true,
     .startMask = 0x3D, .rearFacing = kAllRear, .rearLenses = kUltraWideWide, .startsLensesOneByOne = true,
     .engineImages = 33,
     .distortionWindow = kUsualWindow, .depthFrame = {1536, 936}, .hasInfraredPool = true,
     .hasThirdBracketTableForWide = true,
     .hasFocusTiles = true, .hasObjectDetection = true,
     .hasSpmi = true, .gpio = Gpio::kNone,
     .flashBus = FlashBus::kWired, .strobeNtcMillivolts = 800, .strobeIvfmMillivolts = 2600,
     .hasLowFlashThresholds = true, .screenFlash = ScreenFlash::kDisplay},
    {.design = eBoard::Board144,
     .channels = kDefault, .groups = kRearPair, .buses = kDefaultBuses,
     .rearFacing = kAllRear},
    {.design = eBoard::Board145,
     .channels = kDefault, .groups = kRearPair, .buses = kDefaultBuses,
     .rearFacing = kAllRear,
     .rearPairRawLimit = 2048},
    {.design = eBoard::Board146,
     .channels = kDefault, .groups = kRearPair, .buses = kDefaultBuses,
     .rearFacing = kAllRear},
    {.design = eBoard::Board149,
     .channels = kDefault, .groups = kRearPair, .buses = kDefaultBuses},
    {.design = eBoard::Board156,
     .channels = kDefault, .groups = kRearPair, .buses = kDefaultBuses},
    {.design = eBoard::Board160,
     .channels = kBoard160, .groups = kRearPair, .buses = kDefaultBuses,
     .resetLines = {0x244, 0x224, 0x248, 0x204}, .clockLines = {0x214, 0x234, 0x254, 0x254},
     .startMask = 0x05, .rearFacing = kAllRear,
     .distortionWindow = kLowWindow,
     .heedsSteadyLight = false, .flashFallOff = 0.7f,
     .timesSensorRail = true,
     .mayHavePowerOnBus1 = false,
     .flashBus = FlashBus::kBus3, .screenFlash = ScreenFlash::kVemmo, .vemmoRatio = 852},
    {.design = eBoard::Board161,
     .channels = kBoard161, .groups = kRearPair, .buses = kDefaultBuses,
     .resetLines = {0x244, 0x224, 0x248, 0x204}, .clockLines = {0x214, 0x234, 0x254, 0x254},
     .startMask = 0x07, .rearFacing = kAllRear,
     .rearPairRawLimit = 2048,
     .distortionWindow = kLowWindow, .hasTurnedRearPair = true,
     .hasOtherExposureTables = true, .heedsSteadyLight = false, .flashFallOff = 0.7f,
     .hasSupplyNoise = true, .timesSensorRail = true,
     .measuresTeleLens = false,
     .flashBus = FlashBus::kBus3, .screenFlash = ScreenFlash::kVemmo, .vemmoRatio = 852},
    {.design = eBoard::Board162,
     .channels = kBoard162, .groups = kBothPairs, .buses = kAllFastPlus,
     .resetLines = {0x244, 0x224, 0x248, 0x204}, .clockLines = {0x214, 0x234, 0x254, 0x254},
     .startMask = 0x0F, .rearFacing = kAllRear,
     .rearPairRawLimit = 1843, .otherRawLimit = 1843,
     .depthInput = kUsualWindow, .distortionWindow = kUsualWindow,
     .heedsSteadyLight = false,
     .timesSensorRail = true,
     .infraredSupply = kWithTele,
     .flashBus = FlashBus::kBus3, .strobeNtcMillivolts = 500,
     .screenFlash = ScreenFlash::kDisplay, .hasDisplayLine = true},
    {.design = eBoard::Board164,
     .channels = kBoard164, .groups = kRearPair, .buses = kAllFastPlus,
     .resetLines = {0x244, 0x224, 0x248, 0x204}, .clockLines = {0x214, 0x234, 0x254, 0x254},
     .rearFacing = kAllRear,
     .rearPairRawLimit = 1843, .otherRawLimit = 1843,
     .depthInput = kUsualWindow, .distortionWindow = kUsualWindow,
     .hasPairedModuleMemory = true, .hasOneLaneTele = true,
     .infraredSupply = kCommon,
     .flashBus = FlashBus::kBus3, .strobeNtcMillivolts = 500, .boostsFlash = true,
     .screenFlash = ScreenFlash::kDisplay},
    {.design = eBoard::Board167,
     .channels = kBoard167, .groups = kRearPair, .buses = kAllFastPlus,
     .resetLines = {0x400c, 0x4000, 0x4000, 0x4004}, .clockLines = {0x200, 0x260, 0x220, 0x240},
     .selectsExternalInterrupt = true,
     .startMask = 0x0D, .rearFacing = kAllRear,
     .distortionWindow = kUsualWindow, .depthFrame = {896, 480}, .hasInfraredPool = true,
     .hasThirdBracketTableForWide = true,
     .hasFocusTiles = true, .hasObjectDetection = true,
     .hasSensorCompanion = true,
     .powerSupply = PowerSupply::kWithoutChip,
     .flashBus = FlashBus::kWired, .strobeNtcMillivolts = 500, .screenFlash = ScreenFlash::kDisplay},
    {.design = eBoard::Board172,
     .channels = kDefault, .groups = kRearPair, .buses = kDefaultBuses,
     .startMask = 0x3F, .rearFacing = kAllRear, .rearLenses = kUltraWideWideTele,
     .rearPairRawLimit = 2048,
     .depthInput = kUsualWindow, .distortionWindow = kUsualWindow, .hasLargeSuperWideWindow = true,
     .hasBlurMeasure = true,
     .hasPairedModuleMemory = true, .hasSlowSensorRails = true,
     .flashBus = FlashBus::kWired, .hasTq12Flash = true, .flashP1Revisions = {6, 10}, .splitsFlashColors = true},
    {.design = eBoard::Board174,
     .channels = kDefault, .groups = kRearPair, .buses = kDefaultBuses, .filtersBuses = true,
     .startMask = 0x05,
     .distortionWindow = kLowWindow,
     .signalsPreFlash = true, .vemmoRatio = 852},
    {.design = eBoard::Board175,
     .channels = kDefault, .groups = kRearPair, .buses = kDefaultBuses,
     .startMask = 0x3F, .rearGroup = 0x11, .rearFacing = kAllRear, .rearLenses = kUltraWideWide,
     .depthInput = kUsualWindow, .distortionWindow = kUsualWindow, .hasLargeSuperWideWindow = true,
     .hasBlurMeasure = true,
     .hasPairedModuleMemory = true,
     .flashBus = FlashBus::kWired, .hasTq12Flash = true, .flashP1Revisions = {8, 8}, .vemmoRatio = 678},
    {.design = eBoard::Kopri,
     .channels = kKopri, .groups = kRearPair, .buses = kKopriBuses,
     .resetLines = {0x4004, 0x4000, 0x4000, 0x4000}, .clockLines = {0x200, 0x220, 0x220, 0x240},
     .selectsExternalInterrupt = true,
     .startMask = 0x05,
     .engineImages = 27,
     .distortionWindow = kLowWindow,
     .hasFocusTiles = true,
     .hasSensorCompanion = true, .choosesLinkRate = true,
     .powerSupply = PowerSupply::kWithoutChip,
     .screenFlash = ScreenFlash::kDisplay},
    {.design = eBoard::Board192,
     .channels = kDefault, .groups = kRearPair, .buses = kDefaultBuses,
     .distortionWindow = kLowWindow},
    {.design = eBoard::Parvo,
     .channels = kParvo, .groups = kBothPairs, .buses = kAllFastPlus,
     .resetLines = {0x4000, 0x4004, 0x4014, 0x4018}, .clockLines = {0x200, 0x220, 0x240, 0x260},
     .startMask = 0x0F, .rearFacing = kAllRear,
     .dithersClock = true, .rearPairRawLimit = 2048,
     .depthInput = kUsualWindow, .distortionWindow = kUsualWindow, .depthFrame = {896, 480}, .hasInfraredPool = true,
     .raisesGainCapInPairedBrackets = true, .sendsExposureWithFrameSize = true,
     .hasFocusTiles = true,
     .hasPairedModuleMemory = true, .hasSlowSensorClock = true,
     .powerSupply = PowerSupply::kDorvikBrenk, .gpio = Gpio::kPowerSupply,
     .flashBus = FlashBus::kBus3, .strobeNtcMillivolts = 500, .screenFlash = ScreenFlash::kDisplay},
    {.design = eBoard::Hemko,
     .channels = kHemko, .groups = kBothPairs, .buses = kAllFastPlus,
     .resetLines = {0x4000, 0x4014, 0x4014, 0x4018}, .clockLines = {0x200, 0x220, 0x240, 0x260},
     .startMask = 0x0D,
     .engineImages = 27, .dithersClock = true,
     .distortionWindow = kLowWindow, .hasLowModuleWindow = true, .depthFrame = {896, 480}, .hasInfraredPool = true,
     .raisesGainCapInBrackets = true, .raisesGainCapInPairedBrackets = true,
     .hasFocusTiles = true, .hasFocusMap = true,
     .trimsContactStops = true,
     .powerSupply = PowerSupply::kDorvikHemko,
     .flashBus = FlashBus::kBus3, .strobeNtcMillivolts = 500, .screenFlash = ScreenFlash::kVemmo, .vemmoRatio = 852},
    {.design = eBoard::Board224,
     .channels = kDefault, .groups = kRearPair, .buses = kDefaultBuses,
     .distortionWindow = kLowWindow},
};
// clang-format on

}  // namespace

const sBoard& BoardOf(std::uint32_t platform) {
  const sBoard* board = std::ranges::find(kBoards, BoardDesignOf(platform), &sBoard::design);
  return board != std::end(kBoards) ? *board : kDefaultBoard;
}

const sBoard& ThisBoard() { return BoardOf(PlatformId()); }
