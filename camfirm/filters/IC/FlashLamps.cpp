#include "camfirm/filters/IC/FlashLamps.h"

#include <algorithm>
#include <utility>

#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"

CStrobeDriver* FlashLamps::DriverOf(const CImageCaptureTq6& camera) { return camera.Lamps(); }

bool FlashLamps::AreFlashing() const {
  return std::ranges::any_of(cameras_, [](auto* camera) { return camera && camera->Lamps() && camera->IsFlashing(); });
}

bool FlashLamps::AreCooling() const {
  return std::ranges::any_of(cameras_, [](auto* camera) { return camera && camera->Lamps() && camera->IsCooling(); });
}

int FlashLamps::TorchLight(CImageCaptureTq6& camera, eTorch kind, std::uint32_t levels) {
  if (levels == 0) return TorchPutOut(camera);
  if (AreFlashing()) return kFailed;
  torch_ = {&camera, kind, levels};
  if (lit_ == &camera) lit_ = nullptr;  // The new torch replaces the old one without a gap.
  return Update();
}

// A light that nobody knows of, since a chip has missed its last command, is put out, too.
int FlashLamps::TorchPutOut(CImageCaptureTq6& camera) {
  torch_ = {};
  return lit_ || AreFlashing() ? Update() : camera.TorchPutOut();
}

void FlashLamps::TorchRenew() {
  lit_ = nullptr;
  Update();
}

void FlashLamps::CameraStopped(CImageCaptureTq6& camera) {
  if (torch_.camera == &camera) torch_ = {};
  Update();
  if (!lit_ && !AreFlashing()) camera.Lamps()->PowerOff();
}

int FlashLamps::Update() {
  CImageCaptureTq6* const due = AreFlashing() || AreCooling() ? nullptr : torch_.camera;
  if (lit_ == due) return 0;
  const int result = lit_ ? lit_->TorchPutOut() : 0;
  lit_ = due;
  if (!due) return result;
  // The drivers share the chips. One that still took them to be on after its flash would switch them off when its
  // camera is torn down, and they may have no supply by then.
  for (CImageCaptureTq6* camera : cameras_)
    if (CStrobeDriver* led = camera && camera != due ? DriverOf(*camera) : nullptr) led->PowerOff();
  return due->TorchLight(torch_.kind, torch_.levels);
}
