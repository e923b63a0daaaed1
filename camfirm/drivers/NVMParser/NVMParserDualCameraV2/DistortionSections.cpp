#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/DistortionSections.h"

#include <cstdio>
#include <memory>
#include <optional>

#include "camfirm/common/misc/Boards.h"
#include "camfirm/drivers/NVMParser/ChartSection.h"
#include "camfirm/drivers/NVMParser/SharedSections.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace Nvm;

struct CNVMParserDistCal_H2::Revision {
  const char* className;
  const char* logSource;
  int projectErrorLine;
  std::uint16_t pixelSize;  // its offset
  std::uint16_t bytes;
  bool knowsProject53 = false;
  bool printsInFull = false;  // with 15 digits, and with the radius
};

namespace {

constexpr CNVMParserDistCal_H2::Revision kRevision1 = {.className = "CNVMParserDistCal_H2V1",
                                                       .logSource = NVM_SECTION_SOURCE("CNVMParserDistCal_H2V1"),
                                                       .projectErrorLine = 110,
                                                       .pixelSize = 437,
                                                       .bytes = 439,
                                                       .printsInFull = true};
constexpr CNVMParserDistCal_H2::Revision kRevision4 = {.className = "CNVMParserDistCal_H2V4",
                                                       .logSource = NVM_SECTION_SOURCE("CNVMParserDistCal_H2V4"),
                                                       .projectErrorLine = 119,
                                                       .pixelSize = 275,
                                                       .bytes = 288,
                                                       .knowsProject53 = true};
constexpr CNVMParserDistCal_H2::Revision kRevision6 = {.className = "CNVMParserDistCal_H2V6",
                                                       .logSource = NVM_SECTION_SOURCE("CNVMParserDistCal_H2V6"),
                                                       .projectErrorLine = 110,
                                                       .pixelSize = 437,
                                                       .bytes = 447};

struct ProjectDefaults {
  OutputWindows windows;
  float pixelSize;  // µm
};

std::optional<ProjectDefaults> DefaultsOf(std::uint32_t project, bool knowsProject53) {
  constexpr OutputWindows kLow = {{640, 640}, {512, 512}, {400, 400}};
  constexpr OutputWindows kTele = {{640, 640}, {480, 480}, {360, 360}};
  constexpr OutputWindows kLarge = {{1224, 1224}, {936, 936}, {720, 720}};
  const bool isLow = ThisBoard().hasLowModuleWindow;
  if (project == kWideKJQ) return {{isLow ? kLow : kWideWindows, 1.4f}};
  if (project == kTele54) return {{kTele, 1.0f}};
  if (project == kProject40) return {{isLow ? kLow : kLarge, 1.0f}};
  if (project == kProject53 && knowsProject53) return {{kLarge, 0.9f}};
  return std::nullopt;
}

// The optical offset in mm is the mean over the charts of the image distance less the lens's position. The image
// distance is taken to be the focal length, except for the nearest of four charts, where the lens equation gives it.
float OpticalOffset(const PolynomialSection& stored) {
  constexpr double kNearestChartPerMillimetre = 0.008189136291795305;
  const float efl = stored.efl;
  const auto position = [&](int chart) { return stored.chartPflZEstimate[chart] / 1000; };
  if (stored.chartPflZEstimate[3].bits == 0)
    return ((efl - position(0)) + (efl - position(1)) + (efl - position(2))) / 3;
  const auto nearest = static_cast<float>(1 / (1 / efl - kNearestChartPerMillimetre) - position(0));
  return ((efl - position(1)) + nearest + (efl - position(2)) + (efl - position(3))) * 0.25f;
}

void CreationLog(const char* className, Bytes section) {
  CLogger::Print("%s pDistCal = %p version = 0x%x\n", className, section.Address(), section[0]);
}

}  // namespace

CNVMParserDistCalV5::CNVMParserDistCalV5(const Origin& origin) : CNVMParserDistCalBase(origin) {
  CreationLog("CNVMParserDistCalV5", pNVM);
}

void CNVMParserDistCalV5::ParseDistCalData(sDistortionCalData* record) const {
  ChartsDecode(pNVM, record);
  LensTemperatureDecode(pNVM, record);
}

void CNVMParserDistCalV5::ParseDistChartData(sDistortionChartC3* chart, int index) const {
  ChartDecode(pNVM, chart, index);
}

