#pragma once

#include <array>
#include <cstdint>

#include "sensfirm/Vnx/bus/I2CSCMController.h"
#include "sensfirm/Vnx/service/Vnx_status.h"

class I2CController;
class QuarnSMBDevice;

// How the board is wired: its buses by number, and the peripherals ("items") that sit on them. The base knows no items.
class TargetConfig {
 public:
  static constexpr std::uint8_t kUnset = 255;
  static constexpr std::uint32_t kSettings = 15;
  static constexpr std::uint32_t kBuses = 3;

  enum BusNumber : std::uint32_t { kFirstSensorBus = 0, kSecondSensorBus = 1 };
  enum BusKind : std::uint32_t { kSequencerBus = 0, kControllerBus = 1, kRecordBus = 2 };
  struct Bus {
    BusKind kind = kControllerBus;
    MVK_device* device = nullptr;  // the sequencer, or the I2C master of a kRecordBus
    I2CController* controller = nullptr;
  };
  enum Setting : std::uint32_t {
    kAmbientLightPin = 0,
    kRadarPin = 7,
    kSpeakerResetPin = 9
  };                                                     // the first two tell of data
  using Settings = std::array<std::uint8_t, kSettings>;  // mostly pins
  using Buses = std::array<Bus, kBuses>;

  enum Item : std::uint32_t { kAmbientLight = 0, kRadar = 1, kI2CService = 2, kAmplifier = 7, kSecondAmplifier = 8 };
  struct Route {  // which sequences are an item's
    std::uint8_t streaming = kUnset;
    std::uint8_t command = kUnset;
  };

  static TargetConfig* shared();  // of the board that this firmware is for

  TargetConfig(const Settings& settings, const Buses& buses);
  TargetConfig(const TargetConfig&) = delete;
  TargetConfig& operator=(const TargetConfig&) = delete;

  void startBuses(std::uint32_t flags);  // those with an I2CController, which takes the flags
  std::uint8_t getSetting(std::uint32_t index) const { return index < kSettings ? settings_[index] : kUnset; }

  BusKind busKind(std::uint32_t bus) const { return bus < kBuses ? buses_[bus].kind : kControllerBus; }
  bool isOpenToHost(std::uint32_t bus) const { return busKind(bus) != kSequencerBus; }
  I2CController* busController(std::uint32_t bus) const { return bus < kBuses ? buses_[bus].controller : nullptr; }
  MVK_device* device(std::uint32_t bus) const { return bus < kBuses ? buses_[bus].device : nullptr; }
  SCMController* sequencerController(const MVK_device* sequencer);  // null when it has no I2C bus of the board

  std::uint8_t routeValueA() const;  // the radar's streaming sequence
  std::uint8_t routeValueB() const;  // its command sequence

  virtual VnxStatus routing(std::uint32_t /*item*/, Route* /*route*/) const { return VNX_ST_UNSUPPORTED; }
  virtual bool itemValid(std::uint32_t /*item*/) const { return false; }  // it sits on a bus with a sequencer
  virtual I2CController* itemController(std::uint32_t /*item*/) const { return nullptr; }
  virtual MVK_device* itemDevice(std::uint32_t /*item*/) const { return nullptr; }
  virtual QuarnSMBDevice* itemSequencerDevice(std::uint32_t /*item*/) { return nullptr; }

 private:
  Settings settings_;
  Buses buses_;
  I2CSCMController first_{&_mvk_scm_i2cm0};
  I2CSCMController second_{&_mvk_scm_i2cm1};
};
