#pragma once

#include <array>

#include "sensfirm/Audio/graph/VorteXWQAudioChain.h"
#include "sensfirm/Vnx/systick/SystickClient.h"
#include "sensfirm/kernel/drivers/MVK_shim.h"

// Keys that are said to count go up with each write of a non-zero value and down with each 0.
struct MCA2Properties {
  enum : std::uint32_t {
    kMCA2SyncClientTx = 117,
    kMCA2SyncClientRx = 118,
    kMCA2PrestartTxPower = 119,     // 1 while the node is powered
    kMCA2PrestartTxExternal = 120,  // counts
    kMCA2RxStatus = 121,            // a write clears these two
    kMCA2TxStatus = 122,
    kMCA2XIOOutputEnable = 200,   // counts
    kMCA2LPLLOutputEnable = 201,  // counts
    kMCA2SIOMode = 202,
    kMCA2PowerEnable = 203,  // counts
    kMCA2TxAChannels = 204,  // B's key follows A's, here and below
    kMCA2RxAWidth = 206,
    kMCA2TxAEnable = 208,
    kMCA2TxBEnable = 209,
    kMCA2RxAUsers = 210,  // counts
    kMCA2RxBUsers = 211,
    kMCA2DOUTEnable = 212,
    kMCA2SIOOUTEnable = 213,
    kMCA2ShortWrites = 215,
    kMCA2SyncGenEnable = 216,  // takes a syncGenClient
    kMCA2FollowerWord = 241,
    kMCA2SyncClientNOLKFollower = 242,
  };
};

struct syncGenClient {
  enum Client : std::uint32_t { kTransmit, kReceive, kFollower };

  std::uint32_t enable;  // the low byte
  std::uint32_t client;
};

struct MCAEventCounts {
  std::uint32_t firstErrors;
  std::uint32_t dataEvents;  // of a transmitter, only those that were not acted on
  std::uint32_t secondErrors;
};
struct MCATxCounts {
  MCAEventCounts events;
  std::uint32_t timeouts;
  std::uint32_t farFromEnd;
  std::uint32_t padFailures;
};
using VorteXWQAudioMCARxStatus = std::array<MCAEventCounts, 2>;
using VorteXWQAudioMCATxStatus = std::array<MCATxCounts, 2>;
static_assert(sizeof(VorteXWQAudioMCARxStatus) == 24 && sizeof(VorteXWQAudioMCATxStatus) == 48);

// An audio serial port with its FIFOs and DMA shims: the source of the input path, or the sink of the haptic path.
// Frames move through sub-module A.
//
// Powering it pre-starts the transmitters, which then send silence. The first frames start the shim. The end of the
// stream begins the draining: the port's interrupt pads the last burst and stops the transmitter when the shim is
// empty, or a time-out does, and the chain is told. A node with a transmitter powers down only when its chain says so
// or resets it.
class VorteXWQAudioMCA2Device final : public VorteXWQAudioNode {
 public:
  enum Side : std::uint32_t { kA, kB, kSides };

  struct Wiring {
    std::uint32_t instance;
    MVK_interrupt_id interrupt;
    MVK_device* port;
    MVK_device* clocks;
    std::uint32_t clockOffset;
    MVK_shim_controller* shims;
    std::array<MVK_device*, kSides> fifos;
    std::array<MVK_shim_channel*, kSides> rxShims = {};  // null for a sub-module that isn't used
    std::array<MVK_shim_channel*, kSides> txShims = {};
    std::uint32_t mclkMHz = 24;
    bool isFollower = false;  // it only lends its frame clock to other ports
    std::uint32_t followedPorts = 0;
  };

  VorteXWQAudioMCA2Device(std::uint32_t identifier, VorteXWQAudioPropertyTable& table, VorteXWQAudioChain* chain,
                          Links links, const Wiring& wiring);

  VnxStatus init(VorteXWQAudioController* provider, RunLoop* runLoop) override;
  VnxStatus ready(RunLoop* runLoop) override;

 private:
  static constexpr std::uint32_t kSampleRate = 48000;  // Hz
  static constexpr std::uint32_t kSampleBytes = 2;
  static constexpr std::uint32_t kWidthCode = 2;  // the shims and FIFOs move 4 bytes at a time
  static constexpr Side kBothSides[] = {kA, kB};

  struct Transmitter {
    std::uint32_t channels = 0;
    std::uint32_t threshold = 0;  // bytes of room in the shim when it is empty
    std::uint32_t padGranularity = 0;
    std::uint32_t padAttempts = 0;
    bool isStarted = false;
    bool isDraining = false;
  };

