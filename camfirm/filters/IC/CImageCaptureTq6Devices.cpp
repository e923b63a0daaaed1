// Finds the camera module's devices on the channel's buses, and reads the module's memory.

#include <utility>

#include "camfirm/bases/COisDevice.h"
#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/bases/CTOFSensor.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/FE/CDMADrv.h"
#include "camfirm/drivers/FE/CSensorInterface.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/LPDP/CLPDPTq11.h"
#include "camfirm/drivers/MIPI/CMipiCsi2.h"
#include "camfirm/drivers/NVMParser/CNVStorageKinds.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CMMU.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"
#include "camfirm/filters/LensController/CLensController.h"
#include "camfirm/service/CLensService.h"
#include "camfirm/service/CTuningParamService.h"

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6Devices";

constexpr std::uint32_t kPlaceholderSensorId = 0xbeef;
constexpr std::uint32_t kProbeClock = 18;

// The module's memory holds up to four copies of one page.
constexpr std::uint32_t kPages = 4;
constexpr std::uint32_t kPageBytes = 1024;
constexpr std::uint32_t kFormatBytes = 64;

struct Extent {
  std::uint32_t offset;
  std::uint32_t length;
};
struct PageLayout {
  Extent serialNumber, colorCal, lscCal, dpc, dispAlsCal;
};
constexpr PageLayout kLayoutUpTo3 = {{0, 30}, {31, 18}, {49, 477}, {558, 465}, {526, 32}};
constexpr PageLayout kLayout4 = {{0, 30}, {31, 18}, {49, 477}, {654, 369}, {526, 128}};

// Returns the module data that the host has announced in a boot argument, mapped for good; or null.
const sSensorModuleDeviceData* DeviceDataMap(std::uint64_t channel) {
  constexpr std::uint64_t kBootArguments[CImageCaptureTq6::kChannels] = {3, 4, 6, 7};
  constexpr std::uint64_t kHeaderBytes = sizeof(sSensorModuleDeviceData);
  std::uint32_t address = 0;
  if (!CEnvironment::instance || CEnvironment::instance->BootArg(kBootArguments[channel], &address) != 0 || !address)
    return nullptr;

  const auto* data = reinterpret_cast<const sSensorModuleDeviceData*>(std::uintptr_t{address});
  if (address % alignof(sSensorModuleDeviceData) == 0 && InSharedWindow(address, kHeaderBytes)) {
    CMMU::instance->WireShared(address, kHeaderBytes, 0);
    const std::uint64_t bytes = kHeaderBytes + data->length;
    CMMU::instance->UnwireShared(address, kHeaderBytes, 0);
    if (InSharedWindow(address, bytes) && CMMU::instance->WireShared(address, bytes, 0) == 0) return data;
  }
  FFW_ERROR("ch %zu: module data at %#x is not in shared memory", channel, address);
  return nullptr;
}

void PowerRegister(CDeviceDriverPeripheral* device, std::uint64_t channel, ePowerRail rail) {
  if (device && CPowerSupply::instance) CPowerSupply::instance->RegisterDevice(device, channel, rail);
}

}  // namespace

void CImageCaptureTq6::AttachDevice(eDeviceType kind, CDeviceDriver* driver) {
  const auto attach = [driver]<typename Driver>(Driver*& handle) { handle = static_cast<Driver*>(driver); };
  // clang-format off
  switch (kind) {
    case DEVICE_BUS:              return attach(devices_.bus);
    case DEVICE_MIPI:             return attach(devices_.mipi);
    case DEVICE_SENSOR_INTERFACE: return attach(devices_.sensorInterface);
    case DEVICE_DMA_IN:           return attach(devices_.dmaIn);
    case DEVICE_DMA_OUT:          return attach(devices_.dmaOut);
    case DEVICE_SENSOR:           return attach(devices_.sensor);
    case DEVICE_FOCUS:            return attach(devices_.focus);
    case DEVICE_STROBE:           return attach(devices_.strobe);
    case DEVICE_LPDP:             return attach(devices_.lpdp);
    case DEVICE_THUMBNAIL_DMA:    return attach(devices_.thumbnailDma);
  }
  // clang-format on
}

