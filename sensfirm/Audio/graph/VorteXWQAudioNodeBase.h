#pragma once

#include <cstdint>

#include "sensfirm/Audio/graph/AudioLog.h"
#include "sensfirm/Audio/graph/AudioRequests.h"
#include "sensfirm/Audio/graph/VorteXWQAudioPropertyTable.h"
#include "sensfirm/kernel/MVK_argument.h"

class HostEndpoint;
class RunLoop;
class VorteXWQAudioChain;
class VorteXWQAudioController;

// Keys below 100 are the base's, those below 200 the audio node's, and the others belong to the concrete class.
struct NodeProperties {
  enum : std::uint32_t {
    kIdentifier = 0,
    kType = 1,
    kAttachable = 2,
    kAttachedClient = 3,
    kDescriptorCount = 10,  // these three describe the property table
    kLongestChain = 11,
    kFreeDescriptors = 12,
  };
};

struct AudioNodeProperties {
  enum : std::uint32_t {
    kState = 100,
    kLifecycleState = 101,
    kDeviceDownstreamDeviceCount = 102,
    kDeviceUpstreamDeviceCount = 103,
    kDownstreamDevices = 104,  // read as their identifiers
    kUpstreamDevices = 105,
    kStreamFormat0 = 106,
    kStreamFormat1 = 107,  // gives the size of a frame
    kIOCycleCount = 108,
    kBytesRead = 109,
    kBytesWritten = 110,
    kPreWarmed = 111,  // writing it powers the node up or down
    kIORunning = 112,  // writing it starts or stops the node
    kEnable = 113,
    kDroppedBytes = 115,  // of the last write that found the node not running
  };
};

struct AudioNodeStates {
  enum : std::uint32_t {
    kError = MVK_tag("err "),
    kInit = MVK_tag("init"),
    kReady = MVK_tag("idle"),
    kPowerStep0 = MVK_tag("pw0 "),  // these two only for chains
    kPowerStep1 = MVK_tag("pw1 "),
    kPowered = MVK_tag("pwrd"),
    kRunning = MVK_tag("runn"),
    kZombie = MVK_tag("zomb"),  // the controller leaves the node alone
  };
};

// A member of the audio graph: it has a four-character identifier and keeps its settings and counters as properties,
// which the host reads and writes through the controller. Nodes are static.
//
// A public operation takes the node's lock and calls its counterpart with a leading underscore, which is what derived
// classes override. Reading properties takes no node lock. The host can write nearly every property, so no index, size
// or divisor may rest on one alone.
class VorteXWQAudioNodeBase {
 public:
  enum Attachable : bool { kNotAttachable, kAttachable };
  static constexpr std::uint32_t kNoClient = 0xffffffff;

  VorteXWQAudioNodeBase(std::uint32_t identifier, std::uint32_t type, VorteXWQAudioPropertyTable& table,
                        Attachable attachable);
  VorteXWQAudioNodeBase(const VorteXWQAudioNodeBase&) = delete;
  VorteXWQAudioNodeBase& operator=(const VorteXWQAudioNodeBase&) = delete;

  // Start-up is init, start, ready.
  virtual VnxStatus init(VorteXWQAudioController* provider, RunLoop* runLoop);
  virtual VnxStatus free() { return VNX_ST_OK; }
  virtual VnxStatus start() { return VNX_ST_OK; }
  virtual VnxStatus stop() { return VNX_ST_OK; }
  virtual VnxStatus ready(RunLoop*) { return VNX_ST_OK; }

  // An event of the controller's endpoint.
  virtual VnxStatus notificationCallback(HostEndpoint*, std::uint32_t /*type*/, MVK_argument) { return VNX_ST_OK; }
  virtual VnxStatus wakeHint() { return VNX_ST_OK; }

  virtual std::uint32_t getState() { return value(AudioNodeProperties::kState); }
  std::uint32_t getIdentifier() { return value(NodeProperties::kIdentifier); }
  std::uint32_t getType() { return value(NodeProperties::kType); }

  // `size` is the room, at least 4, and then the number of bytes written.
  virtual VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* size);
  VnxStatus getProperty(std::uint32_t key, std::uint32_t* out);
  // After a successful write the key's subscribers are told, still under the lock.
  virtual VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t size);
  VnxStatus setProperty(std::uint32_t key, std::uint32_t word) { return setProperty(key, &word, sizeof word); }
  virtual CallbackBytes callbackBytes(std::uint32_t /*key*/) const { return {}; }

  // Must not call the owner's locked operations.
  virtual VnxStatus propertyChangeNotification(std::uint32_t /*owner*/, std::uint32_t /*key*/, const void* /*data*/,
                                               std::uint32_t /*size*/) {
    return VNX_ST_OK;
  }
  VnxStatus registerPropertyChangeNotificationFrom(std::uint32_t owner, std::uint32_t key);
  VnxStatus registerPropertyChangeNotificationFor(std::uint32_t subscriber, std::uint32_t key);

  // Registers of the node's chip. Addresses are little-endian.
  VnxStatus readRegister(std::uint32_t addressSize, const void* address, std::uint32_t size, void* out);
  VnxStatus writeRegister(std::uint32_t addressSize, const void* address, std::uint32_t size, const void* data);

  // One client of the host at a time.
  VnxStatus attach(std::uint32_t client);
  VnxStatus detach(std::uint32_t client);
  bool isDetached() { return value(NodeProperties::kAttachedClient) == kNoClient; }
  bool isAttached() { return !isDetached(); }

  virtual void handleCompletionEvent(CompletionEvent type, VnxStatus status);

  virtual bool hasChainControl() const { return false; }  // its chain keeps its channel control
  virtual VorteXWQAudioChain* getChainControl() const { return nullptr; }

 protected:
  ~VorteXWQAudioNodeBase() = default;

  virtual VnxStatus _setProperty(std::uint32_t key, const void* data, std::uint32_t size);
  virtual VnxStatus _readRegister(std::uint64_t /*address*/, std::uint32_t /*size*/, void* /*out*/) {
    return VNX_ST_UNSUPPORTED;
  }
  virtual VnxStatus _writeRegister(std::uint64_t /*address*/, std::uint32_t /*size*/, const void* /*data*/) {
    return VNX_ST_UNSUPPORTED;
  }
  virtual void _handleCompletionEvent(CompletionEvent, VnxStatus) {}

  // Checks the arguments that every getProperty has.
  static VnxStatus checkReadArguments(const void* out, const std::uint32_t* size);
  // The first word of a property's data; missing bytes are 0.
  static std::uint32_t firstWord(const void* data, std::uint32_t size);

  std::uint32_t& value(std::uint32_t key) { return mPropertyTable[key].value; }
  VorteXWQAudioController* getProvider() const { return mProvider; }  // null before init

  // Calls an operation under the node's lock. The lock may be held already.
  template <typename Operation>
  auto locked(Operation operation) {
    const MVK_lock_guard guard(&mLock);
    return operation();
  }

  VorteXWQAudioPropertyTable& mPropertyTable;
  MVK_lock mLock;
  RunLoop* mRunLoop = nullptr;

 private:
  VorteXWQAudioNodeBase* findNode(std::uint32_t identifier) const;

  VorteXWQAudioController* mProvider = nullptr;
};
