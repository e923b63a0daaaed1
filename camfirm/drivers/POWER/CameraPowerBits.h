#pragma once

#include <cstdint>

#include "camfirm/drivers/POWER/CPowerSupply.h"

// The bits in which every supply of this firmware encodes what it switches, and the steps of their sequences.
namespace power {

// The cameras, which are also the devices.
enum eCamera : std::uint16_t { WIDE = 0, TELE = 1, FCAM = 2, CORVEL = 3 };

inline constexpr std::uint32_t kWide = 1u << WIDE;
inline constexpr std::uint32_t kTele = 1u << TELE;
inline constexpr std::uint32_t kFcam = 1u << FCAM;
inline constexpr std::uint32_t kCorvel = 1u << CORVEL;
inline constexpr std::uint32_t kProjector = 0x10;
inline constexpr std::uint32_t kFlash = 0x20;  // shared by the rear cameras
inline constexpr std::uint32_t kCommon = 0x40;

inline constexpr std::uint32_t kRear = kWide | kTele;
inline constexpr std::uint32_t kFront = kFcam | kCorvel | kProjector;
inline constexpr std::uint32_t kAll = 0x7F;
inline constexpr std::uint32_t kTimed = kAll & ~kCommon;  // those whose time of switching on is kept

// A rail without a switch of its own stands for the whole device.
constexpr std::uint32_t BitsOf(std::uint64_t device, ePowerRail rail) {
  constexpr std::uint32_t kStrobes[CPowerSupply::kDevices] = {kFlash, kFlash, 0, kProjector};
  if (device >= CPowerSupply::kDevices || rail > RAIL_ALL) return 0;
  const std::uint32_t camera = 1u << device;
  if (rail == RAIL_SENSOR || rail == RAIL_SENSOR_AUX) return camera;
  if (rail == RAIL_STROBE && kStrobes[device]) return kStrobes[device];
  return rail == RAIL_SHARED ? kCommon : camera | kStrobes[device];
}

constexpr sConfigScript Write(std::uint16_t reg, std::uint8_t value) { return {reg, value, sConfigScript::WRITE}; }
constexpr sConfigScript Wait(std::uint8_t milliseconds) { return {0, milliseconds, sConfigScript::WAIT}; }
constexpr sConfigScript ClockOn(eCamera camera) { return {camera, 0, sConfigScript::CLOCK_LINE}; }
constexpr sConfigScript ClockOff(eCamera camera) { return {camera, 1, sConfigScript::CLOCK_LINE}; }
constexpr sConfigScript Shutdown(eCamera camera) { return {camera, 0, sConfigScript::SHUTDOWN_LINE}; }
constexpr sConfigScript Release(eCamera camera, std::uint8_t value = 0x41) {
  return {camera, value, sConfigScript::SHUTDOWN_LINE};
}

// Formats for CPowerSupply::LineLog.
inline constexpr const char* kEnabled[] = {
    "%s: TS: %f Enable CAM0_SHUTDOWN=%x\n", "%s: TS: %f Enable CAM1_SHUTDOWN=%x\n",
    "%s: TS: %f Enable FCAM CAM2_SHUTDOWN=%x\n", "%s: TS: %f Enable CORVEL_SHUTDOWN=%x\n"};
inline constexpr const char* kDisabled[] = {
    "%s: TS: %f Disable CAM0_SHUTDOWN=%x\n", "%s: TS: %f Disable CAM1_SHUTDOWN=%x\n",
    "%s: TS: %f Disable FCAM CAM2_SHUTDOWN=%x\n", "%s: TS: %f Disable CORVEL_SHUTDOWN=%x\n"};

}  // namespace power
