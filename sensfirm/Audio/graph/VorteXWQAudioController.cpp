#include "sensfirm/Audio/graph/VorteXWQAudioController.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "sensfirm/Audio/graph/SubPacket.h"
#include "sensfirm/Audio/graph/VorteXWQAudioIOHandler.h"
#include "sensfirm/Audio/graph/VorteXWQDataCallback.h"
#include "sensfirm/Vnx/endpoint/EndpointAdapter.h"
#include "sensfirm/Vnx/endpoint/HostEndpoint.h"
#include "sensfirm/Vnx/service/VnxServiceRow.h"
#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "sensfirm/Vnx/util/Vnx_time.h"
#include "sensfirm/kernel/MVK_patchbay.h"

namespace {

constexpr AudioLog kLog("VorteXWQAudioController");
using Key = ControllerProperties;

constexpr std::uint32_t kControllerIdentifier = MVK_tag("cntl");
constexpr std::uint32_t kZombieMode = 1u << 31;  // of the debug word: no node is started

bool isZombie(VorteXWQAudioNodeBase* node) { return node->getState() == AudioNodeStates::kZombie; }

bool isLogged(VnxStatus registerStatus) { return registerStatus != VNX_ST_OK && registerStatus != VNX_ST_NO_POWER; }

}  // namespace

VorteXWQAudioController::VorteXWQAudioController(AudioGraph& graph) : mGraph(graph) {
  static constexpr char kBuildInfo[] = "VorteXWQAudioFirmware-14.5~452 built: " __DATE__ " " __TIME__;
  static_assert(sizeof kBuildInfo == sizeof mBuildInfo);
  std::ranges::copy(kBuildInfo, mBuildInfo);
  std::string_view(graph.name()).copy(mPlatformName, sizeof mPlatformName - 1);

  mPropertyTable.define(Key::kIdentifier, kControllerIdentifier);
  mPropertyTable.define(Key::kNodeCount);
  mPropertyTable.define(Key::kClientManagerCount);
  mPropertyTable.defineData(Key::kVersion, &mVersion);
  mPropertyTable.defineData(Key::kBuildInfo, &mBuildInfo);
  mPropertyTable.defineData(Key::kPlatformName, &mPlatformName);
  mPropertyTable.define(Key::kReserved);
}

// The format takes the node's identifier and the status.
template <typename Operation>
void VorteXWQAudioController::forEachLiveNode(const char* failureFormat, Operation operation) {
  if (!mNodes) return;
  for (VorteXWQAudioNodeBase* node : *mNodes)
    if (const VnxStatus status = isZombie(node) ? VNX_ST_OK : operation(node))
      AUDIO_LOG(failureFormat, FOUR_CHARS(node->getIdentifier()), status);
}

VnxStatus VorteXWQAudioController::init(RunLoop*) {
  mDebug = MVK_patchbay_get<std::uint32_t>("adbg");
  const AudioGraph::Parts parts = mGraph.complete();
  mNodes = parts.nodes;
  mClientManagers = parts.chains;
  if (!mNodes) return kLog.null("mNodes", VNX_ST_INTERNAL);
  if (!mClientManagers) return kLog.null("mClientManagers", VNX_ST_INTERNAL);

  mWorkLoop = parts.runLoop;
  mListenerNode = parts.listenerNode;
  mPropertyTable[Key::kNodeCount].value = mNodes->count();
  mPropertyTable[Key::kClientManagerCount].value = mClientManagers->count();
  if (mDebug & kZombieMode)
    forEachLiveNode("Cntl() node '%c%c%c%c' failed in _nodeZombify, status 0x%x", [](auto* node) {
      return node->setProperty(AudioNodeProperties::kState, AudioNodeStates::kZombie);
    });
  forEachLiveNode("Cntl() node '%c%c%c%c' failed to init, status 0x%x",
                  [this](auto* node) { return node->init(this, mWorkLoop); });
  return VNX_ST_OK;
}

VnxStatus VorteXWQAudioController::start(RunLoop*) {
  forEachLiveNode("Cntl() node '%c%c%c%c' failed to start, status: 0x%x", [](auto* node) { return node->start(); });
  return VNX_ST_OK;
}

