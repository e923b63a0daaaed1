/*
 * Turns the stored extrinsic calibration, the poses between cameras and the thermal drift of the
 * focal length, into the records that callers query. The first-generation class reads one fixed
 * section type and patches a few builds, while the second-generation classes share one decoder and
 * differ in the table of offsets that their constructors hand to the base. Revision 7 wraps the
 * code of revision 3 with a check of the serial number, which logs a mismatch but lets the query
 * go on. No result is cached, so a query decodes the bytes again.
 */
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/ExtrinsicSections.h"

#include <cstdio>

#include "camfirm/common/misc/Records.h"
#include "camfirm/drivers/NVMParser/Pose.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace Nvm;

namespace {

// Offsets count bytes from the start of the section. Byte 0 is the revision, so an offset of 0
// can't be the place of a pose. The parsers keep a reference to these constants, and the debug
// dump compares addresses, so they must stay single static objects.
constexpr ExtrinsicLayout kRevision2 = {.poses = {0, 30}, .thermal = 51, .refTemp = 75, .bytes = 77};
constexpr ExtrinsicLayout kRevision4 = {.poses = {12, 0}, .thermal = 33, .refTemp = 48, .bytes = 50};
constexpr ExtrinsicLayout kRevision5 = {.poses = {12, 0}, .thermal = 33, .refTemp = 42, .bytes = 72};

void CreationLog(const char* className, Bytes section) {
  CLogger::Print("%s pExtCal = %p version = 0x%x\n", className, section.Address(), section[0]);
}

// The two queries treat this case differently: ParseExtBaseCalData reports a temperature of 0,
// while GetAPSCalData leaves the caller's temperature fields as they were.
bool HasNoWideTemperature(const BuildInfo& module) {
  return module.GetBuildInfoCameraProject() == kWideXKQ && module.GetBuildInfoProjectVersion() == 27;
}

}  // namespace

CNVMParserExtCalV2::CNVMParserExtCalV2(const Origin& origin) : CNVMParserExtCalBase(origin) {
  CreationLog("CNVMParserExtCalV2", pNVM);
}

void CNVMParserExtCalV2::ParseExtBaseCalData(sExtBaseCalData* record) const {
  // The decode has to come first, because the patches below overwrite single values of its result.
  SingleSetDecode(pNVM, record);
  sExtBaseCalData::SingleSet& out = record->singleSet;

  // One build has the drift of its two makes of lens wrong.
  if (HasNoWideTemperature(container_)) {
    out.wide.tempCorrectedTemp = 0;
  } else if (container_.GetBuildInfoCameraProject() == kWideXKQ && container_.GetBuildInfoProjectVersion() == 25 &&
             container_.GetBuildInfoCameraBuild() == '0') {
    // Another lens number keeps the stored drift. GetAPSCalData reads through this method, so lens
    // 1 gives it 0.0008 * 1000 = 0.8.
    if (container_.GetBuildInfoLens() == 1) out.wide.DEFLdt = 0.0008f;
    if (container_.GetBuildInfoLens() == 2) out.wide.DEFLdt = 0.0009f;
  }
}

int CNVMParserExtCalV2::GetAPSCalData(sApsCalData* aps) const {
  sExtBaseCalData record = {};
  // Goes through the full decode rather than the raw section, so that the patches by build apply
  // here too.
  ParseExtBaseCalData(&record);
  // Copied before the project is checked, so a project that is neither wide nor tele still gets
  // its chart distances, with the thermal fields untouched and a result of 0.
  std::ranges::copy(pNVM.As<SingleSetSection>().chartDistance, aps->chartDistance);
  const std::uint32_t project = container_.GetBuildInfoCameraProject();
  if (!IsWideProject(project) && !IsTeleProject(project)) return 0;
  const sExtBaseCalData::Thermal& thermal = IsWideProject(project) ? record.singleSet.wide : record.singleSet.tele;
  aps->EFL_Model_Temp_COE = static_cast<float>(thermal.DEFLdt * 1000);
  if (!HasNoWideTemperature(container_))
    aps->aps_EFL_Model_T = aps->EFL_Temp_Delta = static_cast<float>(thermal.tempCorrectedTemp);
  return 0;
}