int CNVMParserDistCalV5::GetAPSCalData(sApsCalData* aps) const {
  ChartApsDecode(pNVM, aps);
  if (aps->cameraModule == kWideXKQ && aps->cameraVersion == 27) {
    aps->dynamicDistortionFactor_m = std::bit_cast<float>(0x3AB7'BB3C);
    aps->dynamicDistortionFactor_b = std::bit_cast<float>(0x4084'7208);
  }
  if (aps->cameraModule == kWide25 && aps->cameraVersion == 14)
    aps->EFL_Model_Temp_COE = pNVM.As<ChartSection>().tempCo_um_degC;
  return 0;
}

CNVMParserDistCal_H2::CNVMParserDistCal_H2(const Origin& origin, const Revision& revision, const Extension& extension)
    : CNVMParserDistCalBase(origin), revision_(revision) {
  if (extension.className)
    CLogger::Print("%s pDistCal = %p version = 0x%x, NOTE extends on version 0x%x\n", extension.className,
                   pNVM.Address(), pNVM[0], extension.base);
  else
    CreationLog(revision.className, pNVM);
}

void CNVMParserDistCal_H2::ParseDistCalData(sDistortionCalData* record) const {
  const std::uint32_t project = container_.GetBuildInfoCameraProject();
  if (const auto defaults = DefaultsOf(project, revision_.knowsProject53))
    defaults->windows.StoreIn(record);
  else
    UnsupportedProjectLog(revision_.logSource, __func__, project, revision_.projectErrorLine);
  PolynomialDecode(pNVM, modelNumber, record);
  PixelSizeDecode(revision_.pixelSize, record);
  record->polynomial.pixelScale = project == kProject40 ? 0.5 : 1.0;
}

void CNVMParserDistCal_H2::PixelSizeDecode(std::size_t offset, sDistortionCalData* record) const {
  if (const auto stored = pNVM.As<F16>(offset); stored.bits != 0)
    record->polynomial.pixSize_um = stored;
  else if (const auto defaults = DefaultsOf(container_.GetBuildInfoCameraProject(), revision_.knowsProject53))
    record->polynomial.pixSize_um = defaults->pixelSize;
  record->pixSize_nm = record->polynomial.pixSize_um * 1000;
}

// The first build of two projects has no optical offset of its own.
int CNVMParserDistCal_H2::GetAPSCalData(sApsCalData* aps) const {
  PolynomialApsDecode(pNVM, aps);
  const auto stored = pNVM.As<PolynomialSection>();
  if (stored.apsOpticalOffset.bits == 0 && IsOneOf(container_.GetBuildInfoCameraProject(), {kWideKJQ, kTele54}) &&
      container_.GetBuildInfoCameraBuild() == 'P')
    aps->apsOpticalOffset = OpticalOffset(stored);
  return 0;
}

std::uint64_t CNVMParserDistCal_H2::SpecialFn(std::uint64_t param, std::uint64_t first, std::uint64_t second,
                                              std::uint64_t third) {
  if (!AsksForData(param, first, second, third)) return 0;
  struct Scratch : ffwAllocated {
    sDistortionCalData record = {};
  };
  if (const std::unique_ptr<Scratch> scratch{new Scratch}) {
    ParseDistCalData(&scratch->record);
    CalibrationPrint(scratch->record);
  }
  char name[64];
  std::snprintf(name, sizeof name, "unsigned char RCAM_DISTORTION_H2V%u", pNVM[0]);
  container_.CStyleByteMapDump(pNVM.First(revision_.bytes), name);
  return 0;
}

void CNVMParserDistCal_H2::CalibrationPrint(const sDistortionCalData& record) const {
  const sDistortionCalData::PolynomialLayout& data = record.polynomial;
  const char* real = revision_.printsInFull ? "  %s[%u] %.15lf\n" : "  %s[%u] %f\n";
  const char* whole = "  %s[%u] %u\n";
  const auto print = [&](const char* format, const char* name, auto entry) {
    for (unsigned i = 0; i < std::size(data.basePolynomialOrder); ++i) outputter_(format, name, i, entry(i));
  };
  print(real, "baseCoef", [&](unsigned i) { return data.baseCoef[i]; });
  print(real, "baseInverseCoef", [&](unsigned i) { return data.baseInverseCoef[i]; });
  print(whole, "basePolynomialOrder", [&](unsigned i) { return data.basePolynomialOrder[i]; });
  print(real, "dynCoef", [&](unsigned i) { return data.dynCoef[i]; });
  print(real, "dynInverseCoef", [&](unsigned i) { return data.dynInverseCoef[i]; });
  print(whole, "dynPolynomialOrder", [&](unsigned i) { return data.dynPolynomialOrder[i]; });
  outputter_("  Optical Center: X %f, Y %f, model number %u (1 for OC_X flipped)\n", data.oc_X, data.oc_Y, modelNumber);
  outputter_("  focuslPFLChart: Min %f Max %f\n", data.focusPFLChartMin, data.focusPFLChartMax);
  outputter_("  pixelSize:      %f um\n", data.pixSize_um);
  if (revision_.printsInFull) outputter_("  radius:      %f mm\n", data.radius);
}

CNVMParserDistCal_H2V1::CNVMParserDistCal_H2V1(const Origin& origin, const Extension& extension)
    : CNVMParserDistCal_H2(origin, kRevision1, extension) {}
CNVMParserDistCal_H2V4::CNVMParserDistCal_H2V4(const Origin& origin, const Extension& extension)
    : CNVMParserDistCal_H2(origin, kRevision4, extension) {}
CNVMParserDistCal_H2V6::CNVMParserDistCal_H2V6(const Origin& origin) : CNVMParserDistCal_H2(origin, kRevision6) {}

int CNVMParserDistCal_H2V3::GetAPSCalData(sApsCalData* aps) const {
  constexpr std::size_t kAuxCode = 433, kAuxValue = 435;
  aps->distortionAuxCode = pNVM.As<U16>(kAuxCode);
  aps->distortionAuxValue = pNVM.As<F16>(kAuxValue);
  return CNVMParserDistCal_H2V2::GetAPSCalData(aps);
}

void CNVMParserDistCal_H2V9::ParseDistCalData(sDistortionCalData* record) const {
  constexpr std::size_t kPixelScale = 281;
  CNVMParserDistCal_H2V4::ParseDistCalData(record);
  PixelSizeDecode(PolynomialSection::kPixelSizeSince9, record);
  record->polynomial.pixelScale = pNVM.As<F16>(kPixelScale);
}
