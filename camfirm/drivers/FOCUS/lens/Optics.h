#pragma once

#include <cstddef>
#include <cstdint>

struct sApsCalData;

// The thin-lens equation in the actuators' units. Focal lengths and image distances are mm in 16.16 fixed point, object
// distances cm in 24.8, and a focus offset is the image distance at Z = 0, in the unit of Z.
namespace Focus {

inline constexpr std::uint32_t kEfl4_0mm = 262144, kEfl6_0mm = 393216, kEfl6_6mm = 432537;

// What a module is assumed to have without a calibration. `blur` is the circle of confusion times the f-number, in mm.
struct NominalLens {
  std::uint32_t efl;
  float blur;
};
inline constexpr NominalLens kWideLens = {kEfl4_0mm, 0.00244f * 1.8f};
inline constexpr NominalLens kTeleLens = {kEfl6_0mm, 0.002f * 2.4f};
inline constexpr NominalLens kLongTeleLens = {kEfl6_6mm, 0.002f * 2.8f};
NominalLens NominalLensOf(std::uint8_t cameraModule);

// `coefficient` is in µm per degree.
std::uint32_t EflAtTemperature(std::int32_t efl, float degreesAboveReference, float coefficient);
// Either output may be null.
void HyperFocalDistance(int efl, float lensBlur, float* blur, int* distance);

// The reciprocal of the object distance, in double and in single precision.
double Vergence(std::uint32_t efl, int imageDistance);
float VergenceSingle(std::uint32_t efl, int imageDistance);
int ObjectDistance(double vergence);             // keeps away from the pole at infinity, but for the pole itself
int ObjectDistanceNearLimited(double vergence);  // reports no magnitude below 3.9 cm

int OpticalPosition(int z, int focusOffset);
int ZOfImageDistance(int imageDistance, int focusOffset);
int ZOfInverseDistance(int inverseDistance, std::uint32_t efl, int focusOffset);

// These three work in mm, but for the focal length that the first returns.
std::int32_t EflOfConjugates(float imageDistance, float objectDistance);
double ImageDistance(std::int32_t efl, float objectDistance);
double MacroExtension(std::uint32_t efl, float objectDistance);  // from the infinity position

// The mean over the first charts of the calibration. Blank charts give 0.
int FocusOffsetOfCharts(const sApsCalData& calibration, std::int32_t efl, std::size_t charts);

// The dynamic distortion factor by the calibration's line.
int DistortionFactor(const sApsCalData& calibration, int z);
// The same for the early builds. Later ones follow the last optical focus position.
int DistortionFactorByBuild(const sApsCalData& calibration, int z, int opticalPosition);

// A focus offset from the module's calibration, and what the system's own calibration makes of it.
struct FocusOffset {
  // A value from the system shifts Z. Otherwise a small value is a correction and a large one a replacement.
  void Recalibrate(int value, bool fromSystem);

  std::int32_t offset = 0;
  std::int32_t fromNvm = 0;
  std::int32_t correction = 0;
  std::int32_t zOffset = 0;
  bool recalibrated = false;
};

// What is taken off the position sensor's reading, in its own unit.
struct SensorOffsets {
  // In µm, with `added` µm on top. Outputs that are null are skipped.
  void Report(float micrometresPerUnit, float added, float* withOffset, float* estimateOnly, float* relative) const;

  float endStop = 0;     // by the last recalibration
  float sysConfig = 0;   // by the system's own
  float estimate = 0;    // by the lens control's running estimator (OE)
  float bottomStop = 0;  // by a visit to the bottom end stop (BESC)

  // The point of the last recalibration.
  std::int16_t west = 0, east = 0;
  float temperature = 0;
  bool recalibrated = false;
};

}  // namespace Focus
