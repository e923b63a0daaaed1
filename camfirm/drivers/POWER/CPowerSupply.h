#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <span>

#include "camfirm/bases/CDeviceDriverPeripheral.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

class CPipe;
struct ffwMsg;

enum ePowerRail : std::uint32_t {
  RAIL_SENSOR = 0,
  RAIL_SENSOR_AUX = 1,
  RAIL_FOCUS = 2,
  RAIL_STROBE = 3,
  RAIL_SHARED = 4,  // one supply for all devices
  RAIL_ALL = 5,
};

enum ePowerOutputSrc : std::uint32_t {
  POWER_OUTPUT_VCM_CODE = 0,
  POWER_OUTPUT_VCM_BOOST = 2,
  POWER_OUTPUT_ADC_SUPPLY = 3,
  POWER_OUTPUT_LASER = 4,
  POWER_OUTPUT_SPAD = 5,
};

// An entry of a list that names the system GPIO of each rail of a module. The list ends with kEnd.
struct sPowerRailDescr {
  static constexpr std::uint32_t kFirstToken = 0xAA55'0001;
  static constexpr std::uint32_t kEnd = 0xAA55'FFFF;

  std::uint32_t token;
  std::uint32_t gpio;
};

struct sPowerSupplyMeasurements {
  static constexpr std::uint32_t kPrintAll = 0xFFFF'FFFF;

  std::uint32_t request;
  float temperatures[4] = {};  // °C
  float levels[4] = {};        // voltages and currents
};

// A step of a power sequence.
struct sConfigScript {
  enum eCommand : std::uint8_t {
    WRITE = 0,  // the value to the chip's register
    WRITE_ALT = 1,
    WAIT = 17,           // for `value` ms
    SHUTDOWN_LINE = 18,  // of the camera that the argument names
    CLOCK_LINE = 19,
    GPIO = 20,
    END = 255,
  };

  std::uint16_t argument;
  std::uint8_t value;
  eCommand command;
};
static_assert(sizeof(sConfigScript) == 4);

// Switches the supplies of the camera modules. A device is a camera channel, from 0 to 3.
//
// Every change runs in the supply's own task, in the order of the requests, so any task may ask and a chip driver needs
// no lock. A reply only says that the request has run: failures of the chip are not reported. Requests for a device or
// rail that does not exist are ignored. The flags tell what was switched here, and are never read from the hardware.
class CPowerSupply : public CDeviceDriver {
 public:
  static constexpr std::uint64_t kDevices = 4;
  static constexpr std::uint64_t kNeverOn = ~std::uint64_t{0};
  static constexpr std::uint64_t kPrintAdc = 0xADC;  // a code of SpecialFn

  CPowerSupply(const char* name, CObject* parent);
  ~CPowerSupply() override;

  TaskId Run();  // starts the task, which sets `instance`
  void WaitTaskReady();

  // These wait until the task has run the request.
  virtual int Init();
  int Reset() override;
  virtual int WaitHWReady();
  virtual int TurnOnPower(std::uint64_t device, ePowerRail rail);  // follows the board's redirection of the device
  virtual int TurnOffPower(std::uint64_t device, ePowerRail rail);
  virtual int TurnOffSelRail(std::uint32_t deviceMask, std::uint64_t devices);
  virtual int TurnOffAllRail();

  // These do not wait. `bits` are in the chip driver's own encoding.
  virtual int TurnOnAllRail();
  virtual int TurnOnDevicePower(std::uint32_t bits);
  virtual int TurnOffDevicePower(std::uint32_t bits);

  bool RegisterDevice(CDeviceDriverPeripheral* driver, std::uint64_t device, ePowerRail rail);
  bool IsPowerOn(std::uint64_t device, ePowerRail rail) const;
  std::uint64_t GetPowerOnTimeCode(std::uint32_t bit) const;
  virtual std::uint32_t ConvertPowerRailBitfields(std::uint64_t device, ePowerRail rail) const = 0;

