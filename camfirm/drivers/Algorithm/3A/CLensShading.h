#pragma once

#include <cstdint>

#include "camfirm/bases/LensShadingCommands.h"
#include "camfirm/bases/LensShadingParams.h"
#include "camfirm/bases/sLensShadingMeta.h"
#include "camfirm/common/misc/PixelFormats.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

// The calibration's gains of each colour, in the order in which the sensor delivers the colours.
struct sLSCoeffs {
  const std::uint16_t* channel[sLSCalibrationHead::kChannels];
};

// Turns a module's calibration into gain profiles for a part of the sensor. A generation's subclass lays them out for
// its hardware. Every calibration that is passed in must come from CalibrationKeep or FlashCalibrationKeep.
class CLensShading : public ffwAllocated {
 public:
  using Calibration = sCIspCmdVorteChLSCConfigure;
  using FlashCalibration = sCIspCmdVorteChFlashLSCConfigure;

  static constexpr std::uint16_t kFullStrength = 256;
  static constexpr float kAdaptiveHeadroom = 1.1f;  // What a normalised profile leaves free for adaptive shading.

  virtual ~CLensShading() = default;

  virtual void SetLSParamFullImage(const Calibration* calibration, bool normalise) = 0;
  virtual void GenerateLSParamFESCroppedImage(const Calibration* calibration, const sLSParamsCropped* crop,
                                              bool normalise) = 0;
  virtual void GenerateLSParamFESCroppedImage_flash(const FlashCalibration* flash, const sLSParamsCropped* crop,
                                                    bool normalise) = 0;
  virtual void GetLSParamsCroppedImage(const Calibration* calibration, const sLSParamsCropped* crop, bool,
                                       uLensShadingConfiguration* config) = 0;
  virtual void GetLSConfigsFromProfiles(sLensShadingMeta* record) = 0;
  virtual void GetLSParamsFromProfile(const sLensShadingProfile* profile, uLensShadingConfiguration* config) = 0;

  // Copy a record out of the host's memory and return the copy, which lasts until the next one is kept. For a record
  // with an unusable grid they return null and keep the old copy.
  const Calibration* CalibrationKeep(const Calibration* record);
  const FlashCalibration* FlashCalibrationKeep(const FlashCalibration* record);

  // `strength` blends from the colour ratios alone (0) to the whole correction (kFullStrength). With `normalise` the
  // largest gain becomes 1 / `factor`. With `half` a binned image gets every second column.
  void GenerateLSProfile(const Calibration* calibration, const sLSParamsCropped* crop, bool normalise, float factor,
                         std::uint16_t strength, bool half, sLensShadingProfile* out) const;

  // Divides the gains of each node by a normaliser. `normalisers` and `type` may be null.
  void NormalizeAdjustedProfile(sLensShadingProfile* profile, bool perNode, eLSNormSelect select,
                                bool globallyNormalised, std::uint16_t* normalisers, eLSCNormalizationType* type) const;

  // Leaves `out` alone for an unknown type.
  static void GetOrderedCoeffs(eFEFirstPixelType type, const Calibration* calibration, sLSCoeffs* out);

  void SetBaseProfile(const sLensShadingProfile* profile) { ProfileCopy(profile, &baseProfile_); }
  void GetBaseProfile(sLensShadingProfile* profile) const { ProfileCopy(&baseProfile_, profile); }
  void SetAdjustedProfile(const sLensShadingProfile* profile) { ProfileCopy(profile, &adjustedProfile_); }
  void GetAdjustedProfile(sLensShadingProfile* profile) const { ProfileCopy(&adjustedProfile_, profile); }

  void FlashLSCEnable(bool) {}

 protected:
  // The calibration on a grid that spans the front end's image.
  struct Resampled {
    bool current;  // It was made for the last crop.
    std::uint16_t stepX;
    std::uint16_t stepY;
    decltype(Calibration::data) data;
    decltype(FlashCalibration::data) flash;
  };

  std::uint16_t fullImageTable_[sLensShadingMeta::kTableBytes / 2] = {};
  std::uint16_t fullImageColumns_ = 0;
  std::uint16_t fullImageRows_ = 0;
  Resampled resampled_ = {};

 private:
  static void ProfileCopy(const sLensShadingProfile* from, sLensShadingProfile* to);

  Calibration calibration_ = {};
  FlashCalibration flashCalibration_ = {};
  sLensShadingProfile baseProfile_ = {};
  sLensShadingProfile adjustedProfile_ = {};
};
