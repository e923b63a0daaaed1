#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

class CLPDPTq11;
class CSMBusController;
class CSpmiController;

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

// The one object that knows the board. It exists while the ISP is powered. Nothing is behind most of it yet.
class CSystemConfigurator : public CObject {
 public:
  CSystemConfigurator(const char* name, CObject* parent);
  ~CSystemConfigurator() override;

  // Non-zero when the call switched the clock on.
  virtual std::uint32_t IspSensorInputClockInit(std::uint64_t channel, std::uint32_t frequency, bool flag);
  virtual std::uint32_t IspSensorInputClockOff(std::uint64_t channel);
  virtual std::uint32_t SensorInputClockGet(std::uint64_t channel);
  virtual void IspClockOff();

  static constexpr bool IsRear(std::uint64_t channel) { return channel == 0 || channel == 1 || channel == 4; }

  // The largest raw image of a channel.
  virtual std::uint16_t MaxRawWidthGet(std::uint64_t channel) const;
  virtual std::uint16_t MaxRawHeightGet(std::uint64_t channel) const;

  // The channel whose frames, or whose exposure, focus and white balance, the channel follows; itself when it follows
  // none.
  virtual std::uint32_t MasterChannelGet(std::uint64_t channel) const;
  virtual void MasterChannelSet(std::uint64_t channel, std::uint32_t master);
  virtual void Master3AChannelSet(std::uint64_t channel, std::uint32_t master);
  virtual std::uint32_t StatsMasterModeGet() const;  // 0: no channel's statistics serve others
  virtual void StatsMasterModeSet(std::uint32_t mode);
  virtual std::uint32_t StatsMasterGet() const;
  virtual void StatsMasterSet(std::uint32_t channel);
  virtual std::uint32_t MasterSlaveMaskGet() const;  // the channels that run in master-slave pairs

  // Null when the board has none.
  virtual CSMBusController* SMBInstanceGet(std::uint64_t bus);
  virtual CSpmiController* SpmiInstanceGet(std::uint64_t bus);
  virtual CLPDPTq11* LPDPInstanceGet();

  virtual void PMPControlSetup(const sCIspPMPControlDescriptor& clock, const sCIspPMPControlDescriptor& bandwidth);
  virtual void DefaultISPClkControlSet(std::uint32_t clock, std::uint32_t megahertz);
  virtual void IrRgbStereoDepthSet(std::uint32_t enable);
  virtual void DsidClearRegistersSet(const std::uint32_t (&registers)[4]);

  // Around a suspension.
  virtual void GpioSuspend();
  virtual void GpioReset();
  virtual void SaveHWRegConfigs();
  virtual void LoadHWRegConfigs();
  virtual void ResetParams();

  // Numbers are below kMCacheClients.
  sMCacheClient MCacheClientGet(std::uint32_t client) const;
  void MCacheClientSet(std::uint32_t client, const sMCacheClient& granted);

  static constexpr std::uint32_t kSMBuses = 4;
  static constexpr std::uint32_t kSpmiBuses = 3;
  static constexpr std::uint32_t kMCacheClients = 5;
  static constexpr std::uint32_t kNoChannel = ~0u;
  static CSystemConfigurator* instance;

 private:
  std::uint32_t statsMasterMode_ = 0;
  std::uint32_t statsMaster_ = kNoChannel;
  sMCacheClient mcacheClients_[kMCacheClients] = {};
};
