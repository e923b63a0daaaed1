#pragma once

#include <initializer_list>
#include <span>

#include "sensfirm/Audio/graph/NodeList.h"
#include "sensfirm/Audio/graph/VorteXWQAudioNodeBase.h"

struct RunLoopEventSource;
struct VnxServiceRow;

struct StreamFormat {
  std::uint64_t frameBytes() const { return std::uint64_t{channels} * sampleBytes; }
  std::uint32_t framesIn(std::uint32_t bytes) const { return frameBytes() ? bytes / frameBytes() : 0; }

  std::uint32_t code;
  std::uint32_t sampleRate;  // Hz
  std::uint32_t channels;
  std::uint32_t sampleBytes;
};
static_assert(sizeof(StreamFormat) == 16);

inline constexpr StreamFormat kMicrophoneFormat{MVK_tag("PCML"), 16000, 2, 2};

struct FrameTime {
  std::uint64_t time;     // microseconds
  std::uint64_t counter;  // frames that the source has delivered
};

// Frames on their way downstream. Sender and receiver may disagree about the size of a frame, so the receiver takes no
// more than the buffer holds.
struct FrameBlock {
  std::span<const std::uint8_t> bytes(std::uint64_t frameBytes) const;

  std::span<const std::uint8_t> buffer;
  std::uint32_t frames;
  FrameTime when;
  bool isEnd;  // of the stream
};

// A node through which audio flows. After start-up it is idle, powered or running; writing kPreWarmed and kIORunning
// moves it one step, unless it is there already. A device may leave a step pending: the state then stays, the property
// already holds the wish, and the device reports to its chain when it is done.
class VorteXWQAudioNode : public VorteXWQAudioNodeBase {
 public:
  using Neighbours = NodeList<VorteXWQAudioNode, 3>;

  // How many neighbours the node will get.
  struct Links {
    std::uint32_t downstream;
    std::uint32_t upstream;
  };

  VorteXWQAudioNode(std::uint32_t identifier, std::uint32_t type, VorteXWQAudioPropertyTable& table,
                    Attachable attachable, VorteXWQAudioChain* chain, Links links);

  void feed(VorteXWQAudioNode* downstream);  // links both nodes, before init

  VnxStatus init(VorteXWQAudioController* provider, RunLoop* runLoop) override;
  VnxStatus free() override;
  VnxStatus start() override;
  VnxStatus stop() override;
  VnxStatus ready(RunLoop* runLoop) override;

