#pragma once

#include <cstdint>

// The list of sensor drivers that discovery tries on a channel.
enum class eSensorList : std::uint32_t {
  none,
  sensorArray,
  sensorArraySelvo_CH2,
  sensorArraySelvo_CH3,
  sensorArrayParvo_CH2,
  sensorArrayKopri_RCAM,
  sensorArrayKopri_FCAM,
  sensorArrayBelqo_RCAM,
  sensorArrayBelqo_FCAM,
  sensorArrayTurvoMorrit,
  sensorArrayZuvekWide,
  sensorArrayZuvekFront,
  sensorArrayZuvekSWide,
};

// How one camera channel is wired on the board. A bus, unit or lane of kNone is not connected.
struct sConnectivity {
  static constexpr std::int32_t kNone = -1;
  static constexpr std::int32_t kAuxMipi = -1;             // the channel uses a CSI-2 receiver
  static constexpr std::int32_t kAuxFastTraining = -2;     // the serial link is trained without its auxiliary channel
  static constexpr std::uint32_t kRedirect = 0x0D1A'C000;  // marks a power channel, which is in the low 12 bits

  // I2C buses.
  std::int32_t sensor = kNone;
  std::int32_t focus = kNone;
  std::int32_t strobeA = kNone;
  std::int32_t strobeB = kNone;

  std::int32_t SIF = kNone;  // the sensor interface
  std::int32_t MIPI = 0;     // the CSI-2 receiver
  std::int32_t link = kNone;
  std::int32_t backEnd = 0;  // of the serial-link receiver
  std::int32_t sideBandIn = kNone;
  std::int32_t sideBandOut[2] = {kNone, kNone};  // by type of data
  std::int32_t lpdpLanes[8] = {};                // each entry counts on its own
  std::uint32_t laneMap[4] = {0, 1, 2, 3};
  std::uint32_t dphyDataPolarity = 0;  // a bit for each inverted lane
  bool dphyClockInvert = false;
  std::int32_t AUX = kAuxMipi;  // the serial link's auxiliary channel
  eSensorList sensorList = eSensorList::none;
  std::uint32_t lpdpOutputLevel = 0;  // mV
  std::uint64_t linkRate = 0;         // bits per second
  std::uint32_t linkTraining[4] = {};
  char name[32] = {};  // empty: the capture filter's default
  std::uint32_t powerChannel = 0;

  // The device of the power supply that switches this channel's camera.
  constexpr std::uint64_t PowerDevice(std::uint64_t channel) const {
    return (powerChannel & kRedirect) == kRedirect ? powerChannel & 0xFFF : channel;
  }
};

struct sVirtualChannelRecord {
  std::int32_t vc = 0;
  std::int32_t MultiC = sConnectivity::kNone;  // the channel's group
  sConnectivity connectivity;
};

// Channels that work together.
struct sMultiChannelGroup {
  std::int32_t Master = sConnectivity::kNone;
  std::int32_t Master3A = sConnectivity::kNone;  // whose exposure, focus and white balance the others follow
  std::uint64_t tot = 0;
  std::int32_t members[3] = {};
};

// Speed and timing of an I2C bus.
struct sSMBSetupRegs {
  std::uint32_t frequency;  // Hz
  std::uint32_t filter;
  std::uint32_t timing1;
  std::uint32_t timing0;
};
