/*
 * Reads the build information of a single module and of an assembly of cameras. The module parsers
 * share all their code and differ in the BuildLayout they pass on, through which values are looked
 * up. The assembly parsers differ in the offset of the posture byte, which ParseDistCalData copies
 * into the distortion record. Constructors log the revision in the section's first byte, and the
 * Info methods print selected values.
 */
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/BuildInfoSections.h"

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace Nvm;

namespace {

// The code of a component is the top four bits of a word.
constexpr BuildField Component(std::uint8_t offset) { return {.offset = offset, .shift = 12, .bytes = 2}; }

// The plant is what remains of byte 5 after its lower three bits are dropped, so 0x58 gives 11.
// The three big-endian fields adjoin one another (8 + 4 = 12, 12 + 3 = 15, 15 + 4 = 19) and end
// where the components begin. A component takes two bytes and yields a code from 0 to 15.
constexpr BuildLayout kSecondBuildLayout = {
    .project = {.offset = 2, .bytes = 2},
    .version = {4},
    .plant = {.offset = 5, .shift = 3},
    .build = {6},
    .config = {7},
    .ircf = Component(19),
    .substrate = Component(21),
    .sensor = Component(23),
    .actuator = Component(25),
    .lens = Component(27),
    .driver = Component(29),
    .wexolSensor = Component(31),
    .aps = Component(33),
    .flex = Component(35),
    .stiffener = Component(37),
    .pppyww = {.offset = 8, .bytes = 4, .order = std::endian::big},
    .dssss = {.offset = 12, .bytes = 3, .order = std::endian::big},
    .eeeerx = {.offset = 15, .bytes = 4, .order = std::endian::big},
};

// Byte offsets in two different kinds of section: the first two are for the dual one, the last for
// the multi one.
constexpr std::size_t kDualConfig = 8, kDualPosture = 25, kMultiConfig = 9;

}  // namespace

CNVMParserBuildInfo::CNVMParserBuildInfo(const Origin& origin, const char* className, const BuildLayout& layout)
    : CNVMParserBuildInfoBase(origin), layout_(layout) {
  CLogger::Print("%s pBuildInfo = %p version = 0x%x\n", className, pNVM.Address(), pNVM[0]);
}

CNVMParserBuildInfoV2::CNVMParserBuildInfoV2(const Origin& origin)
    : CNVMParserBuildInfo(origin, "CNVMParserBuildInfoV2", kFirstBuildLayout) {}
CNVMParserBuildInfo_H2V1::CNVMParserBuildInfo_H2V1(const Origin& origin)
    : CNVMParserBuildInfo(origin, "CNVMParserBuildInfo_H2V1", kSecondBuildLayout) {}
// Has the layout of the revision before, and differs from it in the logged name.
CNVMParserBuildInfo_H2V2::CNVMParserBuildInfo_H2V2(const Origin& origin)
    : CNVMParserBuildInfo(origin, "CNVMParserBuildInfo_H2V2", kSecondBuildLayout) {}

int CNVMParserBuildInfo::Info() const {
  AddressInfo("  pBuildInfo          %p / %3d\n");
  outputter_("    Camera Project                         0x%02X\n", GetBuildInfoCameraProject());
  outputter_("    Camera Version                         0x%02X\n", GetBuildInfoProjectVersion());
  outputter_("    Camera Build                           0x%02X\n", GetBuildInfoCameraBuild());
  outputter_("    Camera Config                          0x%02X\n", GetBuildInfoConfigNumber());
  outputter_("    Wexol Sensor                          0x%02X\n", pNVM[layout_.wexolSensor.offset] >> 5);
  return 0;
}

// Writes this one field and leaves the rest of the record to the distortion parser, so it can be
// repeated whenever either section is replaced.
int CNVMParserAssemblyInfo::ParseDistCalData(sDistortionCalData* record) const {
  record->dual_info_CalibrationPosture = pNVM[postureOffset_];
  return 0;
}

CNVMParserDualBuildInfoV1::CNVMParserDualBuildInfoV1(const Origin& origin)
    : CNVMParserAssemblyInfo(origin, kDualPosture) {
  CLogger::Print("%s pDualBuildInfo = %p version = 0x%x\n", "CNVMParserDualBuildInfoV1", pNVM.Address(), pNVM[0]);
}

int CNVMParserDualBuildInfoV1::Info() const {
  AddressInfo("  pDualBuildInfo      %p / %3d\n");
  outputter_("    Dual Camera Config                          0x%02X\n", pNVM[kDualConfig]);
  return 0;
}

// The configuration stays at byte 9 in these revisions while the posture moves, hence the offset
// as a parameter.
CNVMParserMultiBuildInfo::CNVMParserMultiBuildInfo(const Origin& origin, const char* className,
                                                   std::size_t postureOffset)
    : CNVMParserAssemblyInfo(origin, postureOffset) {
  CLogger::Print("%s pMultiBuildInfo = %p version = 0x%x\n", className, pNVM.Address(), pNVM[0]);
}

int CNVMParserMultiBuildInfo::Info() const {
  AddressInfo("  pMultiBuildInfo      %p / %3d\n");
  outputter_("    Multi Camera Config                          0x%02X\n", pNVM[kMultiConfig]);
  return 0;
}
