#pragma once

#include "camfirm/drivers/Algorithm/3A/CLTMDrv.h"

// Translates a frame's metadata for CLTMCoreLTM51, decides how strongly its result is filtered, and completes the
// record.
class CLTMDrvLTM51 : public CLTMDrv {
 public:
  CLTMDrvLTM51(const char* name, CObject* parent);

  // The gain that the frame needs on top of the sensor's exposure: how far the scene's range exceeds the image's.
  static float computeExposureRatio(const sMetaData* meta);
  // The host's exposure compensation, as a factor. Tones are mapped for the scene without it, and then made as much
  // brighter or darker as the host asks for.
  static float ExposureBias(const sMetaData& meta);

  void InitParamsSet(std::uint16_t width, std::uint16_t height, eLTMMode mode) override;
  int ResetParams(std::uint16_t width, std::uint16_t height) override;
  void Reset() override;
  // Returns kFailed and marks the record as not valid without a shading record or thumbnails, or if the core has no
  // result.
  int Process(const sMetaData& meta, const sLTMStatistics& statistics, const sLensShadingMeta* shading,
              sLTMMetaDataBuffer& out) override;
  int setFOVCoordinates(const float corners[4][2]) override;

 private:
  struct FrameState {
    bool mainFlash[2] = {};  // of the last frame, and of the one before it
    std::uint32_t baseLevel = 1;
    float adaptationFactor = 1;
    float sceneFactor = 1;
    bool fromHost = false;  // The last frame was, and its curves suit no other scene.
  };

  void LevelsTake(const sMetaData& meta);
  std::uint16_t TemporalStrength(const sMetaData& meta) const;
  void ExposureTake(const sMetaData& meta);
  void ColourTake(const sMetaData& meta);
  void RecordComplete(const sMetaData& meta, sLTMMetaData& out) const;

  FrameState state_;
  sImageMetaData image_ = {};
};
