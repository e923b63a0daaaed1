// Commands that read the camera module's memories.

#include <algorithm>

#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/drivers/NVMParser/CNVStorageKinds.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/IC/CModulePower.h"
#include "camfirm/filters/IC/IcCommand.h"

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6Cmd";

sCICNVStorageInfo::Entry Describe(const CNVStorage* storage) {
  if (!storage) return {};
  return {.bankCount = static_cast<std::uint8_t>(storage->GetBankCount()),
          .currentBank = static_cast<std::uint8_t>(storage->GetCurrentBank()),
          .valid = 1,
          .size = storage->GetSize()};
}

sCICNVStorageInfo::Entry DescribeSection(CNVStorageSection* section) {
  sCICNVStorageInfo::Entry entry = Describe(section);
  entry.valid = section && section->Validate();
  return entry;
}

void StorageDescribe(sCICNVStorageInfo& info, const IcDevices& devices) {
  info = {Describe(devices.nvStorage),         DescribeSection(devices.nvSerialNumber),
          DescribeSection(devices.nvColorCal), DescribeSection(devices.nvLscCal),
          DescribeSection(devices.nvDpc),      Describe(devices.nvDispAlsCal)};
  info.memory.size = 0;
}

// Returns the number of bytes that were read: all of them, or none.
std::uint64_t StorageRead(CNVStorage& storage, const ICCmd::DeviceNVMGet& request, std::uint64_t bytes) {
  if (request.offset >= storage.GetSize() || bytes > storage.GetSize()) return 0;
  return storage.Read(static_cast<int>(request.offset), request.buffer, bytes) ? bytes : 0;
}

}  // namespace

std::span<const IcCommand> CImageCaptureTq6::StorageCommands() {
  using ic::Immediate;
  using Ic = CImageCaptureTq6;
  static constexpr IcCommand kTable[] = {
      Immediate([](Ic& ic, ICCmd::DeviceNVMGet& c) {
        const CModulePower power(ic.channel_, {RAIL_ALL});
        c.bytes = ic.DeviceNVMRead(c);
      }),
      Immediate([](Ic& ic, const ICCmd::DeviceNVMReload& c) { ic.CmdDeviceNVMReload(c); }),
      Immediate<CFilterCmd>([](Ic& ic, const ICCmd::NVStorageInfoGet& c) { StorageDescribe(*c.value, ic.devices_); }),
  };
  return kTable;
}

bool CImageCaptureTq6::SensorNVMOffsetCheck(std::uint64_t offset) const {
  const std::uint32_t size = devices_.sensor->DataSizeGet();
  if (offset >= size)
    CLogger::Log("%s: Offset(%zu) is out of range, which is bigger than nvmDataSize(%u)\n", Name(), offset, size);
  return offset < size;
}

std::uint64_t CImageCaptureTq6::DeviceNVMRead(const ICCmd::DeviceNVMGet& request) {
  const auto bytes = Saturate<std::uint32_t>(request.bytes);
  const auto absent = [this](const char* format) -> std::uint64_t {
    if (LogsErrors()) FFW_ERROR(format, Name());
    return 0;
  };
  const auto section = [&](CNVStorage* storage, const char* absence) {
    return storage ? StorageRead(*storage, request, bytes) : absent(absence);
  };

  switch (request.device) {
    case CIC_DEVICE_SENSOR:
      if (!SensorOrLog() || !SensorNVMOffsetCheck(request.offset)) return 0;
      return devices_.sensor->NVMDataGet(request.offset, request.buffer, bytes, false);
    case CIC_DEVICE_STORAGE:
      if (!devices_.nvStorage) return absent("%s: There is no nonvolatile storage device");
      return StorageRead(*devices_.nvStorage, request,
                         std::min<std::uint64_t>(bytes, devices_.nvStorage->GetSize() - request.offset));
    case CIC_DEVICE_SERIAL_NUMBER:
      return section(devices_.nvSerialNumber, "%s: There is no nonvolatile storage serial number device");
    case CIC_DEVICE_COLOR_CAL:
      return section(devices_.nvColorCal, "%s: There is no nonvolatile storage color calibration device");
    case CIC_DEVICE_LENS_SHADING_CAL:
      return section(devices_.nvLscCal, "%s: There is no nonvolatile storage lens shading calibration device");
    case CIC_DEVICE_DEFECT_LIST:
      return section(devices_.nvDpc, "%s: There is no nonvolatile storage DPC device");
    case CIC_DEVICE_DISPLAY_ALS_CAL:
      return section(devices_.nvDispAlsCal, "%s: There is no nonvolatile storage Display ALS Calibration device");
    case CIC_DEVICE_STROBE_NVM_1:
    case CIC_DEVICE_STROBE_NVM_0:
      if (!devices_.strobe) break;
      return devices_.strobe->NVMDataGet(eProjectorComponent{request.device == CIC_DEVICE_STROBE_NVM_1},
                                         Saturate<std::uint32_t>(request.offset), request.buffer, bytes);
    default:
      break;
  }
  return absent("%s: There is no device");
}

void CImageCaptureTq6::CmdDeviceNVMReload(const ICCmd::DeviceNVMReload& request) {
  const CModulePower power(channel_, {RAIL_ALL});
  if (power.SwitchedOn() && devices_.sensor) devices_.sensor->Reset();
  if (request.device != CIC_DEVICE_SENSOR) {
    if (LogsErrors()) FFW_ERROR("%s: There is no device", Name());
    return;
  }
  if (!SensorOrLog()) return;
  if (SensorNVMOffsetCheck(request.offset))
    devices_.sensor->NVMDataGet(request.offset, nullptr, Saturate<std::uint32_t>(request.bytes), true);
  if (HasProjector()) {
    CLogger::Log("%s: reload Drelt and Zemra NVMs\n", Name());
    devices_.strobe->ReloadStrobeSN();
  }
}
