// How the IMX303 reads its module's memory, and what it tells about the module.

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/Platform.h"
#include "camfirm/drivers/SENSOR/IMX303/CImageSensorIMX303.h"
#include "camfirm/drivers/SENSOR/Legacy/LegacyModule.h"
#include "camfirm/drivers/SENSOR/ModuleSerial.h"
#include "camfirm/drivers/SENSOR/ShadingGrid.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace SensorFamily;

namespace {

// A section of defects is a count and a stream of entries: 13 bits of column, 12 of row, and perhaps a type.
struct DefectSection {
  std::uint16_t offset;
  std::uint8_t maxEntries;
  std::uint8_t typeBits = 0;
  std::uint8_t pairDistance = 0;  // to the second pixel of a pair, in the direction that the type names
  PixelPosition size = {1, 1};
};
constexpr DefectSection kDefectSections[] = {
    {0xA80, 8, 2, 2}, {.offset = 0xA9C, .maxEntries = 2, .size = {2, 4}},
    {0xAA4, 8, 2, 4}, {0xAC0, 8, 1},
    {0xADB, 45},      {0xB69, 150},
    {0xD3F, 45},
};

}  // namespace

int CImageSensorIMX303::NVMDataLoadFromSensor(std::uint32_t offset, std::uint32_t length) {
  const char* const kLogSource = model_.logSource;
  if (IsExternalNVMDataLoaded(offset, length)) return 0;
  const bool uncorrected = CorrectionIsSwitchedOff(IDGet(), IDGet() == 0x303 ? 1 : 2);
  RegOneByteUpdate(kNvmCorrection, uncorrected ? kCorrectionOff : kCorrectionOn);
  if (!NvmRead(offset, length) && LogsErrors()) FFW_ERROR("%s: bad NVM", Name());
  if (uncorrected && offset == 0 && length != 0 && HasBadCorrectionSetting())
    CLogger::Print("Bad ECC setting module C3040. Setting special mode.\n");
  return 0;
}

bool CImageSensorIMX303::HasBadCorrectionSetting() const { return Image().As<Nvm::BeU16>(Legacy::kBuild) == 0x3040; }

bool CImageSensorIMX303::IsMisread() const { return BootArgOrZero(0) & 1 && HasBadCorrectionSetting(); }

int CImageSensorIMX303::ModuleInfoGet() {
  RevisionRead();
  NVMDataLoadFromSensor(0, kNvmBytes);
  GetRegisterValues(registerValues_);
  pixFreqCount_ = 1;
  mipiFreqCount_ = static_cast<std::uint16_t>(IsFirstRevision() ? 1 : linkRates_.size());
  moduleInfo_.cameraBuild = Build();
  Legacy::ModuleInfoDecode(Image(), chip_.focusId, &moduleInfo_);
  ModuleInfoGetQZT();
  FocusLimitsDecode();
  getSensorSerialNumString();
  ManufacturingDateSet(&moduleInfo_);
  LoadDefectTable();
  driveLevel_ = DefaultDriveLevel();
  return 0;
}

// The limits are stored for a converter with one bit more than the actuator's. Builds 0x5x lack the lens's sag in their
// macro limit, and one early series has its infinity limit on the wrong side of the peak.
void CImageSensorIMX303::FocusLimitsDecode() {
  using Legacy::kDacOffset;
  const Legacy::Fields image = Image();
  const std::size_t limits = Legacy::FocusLimitsOffset(image);
  int infinity = image.Signed(limits), macro = image.Signed(limits + 2) + kDacOffset;
  const int peak = image.Signed(limits - 6);
  if (GetProjectID() == Legacy::kQZT && GetProjectVer() == 12 && Plant() == 2 && Build() == 0x30 && infinity >= peak)
    infinity = peak - (infinity - peak) / 2;
  if (Build() >> 4 == 5)
    macro = std::min<int>(macro + Saturate<int>(178 / (aps_.microsToB / 100.0f + 2)), Legacy::kLargestDac);
  Legacy::FocusLimitsSet((infinity + kDacOffset) / 2, macro / 2 == 0 ? Legacy::kLargestDac / 2 : macro / 2,
                         &moduleInfo_);
}

void CImageSensorIMX303::GetBasicModuleInfo(bool* hasFocus, bool* hasStrobe, eSensorType* type, bool* hasOis) const {
  *hasFocus = *hasStrobe = true;
  *hasOis = false;
  *type = SENSOR_TYPE_COLOR;
}

int CImageSensorIMX303::getSensorSerialNumString() {
  return SerialNumber::Of(Image().From(Legacy::kSerial)).TextMake(moduleInfo_.moduleSerialNumString);
}

int CImageSensorIMX303::getSensorSerialNumStringQZT(char* out, std::size_t size, const std::uint8_t* raw) {
  char text[sizeof sCImageSensorModuleInfo::moduleSerialNumString];
  const int result = SerialNumber::Of(Nvm::Bytes(raw, sizeof(Nvm::StoredSerial))).TextMake(text);
  if (size != 0) Nvm::Bytes::Of(text).First(size - 1).CopyTo(out, size);
  return result;
}

void CImageSensorIMX303::PerModuleLSCInfoGet(std::uint8_t* columns, std::uint8_t* rows, std::uint16_t* bytes) const {
  kGrid15x11.InfoGet(columns, rows, bytes);
}

void CImageSensorIMX303::PerModuleLSCGet(std::uint8_t* valid, std::uint8_t* table, float* xPositions,
                                         float* yPositions) {
  kGrid15x11.PositionsGet(xPositions, yPositions);
  *valid = Legacy::ShadingTableGet(Image().From(Legacy::kShading), kGrid15x11.Bytes(), ShadingSumCoversHead(), table);
}

bool CImageSensorIMX303::ShadingSumCoversHead() const {
  return Build() == 0x50 || Build() >= 0x60 || (Build() >> 4 == 4 && Plant() == 3);
}

void CImageSensorIMX303::LoadDefectTable() {
  constexpr std::size_t kMaxPixels = 308, kHermitBlocks[] = {0x300, 0x317}, kHermitCount = 3;
  defects_.Begin({8, 12}, kMaxPixels);
  for (const DefectSection& section : kDefectSections) {
    BitCursor entries(Image().From(section.offset + 1));
    for (int left = std::min(Image()[section.offset], section.maxEntries); left > 0; --left) {
      const int column = static_cast<int>(entries.Take(13)), row = static_cast<int>(entries.Take(12));
      const std::uint32_t type = entries.Take(section.typeBits);
      defects_.BlockAdd({column, row}, section.size);
      if (section.pairDistance != 0) defects_.Add(PairPartner({column, row}, type, section.pairDistance));
    }
  }
  for (const std::size_t block : kHermitBlocks) {
    if (Image()[block] & 1) defects_.HermitsAdd(Image()[block + kHermitCount], Image().From(block + kHermitCount + 1));
  }
}