  using VorteXWQAudioNode::value;
  std::uint32_t& value(std::uint32_t keyOfA, Side side) { return value(keyOfA + side); }

  // Start-up and settings.
  VnxStatus checkWiring();
  VnxStatus mapWindows();
  VnxStatus openShims();
  VnxStatus configurePort();
  void configureTransmitter(Side side);
  void configureSyncGenerator();
  VnxStatus _setProperty(std::uint32_t key, const void* data, std::uint32_t size) override;
  std::int32_t count(std::uint32_t key, bool up);
  VnxStatus setExternalPrestart(bool on);
  void _setOutputClk(std::uint32_t key, bool on);
  VnxStatus _enableI2SSIO(std::uint32_t mode);
  VnxStatus _powerOnMCA(bool on);
  VnxStatus _doutPinEnable();
  VnxStatus setSyncClient(syncGenClient request);
  VnxStatus requestSyncGen(bool enable, syncGenClient::Client client, AudioLog::Place place = {});
  VnxStatus _enableSyncGen(bool enable, std::uint32_t clientKey);

  // The steps of the node.
  bool _canPowerEnable() override;
  bool _canPowerDisable() override;
  VnxStatus _powerUp(bool* pending) override;
  VnxStatus _powerDown(bool* pending) override;
  void _handlePowerDisableCompletion() override;
  void _forceReset() override;
  VnxStatus _startAudio(bool* pending) override;
  VnxStatus _stopAudio(bool* pending) override;

  // Receiving.
  VnxStatus _startAudioRx(Side side);
  void _stopAudioRx(Side side);
  VnxStatus _configureRxSubmodule(Side side, bool enable);
  VnxStatus _enableRxShim(Side side, bool enable);
  VnxStatus _flushRxFIFO(Side side);
  std::uint32_t _getInputFramesAvailable(bool* isEnd) override;
  VnxStatus _readInputFrames(std::span<std::uint8_t> buffer, std::uint32_t frames, FrameTime* when) override;

  // Transmitting.
  bool hasTransmitter() const { return mWiring.txShims[kA] || mWiring.txShims[kB]; }
  bool isDraining() const { return mTx[kA].isDraining || mTx[kB].isDraining; }
  bool isPrestartWanted();
  VnxStatus beginPrestart();
  VnxStatus endPrestart();
  VnxStatus _prestartMCATx(Side side, bool on);
  VnxStatus _resetTxShim(Side side);
  VnxStatus _flushTxFIFO(Side side);
  VnxStatus _enableTx(Side side, bool enable);
  VnxStatus _enableTxShim(Side side, bool enable);
  std::uint32_t _getOutputFramesAvailable() override;
  VnxStatus _writeOutputFrames(const FrameBlock& block) override;
  VnxStatus transmit(std::span<const std::uint8_t> bytes);
  VnxStatus startTransmitters();
  VnxStatus _startAudioTx(Side side);
  void _stopAudioTx(Side side);
  VnxStatus _padTxData(Side side, std::uint32_t bytesToPad);
  void serveInterrupt();
  void serveTransmitter(Side side, std::uint32_t events);
  void serveDraining(Side side);
  void endOverdueDraining();
  void reportIOCompletion(VnxStatus status);

  // Registers.
  static VnxStatus waitUntilClear(MVK_device* window, std::uint32_t offset, std::uint32_t bit,
                                  AudioLog::Place place = {});
  static VnxStatus waitUntilSet(MVK_device* window, std::uint32_t offset, std::uint32_t bit,
                                AudioLog::Place place = {});
  static std::uint32_t shimLevel(MVK_shim_channel* shim);
  VnxStatus switchShim(MVK_shim_channel* shim, std::uint32_t enabledOffset, bool enable, AudioLog::Place place = {});
  VnxStatus startUnit(std::uint32_t control, AudioLog::Place place = {});
  std::uint32_t read(std::uint32_t offset) const;
  void write(std::uint32_t offset, std::uint32_t word) const;
  void update(std::uint32_t offset, std::uint32_t mask, std::uint32_t bits) const;

  const Wiring mWiring;
  std::array<Transmitter, kSides> mTx;
  SystickClient mTxIOTimeout;
  RunLoopEventSource mIESMCAInt;
  RunLoopEventSource mShimCompletion;  // on no run loop: the pumps ask for the level instead
  VorteXWQAudioMCARxStatus mRxStatus = {};
  VorteXWQAudioMCATxStatus mTxStatus = {};
};
