#pragma once

#include <array>

#include "sensfirm/Audio/graph/VorteXWQAudioChain.h"
#include "sensfirm/Vnx/service/VnxBuffer.h"
#include "sensfirm/Vnx/service/VnxPacket.h"
#include "sensfirm/Vnx/service/VnxService.h"

struct ControllerProperties {
  enum : std::uint32_t {
    kIdentifier = 100,
    kNodeCount = 101,
    kClientManagerCount = 102,
    kVersion = 103,
    kBuildInfo = 104,
    kPlatformName = 105,
    kListenerCallback = 106,  // an AudioListener; only a service that passes itself as `extra` can set one
    kReserved = 107,
    kClientManagers = 108,
    kKestilInfoProperty = 109,
    kUnsupported = 110,
  };
};

// What the controller needs of a board's audio graph.
class AudioGraph {
 public:
  using Nodes = NodeList<VorteXWQAudioNodeBase>;
  using Chains = NodeList<VorteXWQAudioChain, 12>;

  struct Parts {
    const Nodes* nodes;
    const Chains* chains;
    RunLoop* runLoop;
    VorteXWQAudioNodeBase* listenerNode;
  };

  virtual const char* name() const = 0;
  virtual Parts complete() = 0;  // links and configures the nodes, once
  virtual VnxStatus SignalDolvra(std::uint8_t enable) = 0;

 protected:
  ~AudioGraph() = default;
};

// The service "xwq-audio". It takes the nodes through start-up, and gives the host their properties and registers. A
// node that fails is logged, and the others go on.
class VorteXWQAudioController final : public VnxService {
 public:
  enum Command : std::uint32_t {
    kSubCommand = 0x20,  // a SubPacket whose type is a SubCommand
    kSignalDolvra = 0x21,
    kFirstUnsupported = 0x22,
    kLastUnsupported = 0x24,
    kClientPowerRequest = 0x25,
    kClientPlayHapticRequest = 0x26,
  };
  enum SubCommand : std::uint32_t {
    kPing = 0xc3000000,
    kGetDeviceId,
    kAttachDevice,
    kDetachDevice,
    kGetDeviceProperty,
    kSetDeviceProperty,
    kRegisterAccess,
    kDebug,
  };

  explicit VorteXWQAudioController(AudioGraph& graph);

  VnxStatus init(RunLoop* runLoop) override;
  VnxStatus start(RunLoop* runLoop) override;
  void ready(RunLoop*) override { systemReady(); }
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* size, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t size, void* extra) override;
  VnxStatus processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                           std::uint32_t* length) override;
  void endpointEvent(HostEndpoint* from, std::uint32_t type, MVK_argument argument) override;

  // These trust their caller with callbacks; the host's commands are cleaned before they get here.
  VnxStatus getDeviceProperty(std::uint32_t node, std::uint32_t key, void* out, std::uint32_t* size);
  VnxStatus setDeviceProperty(std::uint32_t node, std::uint32_t key, const void* data, std::uint32_t size);
  VnxStatus readRegister(std::uint32_t node, std::uint32_t addressSize, const void* address, std::uint32_t size,
                         void* out);
  VnxStatus writeRegister(std::uint32_t node, std::uint32_t addressSize, const void* address, std::uint32_t size,
                          const void* data);

  // For the nodes.
  VorteXWQAudioNodeBase* findNode(std::uint32_t identifier) const;
  VnxStatus registerForWakeHint();  // once is enough
  void sendWakeNotification(std::uint32_t node);

 private:
  using Bytes = std::span<const std::uint8_t>;

  template <typename Operation>
  void forEachLiveNode(const char* failureFormat, Operation operation);
  void systemReady();
  static void sWakeHint(void* self, VnxServiceRow*, const VnxPacketHeader*, std::uint32_t, const void*, std::uint32_t,
                        std::uint32_t);
  void _wakeHint();

  VnxStatus readNodeProperty(std::uint32_t node, std::uint32_t key, void* out, std::uint32_t* size);
  VnxStatus writeNodeProperty(std::uint32_t node, std::uint32_t key, const void* data, std::uint32_t size);
  VnxStatus findRegisterOwner(std::uint32_t node, std::uint32_t addressSize, const void* address, std::uint32_t size,
                              VorteXWQAudioNodeBase** owner, AudioLog::Place place = {});
  VnxStatus setListener(const void* data, std::uint32_t size, const void* caller);
  VnxStatus setUntrustedProperty(std::uint32_t node, std::uint32_t key, Bytes data);

  VnxStatus _processVnxCommand(Bytes input, void* out, std::uint32_t* length);
  VnxStatus _processCommandSignalDolvra(Bytes input);
  VnxStatus _processCommandClientPowerRequest(Bytes input);
  VnxStatus _processCommandClientPlayHapticRequest(Bytes input);
  VnxStatus _commandGetDeviceId(Bytes payload, void* out, const std::uint32_t* length);
  VnxStatus _commandDeviceAttach(Bytes payload, std::uint32_t* node);
  VnxStatus _commandDeviceDetach(Bytes payload, std::uint32_t* node);
  VnxStatus _commandDeviceGetProperty(Bytes payload, void* out, std::uint32_t* length);
  VnxStatus _commandDeviceSetProperty(Bytes payload);
  VnxStatus _commandRegisterAccess(Bytes payload, void* out, const std::uint32_t* length);

  AudioGraph& mGraph;
  RunLoop* mWorkLoop = nullptr;
  const AudioGraph::Nodes* mNodes = nullptr;
  const AudioGraph::Chains* mClientManagers = nullptr;
  VorteXWQAudioNodeBase* mListenerNode = nullptr;
  std::uint32_t mDebug = 0;
  bool mIsRegisteredForWakeHint = false;
  std::uint32_t mWakeSequence = 0;

  SizedPropertyTable<16> mPropertyTable;
  char mVersion[5] = "14.5";
  char mBuildInfo[59] = {};
  char mPlatformName[16] = {};
};

inline constexpr std::uint32_t kRegionLeadInBytes = 20;  // in front of the regions of a report

// Sends the host recorded audio as one report, even while its endpoint is still opening.
VnxStatus sendRegionReport(VnxServiceRow* service, HostEndpoint* endpoint, const std::array<VnxBuffer, 2>& regions);
