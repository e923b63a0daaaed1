#pragma once

#include "camfirm/filters/IC/CImageCapturePair.h"

class CDistDrv;
class CImageSensor;

// The rear pair: the wide and the tele camera.
// UNBUILT: synchronisation of the pair, matching of exposure and focus, and the distortion driver.
class CImageCaptureTq11DualPrime : public CImageCapturePair {
 public:
  using CImageCapturePair::CImageCapturePair;

  void GetSensorHandles(CImageSensor** first, CImageSensor** second) const;  // Either may be null.
  CDistDrv* DistortionDriverGet() const { return distortion_; }

 protected:
  const char* CameraName(std::uint64_t index, const sConnectivity& connectivity) const override;

 private:
  CDistDrv* distortion_ = nullptr;
};