  using VorteXWQAudioNodeBase::getProperty;
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* size) override;
  VorteXWQAudioChain* getChainControl() const override { return mChain; }

  bool isPreWarmed() { return value(AudioNodeProperties::kPreWarmed); }
  bool isIORunning() { return value(AudioNodeProperties::kIORunning); }

  // A service on whose run loop the node's event sources are to run. It takes each with a command of the code `kind`.
  VnxStatus setOutputEventSource(std::uint32_t kind, VnxServiceRow* service);
  bool hasOutputEventSource();
  VnxStatus getOutputEventSource(std::uint32_t* kind, VnxServiceRow** service);

  // Writes the property of every node in that direction, and stops at the first failure.
  VnxStatus propagatePropertyChangeUpstream(std::uint32_t key, const void* data, std::uint32_t size);
  VnxStatus propagatePropertyChangeDownstream(std::uint32_t key, const void* data, std::uint32_t size);

  std::uint32_t getInputFramesAvailable(bool* isEnd);
  std::uint32_t getOutputFramesAvailable();
  VnxStatus readInputFrames(std::span<std::uint8_t> buffer, std::uint32_t frames, FrameTime* when);
  VnxStatus writeOutputFrames(const FrameBlock& block);  // drops the block unless the node is running
  VnxStatus writeOutputFramesLocked(const FrameBlock& block);

  void setAltOutputMode(std::uint64_t mode) { mAltOutputMode = mode; }
  std::uint64_t getAltOutputMode() const { return mAltOutputMode; }

  static VnxStatus maskWriteRegisterImage(std::span<std::uint32_t> image, std::uint32_t byteOffset, std::uint32_t mask,
                                          std::uint32_t bits);

  bool canPowerEnable();
  bool canPowerDisable();
  bool canStartIO();
  VnxStatus powerEnable(bool* pending);
  VnxStatus powerDisable(bool* pending);
  VnxStatus startIO(bool* pending);
  VnxStatus stopIO(bool* pending);

  // The chain calls these when a device has completed a pending step.
  virtual void handleIOCompletion(VnxStatus status);
  virtual void handlePowerEnableCompletion();
  virtual void handlePowerDisableCompletion();
  virtual void forceReset();  // back to idle

  virtual VnxStatus processData() { return VNX_ST_UNSUPPORTED; }  // runs the pump of a node that has one

 protected:
  ~VorteXWQAudioNode() = default;

  VnxStatus _setProperty(std::uint32_t key, const void* data, std::uint32_t size) override;

  virtual bool _canPowerEnable();
  virtual bool _canPowerDisable();
  virtual bool _canStartIO();
  virtual void _handleIOCompletion(VnxStatus) {}
  virtual void _handlePowerEnableCompletion() {}
  virtual void _handlePowerDisableCompletion() {}
  virtual void _forceReset();

  // What the device does at each step. `pending` is false on entry.
  virtual VnxStatus _enable(bool) { return VNX_ST_OK; }
  virtual VnxStatus _powerUp(bool* /*pending*/) { return VNX_ST_OK; }
  virtual VnxStatus _powerDown(bool* /*pending*/) { return VNX_ST_OK; }
  virtual VnxStatus _startAudio(bool* /*pending*/) { return VNX_ST_OK; }
  virtual VnxStatus _stopAudio(bool* /*pending*/) { return VNX_ST_OK; }

  virtual std::uint32_t _getInputFramesAvailable(bool* /*isEnd*/) { return 0; }
  virtual std::uint32_t _getOutputFramesAvailable() { return 0; }
  virtual VnxStatus _readInputFrames(std::span<std::uint8_t>, std::uint32_t /*frames*/, FrameTime*) {
    return VNX_ST_UNSUPPORTED;
  }
  virtual VnxStatus _writeOutputFrames(const FrameBlock&) { return VNX_ST_UNSUPPORTED; }
  FrameTime _updateFrameCounter(std::uint32_t frames);

  VnxStatus _propagatePropertyChangeUpstream(std::uint32_t key, const void* data, std::uint32_t size);
  VnxStatus _propagatePropertyChangeDownstream(std::uint32_t key, const void* data, std::uint32_t size);

  std::uint32_t& state() { return value(AudioNodeProperties::kState); }
  bool isPowerUpPending() { return state() == AudioNodeStates::kReady && value(AudioNodeProperties::kPreWarmed) == 1; }
  bool isPowerDownPending() { return state() == AudioNodeStates::kPowered && !isPreWarmed(); }

  // For the devices of the haptic path, which let a new power request replace a pending one.
  enum PowerChange { kEnabling, kDisabling };
  bool acceptsPowerChangeUnlessRunning(PowerChange change, const AudioLog& log);

  // Adds the source to the run loop, or hands it to the output event source's service if there is one.
  VnxStatus placeEventSource(RunLoopEventSource* source, RunLoop* runLoop);

  // How many of `frames` all downstream nodes can take.
  std::uint32_t limitToDownstream(std::uint32_t frames);

  StreamFormat mStreamFormat0 = {};
  StreamFormat mStreamFormat1 = {};
  Neighbours mDownstream;
  Neighbours mUpstream;

 private:
  using Hook = VnxStatus (VorteXWQAudioNode::*)(bool* pending);

  VnxStatus _powerEnable(bool* pending);
  VnxStatus _powerDisable(bool* pending);
  VnxStatus _startIO(bool* pending);
  VnxStatus _stopIO(bool* pending);
  VnxStatus request(std::uint32_t key, std::uint32_t wish, std::uint32_t target, bool* pending);
  bool isPowerSettled();

  VnxStatus _stateTransistion(std::uint32_t target);
  VnxStatus transition(std::uint32_t current, std::uint32_t target);
  VnxStatus step(Hook hook, std::uint32_t target, std::uint32_t whilePending);
  bool isFulfilled(std::uint32_t key, std::uint32_t wish);
  VnxStatus setWish(std::uint32_t key, std::uint32_t wish, std::uint32_t target);
  void setLifecycleState(std::uint32_t lifecycleState);

  VorteXWQAudioChain* const mChain;
  std::uint32_t mOutputEventKind = 0;
  VnxServiceRow* mOutputEventService = nullptr;
  std::uint64_t mAltOutputMode = 0;
  std::uint64_t mFrameCounter = 0;
};
