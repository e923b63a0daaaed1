// The image-sensor base's access to the module's memory and calibration.
#include <algorithm>
#include <cstring>
#include <utility>

#include "camfirm/bases/CImageSensor.h"
#include "camfirm/drivers/NVMParser/CNVStorageKinds.h"
#include "camfirm/drivers/NVMParser/NvmNumbers.h"

namespace {

void UniformGrid(std::uint8_t count, float first, float last, float* positions) {
  for (int i = 0; i < count; ++i)
    positions[i] = i == 0 ? first : first + static_cast<float>(i) * (last - first) / static_cast<float>(count - 1);
}

}  // namespace

std::uint32_t CImageSensor::NVMDataGet(std::uint32_t offset, std::uint8_t* out, std::uint32_t length, bool reload) {
  if (!data_ || offset >= dataSize_) return 0;
  const std::uint32_t count = std::min(dataSize_ - offset, length);
  if (reload || !nvmCached_) {
    // Drivers read nothing while the copy counts as complete. It still does after a part of it was read again.
    const bool wasCached = std::exchange(nvmCached_, false);
    if (NVMDataLoadFromSensor(offset, count) == 0) nvmCached_ |= wasCached;
  }
  if (out) std::memcpy(out, data_ + offset, count);
  return count;
}

void CImageSensor::NVStorageInit(CNVStorageSerialNumber* serial, CNVStorageColorCal* color, CNVStorageLscCal* shading,
                                 CNVStorageDpc*) {
  if (serial && serial->Validate()) SerialNumberTake(*serial);
  if (color && color->Validate()) ColorCalTake(*color);
  if (shading && shading->Validate()) lscCal_ = shading;
}

void CImageSensor::SerialNumberTake(CNVStorageSerialNumber& serial) {
  sCImageSensorModuleInfo& info = moduleInfo_;
  if (const int id = serial.GetModuleID(); id >= 1) info.moduleId = static_cast<std::uint32_t>(id);
  if (const char* text = serial.GetSerialNumString()) {
    std::strncpy(info.moduleSerialNumString, text, sizeof info.moduleSerialNumString - 1);
    info.moduleSerialNumString[sizeof info.moduleSerialNumString - 1] = 0;
  }
  if (CNVStorageSerialNumber::stDate date; serial.GetDate(&date)) {
    info.moduleYear = date.year;
    info.moduleWorkWeek = date.week;
    info.moduleDayofWeek = date.day;
  }
  if (CNVStorageSerialNumber::stModuleConfig config; serial.GetModuleConfig(&config)) {
    info.integratorPlantCode = config.plant;
    info.lens = {.present = 1, .id = config.lens};
    info.ircf.id = config.irFilter;
    info.cameraBuild = config.build;
    info.moduleConfig = config.project;
  }
  if (const int revision = serial.GetNVMRevision(); revision >= 1)
    info.nvmRevision = static_cast<std::uint32_t>(revision);
}

void CImageSensor::ColorCalTake(CNVStorageColorCal& color) {
  const int mode = color.GetMode();
  if (mode != 0 && mode != 1) return;
  const auto take = [shift = color.GetScaleFactor()](std::uint16_t& ratio, int stored) {
    if (stored >= 1) ratio = static_cast<std::uint16_t>(stored << shift);
  };
  sModuleColorRatios& ratios = moduleInfo_.colorCal[mode];
  moduleInfo_.colorCalMode = static_cast<std::uint8_t>(mode);
  take(ratios.rgA, color.GetRgA());
  take(ratios.bgA, color.GetBgA());
  take(ratios.rgD50, color.GetRgD50());
  take(ratios.bgD50, color.GetBgD50());
}

std::uint8_t CImageSensor::ComputeCRC8(const std::uint8_t* data, std::size_t length, std::uint8_t polynomial) {
  return Nvm::ComputeCRC8(data, length, polynomial);
}

void CImageSensor::StaticDefectTableGet(std::uint32_t, sCImageSensorStaticDefecTableInfo* info, std::uint32_t* count,
                                        sCIspStaticDPCData*) const {
  if (info) *info = {};
  if (count) *count = 0;
}

void CImageSensor::PerModuleLSCInfoGet(std::uint8_t* columns, std::uint8_t* rows, std::uint16_t* bytes) const {
  *columns = *rows = 0;
  *bytes = 0;
}

void CImageSensor::PerModuleLSCGet(std::uint8_t* valid, std::uint8_t* table, float*, float*) {
  if (valid) *valid = false;
  if (table) *table = 0;
}

void CImageSensor::PerModuleComputeUniformLSCGridPos(std::uint8_t columns, std::uint8_t rows, float x0, float x1,
                                                     float y0, float y1, float* xPositions, float* yPositions) {
  if (!xPositions || !yPositions) return;
  UniformGrid(columns, x0, x1, xPositions);
  UniformGrid(rows, y0, y1, yPositions);
}

void CImageSensor::LscOffsetsGet(std::uint32_t* first, std::uint32_t* second, std::uint32_t* third) const {
  *first = lscOffsets_[0];
  *second = lscOffsets_[1];
  *third = lscOffsets_[2];
}

// The header stays: the answer goes back to the host in the same record.
int CImageSensor::FPDCGet(sCIspCmdChSensorFPDCGet* record) {
  if (!record) return 1;
  record->revision = 0;
  record->coefficients = {};
  record->crcValid = 0;
  return 0;
}

float CImageSensor::GetFixedPinHoleFocalLength(bool& valid) const {
  valid = false;
  return 0;
}
