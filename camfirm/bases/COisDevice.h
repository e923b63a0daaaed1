/*
 * Sets out the calls through which an image-stabilising actuator is calibrated, read and driven in
 * x and y. Standby, calibration, position reading and driving are mostly pure virtual, so a chip's
 * driver has to supply them. The optional calls have defaults that touch no hardware. Status, read
 * count and the completion semaphore are kept here for the driver to use, and callers reach them
 * through plain accessors.
 */
#pragma once

#include <cstdint>

#include "camfirm/bases/CAutoFocusDevice.h"

struct COisMetaDataSample;
struct sOisCalData;

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

// The base of focus actuators that also stabilise the image. Positions are µm in 8.8 fixed point.
class COisDevice : public CAutoFocusDevice {
 public:
  static constexpr std::uint32_t kNoOisController = 26;

  // The id is cut to its low 16 bits for the base class, so 0x10005 arrives as 5.
  COisDevice(const char* name, CObject* parent, CSMBusController* controller, std::uint64_t id)
      : CAutoFocusDevice(name, parent, controller, static_cast<std::uint16_t>(id)) {}

  virtual std::uint32_t OisControllerGet() const { return kNoOisController; }
  virtual std::uint32_t OisInnerLoopControllerGet() const { return kNoOisController; }
  virtual void OisStandby() = 0;
  virtual void OisTemperatureGet(std::uint16_t* temperature) = 0;
  virtual void OisCalibrationDataGet(sOisCalData* data) = 0;
  virtual void OisCalibrationDataSet(const sOisCalData* data) = 0;
  virtual void WexolBoostEnable(bool enable) {}

  // Sensing the position. With `read` the chip is asked first. A triggered read signals the semaphore when it is done.
  void OisCompletionSignalSet(SemaphoreId semaphore) { oisCompletion_ = semaphore; }
  virtual void OisTriggerPositionRead() = 0;
  virtual void OisGetPosition(int* x, int* y, bool read) = 0;
  virtual void OisGetRawSensorMeasurement(std::int16_t* x, std::int16_t* y, bool read, std::int16_t* apsWest,
                                          std::int16_t* apsEast) = 0;
  // This default and the next three leave their outputs untouched, so a caller should set the
  // variables beforehand.
  virtual void OisGetLastPositionWoFudge(int* x, int* y) {}
  virtual void OisGetPositionWoFudge(int x, int y, int* plainX, int* plainY) {}
  virtual void GetNeutralOisPosition(float* x, float* y) {}
  virtual void OisInternalDataGet(COisMetaDataSample* sample) {}
  std::int16_t OisStatusGet() const { return oisStatus_; }
  std::uint32_t OisReadCountGet() const { return oisReadCount_; }

  // Driving.
  virtual void OisMoveToPosition(int x, int y, int* achievedX, int* achievedY) = 0;
  virtual void OisPositionConstrained(int& x, int& y) = 0;
  virtual void OisHardStopsGet(int* maxX, int* minX, int* maxY, int* minY, bool contact, std::uint8_t select) = 0;
  virtual void OisGetLastDriveValue(int* x, int* y) = 0;
  virtual void OisGetRawActuatorValue(std::int16_t* x, std::int16_t* y) = 0;
  virtual void OisSetRawActuatorValue(std::int16_t x, std::int16_t y) = 0;
  virtual bool OisGetActuatorIsSaturated() = 0;
  virtual std::uint16_t OisGetMeanWexolCurrent() = 0;
  // Returns 0 by default without writing `x` or `y`.
  virtual int OisGetCurrentValue(float* x, float* y) { return 0; }

  // The chip's own position loop.
  bool HasOisInnerLoop() const { return hasOisInnerLoop_; }
  virtual void OisInnerLoopParamSet(const sInnerLoopParams* x, const sInnerLoopParams* y) {}
  // Without an override, enabling and closing the loop return 1 and do nothing, while
  // OisInnerLoopSettled reports true, so a wait for settling ends at once.
  virtual int OisInnerLoopEnable(bool on) { return 1; }
  virtual bool OisInnerLoopSettled(std::uint32_t count) { return true; }
  virtual int OisInnerLoopClose(bool close) { return 1; }

 protected:
  // This class stores the semaphore but never signals it; that is up to the driver when a
  // triggered read ends.
  SemaphoreId oisCompletion_ = 0;
  // There is no setter: a driver whose chip has its own loop must set this itself, or
  // HasOisInnerLoop stays false.
  bool hasOisInnerLoop_ = false;
  std::int16_t oisStatus_ = 0;
  std::uint32_t oisReadCount_ = 0;
};

#pragma GCC diagnostic pop
