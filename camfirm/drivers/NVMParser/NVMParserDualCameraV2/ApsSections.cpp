/*
 * Fills the calibration record of the focus actuator from the bytes of its section. A decode first
 * copies the build information into the record, because the later choices by project, version,
 * build and plant read it from there. The first generation is a chain from V7 to V16, in which an
 * override calls its base and then decodes one more block, while V6 has a sequence of its own. The
 * second generation runs one shared sequence over a table of block offsets, and some revisions add
 * a last step. An unsupported module leads to a log entry, not to a failure: the results are 0
 * throughout.
 */
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/ApsSections.h"

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace Nvm;
using namespace Nvm::Aps;

// What differs between the revisions that share one decode: two names for the log, and where the
// blocks lie.
struct CNVMParserAPSComCal_H2::Revision {
  const char* className;
  const char* logSource;
  Layout layout;
};

namespace {

constexpr const char* kOperation = "GetAPSCalData";

// The end stop block takes 140 bytes with both interaction sets and 104 with the camera's own set
// alone. The drive block starts 140 bytes behind it here (114 + 140 = 254), so the distance does
// not tell whether the partner's set exists; the flag does.
constexpr CNVMParserAPSComCal_H2::Revision kRevision2 = {
    "CNVMParserAPSComCal_H2V2",
    NVM_SECTION_SOURCE("CNVMParserAPSComCal_H2V2"),
    {.macro = 32, .model = 46, .thermal = 91, .endStops = 114, .drive = 254, .hasPartnerSet = false}};
// Macro and model lie where revision 2 has them, and the blocks from the thermal one on start 8
// bytes later, as in 91 + 8 = 99.
constexpr CNVMParserAPSComCal_H2::Revision kRevision3 = {
    "CNVMParserAPSComCal_H2V3",
    NVM_SECTION_SOURCE("CNVMParserAPSComCal_H2V3"),
    {.macro = 32, .model = 46, .thermal = 99, .endStops = 122, .drive = 262, .hasPartnerSet = true}};
// Equal to revision 3 up to the end stops, but the drive block follows the camera's own set
// directly: 122 + 104 = 226.
constexpr CNVMParserAPSComCal_H2::Revision kRevision19 = {
    "CNVMParserAPSComCal_H2V19",
    NVM_SECTION_SOURCE("CNVMParserAPSComCal_H2V19"),
    {.macro = 32, .model = 46, .thermal = 99, .endStops = 122, .drive = 226, .hasPartnerSet = false}};

void CreationLog(const char* className, Bytes section) {
  CLogger::Print("%s pAPSCommonCal = %p version = 0x%x\n", className, section.Address(), section[0]);
}

// Base constructors log first, so a V16 parser leaves four lines, for V7, V8, V9 and V16. The
// version in them is the section's own first byte, the same in all four.
void ExtensionLog(const char* className, Bytes section, int base) {
  CLogger::Print("%s pAPSCommonCal = %p version = 0x%x, NOTE extends on version 0x%x\n", className, section.Address(),
                 section[0], base);
}

// Under version 25 the build decides on the controllers, so the build is what the message has to
// name. Otherwise the version itself is the unknown part.
void UnsupportedXkqLog(const char* kLogSource, const sApsCalData& aps) {
  if (aps.cameraVersion == 25)
    FFW_ERROR("%s: Unsupport XKQ build 0x%02x", kOperation, aps.cameraBuild);
  else
    FFW_ERROR("%s: Unsupport XKQ project version 0x%02x", kOperation, aps.cameraVersion);
}

bool IsEarlyWide25(const sApsCalData& aps) { return aps.cameraModule == kWide25 && aps.cameraBuild == '0'; }

// One plant did not record the temperatures of the damping.
void HotModelAccept(sApsCalData* aps) {
  // Reads module, version and plant from the record, so the base decode must have run before.
  aps->apsAuxFlag = 1;
  if (aps->cameraModule == kWideKJQ && aps->cameraVersion == 16 && aps->integratorPlantCode == 11)
    aps->viscoElasticLowTemp = aps->viscoElasticHighTemp = aps->ApsInitialTemp_Delta;
}

}  // namespace

