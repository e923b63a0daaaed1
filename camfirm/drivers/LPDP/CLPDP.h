#pragma once

#include <cstdint>

#include "camfirm/bases/CDeviceDriver.h"
#include "camfirm/drivers/FE/IspTypes.h"

// A channel has a side-band output for each of two types of embedded data, 0 and 1.
enum eImageSensorSideBandDataType : std::uint32_t {};

// A row of a sensor's table of side-data streams.
struct sStreamIDSel {
  std::uint8_t slot;
  std::uint8_t id;  // the stream's data type
  std::uint8_t enable;
};
static_assert(sizeof(sStreamIDSel) == 3);

// The receiver of the high-speed serial sensor links. An operation for a camera channel finds the link, its lanes and
// its side-band units in the board's connectivity record.
class CLPDP : public CDeviceDriver {
 public:
  using CDeviceDriver::CDeviceDriver;

  int Standby(bool) override { return 0; }

  // These two return 0, or non-zero when the PHY does not come out of reset or the channel has no link.
  virtual int LinkTraining(std::uint64_t channel, std::uint16_t configuration, int assignment) = 0;
  virtual int PowerOnOff(bool on, std::uint64_t channel, std::uint16_t configuration) = 0;
  // Sets the receiver's current trim, 1 to 15, from the first value. Returns 1 if there is none or it is out of range.
  virtual int ReceiverTuningSet(const std::uint32_t* values, std::uint32_t count);
  std::uint32_t CurrentTrim() const { return currentTrim_; }

  // Both are for the next training. The rate, in Hz, replaces the board's until the link is powered off; 0 keeps it.
  virtual void ResolSet(std::uint32_t width, std::uint32_t height) = 0;
  virtual void LinkRateSet(std::uint64_t rate) = 0;

  virtual void EqualizationWorkaround() {}
  virtual void FullLinkTrainingStatus() {}
  virtual void InstallCallback(void (* /*callback*/)(void*, std::uint32_t, std::uint32_t), void* /*context*/) {}
  virtual void PHYCheckEqualizationBypass(std::uint64_t channel) = 0;  // freezes the equalisers of the channel's lanes
  // The errors that the channel's lanes have counted.
  virtual std::uint32_t ErrorCheck(std::uint64_t channel, std::uint16_t configuration, int assignment) = 0;

  // Embedded data. These do nothing for a channel whose board record has no side-band unit for the type.
  virtual void SidebandDataConfigure(std::uint64_t channel, int configuration, eImageSensorSideBandDataType type,
                                     std::uint16_t id, bool enable) = 0;
  virtual void SidebandDataConfigure(std::uint64_t channel, bool enable, eImageSensorSideBandDataType type,
                                     const sStreamIDSel* streams, int count) = 0;
  // Returns the output that will write the data.
  virtual eSBDataDestination SidebandDMAConfig(std::uint64_t channel, int configuration,
                                               eImageSensorSideBandDataType type, std::uint64_t bytes,
                                               const void* address, std::uint32_t queue, std::uint32_t bandwidthA,
                                               std::uint32_t bandwidthB) = 0;
  virtual void SidebandDMAEnable(std::uint64_t channel, eImageSensorSideBandDataType type, bool on) = 0;
  virtual void SidebandDataGo(std::uint64_t channel, int configuration) = 0;

 private:
  std::uint32_t currentTrim_ = 0;
};