CNVMParserExtCal_H2::CNVMParserExtCal_H2(const Origin& origin, const char* className, const ExtrinsicLayout& layout)
    : CNVMParserExtCalBase(origin), layout_(layout) {
  if (className) CreationLog(className, pNVM);
}

CNVMParserExtCal_H2V2::CNVMParserExtCal_H2V2(const Origin& origin)
    : CNVMParserExtCal_H2(origin, "CNVMParserExtCal_H2V2", kRevision2) {}
CNVMParserExtCal_H2V3::CNVMParserExtCal_H2V3(const Origin& origin, const char* className)
    : CNVMParserExtCal_H2(origin, className, kExtrinsicBothPairs) {}
CNVMParserExtCal_H2V4::CNVMParserExtCal_H2V4(const Origin& origin)
    : CNVMParserExtCal_H2(origin, "CNVMParserExtCal_H2V4", kRevision4) {}
CNVMParserExtCal_H2V5::CNVMParserExtCal_H2V5(const Origin& origin, const char* className)
    : CNVMParserExtCal_H2(origin, className, kRevision5) {}

void CNVMParserExtCal_H2::ParseExtBaseCalData(sExtBaseCalData* record) const {
  constexpr const char* kLogSource = NVM_SECTION_SOURCE("CNVMParserExtCalBase");
  // An unsupported model is logged, but the poses are decoded all the same.
  if (!IsCoordinateModel(GetCoordinateModel()) && LogsErrors())
    FFW_ERROR("%s: %s: unsupported model number %u", Name(), "CoordinateConvertByModel", GetCoordinateModel());
  CameraPairsDecode(pNVM, layout_, record);
}

int CNVMParserExtCal_H2::GetAPSCalData(sApsCalData* aps) const {
  // Reads the thermal block straight from the section. The poses aren't needed, so this query
  // doesn't log an unsupported model.
  const auto thermal = pNVM.As<ExtrinsicThermal>(layout_.thermal);
  aps->aps_EFL_Model_T = aps->EFL_Temp_Delta = thermal.tempCorrectedTemp;
  aps->EFL_Model_Temp_COE = thermal.DEFLdt * 1000;
  return 0;
}

std::uint64_t CNVMParserExtCal_H2::SpecialFn(std::uint64_t param, std::uint64_t first, std::uint64_t second,
                                             std::uint64_t third) {
  if (!AsksForData(param, first, second, third)) return 0;
  sExtBaseCalData record = {};
  // The call is virtual. With revision 7 it runs that class's check as well, so a foreign section
  // warns twice in one dump.
  ParseExtBaseCalData(&record);
  const sExtBaseCalData::CameraPairs& pairs = record.cameraPairs;
  outputter_("  Distortion model number %u converted to %u\n", GetCoordinateModel(), pairs.coordinateModel);
  for (int pair = 0; pair < 2; ++pair) {
    // A missing pair is left out, rather than shown with the zeros of the empty record.
    if (!pairs.setPresent[pair]) continue;
    const char* name = pair == 0 ? "TELE_WIDE" : "WIDE_SWIDE";
    outputter_("  %s transX %f\n", name, pairs.pose.transX[pair]);
    outputter_("  %s transY %f\n", name, pairs.pose.transY[pair]);
    outputter_("  %s transZ %f\n", name, pairs.pose.transZ[pair]);
    outputter_("  %s rotX   %f\n", name, pairs.pose.rotX[pair]);
    outputter_("  %s rotY   %f\n", name, pairs.pose.rotY[pair]);
    outputter_("  %s rotZ   %f\n", name, pairs.pose.rotZ[pair]);
  }
  // Compares the address, not the contents. Revision 2 prints two of its labels with one space
  // less than the others.
  const bool narrow = &layout_ == &kRevision2;
  outputter_("  refTemp %f\n", pairs.refTemp);
  outputter_(narrow ? "  DEFLdt %f\n" : "  DEFLdt  %f\n", pairs.thermal.DEFLdt);
  outputter_(narrow ? "  tempCorrectedEFL %f\n" : "  tempCorrectedEFL  %f\n", pairs.thermal.tempCorrectedEFL);
  outputter_("  tempCorrectedTemp %f\n", pairs.thermal.tempCorrectedTemp);

  char title[64];
  std::snprintf(title, sizeof title, "unsigned char EXTRINSIC_CAL_H2V%u", pNVM[0]);
  // Revisions that don't override GetSectionLength report 0, so the layout's size counts, such as
  // 77 bytes for revision 2. Revision 7 reports more than its layout, which brings the serial
  // number into the dump.
  container_.CStyleByteMapDump(pNVM.First(std::max<std::size_t>(layout_.bytes, GetSectionLength())), title);
  return 0;
}