void VorteXWQAudioController::systemReady() {
  for (VorteXWQAudioChain* chain : *mClientManagers)
    if (chain->hasAltEventSources() && !isZombie(chain)) chain->enableAltEventSources();
  forEachLiveNode("Cntl() node '%c%c%c%c' failed to ready, status: 0x%x",
                  [this](auto* node) { return node->ready(mWorkLoop); });
  AUDIO_LOG("xwq-audio v14.5 (built %s %s, debug 0x%x) ready!!", __DATE__, __TIME__, mDebug);
  if (mDebug & kZombieMode) AUDIO_LOG("xwq-audio ZOMBIE MODE - system may be unstable!!!\n");
}

void VorteXWQAudioController::endpointEvent(HostEndpoint* from, std::uint32_t type, MVK_argument argument) {
  forEachLiveNode("Cntl() node '%c%c%c%c' failed in notificationCallback, status 0x%x",
                  [&](auto* node) { return node->notificationCallback(from, type, argument); });
  VnxService::endpointEvent(from, type, argument);
}

VorteXWQAudioNodeBase* VorteXWQAudioController::findNode(std::uint32_t identifier) const {
  return mNodes ? mNodes->findNode(identifier) : nullptr;
}

VnxStatus VorteXWQAudioController::getProperty(std::uint32_t key, void* out, std::uint32_t* size, void*) {
  if (!out) return kLog.null("propertyData", VNX_ST_BAD_ARGUMENT);
  if (!size) return kLog.null("propertySize", VNX_ST_BAD_ARGUMENT);
  if (*size < sizeof(std::uint32_t)) return kLog.condition("!(*propertySize < sizeof(uint32_t))", VNX_ST_BAD_ARGUMENT);

  switch (key) {
    case Key::kClientManagers:
      return kLog.call("mClientManagers->toSelector32Vec(propertyData, sz)",
                       mClientManagers->toSelector32Vec(out, *size));
    case Key::kKestilInfoProperty:
      if (*size != sizeof(KestilInfo))
        return kLog.condition("*propertySize == sizeof(KestilInfo)", VNX_ST_BAD_ARGUMENT);
      [[fallthrough]];
    case Key::kListenerCallback:
    case Key::kUnsupported:
      *size = 0;
      return VNX_ST_OK;
    default:
      return mPropertyTable[key].GetPropertyData(out, size) == PropertyDescriptor::kSuccess ? VNX_ST_OK
                                                                                            : VNX_ST_BAD_ARGUMENT;
  }
}

VnxStatus VorteXWQAudioController::setProperty(std::uint32_t key, const void* data, std::uint32_t size, void* extra) {
  if (key == Key::kListenerCallback) return setListener(data, size, extra);
  if (key == Key::kUnsupported) return VNX_ST_UNSUPPORTED;
  if (key == Key::kKestilInfoProperty)
    return kLog.condition("!((property == ControllerProperties::kKestilInfoProperty))", VNX_ST_NOT_WRITABLE);

  PropertyDescriptor* const property = mPropertyTable.find(key);
  if (!property) return VnxService::setProperty(key, data, size, extra);
  if (!data) return kLog.null("propertyData", VNX_ST_BAD_ARGUMENT);
  if (size < sizeof(std::uint32_t))
    return kLog.condition("!(propertyDataSize < sizeof(uint32_t))", VNX_ST_BAD_ARGUMENT);
  return property->SetPropertyData(data, size) == PropertyDescriptor::kSuccess ? VNX_ST_OK : VNX_ST_BAD_ARGUMENT;
}

VnxStatus VorteXWQAudioController::setListener(const void* data, std::uint32_t size, const void* caller) {
  if (isZombie(mListenerNode)) return VNX_ST_NOT_OPEN;
  const bool isService = caller && std::ranges::any_of(Vnx_registered_services, [&](const VnxServiceRow* row) {
                           return row->service == caller;
                         });
  if (isService) return mListenerNode->setProperty(VorteXWQDataCallback::kListener, data, size);
  return setUntrustedProperty(mListenerNode->getIdentifier(), VorteXWQDataCallback::kListener,
                              {static_cast<const std::uint8_t*>(data), size});
}

VnxStatus VorteXWQAudioController::getDeviceProperty(std::uint32_t node, std::uint32_t key, void* out,
                                                     std::uint32_t* size) {
  const VnxStatus status = readNodeProperty(node, key, out, size);
  if (status != VNX_ST_OK)
    AUDIO_LOG("Cntl::getDeviceProperty('%c%c%c%c', %d, ...) failed, status 0x%x", FOUR_CHARS(node), key, status);
  return status;
}

