#pragma once

#include <cstdint>

#include "camfirm/bases/LensShadingCommands.h"
#include "camfirm/bases/LensShadingParams.h"
#include "camfirm/bases/sLensShadingMeta.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

// What lens shading needs to know of a frame. Gains are 8.8.
struct sLsConfigMeta {
  std::uint16_t analogGain = 256;
  std::uint16_t ispGain = 256;
  std::uint16_t sensorDigitalGain = 256;
  std::uint16_t lux = 1000;
  std::uint32_t brightness = 180;
  std::uint16_t cctValid = 1;  // 1 if the colour temperature holds for this frame
  std::uint8_t flash = 0;
  sBTRect geometry = {};
};

// Adapts a shading profile to the colour temperature (CCT) of the light.
//
// The fall-off of plane 2 depends on the light's spectrum. At each of four reference temperatures the dependence is a
// quartic in the distance from the image's centre. Plane 2 times each quartic gives four reference tables, and the two
// nearest to the current temperature are interpolated linearly.
class CAdaptiveLS : public ffwAllocated {
 public:
  static constexpr std::uint32_t kReferences = 4;
  static constexpr std::uint32_t kCoefficients = 4;  // from the fourth power down to the first; 2^59 is 1
  static constexpr std::uint32_t kDefaultCCT = 4000;

  virtual ~CAdaptiveLS() = default;

  // The operations of the second method, which CAdaptiveLS2 supplies and describes.
  virtual void getALS2state(sALS2state* state) const;
  virtual void SetCameraChannel(std::uint32_t, std::uint16_t, std::uint16_t, std::uint16_t, std::uint16_t,
                                std::uint16_t, std::uint16_t) {}
  virtual int prepareThumbnailGainMaps(std::uint16_t, std::uint16_t, std::uint16_t, std::uint16_t, std::uint8_t,
                                       std::uint8_t, std::uint32_t, std::uint32_t) {
    return 0;
  }
  virtual void ApplyALS2(std::uint32_t, std::uint32_t, std::int16_t, sLensShadingProfile*, const float*, const float*,
                         const std::uint8_t*, const std::uint8_t*, bool, bool) {}
  virtual void ApplyALS2BaseProfile(std::int16_t, sLensShadingProfile*, bool, bool, bool) {}
  virtual void ProfileSet(const sCIspCmdChAls2ProfileSet*) {}
  virtual void getInvThumbMap() {}
  virtual void ALSFastmodeEnable(bool on);

  void SetParamsFullImage(std::uint32_t width, std::uint32_t height);
  void SetParamsCroppedImage(const sLSParamsCropped* crop, const sLensShadingProfile* profile);

  // Rewrites plane 2 of a profile that is not adapted yet. Does nothing while adaptation is disabled.
  void UpdateALS(std::uint32_t cct, sLensShadingProfile* profile);
  // Moves `cct` towards the given temperature. Returns 1 if it was updated, else 0.
  int UpdateT(const sLsConfigMeta* frame, std::uint32_t* cct);

  void SetEnable(bool on, eCIspALSMethod method);
  void GetEnable(bool* on, eCIspALSMethod* method) const;
  bool IsEnabled() const { return enabled_; }
  eCIspALSMethod Method() const { return method_; }
  void SetALSCOperationMode(eALSCOpMode mode) { operationMode_ = mode; }
  void SetCCTFilter(eALSCCCTFilter filter) { cctFilter_ = filter; }
  void SetCCTDeltaThres(std::uint32_t kelvin) { cctThreshold_ = kelvin; }
  void SetCCTConvSpeed(std::uint32_t numerator, std::uint32_t denominator);
  void SetCCTLimits(std::uint32_t low, std::uint32_t high);  // Either one being 0 removes both.
  void SetALSManualCCT(std::uint32_t valid, std::uint32_t cct);
  void SuspendALSUpdates(bool suspend);
  void EnableHalfALSC(bool on);  // A test pattern: only the left half of the image is adapted.
  void SetCCTTableForALS(std::uint32_t count, const std::uint32_t* ccts);

  // Both ignore an index that does not exist. All tables share one count, which is limited to kCoefficients.
  void SetALSPolynomialTable(std::uint8_t index, std::uint8_t count, std::uint32_t cct,
                             const std::int64_t* coefficients);
  void GetALSPolynomialTable(std::uint8_t index, std::uint8_t* count, std::uint32_t* cct,
                             std::int64_t* coefficients) const;

 protected:
  bool enabled_ = false;
  bool suspended_ = false;
  bool halfALSC_ = false;
  bool fastMode_ = false;

 private:
  static constexpr std::uint32_t kSpeedScale = 255;
  using Profile = sLensShadingProfile;
  using uBTColorEntry16 = std::uint16_t;

  struct Grid {
    std::uint32_t originX, originY, rows, columns, stepX, stepY;
    bool operator==(const Grid&) const = default;
  };

  void GridTake(const Profile& profile);
  void GenerateDistanceMap();
  void GenerateReferenceALSCTables(const Profile& profile);
  void UseAllCCTsForALSC(Profile& profile) const;
  void UseSpecifiedCCTsForALSC(Profile& profile) const;
  void ReferencesBlend(std::uint32_t lower, std::uint32_t upper, Profile& profile) const;
  std::uint32_t TargetCCT(std::uint32_t lux) const;

  eCIspALSMethod method_ = ALS_METHOD_DEFAULT;
  eALSCOpMode operationMode_ = ALSC_MODE_DEFAULT;
  eALSCCCTFilter cctFilter_ = ALSC_CCT_FILTER_NONE;
  std::uint32_t cctThreshold_ = 0;
  std::uint32_t speed_ = kSpeedScale;
  std::uint32_t cctLow_ = 0;
  std::uint32_t cctHigh_ = 0;
  bool forceUpdate_ = false;
  bool previousValid_ = false;
  std::uint32_t currentCCT_ = kDefaultCCT;
  bool givenValid_ = false;
  std::uint32_t givenCCT_ = kDefaultCCT;

  std::uint32_t halfWidth_ = 0;
  std::uint32_t halfHeight_ = 0;
  Grid grid_ = {};
  std::uint32_t referenceCCT_[kReferences] = {2000, 4000, 6000, 8000};
  std::uint8_t coefficientCount_ = kCoefficients;
  std::int64_t coefficients_[kReferences][kCoefficients] = {
      {930359, -13792700416, 4221446876930, 0},
      {},
      {-28745728, 22309400049, -4466321063936, 0},
      {-32765952, 30741199239, -6537030342656, 0},
  };
  uBTColorEntry16 references_[kReferences][Profile::kRowsMax][Profile::kColumnsMax] = {};
  std::int32_t distance_[Profile::kRowsMax][Profile::kColumnsMax] = {};
};
