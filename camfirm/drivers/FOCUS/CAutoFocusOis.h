#pragma once

#include "camfirm/bases/COisDevice.h"
#include "camfirm/drivers/FOCUS/lens/LensMath.h"
#include "camfirm/drivers/FOCUS/lens/RegisterPort.h"
#include "camfirm/drivers/NVMParser/CalRecords.h"

struct sCImageSensorInfo;

namespace Focus {

class Dump;

template <typename T>
struct Pair {
  T x = 0, y = 0;

  bool operator==(const Pair&) const = default;
};

// Takes two values along oblique axes to X and Y, or back.
struct Matrix {
  // The axes lie at these angles from X, and a step along each has this length.
  static Matrix OfAxes(const float (&radians)[2], double first, double second);

  Pair<double> operator()(double a, double b) const { return {xx * a + xy * b, yx * a + yy * b}; }
  Matrix Inverse() const;  // all zeros if there is none

  float xx = 0, xy = 0;
  float yx = 0, yy = 0;
};

// The stabiliser's travel in the positive and negative directions.
struct HardStops {
  HardStops Capped(std::int32_t reach) const;
  HardStops Narrowed(std::int32_t margin) const;
  void Report(int* maxX, int* minX, int* maxY, int* minY) const;

  std::int32_t px = 25600, nx = -25600, py = 25600, ny = -25600;
};

}  // namespace Focus

// What the chips AD5840 to AD5844 share: a focus coil that is driven both ways from mid-scale, where the lens rests,
// and two coils that shift the lens for stabilisation (OIS), each sensed by a hall sensor.
//
// The drivers have no lock and no task. The sensor frame must not be decoded while a triggered read of it is under way.
class CAutoFocusOis : public COisDevice {
 public:
  int Standby(bool on) override;
  int FocusEnable(bool enable, std::uint16_t parkDac) override;
  using COisDevice::MoveToPosition;
  int MoveToPosition(std::uint16_t position) override;
  int UpdateZGravity(float gravityZ, bool apply) override;
  std::uint32_t SettlingTimeGet() const override { return 30'000; }
  int InfinityToStandby(std::uint32_t* delay) override;
  std::uint32_t InfinityToStandbyDelayGet() const override { return kParkStepNs; }
  int StandbyToInfinity(std::uint32_t* delay) override;
  std::uint32_t StandbyToInfinityDelayGet() const override { return kParkStepNs; }
  void SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                        bool towardsInfinity) const override;

  void OisStandby() override;
  void OisTemperatureGet(std::uint16_t* temperature) override;
  void OisCalibrationDataGet(sOisCalData* data) override { *data = oisCal_; }
  void WexolBoostEnable(bool enable) override { boost_ = enable; }
  void GetNeutralOisPosition(float* x, float* y) override;
  void OisMoveToPosition(int x, int y, int* achievedX, int* achievedY) override;
  void OisPositionConstrained(int&, int&) override {}
  void OisGetLastDriveValue(int* x, int* y) override;
  void OisGetRawActuatorValue(std::int16_t* x, std::int16_t* y) override;
  void OisSetRawActuatorValue(std::int16_t x, std::int16_t y) override;
  bool OisGetActuatorIsSaturated() override;
  std::uint16_t OisGetMeanWexolCurrent() override;

 protected:
  using Codes = Focus::Pair<std::int16_t>;

  static constexpr std::uint32_t kParkStepNs = 33'333'000;
  static constexpr int kMaxCode = 1023;
  static constexpr std::uint16_t kCodeMask = 0x7FF;
  static constexpr int kPwmShift = 11;
  static constexpr std::uint8_t kSwappedAxes = 0x04;  // of the calibration's flags
  enum eRegister : std::uint8_t {
    REG_ID = 0x00,
    REG_REVISION = 0x01,
    REG_CONTROL = 0x02,
    REG_START = 0x03,
    REG_OIS_X = 0x04,
    REG_OIS_Y = 0x05,
    REG_FOCUS = 0x06,
  };

