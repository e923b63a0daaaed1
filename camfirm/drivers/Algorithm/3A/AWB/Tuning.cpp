#include "camfirm/drivers/Algorithm/3A/AWB/Tuning.h"

namespace awb {
namespace {

using CctEntries = decltype(Tuning::cctTable);

// clang-format off
constexpr Polygons projPosDefault = {{
    {1977, 5828}, {5481, 5828}, {5773, 3223}, {3711, 2364}, {1977, 2535},
    {2616, 5828}, {5481, 5828}, {5773, 3223}, {3711, 2364}, {2616, 3185},
    {2616, 5828}, {5481, 5828}, {5773, 3223}, {3711, 2364}, {2616, 3185},
    {2616, 5828}, {5481, 5828}, {5773, 3223}, {3711, 2364}, {2616, 3185},
    {2758, 5828}, {5050, 5828}, {5155, 3360}, {3711, 2364}, {2758, 3079},
    {3080, 4802}, {3260, 4802}, {3260, 4476}, {3170, 4476}, {3080, 4476},
}};
constexpr Polygons dayProjPosDefault = {{
    {1974, 6288}, {5304, 6288}, {5304, 2605}, {3745, 2093}, {1974, 2978},
    {2375, 5061}, {4446, 5061}, {4446, 3645}, {4446, 3645}, {2375, 3645},
    {2478, 5061}, {3991, 5061}, {3991, 3645}, {3991, 3645}, {2478, 3645},
    {2478, 5061}, {3329, 5061}, {3329, 3645}, {3329, 3645}, {2478, 3645},
    {2649, 5061}, {3329, 5061}, {3329, 3645}, {3329, 3645}, {2649, 3645},
    {3051, 4793}, {3228, 4793}, {3228, 4414}, {3140, 4414}, {3051, 4414},
}};
constexpr Polygons kSlavePolygons = {{
    {2104, 5817}, {5412, 5817}, {5630, 2971}, {3780, 2482}, {2104, 3320},
    {2489, 5817}, {5412, 5817}, {5630, 2971}, {3780, 2482}, {2489, 3127},
    {2588, 5817}, {5412, 5817}, {5630, 2971}, {3780, 2482}, {2588, 3376},
    {2588, 5817}, {5412, 5817}, {5630, 2971}, {3780, 2482}, {2588, 3376},
    {2752, 5811}, {5002, 5811}, {5123, 2849}, {3780, 2482}, {2752, 3253},
    {3137, 4840}, {3307, 4840}, {3307, 4533}, {3222, 4533}, {3137, 4533},
}};
constexpr AWBMatrixBases ccm2DCoefficientDefault = {{
    {1348, 749, 278, 95, 713, -47, -622, -641, 590},
    {-2048, -700, -75, 760, -850, 656, 1288, 1550, -581},
    {-239, -354, -155, -69, 328, 351, 309, 26, -196},
    {1017, 219, 10, -494, 397, -601, -523, -617, 591},
    {172, 122, 49, -17, -50, -127, -154, -72, 78},
    {586, -147, -49, -427, 401, -392, -160, -254, 441},
}};
constexpr AWBMatrixBases kSlaveBases = {{
    {1094, 640, 222, 90, 336, -94, -698, -491, 358},
    {-2048, -827, -151, 510, -501, 500, 1538, 1328, -350},
    {209, -111, -54, -146, 340, 189, -64, -229, -135},
    {952, 315, 53, -316, 223, -417, -635, -539, 364},
    {-64, 14, 7, 16, -98, -58, 48, 84, 51},
    {352, -84, -36, -247, 236, -232, -104, -152, 267},
}};
// clang-format on

constexpr CctEntries x2CCTLutDefault = {{{5809, 4795, 2500},
                                         {5386, 4795, 2762},
                                         {4808, 4803, 3192},
                                         {4255, 4808, 3721},
                                         {3768, 4808, 4327},
                                         {3364, 4803, 4997},
                                         {3028, 4800, 5724},
                                         {2757, 4797, 6500}}};
constexpr CctEntries kSlaveIlluminants = {{{5724, 4833, 2500},
                                           {5322, 4833, 2762},
                                           {4772, 4841, 3192},
                                           {4247, 4846, 3721},
                                           {3786, 4846, 4327},
                                           {3405, 4841, 4997},
                                           {3090, 4838, 5724},
                                           {2834, 4833, 6500}}};

constexpr LuxNodes luxNodesDefault = {{1, 60, 400, 1500, 6400, 20000}, kLuxNodesMax};
constexpr auto snowSceneProjPosXDefault = std::to_array<std::uint16_t>({1920, 2230, 2230, 2230, 2477, 2930});
constexpr auto awbMixLightingParam_xlocDefault = std::to_array<std::uint16_t>({3224, 4799, 4381});
constexpr auto awbMixLightingParam_ccmDefault =
    std::to_array<std::int16_t>({1230, -309, 103, -206, 1385, -155, -111, 335, 800});
constexpr auto awbTileStatsYTHDefault = std::to_array<std::uint16_t>({256, 56576});
constexpr auto awbRatioSpace2ndGainTHDefault = std::to_array<std::uint16_t>({1, 2});
constexpr auto awbHistTrimFilterVDefault = std::to_array<std::uint16_t>({0, 0, 0, 0, 0, 0, 0, 98, 49, 49, 24, 24, 12});
constexpr auto awbHistTrimFilterHDefault = std::to_array<std::uint16_t>({64, 128, 64});
constexpr auto awbHistTrimScaleProfileDefault =
    std::to_array<std::uint16_t>({0,   0,   0,   0,   0,   0,   0,   0,   0,   0,   0,   0,   64,  128, 192, 256,
                                  256, 256, 256, 256, 256, 256, 256, 256, 256, 256, 256, 256, 256, 256, 256, 256});
constexpr sTuningCurvePoint defaultLowLightWPBlendingTable = {3, {10, 20, 30}, {256, 256, 256}};
constexpr std::uint16_t ccmLuxClipDefault = 100;

// White points a quarter of a bin apart, in two rows beside the locus of the default illuminants. In logarithmic
// chroma, skin lies at the same distance from white under any light.
constexpr SkinToWhiteTable skin2whiteLUTDefault = [] {
  constexpr int kFirstX = 2560, kStepX = 64, kRowY[] = {4672, 4928}, kSkinOffsetX = 1264, kSkinOffsetY = 904;
  SkinToWhiteTable table = {};
  for (std::size_t i = 0; i < table.size(); ++i) {
    table[i].whiteX = kFirstX + i / 2 * kStepX;
    table[i].whiteY = kRowY[i % 2];
    table[i].skinX = table[i].whiteX + kSkinOffsetX;
    table[i].skinY = table[i].whiteY + kSkinOffsetY;
  }
  return table;
}();

}  // namespace

constinit const sTuningCurvePoint defaultCCMStrengthTuningTable = {4, {5, 10, 30, 100}, {313, 341, 392, 455}};

constinit const sSlaveCameraColorConfig slaveCameraColorConfigDefault = {
    .lumaMatrix = {4096, 0, 0, 930, 2759, 407, 0, 0, 4096},
    .chromaMatrix = {0, 4096, 0, 2402, 915, -3318, 3318, -5720, 2402},
    .offsetX = 117,
    .offsetY = 66,
    .scaleX = 16384,
    .scaleY = 65536,
    .ccmLuxClip = ccmLuxClipDefault,
    .ccmBases = kSlaveBases,
    .cctTable = kSlaveIlluminants,
    .projectionPoints = kSlavePolygons};

constinit const MatchingModel slaveCameraColorMatchingModelDefault = {
    .red = {7761, 56417, -317},
    .blue = {21081, -2348, 53785},
    .sensorCount = 2,
    .sensors = {{74049, 65536, 65536}, {74561, 65536, 65536}}};

void Tuning::Reset() {
  nodes = luxNodesDefault;
  for (WeightMap& map : weightMaps) map.fill(1);
  polygons = projPosDefault;
  daylightPolygons = dayProjPosDefault;
  snowLeftEdge = snowSceneProjPosXDefault;
  tint = {};
  cctTable = x2CCTLutDefault;
  cctCount = cctTable.size();

  tileLumaRange = awbTileStatsYTHDefault;
  pixelFilterMix = {1023, 0};
  trimFilterV = awbHistTrimFilterVDefault;
  trimFilterH = awbHistTrimFilterHDefault;
  trimScale = awbHistTrimScaleProfileDefault;
  residualWindow = awbRatioSpace2ndGainTHDefault;
  mixLightingX = awbMixLightingParam_xlocDefault;
  mixLightingCcm = awbMixLightingParam_ccmDefault;
  lowLightBlending = defaultLowLightWPBlendingTable;
  skinToWhite = skin2whiteLUTDefault;

  ccmBases = ccm2DCoefficientDefault;
  ccmStrength = defaultCCMStrengthTuningTable;
  ccmLuxClip = ccmLuxClipDefault;
  ccmDesaturation = {1023, 0, 128};
  skinDesaturationStrength = 0;
  flash = ledWhitePointProjectionConfigClassic;
  temporalCoherence = faces = spatialCcm = photometer = unlockWhitePoint = skinDesaturation = false;
}

}  // namespace awb
