#pragma once

#include <cstdint>
#include <span>

#include "camfirm/ffw64_rtxc/ffw/Result.h"

class CImageCaptureTq6;
class CStrobeDriver;

// How the host lights the torch.
enum class eTorch : std::uint8_t {
  Level,        // 0 to 255
  Manual,       // the same, in the colour that white balance reports
  SingleLamps,  // a level in each byte
};

// The flash LEDs. The cameras of a pair share them, though each has a driver of its own.
//
// A flash has them from its request until they have cooled down. Whenever no flash has them, the torch burns that the
// host last asked for. The host puts it out, or stops the camera through which it was lit.
class FlashLamps {
 public:
  // An entry may be null until its camera exists.
  explicit FlashLamps(std::span<CImageCaptureTq6* const> cameras) : cameras_(cameras) {}
  FlashLamps(const FlashLamps&) = delete;
  FlashLamps& operator=(const FlashLamps&) = delete;

  bool AreFlashing() const;  // From a request until the main flash has fired.
  bool AreCooling() const;
  bool IsTorchLit() const { return lit_; }

  // Both return non-zero if the LEDs are not as they should be. A flash refuses a new torch, but not the end of one.
  int TorchLight(CImageCaptureTq6& camera, eTorch kind, std::uint32_t levels);
  int TorchPutOut(CImageCaptureTq6& camera);

  // Applies `setting` to the drivers of all cameras, since a limit protects the LEDs. A flash refuses it.
  template <typename Setting>
  int Limit(Setting setting) {
    if (AreFlashing()) return kFailed;
    for (CImageCaptureTq6* camera : cameras_)
      if (CStrobeDriver* led = camera ? DriverOf(*camera) : nullptr) setting(*led);
    return 0;
  }

  void TorchRenew();  // After another command has changed its light.
  void CameraStopped(CImageCaptureTq6& camera);
  int Update();  // To be called after each event that may begin or end a flash.

 private:
  static CStrobeDriver* DriverOf(const CImageCaptureTq6& camera);

  struct Torch {
    CImageCaptureTq6* camera = nullptr;  // Null without a torch.
    eTorch kind = eTorch::Level;
    std::uint32_t levels = 0;
  };

  const std::span<CImageCaptureTq6* const> cameras_;
  Torch torch_;                      // What the host last asked for.
  CImageCaptureTq6* lit_ = nullptr;  // The camera whose driver lights the torch now.
};
