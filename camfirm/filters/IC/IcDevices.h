#pragma once

#include <cstdint>

#include "camfirm/bases/CImageSensor.h"

class CAutoFocusDevice;
class CDMADrv;
class CNVStorage;
class CLPDPTq11;
class CLensController;
class CMipiCsi2;
class CNVStorageColorCal;
class CNVStorageDispAlsCal;
class CNVStorageDpc;
class CNVStorageLscCal;
class CNVStorageSerialNumber;
class COisDevice;
class COisModelDrv;
class CSMBusController;
class CSensorInterface;
class CSensorTuningParam;
class CStrobeDriver;
class CTOFSensor;

// The kinds of driver that the owner of a capture filter can attach to it.
enum eDeviceType : std::uint32_t {
  DEVICE_BUS = 0,
  DEVICE_MIPI = 1,
  DEVICE_SENSOR_INTERFACE = 2,
  DEVICE_DMA_IN = 3,
  DEVICE_DMA_OUT = 4,
  DEVICE_SENSOR = 5,
  DEVICE_FOCUS = 6,
  DEVICE_STROBE = 7,
  DEVICE_LPDP = 8,
  DEVICE_THUMBNAIL_DMA = 9,
};

// The drivers of one camera. Any of them may be null. The object tree owns them.
struct IcDevices {
  // The path from the sensor to memory.
  CSMBusController* bus = nullptr;
  CMipiCsi2* mipi = nullptr;
  CLPDPTq11* lpdp = nullptr;
  CSensorInterface* sensorInterface = nullptr;
  CDMADrv* dmaOut = nullptr;
  CDMADrv* thumbnailDma = nullptr;
  CDMADrv* dmaIn = nullptr;  // Feeds replayed and reprocessed frames.

  // The camera module.
  CImageSensor* sensor = nullptr;
  CImageSensor* savedSensor = nullptr;        // The last real or fake sensor that was found.
  CImageSensor* placeholderSensor = nullptr;  // Stands in when the host asks for it.
  CTOFSensor* tof = nullptr;                  // The sensor, if it measures time of flight.
  CAutoFocusDevice* focus = nullptr;
  COisDevice* ois = nullptr;  // A stabiliser is also the focus actuator.
  CStrobeDriver* strobe = nullptr;
  CStrobeDriver* led = nullptr;
  CSensorTuningParam* tuning = nullptr;

  // The module's memory and its sections.
  CNVStorage* nvStorage = nullptr;
  CNVStorageSerialNumber* nvSerialNumber = nullptr;
  CNVStorageColorCal* nvColorCal = nullptr;
  CNVStorageLscCal* nvLscCal = nullptr;
  CNVStorageDpc* nvDpc = nullptr;
  CNVStorageDispAlsCal* nvDispAlsCal = nullptr;

  CLensController* lensController = nullptr;
  COisModelDrv* oisModel = nullptr;
};

// A task that does one thing beside the filter's: the sensor's boot, for example.
enum class eIcTaskState : int { Idle = 0, Running = 1, Done = 2 };

struct IcTransientTask {
  bool IsRunning() const { return state == eIcTaskState::Running; }
  bool IsDone() const { return state == eIcTaskState::Done; }

  eIcTaskState state = eIcTaskState::Idle;
  TaskId id = 0;
};

// What discovery has learnt about the camera module.
struct IcModuleState {
  bool discovered = false;
  bool powered = false;
  bool moduleInfoCached = false;
  IcTransientTask boot;
  sCImageSensorInfo sensorInfo = {};
  const sSensorModuleDeviceData* deviceData = nullptr;  // From the host, in shared memory.
  sSensorModuleDeviceData fakeDeviceData = {};          // A fake sensor keeps its address.

  // The answer of the sensor's GetBasicModuleInfo.
  bool hasFocus = false;
  bool hasStrobe = false;
  bool hasOis = false;
  eSensorType sensorType = {};

  std::uint32_t busSelection = 0;  // The host's choice of the sensor's bus controller.
};
