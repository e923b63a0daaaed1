#pragma once

#include "camfirm/drivers/FOCUS/CAutoFocusGravityWindow.h"

// The AD5816. A chip that refuses its set-up still gets a driver, whose InitFailureGet says so.
class CAutoFocusAD5816 : public CAutoFocusGravityWindow {
 public:
  static CAutoFocusDevice* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                      const sCImageSensorInfo* info, std::uint64_t channel);
  CAutoFocusAD5816(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address);

  int Reset() override;
  int StandbyToInfinity(std::uint32_t* delay) override;
  void MoveToDac(std::uint16_t dac) override;

 private:
  static constexpr std::uint8_t kMatureRevision = 6;

  void Park() override;
  // Early revisions must not be driven with code 0.
  std::uint8_t LowestDac() const { return revision_ < kMatureRevision ? 1 : 0; }

  std::uint8_t revision_ = kMatureRevision;  // It stays so if it cannot be read.
};

class CAutoFocusAD5816IMX149 : public CAutoFocusAD5816 {
 public:
  static CAutoFocusDevice* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                      const sCImageSensorInfo* info, std::uint64_t channel);
  CAutoFocusAD5816IMX149(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address);
};

class CAutoFocusAD5816OV5690 : public CAutoFocusAD5816 {
 public:
  static CAutoFocusDevice* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                      const sCImageSensorInfo* info, std::uint64_t channel);
  CAutoFocusAD5816OV5690(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address);
};
