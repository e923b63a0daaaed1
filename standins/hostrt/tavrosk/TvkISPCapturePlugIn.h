#pragma once

#include <memory>

#include "standins/hostrt/tavrosk/TvkVexpaCaptureDevice.h"

// The way to the cameras.
class TvkISPCapturePlugIn {
 public:
  static std::shared_ptr<TvkISPCapturePlugIn> create();  // null if the host has none
  static std::shared_ptr<TvkISPCapturePlugIn> defaultPlugIn();

  std::shared_ptr<TvkVexpaCaptureDevice> device(hostrt::Error* error) const;
};
