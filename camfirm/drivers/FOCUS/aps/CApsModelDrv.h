#pragma once

#include <memory>

#include "camfirm/bases/LensApsMode.h"
#include "camfirm/drivers/FOCUS/aps/CApsIDOLModel.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

struct sApsCalData;

// A controller's version, as a module's calibration stores it.
enum eAbsolutePositionSystemController : std::uint32_t { APS_CONTROLLER_NONE = 23 };

// The lens driver's access to the position controllers. It creates the up to three that a calibration names, and steps
// the selected one. Without a selection, the operations on it log an error and do nothing.
class CApsModelDrv : public CObject {
 public:
  CApsModelDrv(const char* name, CObject* parent) : CObject(name, parent) {}

  using CObject::Info;
  int Info() const override;

  void SetMode(eLCAbsolutePositionSystemMode mode);         // Switching off resets the selected controller.
  void SetCalibrationData(const sApsCalData* calibration);  // replaces the controllers; null is ignored

  // These give null for a version that does not exist.
  std::unique_ptr<CApsController> CreateController(eAbsolutePositionSystemController version) const;
  std::unique_ptr<CApsIDOLModel> CreateVeModel(eAbsolutePositionSystemController version) const;

  // Selects the controller in the version's slot; none if that is empty.
  void SelectController(eAbsolutePositionSystemController version);
  eAbsolutePositionSystemController SelectedControllerVer() const { return selectedVersion_; }
  bool QueryFFWDEnabled() const { return feedForwardEnabled_; }
  bool QueryUseWithInnerLoop() const { return useWithInnerLoop_; }
  void QueryInnerLoopParam(sInnerLoopParams* out) const;

  void ResetController();
  void InitController(float position);
  void SetControlArch(APSControlArchTypes architecture);
  void SetGravity(float g);

  // One control period. The results are truncated; `feedForward` may be null.
  void Step(int reference, int measured, int* command, int* feedForward);
  float StepIDOL(int target);  // the open loop's command; 0 without one

  void SetTemperature(float celsius);  // Changes below 5 degrees are ignored.
  // Adapts the plant model to a new lens target in µm and to the last temperature. Returns the inner loop's gain.
  float ModifyControllerForTemperture(float target);

 private:
  enum Slot { kClosedLoop, kInnerLoop, kOpenLoop, kSlots };
  static constexpr float kNever = -200;

  static Slot SlotOf(eAbsolutePositionSystemController version);
  CApsController* Replace(Slot slot, std::int32_t version);
  CApsController* Selected(const char* operation) const;

  const sApsCalData* calibration_ = nullptr;
  std::unique_ptr<CApsController> slots_[kSlots];
  CApsController* selected_ = nullptr;
  eAbsolutePositionSystemController selectedVersion_ = APS_CONTROLLER_NONE;
  std::unique_ptr<CApsIDOLModel> model_;
  sInnerLoopParams innerLoop_;
  APSControlArchTypes architecture_ = APS_ARCH_OBSERVER;
  bool useWithInnerLoop_ = false;
  bool feedForwardEnabled_ = false;
  bool idolEnabled_ = false;
  float temperature_ = kNever, appliedTemperature_ = kNever;
  float appliedTarget_ = kNever;
};