  // These run in the caller's task. A supply that lacks one logs that, leaves the outputs alone and returns 0.
  virtual int GetState(void* state);
  virtual int GetBoardInfo(std::uint32_t* platform, std::uint32_t* revision);
  virtual int MiscOutputSet(ePowerOutputSrc source, float value, int mode, std::uint64_t selector);
  virtual int MiscOutputParamGet(std::uint32_t parameter, std::uint32_t* value);
  virtual std::uint16_t ManualConversionRead(std::uint16_t channel, std::uint16_t option);
  virtual const sPowerRailDescr* GetPowerRail(std::uint64_t device, ePowerRail rail);
  virtual int MeasurementsReadGet(sPowerSupplyMeasurements*) { return 0; }
  virtual std::uint32_t PowerSupplyConfigValidate() { return 0; }  // a bit for each fault

  // Fills the fields that the list names, and switches the GPIOs that it names.
  static void PowerRailMapping(const sPowerRailDescr* list, sPowerRailInfo* info);
  static void ForceTurnOnPowerRail(bool on, const sPowerRailDescr* list);

  static CPowerSupply* instance;  // null on a board without a supply

 protected:
  // The chip driver's side, called by the task.
  virtual void CmdInit(bool) {}
  virtual int CmdTurnOnDevicePower(std::uint32_t) { return 0; }
  virtual int CmdTurnOffDevicePower(std::uint32_t bits) = 0;  // a whole device comes with its index in bits 24-31
  virtual int setCameraEnable(std::uint32_t, bool) { return 1; }
  virtual void deinit() {}

  // Runs the script up to its end or an END entry.
  void sendScript(std::span<const sConfigScript> script);
  void sendScript(std::initializer_list<sConfigScript> steps) { sendScript(std::span(steps.begin(), steps.size())); }
  virtual void ScriptWrite(std::uint16_t, std::uint8_t) {}
  virtual void ScriptUnknown(std::uint8_t command);

  // The cameras' shutdown and clock lines. Writing 0 shuts a camera down, and lets its clock run.
  static void ShutdownLineSet(std::uint32_t camera, std::uint32_t value);
  static std::uint32_t ShutdownLineGet(std::uint32_t camera);
  static void ClockLineSet(std::uint32_t camera, std::uint32_t value);
  static std::uint32_t ClockLineGet(std::uint32_t camera);

  // Logs the supply's name, the time and a camera's shutdown line in a format, and the address of those lines.
  void LineLog(const char* format, std::uint32_t camera) const;
  void BlockLog() const;

  bool IsOn(std::uint32_t bits) const { return cameraPowerBitEnable & bits; }  // any of them
  // Whether a device has a strobe on that needs one of the bits, perhaps as a torch without its camera.
  bool IsStrobeInUse(std::uint32_t bits) const;
  void TimeCodesSet(std::uint32_t bits, std::uint64_t timeCode);

  void ClassInfo(const char* className) const;  // the body of a chip driver's Info

  // Runs the outstanding requests, ends the task and calls deinit. The destructor of every chip driver begins with it,
  // while its overrides still exist.
  void ShutDown();

  std::uint32_t cameraPowerBitEnable = 0;  // the chip's bits that are on

 private:
  static constexpr std::uint32_t kRails = RAIL_ALL;
  static constexpr std::uint32_t kReplies = 8;
  static constexpr std::uint32_t kChipBits = 32;

  enum class eCode : std::int32_t;
  struct Arguments;

  static void PowerSupplyDrvTask();
  int Cmd(eCode code, const Arguments& arguments, int timeout);
  std::uint8_t ReplyClaim();
  void Execute(eCode code, const Arguments& arguments);
  int CmdTurnOnPower(std::uint64_t device, ePowerRail rail);
  int CmdTurnOffPower(std::uint64_t device, ePowerRail rail);
  int CmdTurnOnAllRail();
  int CmdTurnOffAllRail();
  int CmdTurnOffSelRail(std::uint32_t deviceMask, std::uint64_t devices);
  void DeviceTurnOff(std::uint64_t device);
  void FlagsSet(std::uint64_t device, ePowerRail rail, bool on);
  void StateClear();
  int NotSupported(const char* operation) const;

  CPipe* pipe_ = nullptr;
  TaskId task_ = 0;
  SemaphoreId replies_[kReplies] = {};
  bool replyClaimed_[kReplies] = {};
  SemaphoreId taskReady_ = 0;
  std::uint64_t powerOnTimeCodes_[kChipBits] = {};
  bool railOn_[kDevices][kRails] = {};
};
