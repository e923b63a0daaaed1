#pragma once

#include <cstdint>
#include <span>

#include "camfirm/common/misc/sConnectivity.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

class CConfigDrv;
class CDebugUtility;
class CGPIODriver;
class CISPTimer;
class CLPDPTq11;
class CMemoryDump;
class CPowerSupply;
class CSMBusController;
class CSpmiController;
class CStrobeDriver;
class TunableManager;

enum eISPClock : std::uint32_t { ISP_CLOCK_LOW = 0, ISP_CLOCK_MEDIUM = 1, ISP_CLOCK_HIGH = 2 };
enum eISPHWBlock : std::uint32_t { ISP_HW_BLOCK_FACE_DETECTION = 0 };

// Registers through which a frequency or bandwidth is asked for: the value goes into the first one, and a bit in the
// other tells of it.
struct [[gnu::packed]] sCIspPMPControlDescriptor {
  std::uint64_t scratch;
  std::uint64_t interrupt;
  std::uint32_t bit;
};
static_assert(sizeof(sCIspPMPControlDescriptor) == 20);

// What the host has granted one user of its memory cache.
struct sMCacheClient {
  std::uint32_t size;  // bytes
  std::uint8_t identifierTot;
  std::uint8_t identifier[3];
  bool valid;
};

// Settings that several subsystems share. ResetParams brings them back to these values.
struct sSystemConfig {
  bool enabled = true;                // false on a system with only two slots
  std::uint32_t ltmDriver = 0;        // which driver the local tone mapping uses
  std::uint32_t masterSlaveMask = 0;  // the channels that run in master-slave pairs
  std::uint32_t useCase = 0;          // overrides the choice of register tunables
  bool keepsClock = false;            // stills do not raise the clock of the ISP
};

// The one object that knows the board. It exists while the ISP is powered, and owns what the cameras share: the I2C
// buses, the power supply, the GPIO lines, the ISP timers and the register tunables.
class CSystemConfigurator : public CObject {
 public:
  static constexpr std::uint32_t kSMBuses = 4;      // on the chip
  static constexpr std::uint32_t kAllSMBuses = 16;  // with those behind a bridge
  static constexpr std::uint32_t kSpmiBuses = 3;
  static constexpr std::uint32_t kMCacheClients = 5;
  static constexpr std::uint32_t kNoChannel = ~0u;

  // Brings the chip and the board up, which takes some milliseconds.
  CSystemConfigurator(const char* name, CObject* parent, bool restoreTunables);
  // Only loads the board's records, and touches no hardware. Every bus is the dummy.
  CSystemConfigurator(const char* name, CObject* parent);
  ~CSystemConfigurator() override;

  using CObject::Info;
  int Info() const override;
  std::uint64_t SpecialFn(std::uint64_t command, std::uint64_t a, std::uint64_t b, std::uint64_t c) override;

  // The board's wiring. ConnectivitiesGet returns null for a channel that the board does not have.
  static const sConnectivity* ConnectivitiesGet(std::uint64_t channel);
  static void SifInterfaceUpdate(std::uint64_t channel, std::int32_t sif);
  // Buses and cameras are below 4. The lines are offsets in the ISP's GPIO block, the voltages in mV.
  static void GetDeviceSMBRegisterMap(std::uint64_t bus, sSMBSetupRegs* setup);
  static std::uint32_t GetDeviceSensorResetMap(std::uint64_t camera);
  static std::uint32_t GetDeviceSensorClockMap(std::uint64_t camera);
  static std::uint32_t GetDeviceStrobeNTCVoltageMap();
  static std::uint32_t GetDeviceStrobeIVFMVoltageMap();

  // The channel whose frames, or whose exposure, focus and white balance, the channel follows; itself when it follows
  // none. The setters change the channel's whole group, and nothing for a channel in no group.
  virtual std::uint32_t MasterChannelGet(std::uint64_t channel) const;
  virtual void MasterChannelSet(std::uint64_t channel, std::uint32_t master);
  virtual void Master3AChannelSet(std::uint64_t channel, std::uint32_t master);
  virtual std::uint32_t MasterSlaveMaskGet() const { return config_.masterSlaveMask; }
  void MasterSlaveMaskSet(std::uint32_t mask) { config_.masterSlaveMask = mask; }
  virtual std::uint32_t StatsMasterModeGet() const { return statsMasterMode_; }  // 0: no statistics serve others
  virtual void StatsMasterModeSet(std::uint32_t mode) { statsMasterMode_ = mode; }
  virtual std::uint32_t StatsMasterGet() const { return statsMaster_; }
  virtual void StatsMasterSet(std::uint32_t channel) { statsMaster_ = channel; }
  std::uint32_t IrRgbStereoDepthGet() const { return irRgbMode_; }  // all ones until the host sets it
  virtual void IrRgbStereoDepthSet(std::uint32_t mode) { irRgbMode_ = mode; }
  bool RestoresTunables() const { return restoresTunables_; }  // the constructor's flag
  bool FrontPairSyncGet() const { return frontPairSync_; }
  void FrontPairSyncSet(bool inSync) { frontPairSync_ = inSync; }
  sSystemConfig* SysConfigGet() { return &config_; }
  virtual void ResetParams();

