/*
 * Declares one driver class for each of seven voice-coil chips, over a base that does the
 * bookkeeping of a move. CAutoFocusSimple calls Move, Park and Wake; the base implements Move and
 * passes the finished code to WriteMove. A class overrides InfinityToStandby or StandbyToInfinity
 * where its chip is parked or woken in steps, and Reset or Wake where registers must be set up
 * first.
 */
#pragma once

#include "camfirm/drivers/FOCUS/CAutoFocusSimple.h"

// The voice-coil chips whose drivers differ only in their command words. Each IsAttached returns a new driver in
// standby, or null if the module names another actuator or the chip does not answer.

// Maps positions linearly onto the focus limits.
class CAutoFocusVoiceCoil : public CAutoFocusSimple {
 protected:
  using CAutoFocusSimple::CAutoFocusSimple;

  // Sends the code of a move. dac_ still holds the previous one.
  virtual void WriteMove(std::uint16_t dac) = 0;

 private:
  // Final, so that no chip class can change the order of sending the code and recording it in dac_
  // and position_.
  void Move(std::uint16_t position, std::uint16_t fraction) final;
};

// Has no stepped park or wake of its own: a single power-down word parks the lens.
class CAutoFocusAD5820 : public CAutoFocusVoiceCoil {
 public:
  static CAutoFocusDevice* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                      const sCImageSensorInfo* info, std::uint64_t channel);
  CAutoFocusAD5820(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address);

 private:
  void WriteMove(std::uint16_t dac) override;
  void Park() override;
};

// Addressed by registers; parks in small steps but wakes in one jump.
class CAutoFocusAD5823 : public CAutoFocusVoiceCoil {
 public:
  static CAutoFocusDevice* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                      const sCImageSensorInfo* info, std::uint64_t channel);
  CAutoFocusAD5823(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address);
  int Reset() override;
  int InfinityToStandby(std::uint32_t* delay) override;
  int StandbyToInfinity(std::uint32_t* delay) override;

 private:
  void WriteMove(std::uint16_t dac) override;
  void Park() override;
  // Without this the chip would keep whatever mode it has after standby, since the constructor
  // does not call Reset.
  void Wake() override { Reset(); }
};

// Steps both ways, and picks the slew rate by the distance from the previous code.
class CAutoFocusDW9712 : public CAutoFocusVoiceCoil {
 public:
  static CAutoFocusDevice* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                      const sCImageSensorInfo* info, std::uint64_t channel);
  CAutoFocusDW9712(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address);
  int InfinityToStandby(std::uint32_t* delay) override;
  int StandbyToInfinity(std::uint32_t* delay) override;

 private:
  void WriteMove(std::uint16_t dac) override;
  void Park() override;
};

// Needs a set-up word, which the constructor sends, so creating the driver already causes bus
// traffic.
class CAutoFocusDW9717A : public CAutoFocusVoiceCoil {
 public:
  static CAutoFocusDevice* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                      const sCImageSensorInfo* info, std::uint64_t channel);
  CAutoFocusDW9717A(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address);

 private:
  void WriteMove(std::uint16_t dac) override;
  void Park() override;
};

// The constructor runs Reset, which also sends code 0. Parking brings the code to 0 and does not
// use the power-down register.
class CAutoFocusDW9718 : public CAutoFocusVoiceCoil {
 public:
  static CAutoFocusDevice* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                      const sCImageSensorInfo* info, std::uint64_t channel);
  CAutoFocusDW9718(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address);
  int Reset() override;
  int InfinityToStandby(std::uint32_t* delay) override;
  int StandbyToInfinity(std::uint32_t* delay) override;

 private:
  void WriteMove(std::uint16_t dac) override;
  void Park() override;
};

class CAutoFocusROHM64241 : public CAutoFocusVoiceCoil {
 public:
  static CAutoFocusDevice* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                      const sCImageSensorInfo* info, std::uint64_t channel);
  CAutoFocusROHM64241(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address);
  // Must stay in this class: in the destructor of a base, the virtual call would no longer reach
  // this Park.
  ~CAutoFocusROHM64241() override { Standby(true); }
  int InfinityToStandby(std::uint32_t* delay) override;

 private:
  void WriteMove(std::uint16_t dac) override;
  void Park() override;
  void Wake() override;
};

// A slewed move takes two words, the step setting and then the code, so WriteMove depends on dac_
// for the distance.
class CAutoFocusROHM64742 : public CAutoFocusVoiceCoil {
 public:
  static CAutoFocusDevice* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                      const sCImageSensorInfo* info, std::uint64_t channel);
  CAutoFocusROHM64742(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address);
  int InfinityToStandby(std::uint32_t* delay) override;
  int StandbyToInfinity(std::uint32_t* delay) override;

 private:
  void WriteMove(std::uint16_t dac) override;
  void Park() override;
};