// The peaks are cleared first because the query writes nothing when the memory lacks them. Its
// result is ignored, and zeros then stand for missing peaks.
void CNVMParserAPSComCal::PeaksCopy(sApsCalData* aps) const {
  aps->infdPeak = aps->mcupPeak = aps->peak3 = 0;
  container_.GetAFPeakLimits(&aps->infdPeak, &aps->mcupPeak, &aps->peak3);
}

CNVMParserAPSComCalV6::CNVMParserAPSComCalV6(const Origin& origin) : CNVMParserAPSComCal(origin) {
  CreationLog("CNVMParserAPSComCalV6", pNVM);
}

int CNVMParserAPSComCalV6::GetAPSCalData(sApsCalData* aps) const {
  BuildInfoCopy(container_, aps);
  const std::uint32_t project = aps->cameraModule;
  // A project in neither list gets no registers and no interaction sets, and a chart distance of
  // 0.
  const bool wide = IsOneOf(project, {kWide23, kWide25, kWideXKQ}), tele = IsOneOf(project, {kTele24, kTele26});
  // Version 25 with build 'P' (0x50) is decoded as an early build, and borrows the controller of
  // kWide23 below.
  const bool earlyXkq = project == kWideXKQ && aps->cameraVersion == 25 && aps->cameraBuild == 'P';
  FirstMeasurementsDecode(pNVM, container_.pNVM, IsEarlyWide25(*aps) || earlyXkq, aps);
  if (wide || tele) {
    FirstRegistersDecode(pNVM, aps);
    InteractionDecode(pNVM, kFirstLayout, wide ? kWide : kTele, aps);
  }
  // Without a matching controller the field is not written here, and the XKQ project is the one
  // that gets logged.
  if (const std::int32_t controller = ControllerOf(earlyXkq ? kWide23 : project); controller != kNoController)
    aps->controllerVersion = controller;
  else if (project == kWideXKQ && LogsErrors())
    UnsupportedXkqLog(NVM_SECTION_SOURCE("CNVMParserAPSComCalV6"), *aps);
  aps->afCalChartDistance = wide ? kWideChartDistance : tele ? kTeleChartDistance : 0;
  return 0;
}

CNVMParserAPSComCalV7::CNVMParserAPSComCalV7(const Origin& origin) : CNVMParserAPSComCal(origin) {
  CreationLog("CNVMParserAPSComCalV7", pNVM);
}

// The defaults come before ProjectApply, so that a project's own values replace them and not the
// reverse.
int CNVMParserAPSComCalV7::GetAPSCalData(sApsCalData* aps) const {
  BuildInfoCopy(container_, aps);
  FirstRegistersDecode(pNVM, aps);
  DefaultsSet(aps);
  ProjectApply(aps);
  FirstMeasurementsDecode(pNVM, container_.pNVM, IsEarlyWide25(*aps), aps);
  LinearRegionDecode(pNVM, kFirstLayout, aps);
  PeaksCopy(aps);
  return 0;
}

// An unsupported project returns early, without controller, chart distance or interaction sets
// from here. The caller still decodes the measurements.
void CNVMParserAPSComCalV7::ProjectApply(sApsCalData* aps) const {
  const std::uint32_t project = aps->cameraModule;
  const std::uint8_t build = aps->cameraBuild;
  const bool xkq = IsOneOf(project, {kWideXKQ, kWideKJQ}), tele = IsOneOf(project, {kTele24, kTele26, kTele36});
  // The XKQ and KJQ projects pass even without a fixed controller, since XkqControllersChoose
  // picks theirs by version and build.
  if (!xkq && ControllerOf(project) == kNoController)
    return UnsupportedProjectLog(NVM_SECTION_SOURCE("CNVMParserAPSComCalV7"), kOperation, project);

  aps->controllerVersion = ControllerOf(project);
  aps->afCalChartDistance = tele ? kTeleChartDistance : kWideChartDistance;
  aps->apsFeatureFlagD = IsOneOf(project, {kWide23, kTele24, kTele36});
  if (xkq) {
    aps->apsFeatureFlagC = 1;
    aps->apsLimitFactorHigh = 1.25f;
    XkqControllersChoose(aps);
  }
  if (project == kTele36) {
    aps->controllerVersionIL = 17;
    // The variant test ignores the lowest bit: builds 0x20 and 0x21 get the offset, 0x22 does not.
    // From stage 3 on '1' (0x31) alone qualifies, so '0' is left out.
    if (aps->integratorPlantCode == 1 && IsMainVariant(build) && (build < '0' || build == '1'))
      aps->EFL_Temp_Delta_Offset = 2.25f;
  }
  // These wide modules hold the two interaction sets in the tele order, so they are stored as if
  // they came from a tele camera.
  const bool setsExchanged = project == kWide25 && build == '1' && aps->cameraVersion == 14;
  InteractionDecode(pNVM, kFirstLayout, tele || setsExchanged ? kTele : kWide, aps);
}