// Everything but the sensor, which has been looked for before.
void CImageCaptureTq6::ModuleDiscover() {
  DiscoveredRows& rows = DiscoveredRowsOf(channel_);
  char name[kNameBytes];
  if (!devices_.nvStorage) rows.storage = NVStorageDiscover(rows.storage, NameAppend(name, "NVStorage"));
  if (devices_.sensor) SensorAdopt();
  TracePoint(KTRACE_EVENT_SensorBooted);
  if (!devices_.focus) {
    rows.focus = AutoFocusDiscover(rows.focus, NameAppend(name, "AutoFocus"), FocusProbesGet(), channel_);
    TracePoint(KTRACE_EVENT_IC_AutoFocusDiscover);
  }
  if (!devices_.strobe) {
    rows.strobe = StrobeDiscover(rows.strobe, NameAppend(name, "Strobe"));
    TracePoint(KTRACE_EVENT_IC_StrobeDiscover);
  }
  if (!devices_.led) rows.led = LEDDiscover(rows.led, NameAppend(name, "LED"));
  if (devices_.led && devices_.nvColorCal)
    devices_.led->CorrectionFactorSet(devices_.nvColorCal->GetIndicatorLEDCorrectionFactor());
}

void CImageCaptureTq6::SensorAdopt() {
  CImageSensor& sensor = *devices_.sensor;
  if (sensor.IsBootRequired()) SensorBootStart();
  sensor.ModuleInfoGet();
  TracePoint(KTRACE_EVENT_ModuleInfoGet);
  module_.discovered = true;
  if (devices_.sensorInterface) devices_.sensorInterface->InputSet(SensorInterfaceType(), channel_);
  SensorInfoRefresh();
  SensorTriggersAttach();
  SensorModuleRegister();
}

void CImageCaptureTq6::SensorInfoRefresh() {
  module_.sensorInfo = {};
  devices_.sensor->InfoGet(&module_.sensorInfo);
}

void CImageCaptureTq6::SensorTriggersAttach() {
  devices_.sensor->AttachSema(Trigger(IC_TRIGGER_RISING_VSYNC), Trigger(IC_TRIGGER_FALLING_VSYNC),
                              Trigger(IC_TRIGGER_DMA_DONE));
}

void CImageCaptureTq6::SensorModuleRegister() {
  const sCImageSensorModuleInfo& module = module_.sensorInfo.module;
  if (CLensService::instance)
    CLensService::instance->SetSensorModuleInfo(channel_, devices_.sensor->IDGet(), module.lens.id, module.actuator.id,
                                                module.integratorPlantCode);
}

std::uint8_t CImageCaptureTq6::ModuleConfigGet() const {
  CNVStorageSerialNumber* section = devices_.nvSerialNumber;
  CNVStorageSerialNumber::stModuleConfig config;
  return section && section->Validate() && section->GetModuleConfig(&config) ? config.project : 0;
}

// Null leaves the channel without a tuning.
void CImageCaptureTq6::TuningReplace(CSensorTuningParam* tuning) {
  CTuningParamService* service = CTuningParamService::instance;
  if (service && devices_.tuning) service->TuningParamUnregister(channel_);
  delete std::exchange(devices_.tuning, tuning);
  if (service && tuning) service->TuningParamRegister(channel_, tuning);
}

// A sensor that answers gets its tuning and the sections of the module's memory.
std::uint64_t CImageCaptureTq6::SensorAttach(std::uint64_t start, const char* name, SensorProbes table,
                                             const sSensorModuleDeviceData* deviceData, std::uint64_t channel) {
  const std::uint8_t moduleConfig = ModuleConfigGet();
  return ProbeCyclic(table, start, [&](const SensorProbe& probe) {
    devices_.sensor = probe.IsAttached(devices_.bus, name, this, deviceData, moduleConfig, channel);
    if (!devices_.sensor) return false;
    if (CTuningParamService::instance) TuningReplace(probe.CreateTuning("SensorTuning", this));
    if (devices_.nvStorage)
      devices_.sensor->NVStorageInit(devices_.nvSerialNumber, devices_.nvColorCal, devices_.nvLscCal, devices_.nvDpc);
    return true;
  });
}