VnxStatus VorteXWQAudioController::readNodeProperty(std::uint32_t node, std::uint32_t key, void* out,
                                                    std::uint32_t* size) {
  const AudioLog::Place place("getDeviceProperty");
  if (!out) return kLog.null("outPropertyData", VNX_ST_BAD_ARGUMENT, place);
  if (!size) return kLog.null("outPropertySize", VNX_ST_BAD_ARGUMENT, place);
  VorteXWQAudioNodeBase* const device = findNode(node);
  if (!device) return kLog.null("pDevice", VNX_ST_NO_DEVICE, place);
  if (key != IOHandlerProperties::kChannelControl || !device->hasChainControl() || !device->getChainControl())
    return device->getProperty(key, out, size);

  XWQChannelControl control;
  if (*size < sizeof control)
    return kLog.condition("!(sizeof(XWQChannelControl) > *outPropertySize)", VNX_ST_BAD_ARGUMENT, place);
  AUDIO_PASS(device->getChainControl()->getChannelControl(&control));
  std::memcpy(out, &control, sizeof control);
  return VNX_ST_OK;
}

VnxStatus VorteXWQAudioController::setDeviceProperty(std::uint32_t node, std::uint32_t key, const void* data,
                                                     std::uint32_t size) {
  const VnxStatus status = writeNodeProperty(node, key, data, size);
  if (status != VNX_ST_OK)
    AUDIO_LOG("Cntl::setDeviceProperty('%c%c%c%c', %d, ...) failed, status 0x%x", FOUR_CHARS(node), key, status);
  return status;
}

VnxStatus VorteXWQAudioController::writeNodeProperty(std::uint32_t node, std::uint32_t key, const void* data,
                                                     std::uint32_t size) {
  const AudioLog::Place place("setDeviceProperty");
  if (!data) return kLog.null("inPropertyData", VNX_ST_BAD_ARGUMENT, place);
  if (size < sizeof(std::uint32_t))
    return kLog.condition("!(sizeof(uint32_t) > inPropertySize)", VNX_ST_BAD_ARGUMENT, place);
  VorteXWQAudioNodeBase* const device = findNode(node);
  if (!device) return kLog.null("pDevice", VNX_ST_NO_DEVICE, place);
  if (isZombie(device)) return VNX_ST_NOT_OPEN;
  if (key != IOHandlerProperties::kChannelControl || !device->hasChainControl())
    return device->setProperty(key, data, size);

  VorteXWQAudioChain* const chain = device->getChainControl();
  if (!chain) return kLog.null("chain", VNX_ST_INTERNAL, place);
  XWQChannelControl control;
  if (size < sizeof control)
    return kLog.condition("!(sizeof(XWQChannelControl) > inPropertySize)", VNX_ST_BAD_ARGUMENT, place);
  std::memcpy(&control, data, sizeof control);
  return chain->setChannelControl(control);
}

VnxStatus VorteXWQAudioController::findRegisterOwner(std::uint32_t node, std::uint32_t addressSize, const void* address,
                                                     std::uint32_t size, VorteXWQAudioNodeBase** owner,
                                                     AudioLog::Place place) {
  if (!address) return kLog.null("inAddress", VNX_ST_BAD_ARGUMENT, place);
  if (!addressSize) return kLog.condition("!(inAddressSize == 0)", VNX_ST_BAD_ARGUMENT, place);
  if (!size) return kLog.condition("!(inDataSize == 0)", VNX_ST_BAD_ARGUMENT, place);
  *owner = findNode(node);
  if (!*owner) return kLog.null("pDevice", VNX_ST_NO_DEVICE, place);
  return isZombie(*owner) ? VNX_ST_NOT_OPEN : VNX_ST_OK;
}

VnxStatus VorteXWQAudioController::readRegister(std::uint32_t node, std::uint32_t addressSize, const void* address,
                                                std::uint32_t size, void* out) {
  VorteXWQAudioNodeBase* owner = nullptr;
  VnxStatus status =
      out ? findRegisterOwner(node, addressSize, address, size, &owner) : kLog.null("outData", VNX_ST_BAD_ARGUMENT);
  if (status == VNX_ST_OK) status = owner->readRegister(addressSize, address, size, out);
  if (isLogged(status))
    AUDIO_LOG("Cntl::readRegister('%c%c%c%c', %zu, %p, ...) failed, status 0x%x", FOUR_CHARS(node),
              std::size_t{addressSize}, address, status);
  return status;
}

