#pragma once

#include "camfirm/filters/IC/CImageCaptureWrapper.h"

struct sConnectivity;

// What the rear and the front pair have in common: two cameras, wired as the board's connectivity records say.
class CImageCapturePair : public CImageCaptureWrapper {
 public:
  using CImageCaptureWrapper::CImageCaptureWrapper;

  void ChannelReset(std::uint64_t channel) override;  // Channels of other wrappers are ignored.

  // Replace a camera's driver by one for another unit. A unit that does not exist leaves the camera without one.
  virtual void SelectSifInterface(std::uint64_t index, std::uint32_t sensorInterface);
  virtual void SelectMIPIInterface(std::uint64_t index, std::uint32_t receiver);

 protected:
  void InstallDevices() override;
  virtual const char* CameraName(std::uint64_t index, const sConnectivity& connectivity) const = 0;

 private:
  void CameraInstall(std::uint64_t index);

  cameraInterface interfaces_[kCamerasMax];
};
