// The lens distortion in the IMX303's module, and the driver's dumps. Early builds give a record of doubles, builds
// 0x4x one of floats, and later ones none.

#include <cstdio>
#include <cstring>

#include "camfirm/drivers/NVMParser/CalDumps.h"
#include "camfirm/drivers/SENSOR/IMX303/CImageSensorIMX303.h"
#include "camfirm/drivers/SENSOR/Legacy/LegacyModule.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace Legacy;

namespace {

using Map = CImageSensorIMX303::sNvmDataMap;
using enum Map::Type;

// kMainBlock is -1 so that one loop can run from the values common to the module through charts 0
// to 4.
constexpr int kCharts = 5, kPositions = 5, kMainBlock = -1;

using FloatChart = sDistortionCalData::FloatLayout::Chart;

// Brace initialisation refuses to narrow a value computed from a function's parameter, so the maps
// below need this explicit cast.
constexpr std::uint16_t U16(std::size_t value) { return static_cast<std::uint16_t>(value); }

// Both layouts start with the same eight values.
constexpr std::array<Map, 4> HeadMap(Map::Type type, std::size_t width, float focalLength) {
  // The record starts with its 32-bit version, so the values begin at byte 4. Index 3 lands at
  // byte 16 for floats and at byte 28 for doubles, which is not aligned for a double; Store
  // therefore copies bytes. The focal length and 2.8 are passed as offsets for the numbers read.
  // The rows end at source byte 1525, just before the coefficients.
  const auto at = [width](std::size_t index) { return U16(sizeof(std::uint32_t) + index * width); };
  return {{{1504, 4, at(0), type, 7, 24, 2},
           {1512, 4, at(2), type, 1, 30, 1, focalLength},
           {1516, 2, at(3), type, 1, 14, 1, 2.8f},
           {1518, 2, at(4), type, 1, 14, 4}}};
}

// Higher orders have more fraction bits. Only the approximations have the last.
constexpr Map kPolynomialMap[] = {{0, 4, 0, kDoubleAS, 8, 23},   {4, 4, 8, kDoubleAS, 7, 24},
                                  {8, 4, 16, kDoubleAS, 6, 25},  {12, 4, 24, kDoubleAS, 5, 26},
                                  {16, 4, 32, kDoubleAS, 2, 29}, {20, 6, 40, kDoubleAS, 1, 46, 2},
                                  {32, 4, 56, kDoubleAS, 7, 24}};

// The last two rows of a chart's map are the stabiliser's, which only the wide module has.
constexpr std::size_t kStabiliserRows = 2;

// The module groups its memory by field, not by chart: the same field of all five charts lies
// together, so each source address has its own stride. The focal lengths of chart 2, for example,
// start at 1674 + 40 = 1714. In the kDoubleAS rows whole and fraction bits come to one less than
// the size, while in the kDoubleQS rows they fill it.
constexpr std::array<Map, 7> DoubleChartMap(int c, float focalLength) {
  using Chart = sDistortionChartC3;
  return {{{U16(1654 + 4 * c), 2, offsetof(Chart, mag_oc_x), kDoubleAS, 1, 14, 2},
           {U16(1674 + 20 * c), 4, offsetof(Chart, focus_pfl), kDoubleAS, 1, 30, kPositions, focalLength},
           {U16(1774 + 10 * c), 2, offsetof(Chart, focus_dac), kDoubleQS, 16, 0, kPositions},
           {U16(1824 + 20 * c), 4, offsetof(Chart, focus_pfl_zestimate), kDoubleAS, 15, 16, kPositions},
           {U16(1924 + 10 * c), 2, offsetof(Chart, focus_sensor_temp), kDoubleQS, 8, 8, kPositions},
           {U16(2124 + 4 * c), 2, offsetof(Chart, wexol_h1), kDoubleQS, 16, 0, 2},
           {U16(2144 + 4 * c), 2, offsetof(Chart, wexol_b1), kDoubleQS, 16, 0, 2}}};
}

// The strides work as in DoubleChartMap, but from 1824 on the contents differ: two sets of 16-bit
// values replace the 32-bit estimates, and coil data starts at 1974, where the other layout keeps
// its approximations. The focus temperatures at 1924 are missing here because FloatTemperatureMap
// handles them.
constexpr std::array<Map, 10> FloatChartMap(int c) {
  using Chart = FloatChart;
  return {{{U16(1654 + 4 * c), 2, offsetof(Chart, mag_oc), kAS, 1, 14, 2},
           {U16(1674 + 20 * c), 4, offsetof(Chart, focus_pfl), kAS, 1, 30, kPositions, kWideFocalLength},
           {U16(1774 + 10 * c), 2, offsetof(Chart, focus_dac), kQS, 16, 0, kPositions},
           {U16(1824 + 10 * c), 2, offsetof(Chart, focus_aps_e), kQS, 16, 0, kPositions},
           {U16(1874 + 10 * c), 2, offsetof(Chart, focus_aps_w), kQS, 16, 0, kPositions},
           {U16(1974 + 10 * c), 2, offsetof(Chart, coil_resistance_e), kQS, 8, 8, kPositions},
           {U16(2024 + 10 * c), 2, offsetof(Chart, coil_resistance_w), kQS, 8, 8, kPositions},
           {U16(2074 + 10 * c), 2, offsetof(Chart, coil_temp), kQS, 8, 8, kPositions},
           {U16(2124 + 4 * c), 2, offsetof(Chart, wexol_h), kQS, 16, 0, 2},
           {U16(2144 + 4 * c), 2, offsetof(Chart, wexol_b), kQS, 16, 0, 2}}};
}

// Each position has two neighbouring bytes in different formats, which one row with a count cannot
// describe. Hence there is a map for each position. Chart 1, position 2 reads bytes 1938 and 1939
// and fills two floats side by side.
constexpr std::array<Map, 2> FloatTemperatureMap(int c, int position) {
  const std::size_t source = 1924 + 10 * c + 2 * position;
  const std::size_t destination = offsetof(FloatChart, focus_temp) + position * sizeof FloatChart::focus_temp[0];
  return {{{U16(source), 1, U16(destination), kQS, 8, 0},
           {U16(source + 1), 1, U16(destination + sizeof(float)), kAS, 5, 2, 1, -32}}};
}

// Stores one number, and returns its size.
std::size_t Store(const Map& row, std::uint64_t raw, std::uint8_t* destination) {
  // The copy goes byte by byte because destinations may be unaligned. The size returned is that of
  // the type stored, so passing a double instead of a float also changes how far the caller
  // advances.
  const auto put = [destination](auto value) { return std::memcpy(destination, &value, sizeof value), sizeof value; };
  switch (row.type) {
    case kUnsigned:
      return put(static_cast<float>(static_cast<std::uint32_t>(raw)));
    case kAS:
      return put(ConvertAS(raw, row.whole, row.fraction, row.scale, row.offset));
    case kQS:
      return put(ConvertQS(raw, row.whole, row.fraction, row.shift));
    case kUnsignedAS: {
      // Fraction codes 0 and 1 both mean no steps, and higher ones count from 1. With four whole
      // and four fraction bits, 0x39 gives 3 + 8/16 = 3.5, if scale and offset keep their
      // defaults.
      const auto steps = static_cast<float>(std::max<std::uint64_t>(LowBits(raw, row.fraction), 1) - 1);
      return put(static_cast<float>(LowBits(raw >> row.fraction, row.whole)) +
                 row.scale * (steps / static_cast<float>(std::uint64_t{1} << row.fraction)) + row.offset);
    }
    case kDoubleQS:
      return put(ConvertQS<double>(raw, row.whole, row.fraction, row.shift));
    case kDoubleAS:
      return put(ConvertAS<double>(raw, row.whole, row.fraction, row.scale, row.offset));
  }
  return 0;
}

// The buffer is taken as a reference to an array, so sizeof gives its real 32 bytes and not the
// size of a pointer. The result points into the caller's buffer, which must live as long as the
// prefix is used.
const char* PrefixMake(char (&prefix)[32], bool wide, int chart) {
  const char* module = wide ? "qzt" : "kzx";
  if (chart == kMainBlock)
    std::snprintf(prefix, sizeof prefix, "%s_dis_", module);
  else
    std::snprintf(prefix, sizeof prefix, "%s_dis_chart%d_", module, Nvm::kChartDistances[chart]);
  return prefix;
}

// Orders go up to 14 in steps of 2. From 0 that makes 8 values for each of the four polynomials,
// the 32 coefficients of the float layout; from 2 it makes the 7 of the double layout. The
// patterns must stay in the order of the record.
void PolynomialsPrint(Nvm::FieldPrinter& print, int firstOrder) {
  for (const char* pattern : {"base_inverse_order_%d", "dynamic_inverse_order_%d", "base_order_%d", "dynamic_order_%d"})
    print.Series(pattern, firstOrder, 14, 2);
}

}  // namespace