std::uint64_t CImageCaptureTq6::SensorDiscover() {
  if (!devices_.bus || !devices_.bus->SmbHwOK()) {
    if (LogsErrors()) FFW_ERROR("%s: SMB HW not ok!", Name());
    TuningReplace(CSensorTuningParam::Create("SensorTuning", this));
    return 0;
  }

  const bool clockSwitchedOn = IspSensorInputClockInit(channel_, kProbeClock, false) != 0;
  module_.deviceData = DeviceDataMap(channel_);
  std::uint64_t& row = DiscoveredRowsOf(channel_).sensor;
  char name[kNameBytes];
  const SensorProbes table = SensorProbesGet(CSystemConfigurator::instance->ConnectivitiesGet(channel_)->sensorList);
  row = SensorAttach(row, NameAppend(name, "Sensor"), table, module_.deviceData, channel_);

  if (CImageSensor* sensor = devices_.sensor) {
    PowerRegister(sensor, channel_, RAIL_SENSOR);
    if (devices_.tuning) devices_.tuning->SetImageSensorHandle(sensor);
    sensor->GetBasicModuleInfo(&module_.hasFocus, &module_.hasStrobe, &module_.sensorType, &module_.hasOis);
  } else if (CTuningParamService::instance) {
    CLogger::Print("No sensor found on channel %zu !\n", channel_);
    TuningReplace(CSensorTuningParam::Create("SensorTuning", this));
  }
  if (clockSwitchedOn) IspSensorInputClockOff(port_);
  devices_.savedSensor = devices_.sensor;
  TracePoint(KTRACE_EVENT_IC_SensorDiscover);
  return row;
}

std::uint64_t CImageCaptureTq6::FakeSensorDiscover(std::uint64_t start, const char* name, SensorProbes table,
                                                   std::uint32_t sensorId) {
  module_.fakeDeviceData = {.sensorId = sensorId, .fake = 1, .reserved = {}, .length = 0};
  return SensorAttach(start, name, table, &module_.fakeDeviceData, sensorId);
}

std::uint64_t CImageCaptureTq6::AutoFocusDiscover(std::uint64_t start, const char* name, FocusProbes table,
                                                  std::uint64_t channel) {
  if (!devices_.sensor) return start;
  sCImageSensorInfo info;
  devices_.sensor->InfoGet(&info);
  CSystemConfigurator& configurator = *CSystemConfigurator::instance;
  const int busIndex = configurator.ConnectivitiesGet(channel)->focus;
  CSMBusController* bus = info.module.focus.present && busIndex >= 0 ? configurator.SMBInstanceGet(busIndex) : nullptr;
  if (!bus) return start;

  const auto attach = [&](FocusProbe probe) {
    devices_.focus = probe(bus, name, this, &info, channel);
    return devices_.focus != nullptr;
  };
  const std::uint64_t row = ProbeCyclic(table, start, attach);
  if (!devices_.focus && info.module.oisPresent) {
    ProbeCyclic(OisProbesGet(), 0, attach);
    devices_.ois = static_cast<COisDevice*>(devices_.focus);
  }
  PowerRegister(devices_.focus, channel, RAIL_FOCUS);
  return row;
}

// The system configurator knows which strobes the board may have.
std::uint64_t CImageCaptureTq6::StrobeDiscover(std::uint64_t start, const char* name) {
  if (!devices_.sensor) return start;
  sCImageSensorInfo info;
  devices_.sensor->InfoGet(&info);
  if (!info.module.led.present) return start;
  CSystemConfigurator& configurator = *CSystemConfigurator::instance;
  const int busIndex = configurator.ConnectivitiesGet(channel_)->strobeA;
  CSMBusController* bus = busIndex == -1 ? devices_.bus : configurator.SMBInstanceGet(busIndex);
  if (bus) devices_.strobe = configurator.StrobeConfiguratorGet(bus, name, devices_.sensor->IDGet(), channel_);
  PowerRegister(devices_.strobe, channel_, RAIL_STROBE);
  return start;
}

std::uint64_t CImageCaptureTq6::LEDDiscover(std::uint64_t start, const char*) {
  if (!devices_.led && devices_.sensor) devices_.led = devices_.sensor->LEDDeviceGet();
  return start;
}

std::uint64_t CImageCaptureTq6::NVStorageDiscover(std::uint64_t start, const char* name) {
  devices_.nvStorage = nullptr;
  const std::uint64_t row = ProbeCyclic(StorageProbesGet(), start, [&](StorageProbe probe) {
    devices_.nvStorage = probe(devices_.bus, name, this);
    return devices_.nvStorage != nullptr;
  });
  ProcessNVStorage();
  return row;
}

