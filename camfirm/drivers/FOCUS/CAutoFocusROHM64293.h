/*
 * Declares a focus driver that works without position feedback: logical positions and DAC codes
 * convert through openLoopWindow_, and the code last written, rawDac_, is what the logical
 * position is read back from. The calibration supplies a model for each way of facing, and the
 * blended members hold their mix for one gravity, so curves, stops and heights fit only the
 * gravity they were made for.
 */
#pragma once

#include "camfirm/bases/CAutoFocusDevice.h"
#include "camfirm/drivers/FOCUS/lens/ApsCalibration.h"
#include "camfirm/drivers/FOCUS/lens/Optics.h"

struct sCImageSensorInfo;
struct sCImageSensorModuleInfo;

// A 10-bit DAC with zero current at mid-scale, driven by command words. It has no sensor: the lens height comes from
// two open-loop models, measured facing up and facing down, which gravity blends.
class CAutoFocusROHM64293 final : public CAutoFocusDevice {
 public:
  static CAutoFocusDevice* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                      const sCImageSensorInfo* info, std::uint64_t channel);
  // Inside a destructor the call reaches this class's own Standby, so the bus must still exist
  // when the driver is deleted.
  ~CAutoFocusROHM64293() override { Standby(true); }

  using CAutoFocusDevice::Info;
  int Info() const override;
  std::uint32_t IDGet() const override { return 0x64293; }
  int Standby(bool on) override;
  int InfinityToStandby(std::uint32_t* delay) override;
  std::uint32_t InfinityToStandbyDelayGet() const override;
  int StandbyToInfinity(std::uint32_t* delay) override;
  std::uint32_t StandbyToInfinityDelayGet() const override { return InfinityToStandbyDelayGet(); }
  void SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                        bool towardsInfinity) const override;
  int FocusISRCEnableSet(bool on) override;  // The next command word carries it.

  int MoveToPosition(std::uint16_t position) override { return MoveToPosition(position, 0); }
  int MoveToPosition(std::uint16_t position, std::uint16_t) override;
  void NativeFocusLimitsSet(std::uint16_t min, std::uint16_t max) override;
  int UpdateZGravity(float gravityZ, bool) override;
  // Tells where the last code sent the lens on the logical scale, not where the lens is, as
  // nothing measures it.
  std::uint16_t GetLogicalOLPosFromCurrentDAC() override { return openLoopWindow_.PositionOf(rawDac_); }
  void GetOLTargetPosition(std::int16_t code, int* z, float) override;
  void APSMoveToPositionOL(int z, int* reached) override;
  void ApsSetRawActuatorValue(std::int16_t dac) override;
  void APSGetRawActuatorValue(std::int16_t* dac) override { *dac = rawDac_; }

  void APSCalibrationDataSet(const sApsCalData* data) override;
  void ApsGetRawSensorMeasurement(std::int16_t* west, std::int16_t* east, int* coilResistance, bool) override;
  void APSDeltaGetPosition(int* z, int, int, float, std::uint32_t how) override;
  void APSInternalDataGet(CAutoFocusApsMetaDataSample* sample) override { *sample = sample_; }

  // The factor brings the calibration's offset to the micrometres that ToZ takes. OpticalOffsetSet
  // writes the same field, so the later of the two calls wins.
  void APSGetFocusOffset() override { focusOffset_ = Focus::ToZ(cal_.apsOpticalOffset * 1000.0); }
  void OpticalOffsetSet(std::int32_t offset) override { focusOffset_ = offset; }
  // Three in 16.16 fixed point, that is 196608.
  std::uint32_t GetNominalEFL() const override { return 3 << 16; }
  std::uint32_t ApsGetEFL() override;
  void GetHyperFocalObjectDistance(int efl, float* blur, int* distance) override;
  int ApsGetDDF() override { return Focus::DistortionFactor(cal_, z_); }
  int APSGetOpticalFocusPosition(int z) override;
  int APSGetObjectDistance(int opticalPosition) override;
  int APSGetPositionFromObjectDistance(int inverseDistance) override;

 private:
  CAutoFocusROHM64293(const char* name, CObject* parent, CSMBusController* bus, const sCImageSensorModuleInfo& module);

  int WordWrite(unsigned word);
  int DacWrite(int dac);
  // Two low bits of zero complete the 10-bit code. The initial 0x60 gives 96 * 4 = 384, which is
  // below the mid-scale of 512, so parking there still takes current.
  int ParkDac() const { return referencePosition_ * 4; }
  // Bit 10 lies just above the ten bits of the DAC value, so both fit in one command word without
  // touching each other.
  unsigned ModeBits() const { return isrc_ ? 0x0400 : 0; }
  void StepTowards(int target);
  void CalculateSearchRange();
  void GetInterpolatedVCMGravity(float gravityZ);

  std::uint8_t project_ = 0;
  bool isrc_ = false;
  std::uint8_t referencePosition_ = 0x60;  // the eight high bits of the parking DAC value
  float resonanceHz_ = 80;
  std::int16_t rawDac_ = 0;  // what the chip has
  Focus::DacWindow openLoopWindow_;
  float gravity_ = 0;
  bool gravitySeen_ = false;

  sApsCalData cal_;
  Focus::OpenLoopModel faceUp_, faceDown_, blended_;
  Focus::Cubic current_ = {};           // blended, mA of µm
  float bottomStop_ = 0, topStop_ = 0;  // blended, µm
  std::int32_t halfSag_ = 0, focusOffset_ = 0;
  std::int32_t zMacroUp_ = 0, zInfDown_ = 0, zMacroUpPeak_ = 0, zInfDownPeak_ = 0;
  std::int32_t modelledStops_[2] = {};
  CAutoFocusApsMetaDataSample sample_;
};
