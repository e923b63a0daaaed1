#pragma once

#include <cstdint>

#include "camfirm/bases/ProjectorRecords.h"
#include "camfirm/drivers/Algorithm/3A/AWB/Colorimetry.h"
#include "camfirm/drivers/Algorithm/3A/AWB/TuningCurve.h"

// The model of one kind of flash, as one camera sees it.
struct sDualLEDsWhitePointProjectionConfig {
  enum ePolynomial { kLedX, kLedY, kAxisA, kAxisB, kCosine, kSine, kPolynomials };

  void Load(const sCIspCmdVorteChAWBFlashProjectionConfigSetEntry& entry);

  awb::Matrix rgbToXyz;
  awb::Matrix xyzToRgb;
  // k0 + k1 / x + k2 x + k3 / y + k4 y, for the CCM's elements (0,0), (0,1), (1,0), (1,2), (2,1) and (2,2).
  float ccmModels[6][5];
  float polynomials[kPolynomials][6];     // In the warm LED's share, from the highest power.
  awb::ThreePointCurve shareWeight;       // By the ambient light's share.
  awb::ThreePointCurve distanceWeight;    // By the squared distance between ambient and projected white.
  awb::ThreePointCurve distanceExponent;  // By the ambient light's share.
  awb::ThreePointCurve ratioCurve;        // Not used by the projection.
  std::uint8_t dualLed;                   // That share is also judged in the scene's dark and bright parts.
  std::uint8_t blendsCcm;
};
static_assert(sizeof(sDualLEDsWhitePointProjectionConfig) == 436);

extern const sDualLEDsWhitePointProjectionConfig ledWhitePointProjectionConfigClassic;

// Pulls the white point of a flash picture towards the colour of the flash.
//
// The LEDs' chromaticity, and an ellipse of tolerance round it, are functions of the share of the warm LED. The white
// point that was measured is projected onto that ellipse, and then mixed with its projection. The mix grows with the
// flash's share of the light, and shrinks with the distance between the two. Chromaticities are CIE 1931 x and y.
class CDualLEDsWhitePointProjector {
 public:
  // The mean, the lower quartile and the upper quartile over the scene.
  using LuxLevels = std::array<std::uint16_t, 3>;

  struct Result {
    awb::RelativeGains gains;       // For the mixed light.
    awb::RelativeGains flashGains;  // For the projected white.
    awb::Matrix ccm;
    float mix;
  };

  CDualLEDsWhitePointProjector();

  // `hostConfig` must outlive the projector. A type without a model keeps the model of the last call.
  void ParamInit(float strength, float ratio, eFlashLEDType type, const sPerModuleLEDCalibData& calibration,
                 const sDualLEDsWhitePointProjectionConfig& hostConfig);

  // `ambient` are the levels before the flash, and `lit` those with it.
  Result WhitePointProject(const LuxLevels& ambient, const LuxLevels& lit, awb::RelativeGains gains,
                           const awb::Matrix& ccm) const;

 private:
  awb::Point OntoEllipse(awb::Point white) const;
  float AmbientShare(const LuxLevels& ambient, const LuxLevels& lit) const;
  awb::RelativeGains GainsFor(awb::Point white, float luminance) const;
  awb::Matrix FlashCcm(awb::Point white) const;

  const sDualLEDsWhitePointProjectionConfig* config_;
  awb::Point led_;
  float axisA_ = 0;
  float axisB_ = 0;
  float cosine_ = 1;
  float sine_ = 0;
  float ratio_ = 0;
  float strength_ = 0;
};