  // Buses. SMBInstanceGet returns the dummy for a bus that the board lacks; the last two may return null.
  virtual CSMBusController* SMBInstanceGet(std::uint64_t bus);
  CSMBusController* DummyInstanceGet() const { return dummyBus_; }
  virtual CSpmiController* SpmiInstanceGet(std::uint64_t) { return nullptr; }
  virtual CLPDPTq11* LPDPInstanceGet() { return linkReceiver_; }
  virtual int SpmiControllerInit() { return 1; }

  // Finds the flash or projector that goes with a sensor model. Returns null if there is none.
  CStrobeDriver* StrobeConfiguratorGet(CSMBusController* bus, const char* name, std::uint16_t sensorId,
                                       std::uint64_t channel);

  // Lends one of the four timers; null when all are lent. A timer is stopped before it is returned.
  CISPTimer* ISPTimerGet();
  void ISPTimerReturn(CISPTimer* timer);

  // GPIO lines, by their index in the board's map. A shared line stays on until all its users have switched it off.
  void GpioSet(int gpio, bool on);
  std::uint32_t GpioRead(int gpio);  // 0 for a line that does not exist
  int GpioIsrRegister(int gpio, void* argument);
  int GpioIsrUnregister(int gpio, void* argument);
  int GpioIsrClear(int gpio);
  void GpioInfo();

  // Clocks. Frequencies are in Hz.
  void IspClockInit();
  virtual std::uint32_t IspSensorInputClockInit(std::uint64_t channel, std::uint32_t frequency, bool flag);
  virtual std::uint32_t IspSensorInputClockOff(std::uint64_t) { return 0; }
  virtual std::uint32_t SensorInputClockGet(std::uint64_t) { return 0; }
  virtual void IspClockOff();
  static std::uint64_t IspTimestampFrequency();
  static std::uint64_t IspTimerFrequency();
  static std::uint64_t IspSMBFrequency();
  static std::uint32_t ClockToMicroSecondConvert(std::uint32_t ticks);

  // Requests to the platform's performance manager. They do nothing until PMPControlSetup. Bandwidths are in MB/s.
  virtual void PMPControlSetup(const sCIspPMPControlDescriptor& clock, const sCIspPMPControlDescriptor& bandwidth);
  virtual void PMPFrequencyRequest(eISPClock clock);
  virtual void PMPFrequencyRequest(std::uint32_t) {}  // MHz
  void PMPFrequencyRequestDefault();
  virtual void PMPBandWidthRequest(std::uint32_t read, std::uint32_t write);
  std::uint32_t TotalBandwidthGet() const { return pmp_.totalBandwidth; }
  void PMPBandWidthRenew();  // asks for the current budget of real-time DMA
  virtual void DefaultISPClkControlSet(std::uint32_t clock, std::uint32_t megahertz);  // 0 MHz: the eISPClock holds
  eISPClock DefaultISPClkControlGet() const { return pmp_.defaultClock; }
  std::uint32_t DefaultISPClkInMHzGet() const { return pmp_.defaultMegahertz; }
  std::uint16_t FreqDitherModeGet() const { return pmp_.dither; }
  void FreqDitherModeSet(std::uint16_t mode) { pmp_.dither = mode; }

  // Chooses the register tunables by how the two front-end pipes are used.
  void IspHPerfBlockInit(std::uint64_t channel, bool pipe0Live, bool pipe1Live, bool faceId);
  void IspHPerfBlockInit(std::uint64_t channel, bool live, std::uint32_t streamingMode, bool faceId);
  void IspHPerfBlockInitDual(std::uint64_t channel, bool live, std::uint32_t streamingMode, bool faceId);
  void IspHPerfBlockReset();
  void LoadRawReprocessingTunables(std::uint64_t channel);
  void UnloadRawReprocessingTunables(std::uint64_t) {}
  void LoadUnitTestTunables() {}
  virtual void StreamsStopped() {}  // The last camera has stopped.
  // The factor for the latency that a channel's sensor interface tolerates; 0 asks for no limit.
  virtual std::uint32_t SIFLatencyToleranceGet(std::uint64_t /*channel*/) const { return 0; }
  void StaticTunablesCheck();

  // The budget of real-time DMA in MB/s, of one channel or of all. Both return the sum.
  std::uint32_t GetRTBWR(std::uint64_t channel, std::uint32_t& read, std::uint32_t& write) const;
  std::uint32_t GetRTBWR(std::uint32_t& read, std::uint32_t& write) const;
  // Books a DMA that moves `pixels` of `bits` each in that many µs.
  void RTDmaRequest(std::uint64_t channel, std::uint32_t dma, std::uint32_t pixels, std::uint32_t bits,
                    float microseconds);

