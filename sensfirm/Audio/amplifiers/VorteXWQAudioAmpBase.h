#pragma once

#include "sensfirm/Audio/graph/VorteXWQAudioNode.h"

struct AmpProperties {
  enum : std::uint32_t {
    kDeviceIsReady = 200,
    kHighestAmpState = 201,
    kMemoryPlaybackBytes = 202,
    kMemoryPlaybackState = 203,
    kPacProgramBytes = 204,
    kMemoryPlaybackTrigger = 205,  // the number of times to play; 0 keeps the waveform's own
    kBringUpStatus = 206,
    kBusStatistics = 209,  // these two are read only with more room than they need
    kRegisterDump = 210,
    kSdoutDriveStrength = 211,
    kAmpGainPcm = 212,
    kAmpVolPcm = 213,
    kVpbrPacThld = 214,
    kBoostCurrentLimit = 215,
  };
};

struct AmpStateRequest {
  std::uint16_t state;  // from 2 on the output is on
  std::uint16_t client;
};

struct AmpBusStatistics {
  std::uint32_t writeRetries;
  std::uint32_t writesGivenUp;
  std::uint32_t writeMismatches;
  std::uint32_t writeErrors;
  std::uint32_t readErrors;
  std::uint32_t readsGivenUp;
  std::uint32_t readRetries;
};
static_assert(sizeof(AmpBusStatistics) == 28);

// Ranges follow it, each a start address, a count and so many registers.
struct [[gnu::packed]] RegisterDumpHeader {
  std::uint8_t addressBytes = 4;
  std::uint8_t valueBytes = 4;
  std::uint8_t addressStep = 4;
  std::uint32_t payloadLength = 0;
};
static_assert(sizeof(RegisterDumpHeader) == 7);

// An amplifier. Two clients ask for an amp state, and the higher one holds. Until the chip is up, the node reports the
// state "init" and refuses requests with VNX_ST_NOT_READY.
class VorteXWQAudioAmpBase : public VorteXWQAudioNode {
 public:
  VorteXWQAudioAmpBase(std::uint32_t identifier, VorteXWQAudioPropertyTable& table);

  VnxStatus start() override;
  VnxStatus ready(RunLoop* runLoop) override;
  using VorteXWQAudioNode::getProperty;
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* size) override;

  const char* name() const { return mName; }
  AmpStateRequest* ampStateRecord() { return &mAmpState; }
  std::uint16_t highestAmpState();               // of the two requests
  VnxStatus applyAmpState(std::uint16_t state);  // to the chip, whatever the clients have asked for

  // A request that the chip refuses stays recorded. Other clients than 0 and 1 only apply the highest state again.
  VnxStatus setAmpState(std::uint16_t state, std::uint16_t client);
  virtual VnxStatus setAmpConfig(std::uint32_t /*id*/, std::span<const std::uint8_t>) { return VNX_ST_UNSUPPORTED; }

 protected:
  ~VorteXWQAudioAmpBase() = default;

  virtual VnxStatus enableHardware() { return VNX_ST_OK; }
  virtual VnxStatus _handleReadyInternal();
  virtual VnxStatus _setAmpStateInternal(std::uint32_t state) = 0;
  virtual VnxStatus _getRegisterDump(void* out, std::uint32_t* size);
  virtual std::uint32_t _getRegisterDumpSize() const { return sizeof(RegisterDumpHeader); }

  bool mDeviceIsReady = false;
  AmpBusStatistics mBusStatistics = {};

 private:
  char mName[sizeof "amp_abcd"];
  std::uint16_t mRequestedStates[2] = {};  // by client
  AmpStateRequest mAmpState = {};
};
