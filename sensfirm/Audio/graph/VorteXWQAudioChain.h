#pragma once

#include "sensfirm/Audio/graph/CallbackQueue.h"
#include "sensfirm/Audio/graph/VorteXWQAudioNode.h"

// Which of the microphones' channels go where. The firmware doesn't interpret the first two words.
struct XWQChannelControl {
  std::uint32_t hostWords[2];
  std::uint32_t listenerChannels;  // a bit for each channel
  std::uint32_t historyChannels;
};
static_assert(sizeof(XWQChannelControl) == 16);

struct ChainProperties {
  enum : std::uint32_t { kState = 200, kRequestedState = 201, kClientPowerRequest = 202, kNodes = 203 };
};

enum AltOutputChannel : std::uint32_t { kButHapChIdHaptics = 0, kButHapChIdAudio = 1 };
enum QuarnDirection : std::uint32_t { kQuarnDirectionOut = 2 };

// The nodes of one audio path, which are powered and started together. A client's power request climbs a ladder of
// states one step at a time; a chain that supports that supplies _checkIfReadyForStateChange and _performStateChange.
// Completions are delivered after each write of a property and after each completion event, without a lock.
class VorteXWQAudioChain : public VorteXWQAudioNodeBase {
 public:
  using NodeSet = NodeList<VorteXWQAudioNode>;

  VorteXWQAudioChain(std::uint32_t identifier, VorteXWQAudioPropertyTable& table, const NodeSet& nodes);

  std::uint32_t getState() override;
  using VorteXWQAudioNodeBase::getProperty;
  using VorteXWQAudioNodeBase::setProperty;
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* size) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t size) override;
  CallbackBytes callbackBytes(std::uint32_t key) const override;
  void handleCompletionEvent(CompletionEvent type, VnxStatus status) override;

  virtual VnxStatus setChannelControl(const XWQChannelControl&) { return VNX_ST_UNSUPPORTED; }
  virtual VnxStatus getChannelControl(XWQChannelControl*) { return VNX_ST_UNSUPPORTED; }

  // Whether every node agrees.
  bool canStartIO();
  virtual bool canChangePower(bool enable);
  void forceReset() { _forceReset(); }

  // Whether the nodes' event sources may run in another service, and the search for that service.
  virtual bool hasAltEventSources() const { return false; }
  virtual VnxStatus enableAltEventSources() { return VNX_ST_UNSUPPORTED; }

  // Where in a frame the tracks of an asset go.
  virtual bool hasAltOutputChannels() const { return false; }
  virtual VnxStatus getAltOutputChIndex(std::uint32_t /*channel*/, std::uint32_t* /*index*/) const {
    return VNX_ST_UNSUPPORTED;
  }
  void setAltOutputMode(std::uint64_t mode);

 protected:
  ~VorteXWQAudioChain() = default;

  VnxStatus _setProperty(std::uint32_t key, const void* data, std::uint32_t size) override;

  virtual VnxStatus _checkIfReadyForStateChange(std::uint32_t state);
  // Calls setChainState, at once or when the pending work has completed.
  virtual VnxStatus _performStateChange(std::uint32_t state, bool* pending);
  void setChainState(std::uint32_t state) { mState = state; }

  // To every node. `pending` tells whether any of them completes later.
  VnxStatus enableNodes(std::uint8_t enable);
  VnxStatus _powerEnable(bool enable, bool* pending);
  VnxStatus _ioEnable(bool start, QuarnDirection direction, bool* pending);
  void _forceReset();

  VorteXWQAudioNode* findNode(std::uint32_t identifier);  // these two log when there is none
  VorteXWQAudioNode* findNodeOfType(std::uint32_t type);

  const NodeSet& mNodes;

 private:
  VnxStatus _processStateChangeRequest(const ClientPowerRequest& request);
  VnxStatus _processSingleStepStateChange(std::uint32_t next);

  std::uint32_t mState = AudioNodeStates::kReady;
  std::uint32_t mRequestedState = AudioNodeStates::kReady;  // differs while a step is under way
  ClientPowerRequest mRequest = {};                         // while it is processed
  CallbackQueue mCallbackQueue;
};