  // The ISP engine, with room for that many register images.
  virtual void CreateISPEngine(std::uint32_t images);
  virtual void DeleteISPEngine();
  virtual bool IsHWBlockSupported(std::uint32_t) const { return true; }  // an eISPHWBlock
  virtual CDebugUtility* GetDebugUtility() const { return nullptr; }
  virtual int MorritInterruptCtrl(bool, SemaphoreId = 0) { return 0; }
  virtual int MorritIntEventClear() { return 0; }

  // Limits of the chip, in pixels.
  std::uint16_t MaxFESWidthGet() const { return 4224; }
  std::uint16_t MaxFESHeightGet() const { return 3176; }
  virtual std::uint16_t MaxRawWidthGet(std::uint64_t) const { return 4224; }
  virtual std::uint16_t MaxRawHeightGet(std::uint64_t) const { return 3024; }
  std::uint16_t MaxTileWidthGet() const { return 2304; }

  // Around a suspension.
  virtual void GpioSuspend();
  virtual void GpioReset();
  virtual void SaveHWRegConfigs() {}
  virtual void LoadHWRegConfigs() {}

  // The host's memory cache. Numbers are below kMCacheClients.
  sMCacheClient MCacheClientGet(std::uint32_t client) const;
  void MCacheClientSet(std::uint32_t client, const sMCacheClient& granted);
  virtual void DsidClearRegistersSet(const std::uint32_t (&registers)[4]);

  static CSystemConfigurator* instance;

 protected:
  static constexpr std::uint32_t kGpioDrivers = 8;
  static constexpr std::uint32_t kTimers = 4;
  static constexpr int kBusPriority = 20;

  struct sGpioMapEntry {
    CGPIODriver* (*driver)();
    std::uint16_t pin;
    const char* name;
  };

  struct sGPIOConfig {
    CGPIODriver* drivers[kGpioDrivers] = {};
    std::uint16_t firstIndex[kGpioDrivers] = {};  // of each driver's pins among all
    std::uint16_t pinCount = 0;
    std::span<const sGpioMapEntry> map;
    std::span<const int> sharedLines;
    std::uint8_t* references = nullptr;  // for each entry of the map
  };

  struct TimerSlot {
    CISPTimer* timer = nullptr;
    bool available = false;
  };

  struct PerformanceManager {
    bool PMPCtrlEn = false;
    sCIspPMPControlDescriptor frequencyRegisters = {};
    sCIspPMPControlDescriptor bandwidthRegisters = {};
    eISPClock defaultClock = ISP_CLOCK_LOW;
    std::uint32_t defaultMegahertz = 0;
    std::uint32_t lastMegahertz = 0;
    std::uint16_t dither = 0;
    std::uint16_t lastDither = 0;
    std::uint32_t totalBandwidth = 0;
    std::uint32_t rBWR = 0;
    std::uint32_t wBWR = 0;
  };

  CSMBusController* buses_[kAllSMBuses] = {};
  CPowerSupply* powerSupply_ = nullptr;
  CLPDPTq11* linkReceiver_ = nullptr;
  sGPIOConfig gpio_;
  TimerSlot timers_[kTimers];
  PerformanceManager pmp_;

 private:
  static void ChannelMappingInit();
  static sConnectivity& ConnectivityChange(std::uint64_t channel);
  static sMultiChannelGroup* GroupOf(std::uint64_t channel);
  void ChannelsInfo() const;

  void SmbChannelInit();
  void SmbDeviceAppend() {}
  void DummyBusCreate();
  CPowerSupply* PowerDiscoverSMB(const char* name, CObject* parent);

  void GeneralGpioInit();
  void GeneralGpioDeinit();
  static void GpioMapInitParvo(sGPIOConfig* config, CObject* parent);
  static void GpioDriverAdd(sGPIOConfig* config, std::uint32_t index, CGPIODriver* driver);
  void GpioDriverDeinit(std::uint64_t index, const char* operation);
  CGPIODriver* GpioResolve(int gpio, bool forSet = false) const;
  bool GpioIsShared(int gpio) const;

  void TunablesLoad(std::uint32_t mode);
  void TunablesRestore();
  void NotImplemented(const char* operation) const;

  static sVirtualChannelRecord vcList[];
  static std::uint32_t totVCs;
  static sMultiChannelGroup multiChannelList[];
  static std::uint32_t totMultiChannels;

  CMemoryDump* memoryDump_ = nullptr;
  CConfigDrv* configDriver_ = nullptr;
  TunableManager* tunables_ = nullptr;
  CSMBusController* dummyBus_ = nullptr;
  std::uint32_t usedBuses_ = 0;
  ResourceId gpioLock_ = 0;

  sSystemConfig config_;
  std::uint32_t statsMasterMode_ = 0;
  std::uint32_t statsMaster_ = kNoChannel;
  std::uint32_t irRgbMode_ = ~0u;
  bool frontPairSync_ = false;
  bool restoresTunables_ = false;
  sMCacheClient mcacheClients_[kMCacheClients] = {
      {0, 1, {4}, false}, {0, 3, {10, 11, 12}, false}, {0, 1, {4}, false}, {0, 1, {4}, false}, {0, 1, {13}, false}};
  std::uint32_t dsidClearRegisters_[4] = {};
};
