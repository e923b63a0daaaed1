#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// What the host has granted one user of its memory cache.
struct sMCacheClient {
  std::uint32_t size;  // bytes
  std::uint8_t identifierTot;
  std::uint8_t identifier[3];
  bool valid;
};

// The one object that knows the board. It exists while the ISP is powered.
class CSystemConfigurator : public CObject {
 public:
  CSystemConfigurator(const char* name, CObject* parent);
  ~CSystemConfigurator() override;

  // Non-zero when the call switched the clock on.
  virtual std::uint32_t IspSensorInputClockInit(std::uint64_t channel, std::uint32_t frequency, bool flag);
  virtual std::uint32_t IspSensorInputClockOff(std::uint64_t channel);
  virtual std::uint32_t SensorInputClockGet(std::uint64_t channel);
  virtual void IspClockOff();

  // The largest raw image of a channel.
  virtual std::uint16_t MaxRawWidthGet(std::uint64_t channel) const;
  virtual std::uint16_t MaxRawHeightGet(std::uint64_t channel) const;

  // The channel whose frames, or whose exposure, focus and white balance, the channel follows; itself when it follows
  // none.
  virtual std::uint32_t MasterChannelGet(std::uint64_t channel) const;
  virtual void MasterChannelSet(std::uint64_t channel, std::uint32_t master);
  virtual void Master3AChannelSet(std::uint64_t channel, std::uint32_t master);
  virtual std::uint32_t StatsMasterModeGet() const;  // 0: no channel's statistics serve others
  virtual std::uint32_t StatsMasterGet() const;
  virtual std::uint32_t MasterSlaveMaskGet() const;  // the channels that run in master-slave pairs

  // Numbers are below kMCacheClients.
  sMCacheClient MCacheClientGet(std::uint32_t client) const;
  void MCacheClientSet(std::uint32_t client, const sMCacheClient& granted);

  static constexpr std::uint32_t kMCacheClients = 5;
  static constexpr std::uint32_t kNoChannel = ~0u;
  static CSystemConfigurator* instance;

 private:
  sMCacheClient mcacheClients_[kMCacheClients] = {};
};
