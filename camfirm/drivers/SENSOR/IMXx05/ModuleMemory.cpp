// What the modules of the IMX405 and IMX505 have in common.

#include <array>

#include "camfirm/drivers/SENSOR/IMXx05/CImageSensorIMXx05.h"
#include "camfirm/drivers/SENSOR/LpdpRegisters.h"
#include "camfirm/drivers/SENSOR/ModuleSerial.h"
#include "camfirm/drivers/SENSOR/ShadingGrid.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace SensorFamily;

bool CImageSensorIMXx05::IdentityExamine(const Model& model, CSMBusController* bus, std::uint16_t identity,
                                         std::uint64_t channel) {
  CLogger::Print("IMX%x:%s ID: 0x%02X%02X ch %zu\n", model.id, "IsAttached", identity >> 8, identity & 0xFF, channel);
  return identity == model.id && NVMDataAccessible(model, bus);
}

void CImageSensorIMXx05::NvmHeaderPrint(Nvm::Bytes header) {
  for (Nvm::Bytes b = header; b; b = b.From(16)) {
    CLogger::Print(
        "NVM Header Info:   %02x %02x %02x %02x   %02x %02x %02x %02x  %02x %02x %02x %02x   %02x %02x %02x %02x\n",
        b[0], b[1], b[2], b[3], b[4], b[5], b[6], b[7], b[8], b[9], b[10], b[11], b[12], b[13], b[14], b[15]);
  }
}

// The header is read without error correction, and tells whether the rest may have it.
int CImageSensorIMXx05::NVMDataLoadFromSensor(std::uint32_t offset, std::uint32_t length) {
  constexpr std::uint32_t kNoCorrectionFlag = 1;  // of boot argument 0
  if (!NvmNeedsReading()) return 0;
  RegOneByteUpdate(kNvmCorrection, kCorrectionOff);
  NvmPageLoad(bus_, deviceAddress_, 0);
  const auto header = RegistersAs<std::array<std::uint8_t, kNvmPageBytes>>(kNvmData);
  NvmCorrection correction = NvmHeaderExamine(Nvm::Bytes::Of(header));
  if (CorrectionIsSwitchedOff(IDGet(), kNoCorrectionFlag)) correction = kCorrectionOff;
  RegOneByteUpdate(kNvmCorrection, correction);
  NvmRead(offset, length);
  return 0;
}

void CImageSensorIMXx05::ModuleInfoComplete(const sModuleColorRatios& color) {
  constexpr std::uint8_t kAbsolute = 1;
  moduleInfo_.lens.present = moduleInfo_.ircf.present = 1;
  moduleInfo_.led = {.present = 1, .id = 1};
  moduleInfo_.colorCalMode = kAbsolute;
  moduleInfo_.colorCal[kAbsolute] = color;
  getSensorSerialNumString();
  ManufacturingDateSet(&moduleInfo_);
}

void CImageSensorIMXx05::InfoGet(sCImageSensorInfo* info) const {
  const std::uint32_t callersType = info->sensorType;
  CImageSensorLpdp::InfoGet(info);
  info->sensorType = callersType;
}

void CImageSensorIMXx05::PerModuleLSCInfoGet(std::uint8_t* columns, std::uint8_t* rows, std::uint16_t* bytes) const {
  Grid().InfoGet(columns, rows, bytes);
}

// The list counts from the corner of mode 0, and the module's memory from a little outside the array.
void CImageSensorIMXx05::LoadDefectTable() {
  constexpr std::size_t kDirectory = 0x0E00;
  constexpr PixelPosition kArrayOrigin = {.column = 8, .row = 44};
  const PixelPosition corner = Corner();
  defects_.Begin({kArrayOrigin.column + corner.column, kArrayOrigin.row + corner.row});
  defects_.DirectoryAdd(Image().From(kDirectory));
  HermitDefectsAdd();
}

ModeGeometry CImageSensorIMXx05::GeometryOf(std::uint32_t config) const {
  const sCImageSensorConfig& mode = *ConfigGet(config);
  const ReadOutWindow& window = chip_.windows[mode.regListIndex];
  const PixelPosition corner = Corner();
  return {
      {window.xStart - corner.column, window.yStart - corner.row}, mode, {window.digitalCropX, window.digitalCropY}};
}