// Build 'Q' depends on the maker of the actuator, and a code other than 1 or 2 keeps the
// controller set before. Version 27 takes the three controllers for any build, but version 25
// needs a build below 'P' with variant 0 or 1: 0x41 passes, while 0x42 and 'P' itself are logged.
void CNVMParserAPSComCalV7::XkqControllersChoose(sApsCalData* aps) const {
  const std::uint8_t version = aps->cameraVersion, build = aps->cameraBuild;
  if (version == 25 && build == 'Q') {
    if (container_.GetBuildInfoActuator() == 1) aps->controllerVersion = 12;
    if (container_.GetBuildInfoActuator() == 2) aps->controllerVersion = 14;
  } else if (version == 27 || (version == 25 && IsMainVariant(build) && build < 'P')) {
    ControllersSet(aps, 15, 16, 18);
  } else if (LogsErrors()) {
    UnsupportedXkqLog(NVM_SECTION_SOURCE("CNVMParserAPSComCalV7"), *aps);
  }
}

CNVMParserAPSComCalV8::CNVMParserAPSComCalV8(const Origin& origin) : CNVMParserAPSComCalV7(origin) {
  ExtensionLog("CNVMParserAPSComCalV8", pNVM, 7);
}

// Projects other than XKQ and KJQ pass no nominal quality factor, and do not get the flag.
int CNVMParserAPSComCalV8::GetAPSCalData(sApsCalData* aps) const {
  const int result = CNVMParserAPSComCalV7::GetAPSCalData(aps);
  const bool xkq = IsOneOf(container_.GetBuildInfoCameraProject(), {kWideXKQ, kWideKJQ});
  SaddleDecode(pNVM, kFirstLayout, xkq ? &kWideQ : nullptr, aps);
  if (xkq) aps->apsFeatureFlagB = 1;
  return result;
}

CNVMParserAPSComCalV9::CNVMParserAPSComCalV9(const Origin& origin) : CNVMParserAPSComCalV8(origin) {
  CLogger::Print("%s pAPSCommonCal = %p version = 0x%x, NOTE only name change to version 0x%x\n",
                 "CNVMParserAPSComCalV9", pNVM.Address(), pNVM[0], 8);
}

// The bytes mean what they meant in revision 8, but fewer projects are expected to have them.
int CNVMParserAPSComCalV9::GetAPSCalData(sApsCalData* aps) const {
  // A project outside the list is logged after the decode, and the record stays as revision 8
  // filled it.
  const int result = CNVMParserAPSComCalV8::GetAPSCalData(aps);
  if (const std::uint32_t project = container_.GetBuildInfoCameraProject();
      !IsOneOf(project, {kWideXKQ, kTele36, kWideKJQ}))
    UnsupportedProjectLog(NVM_SECTION_SOURCE("CNVMParserAPSComCalV9"), kOperation, project);
  return result;
}

CNVMParserAPSComCalV16::CNVMParserAPSComCalV16(const Origin& origin) : CNVMParserAPSComCalV9(origin) {
  ExtensionLog("CNVMParserAPSComCalV16", pNVM, 9);
}

int CNVMParserAPSComCalV16::GetAPSCalData(sApsCalData* aps) const {
  const int result = CNVMParserAPSComCalV9::GetAPSCalData(aps);
  DampingDecode(pNVM, kFirstLayout, aps);
  return result;
}

CNVMParserAPSComCal_H2::CNVMParserAPSComCal_H2(const Origin& origin, const Revision& revision)
    : CNVMParserAPSComCal(origin), revision_(revision) {
  CreationLog(revision.className, pNVM);
}