void CImageSensorIMX303::ParseDataByMap(void* record, std::span<const sNvmDataMap> map) const {
  const char* const kLogSource = model_.logSource;
  for (const sNvmDataMap& row : map) {
    // Sizes 1, 2, 4, 6 and 8 are accepted. A bad row is skipped, and the rest of the map is still
    // read.
    if (row.size == 0 || row.size > 8 || (row.size > 1 && row.size % 2 != 0)) {
      if (LogsErrors()) FFW_ERROR("%s: unsupported data type %d\n", __func__, row.size);
      continue;
    }
    auto* destination = static_cast<std::uint8_t*>(record) + row.destination;
    for (int i = 0; i < row.count; ++i) {
      std::uint64_t raw = 0;
      // The module stores the high byte first: 0x12 followed by 0x34 gives 0x1234.
      for (int byte = 0; byte < row.size; ++byte) raw = raw << 8 | Image()[row.source + i * row.size + byte];
      // Only two-byte numbers are sign-extended here; other sizes reach Store as raw bits. The
      // destination moves by the size written, not the size read, so a two-byte source stored as a
      // double advances it by 8.
      destination += Store(row, row.size == 2 ? SignExtend(raw, 16) : raw, destination);
    }
  }
}

void CImageSensorIMX303::DistortionCalDataLoadFromNVM() {
  // Project version 10 keeps the layout of doubles whatever its build number. For the other
  // versions, builds from 0x50 on leave the record untouched.
  const bool floats = Build() >= 0x40 && GetProjectVer() != 10;
  if (floats && Build() >= 0x50) return;
  // The version must be set before PostDistortionCaldataLoad, which uses it to choose the layout.
  // This holds for an unknown project too, where nothing is parsed but that step still runs.
  distortion_.version = floats ? sDistortionCalData::kFloatVersion : sDistortionCalData::kFirstChartVersion;
  const bool wide = GetProjectID() == kQZT;
  if (!wide && GetProjectID() != kKZX) return PostDistortionCaldataLoad();

  auto* record = reinterpret_cast<std::uint8_t*>(&distortion_);
  const float focalLength = wide ? kWideFocalLength : kTeleFocalLength;
  const auto chartParse = [&](std::uint8_t* chart, std::span<const Map> map) {
    // The stabiliser's rows must stay last in both chart maps, because the tele module drops them
    // by cutting the end off. The span may point into a temporary array that lives only until the
    // call ends, so it must not be kept.
    ParseDataByMap(chart, map.first(map.size() - (wide ? 0 : kStabiliserRows)));
  };
  if (floats) {
    // The 32 coefficients of four bytes fill 1526 to 1653, right up to the first chart field at
    // 1654.
    static constexpr Map kCoefficients[] = {
        {1526, 4, offsetof(sDistortionCalData, floats.baseInverse), kAS, 7, 24, 32}};
    ParseDataByMap(record, HeadMap(kAS, sizeof(float), focalLength));
    ParseDataByMap(record, kCoefficients);
    for (int c = 0; c < kCharts; ++c) {
      std::uint8_t* chart = record + offsetof(sDistortionCalData, floats.chart) + c * sizeof(FloatChart);
      chartParse(chart, FloatChartMap(c));
      for (int position = 0; position < kPositions; ++position) ParseDataByMap(chart, FloatTemperatureMap(c, position));
    }
  } else {
    ParseDataByMap(record, HeadMap(kDoubleAS, sizeof(double), focalLength));
    std::uint8_t* polynomial = record + offsetof(sDistortionCalData, charts.base_inverse);
    // Four polynomials of 32 bytes come first, then four approximations of 36 bytes, whose extra
    // four bytes hold one more value.
    for (const std::uint16_t source : {1526, 1558, 1590, 1622, 1974, 2010, 2046, 2082}) {
      const bool approximation = source >= 1974;
      auto map = std::to_array(kPolynomialMap);
      // The shared map counts from 0, so a copy of it is moved to the start of each polynomial.
      for (Map& row : map) row.source += source;
      // The negated flag counts as 1 for the first four and removes the last row, leaving 7
      // values; the approximations keep 8. The next line must advance by the same number of
      // doubles, or the following polynomials would land in the wrong fields.
      ParseDataByMap(polynomial, std::span(map).first(map.size() - !approximation));
      polynomial += (approximation ? 8 : 7) * sizeof(double);
    }
    for (int c = 0; c < kCharts; ++c)
      chartParse(record + offsetof(sDistortionCalData, charts.chart) + c * sizeof(sDistortionChartC3),
                 DoubleChartMap(c, focalLength));
  }
  PostDistortionCaldataLoad();
}

