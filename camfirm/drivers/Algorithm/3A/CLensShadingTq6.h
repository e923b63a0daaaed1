#pragma once

#include "camfirm/drivers/Algorithm/3A/CLensShading.h"

// Lays gains out for the lens-shading block. Its table has two lines for each row of the grid, and each node takes a
// Bayer cell of them.
class CLensShadingTq6 : public CLensShading {
 public:
  // Builds the object's own table, for the whole sensor.
  void SetLSParamFullImage(const Calibration* calibration, bool normalise) override;

  // Resample a calibration onto a grid that spans the scaled image. They do nothing if that is the front end's image.
  void GenerateLSParamFESCroppedImage(const Calibration* calibration, const sLSParamsCropped* crop,
                                      bool normalise) override;
  void GenerateLSParamFESCroppedImage_flash(const FlashCalibration* flash, const sLSParamsCropped* crop,
                                            bool normalise) override;

  // Describes the crop within the object's own table.
  void GetLSParamsCroppedImage(const Calibration* calibration, const sLSParamsCropped* crop, bool,
                               uLensShadingConfiguration* config) override;
  // Builds the record's two tables and configurations from its two profiles.
  void GetLSConfigsFromProfiles(sLensShadingMeta* record) override;
  // Writes the table to the address that `config` already holds, which must have room for
  // sLensShadingMeta::kTableBytes.
  void GetLSParamsFromProfile(const sLensShadingProfile* profile, uLensShadingConfiguration* config) override;

 private:
  bool ResampledStepsSet(const sLSCalibrationHead& calibration, const sLSParamsCropped& crop);
  void PlaneResample(const sLSCalibrationHead& calibration, const sLSParamsCropped& crop, bool normalise,
                     const std::uint16_t* from, std::uint16_t* to, std::uint32_t columnsOut) const;
};