// The build information must be in the record before ProjectApply and the choice of the nominal
// quality factor, which both read cameraModule. By the limits in NominalQ, a measured 0.97 is
// still trusted for kTele54, whose bound is 1.05, but not for kWideKJQ with 0.95.
int CNVMParserAPSComCal_H2::GetAPSCalData(sApsCalData* aps) const {
  const Layout& layout = revision_.layout;
  BuildInfoCopy(container_, aps);
  RegistersDecode(pNVM, aps);
  DefaultsSet(aps);
  ProjectApply(aps);
  MeasurementsDecode(pNVM, layout, aps);
  LinearRegionDecode(pNVM, layout, aps);
  PeaksCopy(aps);
  SaddleDecode(pNVM, layout,
               aps->cameraModule == kWideKJQ  ? &kWideQ
               : aps->cameraModule == kTele54 ? &kTeleQ
                                              : nullptr,
               aps);
  aps->apsFeatureFlagB = 1;
  DampingDecode(pNVM, layout, aps);
  return 0;
}

// A project other than the two returns before anything is set. A KJQ module of an unknown version
// loses just the controllers: its limit factors, chart distance and interaction sets are still
// stored.
void CNVMParserAPSComCal_H2::ProjectApply(sApsCalData* aps) const {
  const bool tele = aps->cameraModule == kTele54;
  if (!tele && aps->cameraModule != kWideKJQ)
    return UnsupportedProjectLog(revision_.logSource, kOperation, aps->cameraModule, 132);

  aps->apsAuxValue = aps->apsFeatureFlagC = 1;
  aps->apsModeFlagA = tele;
  aps->apsLimitFactorLow = tele ? 0.8f : 0.9f;
  aps->apsLimitFactorHigh = tele ? 1.25f : 1.2f;
  aps->afCalChartDistance = tele ? kTeleChartDistance : kWideChartDistance;
  if (tele)
    ControllersSet(aps, 15, 21, 20);
  else if (IsOneOf(aps->cameraVersion, {21, 16}))
    ControllersSet(aps, 15, 22, 19);
  else if (LogsErrors())
    CLogger::Error("ERR: ", revision_.logSource, 109, "%s: Unsupport KJQ project version 0x%02x", kOperation,
                   aps->cameraVersion);
  InteractionDecode(pNVM, revision_.layout, tele ? kTele : kWide, aps);
}

// The reading lies 88 bytes into the drive block, which is byte 342 of the section in revision 2
// and byte 350 in revision 3.
std::uint16_t CNVMParserAPSComCal_H2::SecondEndStopReading() const {
  return pNVM.As<Drive>(revision_.layout.drive).secondEndStopReading;
}

CNVMParserAPSComCal_H2V2::CNVMParserAPSComCal_H2V2(const Origin& origin) : CNVMParserAPSComCal_H2(origin, kRevision2) {}
CNVMParserAPSComCal_H2V3::CNVMParserAPSComCal_H2V3(const Origin& origin) : CNVMParserAPSComCal_H2(origin, kRevision3) {}
CNVMParserAPSComCal_H2V19::CNVMParserAPSComCal_H2V19(const Origin& origin)
    : CNVMParserAPSComCal_H2(origin, kRevision19) {}

CNVMParserAPSComCal_H2V7::CNVMParserAPSComCal_H2V7(const Origin& origin) : CNVMParserAPSComCal_H2V2(origin) {
  ExtensionLog("CNVMParserAPSComCal_H2V7", pNVM, 2);
}

int CNVMParserAPSComCal_H2V7::GetAPSCalData(sApsCalData* aps) const {
  const int result = CNVMParserAPSComCal_H2V2::GetAPSCalData(aps);
  // Here the second reading is taken for the tele camera alone, whereas revision 16 takes it for
  // every project.
  if (aps->cameraModule == kTele54) aps->apsAuxCount = SecondEndStopReading();
  HotModelAccept(aps);
  return result;
}

CNVMParserAPSComCal_H2V16::CNVMParserAPSComCal_H2V16(const Origin& origin, const char* className)
    : CNVMParserAPSComCal_H2V3(origin) {
  ExtensionLog(className, pNVM, 3);
}

int CNVMParserAPSComCal_H2V16::GetAPSCalData(sApsCalData* aps) const {
  const int result = CNVMParserAPSComCal_H2V3::GetAPSCalData(aps);
  aps->apsAuxCount = SecondEndStopReading();
  HotModelAccept(aps);
  return result;
}

int CNVMParserAPSComCal_H2V19::GetAPSCalData(sApsCalData* aps) const {
  const int result = CNVMParserAPSComCal_H2::GetAPSCalData(aps);
  HotModelAccept(aps);
  return result;
}
