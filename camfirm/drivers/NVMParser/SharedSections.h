#pragma once

#include "camfirm/bases/ImageSensorRecords.h"
#include "camfirm/drivers/NVMParser/BuildInfo.h"
#include "camfirm/drivers/NVMParser/CalRecords.h"

// The sections that are read outside the section parsers too: by the monolithic parsers, or by a sensor's driver.
namespace Nvm {

// The start of the colour and focus section and of its override.
struct ColorHead {
  U8 revision, marker;
  Ratio rgA, bgA, rgD50, bgD50;
};
void ColorRatiosDecode(Bytes section, std::uint16_t* bgA, std::uint16_t* bgD50, std::uint16_t* rgA,
                       std::uint16_t* rgD50);

// What follows the colour ratios, in the same order in both generations.
struct FocusValues {
  static constexpr std::size_t kFirstGeneration = 10, kSecondGeneration = 14;

  void ResonancesStoreIn(sOisCalData* ois) const;

  U16 infinityLimit, macroLimit, unused0;
  U16 infinityPeak, macroPeak, thirdPeak;
  U8 unused1[30];
  F16 xResFreq, xResQ, yResFreq, yResQ;
  F16 sag;  // µm
};

inline FocusValues FocusOf(Bytes firstGeneration) {
  return firstGeneration.As<FocusValues>(FocusValues::kFirstGeneration);
}
inline constexpr std::uint16_t kMiddleCode = 1024;  // of the actuators whose codes are stored signed

// The lens sags under gravity by twice the distance between its position without current and that of the actuator's own
// calibration. The first is the intercept of the least-squares line through the four charts' codes and positions. It is
// not a number if the record has no codes. The farthest chart's code is always the last one, but not its position.
float StereoSag(const sApsCalData& aps, int codeWithoutCurrent, int farthestPosition = 4);
bool IsSagUnmeasured(std::uint32_t project, const sApsCalData& aps);
// What then stands in for it: the stereo sag, or 0 without codes, for which the actuators' drivers take a typical sag.
float SagOfCharts(float stereoSag);
void SagDecode(const FocusValues& focus, std::uint32_t project, sApsCalData* aps);

struct ColorReCalHead {
  U8 revision, unused;
  Ratio rg, bg;  // under D50
};
// Where the two generations of colour re-calibration sections keep the exposure ratio.
enum AeRatioOffset : std::size_t { kAeRatioFirstGeneration = 6, kAeRatioSecondGeneration = 10 };
sDualColorReCalData ColorReCalDecode(Bytes section, AeRatioOffset aeRatio);

// The head of a lens-shading section. The table follows: four colour planes of a byte for each node, row by row.
struct ShadingHead {
  std::uint8_t Flags() const { return tag & 3; }
  std::uint8_t Revision() const { return tag >> 2 & 0x1F; }

  U8 tag, crc, columns, rows;
};
// The checksum covers the size of the grid, and this many bytes behind the head.
std::uint8_t ShadingCrc(Bytes section, std::size_t bytes);

// Focus-pixel defect correction: ten coefficients and four residual errors.
struct FpdcSection {
  static constexpr int kCoefficients = 10;

  std::uint8_t ExpectedCrc() const { return ComputeCRC8(Bytes::Of(values).Data(), sizeof values); }

  U8 revision, crc;
  F32 values[14];
};
// Fills the outputs that are given, with zeros if there is no section. Returns 1 unless all are given.
int FpdcDecode(Bytes section, std::uint32_t* revision, uCIspFPDCCoeff* coeffs, std::uint32_t* crcValid);

// The extrinsic section of revision 2.
struct SingleSetSection {
  U8 revision, unused;
  F24 translation[3], rotation[3];
  F24 chartDistance[4];               // of the charts at 400, 700, 1000 and 2000 mm
  F16 meanError[3], largestError[3];  // Euclidean, parallel and perpendicular
  F24 wideDEFLdt, teleDEFLdt;
  F32 wideEFL;
  F16 wideTemp;
  F32 teleEFL;
  F16 teleTemp, refTemp;
  F32 wideAPSEFL, teleAPSEFL, wideAPSOffset, teleAPSOffset;
};
static_assert(sizeof(SingleSetSection) == 80);
void SingleSetDecode(Bytes section, sExtBaseCalData* record);

// Extrinsic sections of the second generation. A revision is the offsets of its parts; 0 stands for none.
struct ExtrinsicLayout {
  static constexpr std::size_t kModel = 11;

  std::uint8_t poses[2];  // tele and wide, wide and super-wide
  std::uint8_t thermal;
  std::uint8_t refTemp;
  std::uint8_t bytes;
};
struct ExtrinsicThermal {
  F24 DEFLdt;  // mm per degree
  F32 tempCorrectedEFL;
  F16 tempCorrectedTemp;
};
inline constexpr ExtrinsicLayout kExtrinsicBothPairs = {.poses = {12, 30}, .thermal = 51, .refTemp = 60, .bytes = 62};
void CameraPairsDecode(Bytes section, const ExtrinsicLayout& layout, sExtBaseCalData* record);

// The coefficients of a distortion polynomial. Those of the three highest orders need double precision.
template <std::size_t kCount>
struct Coefficients {
  double operator[](std::size_t i) const { return i < std::size(low) ? double{low[i]} : high[i - std::size(low)]; }

  F32 low[kCount - 3];
  F64 high[3];
};

// What all distortion sections of the second generation start with.
struct PolynomialSection {
  static constexpr std::size_t kPixelSizeSince9 = 271;  // the offset of an F16 in µm; 0: not given

  U8 revision, unused[10];
  F32 efl;
  F24 radius, dis_oc_x, dis_oc_y, oc_X, oc_Y;
  Coefficients<8> base, dynamic, baseInverse, dynamicInverse;
  U8 baseOrder[8], dynamicOrder[8];
  F16 chartPflZEstimate[4], chartSensorTemp[4];
  F32 apsModelLinearM, apsModelLinearB, apsOpticalOffset, focusPFLChartMin, focusPFLChartMax;
};
static_assert(offsetof(PolynomialSection, baseOrder) == 206 && sizeof(PolynomialSection) == 258);

// Fills all of the polynomial layout but the pixel size. `model` is that of the module's extrinsic section.
void PolynomialDecode(Bytes section, std::uint8_t model, sDistortionCalData* record);
void PolynomialApsDecode(Bytes section, sApsCalData* aps);

// The sizes of a module's output window in pixels, for the distortion driver's two modes.
struct OutputWindows {
  void StoreIn(sDistortionCalData* record) const;

  std::uint16_t width[2], height4x3[2], heightWide[2];
};
inline constexpr OutputWindows kWideWindows = {{672, 1152}, {480, 864}, {360, 648}};

// Four charts were measured, and the record has five: the third also stands for the fourth.
inline constexpr int kChartOfEntry[] = {0, 1, 2, 2, 3};

std::int32_t ToQ8(float value);  // These truncate and saturate.
std::int32_t ToQ16(float value);
std::uint16_t WholeDegrees(float temperature);  // in two's complement

}  // namespace Nvm