// Each section is taken from the first page in which it validates. One that never does keeps the last page's copy.
void CImageCaptureTq6::ProcessNVStorage() {
  CNVStorage* memory = devices_.nvStorage;
  std::uint8_t page[kPageBytes];
  if (!memory || !memory->Read(0, page, kFormatBytes)) return;
  const std::uint32_t format = DetermineNVMFormat(page, kFormatBytes);
  if (format == kNVMFormatBlank || format == kNVMFormatUnknown) return;
  const PageLayout& layout = format == 4 ? kLayout4 : kLayoutUpTo3;

  char name[kNameBytes];
  const auto create = [&]<typename Section>(Section*& handle, const char* suffix, Extent extent) {
    handle = new Section(NameAppend(name, suffix), memory, nullptr, 0, kPages);
    if (handle) handle->Init(extent.length);
    return std::pair<CNVStorageSection*, Extent>(handle, extent);
  };
  std::pair<CNVStorageSection*, Extent> missing[] = {
      create(devices_.nvSerialNumber, "SerialNumber", layout.serialNumber),
      create(devices_.nvColorCal, "ColorCal", layout.colorCal),
      create(devices_.nvLscCal, "LscCal", layout.lscCal),
      create(devices_.nvDpc, "Dpc", layout.dpc),
  };
  devices_.nvDispAlsCal = new CNVStorageDispAlsCal(
      NameAppend(name, "DispAlsCal"), memory, static_cast<int>(layout.dispAlsCal.offset), layout.dispAlsCal.length);

  bool complete = false;
  for (std::uint32_t number = 0; number < kPages && !complete; ++number) {
    if (!memory->Read(static_cast<int>(number * kPageBytes), page, kPageBytes)) continue;
    complete = true;
    for (auto& [section, extent] : missing) {
      if (!section) continue;
      if (section->SetBank(number) && section->Write(0, page + extent.offset, extent.length) && section->Validate())
        section = nullptr;
      else
        complete = false;
    }
  }
}

void CImageCaptureTq6::InstallPlaceholderSensor() {
  devices_.sensor = devices_.placeholderSensor;
  SensorInfoRefresh();
  if (devices_.tuning) TuningReplace(CSensorTuningParam::Create("SensorTuning", this));
  SensorTriggersAttach();
  CaptureDataReset();
}

// The real sensor's driver is deleted, so there is no way back to it. If no driver can simulate the sensor that the
// host asks for, the placeholder takes its place.
bool CImageCaptureTq6::InstallFakeSensor(std::uint32_t sensorId) {
  if (sensorId == 0) {
    if (LogsErrors()) FFW_ERROR("restore sensor back is NOT supported yet\n");
    return false;
  }
  if (const eIcState state = fsm_.Get(); state != IC_STATE_IDLE && state != IC_STATE_OFF) {
    if (LogsErrors()) FFW_ERROR("%s: the sensor cannot be replaced while it captures", Name());
    return false;
  }
  TransientTasksWait();
  module_.moduleInfoCached = false;
  if (sensorId == kPlaceholderSensorId) {
    InstallPlaceholderSensor();
    return true;
  }

  if (!devices_.savedSensor && devices_.sensor) {
    devices_.savedSensor = devices_.sensor;
  } else {
    if (devices_.savedSensor != devices_.placeholderSensor) SensorDelete(devices_.savedSensor);
    devices_.sensor = nullptr;
    FakeSensorDiscover(0, "FakeSensor", FakeSensorProbesGet(), sensorId);
    devices_.savedSensor = devices_.sensor;
    if (!devices_.sensor) {
      InstallPlaceholderSensor();
      return true;
    }
  }
  SensorInfoRefresh();
  SensorModuleRegister();
  SensorTriggersAttach();
  CaptureDataReset();
  return true;
}

void CImageCaptureTq6::SensorDelete(CImageSensor* sensor) {
  if (!sensor) return;
  if (CPowerSupply::instance) CPowerSupply::instance->RegisterDevice(nullptr, channel_, RAIL_SENSOR);
  if (devices_.tuning) devices_.tuning->SetImageSensorHandle(nullptr);
  if (devices_.lensController)
    devices_.lensController->SetupLensDeviceByChannel(channel_, nullptr, nullptr, nullptr, nullptr);
  if (sensor == devices_.tof) TofRelease();
  delete sensor;
}