VnxStatus VorteXWQAudioController::writeRegister(std::uint32_t node, std::uint32_t addressSize, const void* address,
                                                 std::uint32_t size, const void* data) {
  VorteXWQAudioNodeBase* owner = nullptr;
  VnxStatus status =
      data ? findRegisterOwner(node, addressSize, address, size, &owner) : kLog.null("inData", VNX_ST_BAD_ARGUMENT);
  if (status == VNX_ST_OK) status = owner->writeRegister(addressSize, address, size, data);
  if (isLogged(status))
    AUDIO_LOG("Cntl::writeRegister('%c%c%c%c', %zu, %p, ...) failed, status 0x%x", FOUR_CHARS(node),
              std::size_t{addressSize}, address, status);
  return status;
}

VnxStatus VorteXWQAudioController::registerForWakeHint() {
  if (mIsRegisteredForWakeHint) return VNX_ST_OK;
  VnxServiceRow* hints = nullptr;
  if (!Vnx_service_find_by_name("wakehint", &hints)) return kLog.null("wakeHint", VNX_ST_INTERNAL);
  AUDIO_TRY(
      "Vnx_service_register_data_callback(wakeHint, VorteXWQAudioController::sWakeHint, "
      "reinterpret_cast<uintptr_t>(this), reinterpret_cast<uintptr_t>(this))",
      Vnx_service_register_data_callback(hints, sWakeHint, this, this));
  AUDIO_LOG("wakeHint registered");
  mIsRegisteredForWakeHint = true;
  return VNX_ST_OK;
}

void VorteXWQAudioController::sWakeHint(void* self, VnxServiceRow*, const VnxPacketHeader*, std::uint32_t, const void*,
                                        std::uint32_t, std::uint32_t) {
  static_cast<VorteXWQAudioController*>(self)->_wakeHint();
}

void VorteXWQAudioController::_wakeHint() {
  recordAudioEvent(AudioEvent::kWakeHintBegins, kControllerIdentifier);
  forEachLiveNode("Cntl() node '%c%c%c%c' failed in WakeHint, status 0x%x",
                  [](auto* node) { return node->wakeHint(); });
  recordAudioEvent(AudioEvent::kWakeHintEnds, kControllerIdentifier);
  AUDIO_LOG("Cntl::_wakeHint() handled");
}

void VorteXWQAudioController::sendWakeNotification(std::uint32_t node) {
  constexpr std::uint32_t kWakeReason = 11;
  if (!endpoint()) return;
  const SubPacket notification{.source = node,
                               .type = SubPacket::kWakeNotification,
                               .sequence = mWakeSequence++,
                               .time = Vnx_get_current_timestamp()};
  VnxPacketHeader header;
  Vnx_packet_header_init(&header, kSubCommand, sizeof notification, VNX_KIND_REPORT,
                         static_cast<std::uint16_t>(notification.sequence));
  header.time = notification.time;
  const VnxBuffer buffers[] = {{&header, sizeof header}, {&notification, sizeof notification}};
  endpoint()->adapter->sendReport(record(), kWakeReason, VNX_FLAG_WAKE, buffers);
}

VnxStatus sendRegionReport(VnxServiceRow* service, HostEndpoint* endpoint, const std::array<VnxBuffer, 2>& regions) {
  struct LeadIn {
    std::uint32_t service;
    std::uint32_t zero[3];
    std::uint32_t length;  // of the lead-in and the regions
  };
  static_assert(sizeof(LeadIn) == kRegionLeadInBytes);
  const LeadIn leadIn{service->id, {}, std::uint32_t{sizeof(LeadIn)} + regions[0].length + regions[1].length};

  VnxPacketHeader header;
  Vnx_packet_header_init(&header, VNX_REPORT_AUDIO, leadIn.length, VNX_KIND_REPORT, 0);
  header.time = Vnx_get_current_timestamp();
  const VnxBuffer buffers[] = {{&header, sizeof header}, {&leadIn, sizeof leadIn}, regions[0], regions[1]};
  return endpoint->adapter->sendReport(service, 0, VNX_FLAG_STORE | VNX_FLAG_REPLAYED, buffers) ? VNX_ST_OK
                                                                                                : VNX_ST_ERROR;
}
