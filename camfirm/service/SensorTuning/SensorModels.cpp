// The tuning and the light of every supported sensor. No module has been measured yet, so all use the default tables of
// bases/CSensorTuningParamTables.cpp. To give a model a table of its own, define it here and name it in the model's
// `tables`, or in its `platformTables` if it depends on the platform.

#include "camfirm/service/SensorTuning/CSensorTuningParamModel.h"

namespace tuning {
namespace {

constexpr UseCases kAll = UseCases::AllBut({});
constexpr std::uint32_t kGain1x = 256;
constexpr std::uint32_t kUsualEVMinus = 1 << 1 | 1 << 3 | 1 << 4;

constexpr eBoard kBoard162[] = {eBoard::Board162};
constexpr eBoard kBoards162And164[] = {eBoard::Board162, eBoard::Board164};
constexpr eBoard kBoard172[] = {eBoard::Board172};
constexpr eBoard kBoard174[] = {eBoard::Board174};
constexpr eBoard kParvo[] = {eBoard::Parvo};
constexpr eBoard kTeleStaticClut[] = {eBoard::Board144, eBoard::Board145};
constexpr eBoard kStaticClut[] = {eBoard::Board144, eBoard::Board145, eBoard::Board149, eBoard::Board156};

constexpr CropOption kCropBoth{.sensorCrop = true, .ispCrop = true, .sensorAlignY = 16, .ispAlignY = 8};
constexpr CropOption kCropIspRows{.ispCrop = true, .ispAlignY = 8};
constexpr CropOption kCropIspBy8{.ispCrop = true, .ispAlignX = 8, .ispAlignY = 8};

constexpr CropRule kCropsIMX303[] = {{{1}, kCropBoth}, {{2, 3}, kCropIspRows}};
constexpr CropRule kCropsIMX313[] = {{{1, 2}, kCropIspRows}, {{3}, {.ispCrop = true, .ispAlignX = 16, .ispAlignY = 8}}};
constexpr CropRule kCropsIMX343[] = {
    {{0, 1}, kCropBoth}, {{6}, kCropBoth, kBoard174}, {{2}, kCropIspRows}, {{3}, kCropIspBy8}};
constexpr CropRule kCropsIMX353[] = {
    {{1, 2}, kCropBoth},
    {{3}, kCropIspBy8},
    {{7, 9}, {.sensorCrop = true, .ispCrop = true, .sensorAlignY = 16, .ispAlignX = 16}}};
constexpr CropRule kCropsIMX405[] = {{{0, 1, 2, 3, 4, 5}, kCropBoth}, {{6}, kCropIspBy8}};
constexpr CropRule kCropsIMX505[] = {{{0, 1, 2, 4, 5, 7}, kCropBoth}, {{3}, kCropIspBy8}};
constexpr CropRule kCropsIMX514[] = {
    {{4, 5, 6}, {.sensorCrop = true, .ispCrop = true, .sensorAlignY = 8, .ispAlignX = 16}},
    {{3, 7}, kCropIspBy8},
    {kAll, {.sensorCrop = true, .ispCrop = true, .sensorAlignY = 8, .ispAlignX = 8, .ispAlignY = 8}}};

// The photometer looks to the rear. Whether faces count is the host's choice, and then their skin does, too.
constexpr sAWBTuningParams kRearWhiteBalance = {
    .flicker = true, .unlockWhitePoint = true, .desaturateSkin = true, .skinStrength = 128};

constexpr sBLCTuningCurvePoint kBlackLevelIMX229{3, {5, 10, 20}, {0, 0, 0}};

// These are writable: the host sets their luma weights.
constinit sAfStatsConfig af_stats_config_IMX229 = AfStatsConfigDefault();
constinit sAfStatsConfig af_stats_config_IMX343 = AfStatsConfigDefault();
constinit sAfStatsConfig af_stats_config_IMX353_KZX_XQT = AfStatsConfigDefault();
constinit sAfStatsConfig af_stats_config_IMX353_ZVJ = AfStatsConfigDefault();
constinit sAfStatsConfig af_stats_config_IMX353_ZVJ_QVR = AfStatsConfigDefault();
constinit sAfStatsConfig af_stats_config_IMX356A_JQX = AfStatsConfigDefault();
constinit sAfStatsConfig af_stats_config_IMX403 = AfStatsConfigDefault();
constinit sAfStatsConfig af_stats_config_IMX405 = AfStatsConfigDefault();
constinit sAfStatsConfig af_stats_config_IMX505 = AfStatsConfigDefault();

constexpr PlatformTables kPlatformTablesIMX353[] = {
    {kBoards162And164, {.afStats = &af_stats_config_IMX353_ZVJ}},
    {kBoard172, {.afStats = &af_stats_config_IMX356A_JQX}},
    {kParvo, {.afStats = &af_stats_config_IMX353_ZVJ_QVR}},
};

}  // namespace

constexpr Model kIMX229 = {
    .id = 0x229,
    .light = Light::kNone,
    .tables = {.afStats = &af_stats_config_IMX229},
    .highGainUseCases = kAll,
    .highGainCap = 32 * kGain1x,
    .evMinusConnections = 1 << 3,
    .blackLevelCurve = &kBlackLevelIMX229,
    .noiseKnobs = {112, {72, 92, 104}, 96, 176, 192},
    .sbs = kAll,
};

constexpr Model kOV9762 = {.id = 0x9762, .highGainUseCases = kAll, .highGainCap = 32 * kGain1x, .doubleZeroBias = true};

constexpr Model kIMX303 = {
    .id = 0x303,
    .tables = {.whiteBalance = &kRearWhiteBalance},
    .evMinusConnections = kUsualEVMinus,
    .dynamicBlackLevel = {0, 1, 2, 4, 5, 6},
    .unscaledNoiseModel = true,
    .preScaledStatistics = {0, 1, 2, 7},
    .statisticsInEngine = {2, 3, 6},
    .decimatedAcross = UseCases::AllBut({0, 1, 2, 7}),
    .decimatedDown = UseCases::AllBut({0, 1, 2, 7}),
    .decimationCanBeForced = true,
    .sbs = {2, 3, 6},
    .cropRules = kCropsIMX303,
    .cropFollowsZoom = {1},
    .estimator = {.hasConfiguration = true},
};

constexpr Model kIMX313 = {
    .id = 0x313,
    .tables = {.whiteBalance = &kRearWhiteBalance},
    .highGainUseCases = {0, 1, 7},
    .highGainCap = 64 * kGain1x,
    .evMinusConnections = kUsualEVMinus,
    .dynamicBlackLevel = kIMX303.dynamicBlackLevel,
    .unscaledNoiseModel = true,
    .spatialNoiseKnob = SpatialNoiseKnob::kFollowsGain,
    .staticClut = kTeleStaticClut,
    .cropRules = kCropsIMX313,
    .afFrameSkipping = kIMX303.afFrameSkipping,
};

constexpr Model kIMX314 = {
    .id = 0x314,
    .light = Light::kScreen,
    .highGainUseCases = kAll,
    .highGainCap = 96 * kGain1x,
    .evMinusConnections = kUsualEVMinus,
    .unscaledNoiseModel = true,
    .noiseKnobs = {112, {72, 76, 86}, 60, 176, 170},
    .staticClut = kStaticClut,
    .preScaledStatistics = {0, 1, 2, 3},
    .statisticsInEngine = UseCases::Above(4),
    .decimatedAcross = {4},
    .sbs = kAll,
};

constexpr Model kIMX343 = {
    .id = 0x343,
    .light = Light::kFlash,
    .tables = {.whiteBalance = &kRearWhiteBalance, .afStats = &af_stats_config_IMX343},
    .highGainUseCases = {0, 1, 7},
    .highGainCap = 80 * kGain1x,
    .limitsHdrRatio = true,
    .evMinusConnections = kUsualEVMinus,
    .dynamicBlackLevel = {0, 1, 2, 6, 7, 8},
    .moreDynamicBlackLevel = {4, 5},
    .withMoreDynamicBlackLevel = kBoard174,
    .unscaledNoiseModel = true,
    .staticClut = kStaticClut,
    .preScaledStatistics = {0, 1, 2, 4, 5},
    .statisticsInEngine = UseCases::AllBut({0, 1, 2, 4, 5, 8}),
    .decimatedAcross = UseCases::AllBut({0, 1, 2, 4, 5}),
    .decimatedDown = UseCases::AllBut({0, 1, 2, 4, 5}),
    .decimationCanBeForced = true,
    .sbs = kAll,
    .fhs = {4, 5},
    .algoControlDecimation = {3},
    .cropRules = kCropsIMX343,
    .cropFollowsZoom = {0, 1},
    .withWiderPadding = kBoard162,
    .afFrameSkipping = {1},
    .estimator = {.hasSlope = true, .hasConfiguration = true, .withShorterSlave = kBoard162},
};

constexpr Model kIMX353 = {
    .id = 0x353,
    .light = Light::kFlash,
    .tables = {.whiteBalance = &kRearWhiteBalance, .afStats = &af_stats_config_IMX353_KZX_XQT},
    .platformTables = kPlatformTablesIMX353,
    .highGainUseCases = {0, 1},
    .highGainCap = 64 * kGain1x,
    .evMinusConnections = kUsualEVMinus,
    .dynamicBlackLevel = {0, 1, 2, 6, 7, 8, 9},
    .unscaledNoiseModel = true,
    .noiseKnobs = {.baseLuma = 112, .lumaLevels = {86, 96}, .sharpeningFollowsGain = true},
    .spatialNoiseKnob = SpatialNoiseKnob::kFollowsGainOutsideBursts,
    .staticClut = kTeleStaticClut,
    .preScaledStatistics = UseCases::AllBut({3, 8}),
    .statisticsInEngine = {3, 8},
    .decimatedAcross = {3, 8},
    .decimatedDown = {3, 8},
    .decimationCanBeForced = true,
    .sbs = kAll,
    .fhs = {4, 5},
    .cropRules = kCropsIMX353,
};

constexpr Model kIMX354 = {
    .id = 0x354,
    .light = Light::kScreen,
    .highGainUseCases = kAll,
    .highGainCap = 96 * kGain1x,
    .evMinusConnections = kUsualEVMinus,
    .unscaledNoiseModel = true,
    .staticClut = kStaticClut,
    .preScaledStatistics = kIMX314.preScaledStatistics,
    .statisticsInEngine = kIMX314.statisticsInEngine,
    .decimatedAcross = kIMX314.decimatedAcross,
    .sbs = kAll,
};

constexpr Model kIMX356 = {.id = 0x356,
                           .light = Light::kFlash,
                           .tables = {.whiteBalance = &kRearWhiteBalance},
                           .dynamicBlackLevel = {0, 1, 2, 5, 6, 7, 8, 9}};

constexpr Model kIMX403 = {
    .id = 0x403,
    .light = Light::kFlash,
    .tables = {.whiteBalance = &kRearWhiteBalance, .afStats = &af_stats_config_IMX403},
    .evMinusConnections = kUsualEVMinus,
    .dynamicBlackLevel = {0, 1, 2, 5, 6, 7},
    .unscaledNoiseModel = true,
    .noiseKnobs = {112, {72, 96}},
    .preScaledStatistics = {0, 1, 2, 3, 5, 7, 8},
    .statisticsInEngine = UseCases::AllBut({0, 1, 2, 3, 5, 7, 8}),
    .decimatedAcross = UseCases::AllBut({0, 1, 2, 3, 5, 7, 8}),
    .decimatedDown = UseCases::AllBut({0, 1, 2, 3, 5, 7, 8}),
    .decimationCanBeForced = true,
    .fhs = {5},
    .algoControlDecimation = {3},
    .afFrameSkipping = {1, 7},
    .estimator = {.hasConfiguration = true, .withShorterSlave = kBoards162And164},
};

constexpr Model kIMX405 = {
    .id = 0x405,
    .light = Light::kFlash,
    .tables = {.whiteBalance = &kRearWhiteBalance, .afStats = &af_stats_config_IMX405},
    .highGainUseCases = {0, 1, 2, 3, 8},
    .highGainCap = 80 * kGain1x,
    .evMinusConnections = kUsualEVMinus,
    .dynamicBlackLevel = {0, 1, 2, 3, 4, 8},
    .unscaledNoiseModel = true,
    .noiseKnobs = {112, {96, 96}, 84, 176, 192},
    .preScaledStatistics = UseCases::AllBut({6, 7}),
    .statisticsInEngine = {6, 7},
    .decimatedAcross = {6, 7},
    .decimatedDown = {6, 7},
    .decimationCanBeForced = true,
    .algoControlDecimation = {3},
    .cropRules = kCropsIMX405,
};

constexpr Model kVD56G0 = {.id = 0xD56, .light = Light::kProjector, .highGainUseCases = kAll, .highGainCap = kGain1x};

constexpr Model kIMX414 = {
    .id = 0x414,
    .light = Light::kScreen,
    .highGainUseCases = kAll,
    .highGainCap = 96 * kGain1x,
    .evMinusConnections = kUsualEVMinus,
    .unscaledNoiseModel = true,
    .noiseKnobs = {112, {76, 96, 112}, 92, 176, 224},
    .staticClut = kStaticClut,
    .preScaledStatistics = UseCases::AllBut({2, 6, 7}),
    .sbs = UseCases::AllBut({2}),
};

constexpr Model kIMX514 = {
    .id = 0x514,
    .highGainUseCases = kAll,
    .highGainCap = 96 * kGain1x,
    .evMinusConnections = kUsualEVMinus,
    .dynamicBlackLevel = kAll,
    .unscaledNoiseModel = true,
    .preScaledStatistics = UseCases::AllBut({3, 7}),
    .sbs = UseCases::AllBut({3, 7}),
    .cropRules = kCropsIMX514,
    .keepsSensorCrop = true,
};

constexpr Model kIMX590 = {.id = 0x590, .light = Light::kLaser, .statisticsInEngine = kAll};

constexpr Model kIMX505 = {
    .id = 0x505,
    .light = Light::kFlash,
    .tables = {.whiteBalance = &kRearWhiteBalance, .afStats = &af_stats_config_IMX505},
    .highGainUseCases = {0, 1, 2, 4, 5, 7},
    .highGainCap = 80 * kGain1x,
    .evMinusConnections = kUsualEVMinus,
    .dynamicBlackLevel = {0, 1, 2, 4, 5, 6, 7},
    .unscaledNoiseModel = true,
    .noiseKnobs = {112, {96, 96}, 96, 176, 192},
    .preScaledStatistics = UseCases::AllBut({3, 6}),
    .statisticsInEngine = {3, 6},
    .decimatedAcross = {3, 6},
    .decimatedDown = {3, 6},
    .decimationCanBeForced = true,
    .cropRules = kCropsIMX505,
};

Light LightOf(std::uint32_t sensorId) {
  switch (sensorId) {
#define SENSOR_MODEL(name) \
  case k##name.id:         \
    return k##name.light;
#include "camfirm/service/SensorTuning/SensorModels.inc"
#undef SENSOR_MODEL

    // No driver exists for these.
    case 0x190:
      return Light::kScreen;
    case 0x337:
    case 0x372:
      return Light::kFlash;
  }
  return Light::kUnknown;
}

}  // namespace tuning
