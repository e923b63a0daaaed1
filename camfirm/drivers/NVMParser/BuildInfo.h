#pragma once

#include <initializer_list>

#include "camfirm/drivers/NVMParser/NvmBytes.h"

struct sCImageSensorModuleInfo;

namespace Nvm {

// The camera projects that the parsers tell apart. The wide and the tele camera of a pair are projects of their own.
enum Project : std::uint32_t {
  kWide23 = 23,
  kTele24 = 24,
  kWide25 = 25,
  kTele26 = 26,
  kWideXKQ = 35,
  kTele36 = 36,
  kProject40 = 40,
  kWideKJQ = 44,
  kProject53 = 53,
  kTele54 = 54,
  kWide57 = 57,
};

constexpr bool IsOneOf(std::uint32_t value, std::initializer_list<std::uint32_t> values) {
  return std::ranges::find(values, value) != values.end();
}
constexpr bool IsWideProject(std::uint32_t project) { return IsOneOf(project, {13, 23, 25, 35, 44, 49, 57, 88}); }
constexpr bool IsTeleProject(std::uint32_t project) { return IsOneOf(project, {14, 24, 26, 36, 54, 60, 63}); }

// Where a layout keeps one value of the build information.
struct BuildField {
  std::uint32_t In(Bytes section) const;

  std::uint8_t offset;
  std::uint8_t shift = 0;  // The value is the top bits.
  std::uint8_t bytes = 1;
  std::endian order = std::endian::little;
};

// The serial number is three numbers, named after the characters that they make.
struct BuildLayout {
  BuildField project, version, plant, build, config;
  BuildField ircf, substrate, sensor, actuator, lens, driver, wexolSensor, aps, flex, stiffener;
  BuildField pppyww, dssss, eeeerx;
};
using BuildValue = BuildField BuildLayout::*;

struct StoredSerial {
  BeU32 pppyww;
  BeU24 dssss;
  BeU32 eeeerx;
};

// The queries about who built a module, and from what. Every value is 0 where a memory has no build information.
class BuildInfo {
 public:
  virtual std::uint32_t BuildValueGet(BuildValue value) const = 0;

  std::uint32_t GetBuildInfoCameraProject() const { return BuildValueGet(&BuildLayout::project); }
  std::uint32_t GetBuildInfoProjectVersion() const { return BuildValueGet(&BuildLayout::version); }
  std::uint32_t GetBuildInfoIntegratorPlantCode() const { return BuildValueGet(&BuildLayout::plant); }
  std::uint32_t GetBuildInfoCameraBuild() const { return BuildValueGet(&BuildLayout::build); }
  std::uint32_t GetBuildInfoConfigNumber() const { return BuildValueGet(&BuildLayout::config); }
  std::uint32_t GetBuildInfoIRCF() const { return BuildValueGet(&BuildLayout::ircf); }
  std::uint32_t GetBuildInfoSubstrate() const { return BuildValueGet(&BuildLayout::substrate); }
  std::uint32_t GetBuildInfoSensor() const { return BuildValueGet(&BuildLayout::sensor); }
  std::uint32_t GetBuildInfoActuator() const { return BuildValueGet(&BuildLayout::actuator); }
  std::uint32_t GetBuildInfoLens() const { return BuildValueGet(&BuildLayout::lens); }
  std::uint32_t GetBuildInfoDriver() const { return BuildValueGet(&BuildLayout::driver); }
  std::uint32_t GetBuildInfoWexolSensor() const { return BuildValueGet(&BuildLayout::wexolSensor); }
  std::uint32_t GetBuildInfoAPS() const { return BuildValueGet(&BuildLayout::aps); }
  std::uint32_t GetBuildInfoFlex() const { return BuildValueGet(&BuildLayout::flex); }
  std::uint32_t GetBuildInfoStiffener() const { return BuildValueGet(&BuildLayout::stiffener); }
  std::uint32_t GetBuildInfoPPPYWW() const { return BuildValueGet(&BuildLayout::pppyww); }
  std::uint32_t GetBuildInfoDSSSS() const { return BuildValueGet(&BuildLayout::dssss); }
  std::uint32_t GetBuildInfoEEEERX() const { return BuildValueGet(&BuildLayout::eeeerx); }

  // Sets plant, actuator, lens, infrared filter, driver and build. Returns 0.
  int UpdateModuleBuildInfo(sCImageSensorModuleInfo* info) const;

 protected:
  ~BuildInfo() = default;
};

// Two builds of modules left the factory with a wrong revision in one section: the colour and focus calibration of the
// first, and the stabiliser's re-calibration of the second.
bool IsMislabelledXKQ(const BuildInfo& module);
bool IsMislabelledKJQ(const BuildInfo& module);

// The layout of the first header generation and of the monolithic images.
extern const BuildLayout kFirstBuildLayout;

}  // namespace Nvm