  struct Model {
    std::uint16_t midScale;      // DAC
    std::int16_t unboostedCode;  // the stabiliser's greatest without boost
  };

  CAutoFocusOis(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address, Model model);

  static std::int16_t LimitedCode(std::int64_t code) { return Clamp<std::int64_t>(code, -kMaxCode, kMaxCode); }
  static std::uint16_t DriveWord(int code, unsigned pwmMode) { return (code & kCodeMask) | pwmMode << kPwmShift; }

  Focus::RegisterPort Port() const { return {bus_, Address()}; }
  Focus::DacWindow FullWindow() const { return {minDac_, maxDac_}; }
  void InitResultLog(int result, const char* source) const;
  void WindowsPrint(const Focus::Dump& dump, float micrometresPerCode) const;
  void OisPrint(const Focus::Dump& dump, float hallUnit) const;

  // Focus.
  virtual int FocusWrite(std::uint16_t dac) = 0;
  virtual bool GravityIsStale() { return false; }  // apply a gravity value even if it has not changed
  virtual bool FollowsGravity() const { return true; }
  virtual void GravityChanged() {}
  void TargetSet(std::uint16_t dac, std::uint16_t position);  // limits it and makes it current, without a write

  // The stabiliser.
  virtual bool OisIsSupported() const { return revision_ != 0; }
  void OisPresetLoad();
  void DriveMatrixSet();
  void NeutralOisPositionDerive();
  std::uint16_t HallTrim() const { return oisCal_.hallOffsetTrim[1] << 8 | (oisCal_.hallOffsetTrim[0] & 0xFF); }
  Focus::Matrix HallMatrix() const;  // for gains in 16.16
  Focus::HardStops CalibratedStops() const;
  Focus::HardStops VideoStops() const;
  int OisStreamQueue(Codes codes) const;
  void OisCurrentTrack();
  void OisAchievedReport(int* x, int* y);
  void OisPowerDown();
  static void OisPositionReport(Focus::Pair<double> position, int* x, int* y);
  // Switches off each bias whose bits are given.
  int BiasesClear(std::uint16_t keep) const;

  // The sensor frame packs two signed 12-bit readings into three bytes.
  Codes HallReadings() const { return Unpack(kHallAt); }
  void ApsReadingsReport(std::int16_t* west, std::int16_t* east) const;  // only if both are given
  void ApsReadingsStore(std::int16_t west, std::int16_t east);
  unsigned FrameTemperature(std::size_t at) const { return (frame_[at] & 0x0F) << 8 | frame_[at + 1]; }
  void FrameReadTrigger(std::size_t length);

  const Model model_;
  std::uint16_t revision_ = 0;
  std::uint8_t frame_[14] = {};

  bool focusEnabled_ = true;
  std::uint16_t parkDac_;
  std::uint16_t targetDac_;  // before any limit
  Focus::DacWindow limitedWindow_, gravityWindow_;
  float gravity_ = -1;

  sOisCalData oisCal_;
  std::int16_t micronsToBScaled_[2] = {};
  Focus::Matrix drive_, driveInverse_;  // from the codes to the position, and back
  Focus::HardStops rawStops_, limitedStops_;
  Focus::Pair<float> neutralOis_;  // µm
  std::uint16_t oisPwm_ = 2;
  bool boost_ = false;
  int driveSumLimit_ = 2 * kMaxCode;
  Codes oisCodes_;

 private:
  static constexpr std::size_t kHallAt = 0, kApsAt = 3;

  Codes Unpack(std::size_t at) const;
  int OisCodeLimit() const { return boost_ ? kMaxCode : model_.unboostedCode; }

  Focus::Pair<int> oisAchieved_;
  Codes oisCurrent_;  // follows eight times each code's magnitude
};