// The null name keeps the base from logging, since this constructor prints its own line. The
// serial is compared here already, so the container must be able to give its build information by
// now.
CNVMParserExtCal_H2V7::CNVMParserExtCal_H2V7(const Origin& origin) : CNVMParserExtCal_H2V3(origin, nullptr) {
  constexpr const char* kLogSource = NVM_SECTION_SOURCE("CNVMParserExtCal_H2V7");
  CLogger::Print("%s pExtCal = %p version = 0x%x, NOTE same as version 0x%x with moudle serial\n",
                 "CNVMParserExtCal_H2V7", pNVM.Address(), pNVM[0], 3);
  if (Valid() || !LogsErrors()) return;
  const auto serial = pNVM.As<StoredSerial>(kExtrinsicBothPairs.bytes);
  // The unary plus turns the stored fields into plain integers, as a variable argument list needs.
  FFW_ERROR("%s: inval %#08x%06x%08x != %#08x%06x%08x (BldInf)", Name(), +serial.pppyww, +serial.dssss, +serial.eeeerx,
            container_.GetBuildInfoPPPYWW(), container_.GetBuildInfoDSSSS(), container_.GetBuildInfoEEEERX());
}

bool CNVMParserExtCal_H2V7::Valid() const {
  const auto serial = pNVM.As<StoredSerial>(kExtrinsicBothPairs.bytes);
  return serial.pppyww == container_.GetBuildInfoPPPYWW() && serial.dssss == container_.GetBuildInfoDSSSS() &&
         serial.eeeerx == container_.GetBuildInfoEEEERX();
}

// The serial number follows directly on the bytes of revision 3, at the offset where Valid reads
// it.
std::size_t CNVMParserExtCal_H2V7::GetSectionLength() const { return kExtrinsicBothPairs.bytes + sizeof(StoredSerial); }

void CNVMParserExtCal_H2V7::ValidityCheck(const char* operation) const {
  constexpr const char* kLogSource = NVM_SECTION_SOURCE("CNVMParserExtCal_H2V7");
  if (!Valid() && LogsWarnings()) FFW_WARNING("%s: %s: Calibration invalid", Name(), operation);
}

void CNVMParserExtCal_H2V7::ParseExtBaseCalData(sExtBaseCalData* record) const {
  ValidityCheck(__func__);
  // Must stay before the decode, whose results it would otherwise wipe.
  RecordClear(*record);
  CNVMParserExtCal_H2V3::ParseExtBaseCalData(record);
}

int CNVMParserExtCal_H2V7::GetAPSCalData(sApsCalData* aps) const {
  ValidityCheck(__func__);
  return CNVMParserExtCal_H2V3::GetAPSCalData(aps);
}

std::uint64_t CNVMParserExtCal_H2V7::SpecialFn(std::uint64_t param, std::uint64_t first, std::uint64_t second,
                                               std::uint64_t third) {
  ValidityCheck(__func__);
  return CNVMParserExtCal_H2V3::SpecialFn(param, first, second, third);
}
