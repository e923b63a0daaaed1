#pragma once

#include <vector>

#include "camfirm/bases/CTOFSensor.h"
#include "camfirm/bases/TofRecords.h"

// It keeps the identifiers that it is programmed with.
struct TofSensor : CTOFSensor {
  explicit TofSensor(CObject* parent = nullptr) : CTOFSensor("Tof", parent, 0, nullptr, 0x10, nullptr, false) {}
  using CImageSensor::AnalogGainUpdate, CImageSensor::DigitalGainUpdate, CImageSensor::ExposureUpdate;
  using CImageSensor::ExposureWithTotalVUpdate, CImageSensor::StreamingStart, CImageSensor::TotalVSizeSet;
  using CTOFSensor::TofBankConfigSet, CTOFSensor::TofGlobalConfigSet;

  int TofBankConfigSet(const sCIspTofBankCommandParams*, bool*, const sCIspTofBankConfig* config) override {
    ids.push_back(config->header[0] << 8 | config->header[1]);
    totalCount = __builtin_bswap32(config->totalCount);
    return 0;
  }
  int TofBankXyShiftSet(const sCIspTofBankCommandParams*, bool*, const sCIspTofBankXyShiftParams* shift,
                        const std::uint8_t*, std::uint32_t id, std::uint32_t, sCIspTofOffsetFrameInternal*) override {
    return ids.push_back(id), x += shift->dx, y += shift->dy, 0;
  }
  int TofGlobalConfigSet(const sCIspTofGlobalConfig*, bool*, std::uint32_t) override { return 0; }
  int TofTbcSeqSet(const sCIspTofTransmitterBankContext*) override { return 0; }

  std::uint32_t IDGet() const override { return 0; }
  int ModuleInfoGet() override { return 0; }
  void InfoGet(sCImageSensorInfo*) const override {}
  int InitSettingsSet(std::uint32_t) override { return 0; }
  int ConfigSet(std::uint64_t) override { return 0; }
  const sCImageSensorConfig* ConfigGet(std::uint64_t) const override { return nullptr; }
  int OutputSizeSet(std::uint16_t, std::uint16_t) override { return 0; }
  int StartPositionSet(std::uint16_t, std::uint16_t) override { return 0; }
  int StreamingStart() override { return 0; }
  int StreamingStop() override { return 0; }
  std::uint16_t FrameRateSet(std::uint16_t) override { return 0; }
  int AnalogGainUpdate(std::uint16_t) override { return 0; }
  int DigitalGainUpdate(std::uint16_t) override { return 0; }
  int ExposureUpdate(std::uint32_t) override { return 0; }
  int ExposureWithTotalVUpdate(std::uint32_t, std::uint32_t) override { return 0; }
  int TotalVSizeSet(std::uint32_t) override { return 0; }
  std::uint32_t LatchPointLineCountGet(eImageSensorUpdateType) const override { return 0; }
  std::uint32_t SensorAnalogGainQuery(std::uint16_t&) const override { return 0; }

  std::vector<std::uint32_t> ids;
  std::uint32_t totalCount = 0;
  int x = 0, y = 0;
};