// The temperature of the calibration is that of the middle position on the middle chart.
void CImageSensorIMX303::PostDistortionCaldataLoad() {
  // Only one of the two layouts is filled, so the version decides which member to read. Index 2 is
  // the middle of 0 to 4.
  const double code = distortion_.version == sDistortionCalData::kFloatVersion
                          ? distortion_.floats.chart[2].focus_temp[2].sensor
                          : distortion_.charts.chart[2].focus_sensor_temp[2];
  distortion_.calSensorTemp = SensorDegrees(code);
  if (GetProjectID() != kQZT && GetProjectID() != kKZX) return;
  // For other projects the return above leaves the factor as it was.
  distortion_.projectFactor = GetProjectID() == kQZT ? 1.07f : 2.55f;
}

void CImageSensorIMX303::DebugCommand(int command) {
  constexpr int kPrintDistortion = 100;
  if (command == kPrintDistortion) ShowDistortionData();
  if (command == kPrintFocusLimits) FocusValuesPrint();
}

void CImageSensorIMX303::ShowDistortionData() const {
  if (GetProjectID() != kQZT && GetProjectID() != kKZX) return;
  outputter_(GetProjectID() == kQZT ? "\nQZT Distortion Data:\n" : "\nKZX Distortion Data:\n");
  // Starting at -1 prints the common block before the charts, without a chart heading.
  for (int chart = kMainBlock; chart < kCharts; ++chart) {
    if (chart != kMainBlock) outputter_("    Chart%d:\n", Nvm::kChartDistances[chart]);
    distortion_.version == sDistortionCalData::kFirstChartVersion ? DumpDistortionC3(chart) : DumpDistortionC4(chart);
  }
}

void CImageSensorIMX303::DumpDistortionC3(int chart) const {
  char prefix[32];
  Nvm::FieldPrinter print(outputter_, Nvm::Bytes::Of(distortion_), PrefixMake(prefix, GetProjectID() == kQZT, chart));
  if (chart == kMainBlock) {
    // Printing starts at order 2 because the double layout has no value for order 0.
    PolynomialsPrint(print.DistortionCentres(), 2);
    print.DistortionApproximations(16);
    return;
  }
  print.At(offsetof(sDistortionCalData, charts.chart) + chart * sizeof(sDistortionChartC3))
      .Fields({"mag_oc_x", "mag_oc_y"});
  // The printer walks through the record, so these patterns must follow the order of the chart's
  // fields.
  for (const char* pattern : {"focus%d_pfl", "focus%d_dac", "focus%d_pfl_zestimate", "focus%d_sensor_temp"})
    print.Series(pattern, 1, kPositions);
  if (GetProjectID() == kQZT) print.Fields({"wexol_h1", "wexol_h2", "wexol_b1", "wexol_b2"});
}

void CImageSensorIMX303::DumpDistortionC4(int chart) const {
  char prefix[32];
  Nvm::FieldPrinter print(outputter_, Nvm::Bytes::Of(distortion_), PrefixMake(prefix, GetProjectID() == kQZT, chart));
  // The printer has to be switched to floats before the first field is printed, since the values
  // in this layout are four bytes wide.
  print.Singles();
  if (chart == kMainBlock) return PolynomialsPrint(print.DistortionCentres(), 0);
  print.At(offsetof(sDistortionCalData, floats.chart) + chart * sizeof(FloatChart)).Fields({"mag_oc_x", "mag_oc_y"});
  for (const char* pattern : {"focus%d_pfl", "focus%d_dac", "focus%d_aps_e", "focus%d_aps_w"})
    print.Series(pattern, 1, kPositions);
  // Sensor and driver temperatures alternate in the record, as FloatTemperatureMap stores them, so
  // each series covers a single position.
  for (int position = 1; position <= kPositions; ++position)
    print.Series("focus%d_sensor_temp", position, position).Series("focus%d_driver_temp", position, position);
  for (const char* pattern : {"focus%d_coil_resistance_e", "focus%d_coil_resistance_w", "focus%d_coil_temp"})
    print.Series(pattern, 1, kPositions);
  // The stabiliser's values are printed only for the wide module, as only its charts are parsed
  // with those rows.
  if (GetProjectID() == kQZT) print.Fields({"wexol_h1", "wexol_h2", "wexol_b1", "wexol_b2"});
}

void CImageSensorIMX303::FocusValuesPrint() const {
  const Fields image = Image();
  // The tag comes from the legacy printer, so it must be called before the lines below.
  const char* tag = LegacyFocusLimitsPrint();
  outputter_("%s APS_sensor_infinity_temp[0x4CE,0x4CF]:                    %8.8f\n", tag, image.QS(0x4CE, 8, 8));
  outputter_("%s APS_sensor_macro_temp[0x4DA,0x4DB]:                       %8.8f\n", tag, image.QS(0x4DA, 8, 8));
  // Distances are signed and stored in quarters: a raw 400 prints as 100.
  outputter_("%s APS_macro_ChartDistance[0x54A,0x54B]:                     %8.8f\n", tag, image.Signed(0x54A) * 0.25);
  outputter_("%s APS_infinity_ChartDistance[0x54C,0x54D]:                  %8.8f\n", tag, image.Signed(0x54C) * 0.25);
  outputter_("\n");
}
