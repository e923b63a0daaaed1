/*
 * Brings the proximity radar service up and handles its property requests, descriptor and
 * subscriptions. init() makes the run loop and probes the chip, start() attaches both timers to
 * that loop, and ready() connects the scan completion and the face module before it lets commands
 * in. From then on a subscription passes from processCommand() through subscribe() to addClient(),
 * which signals the scan timer when the first state subscriber arrives.
 */
#include "sensfirm/TarvekFirmwareLIB/TarvekService.h"

#include <algorithm>
#include <string_view>

#include "sensfirm/TarvekFirmwareLIB/tarvek_log.h"
#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/radar/ProximitySubscription.h"
#include "sensfirm/Vnx/runloop/MethodAction.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/service/VnxServiceRow.h"
#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/Vnx/util/Vnx_time.h"
#include "sensfirm/kernel/MVK_quarnreport.h"

VnxService* Services::proximity() {
  // Built on the first call, so it doesn't depend on the order in which global objects are
  // constructed.
  static TarvekService service;
  return &service;
}

namespace {

constexpr char kSource[] = "TarvekService";

RunLoop* createRunLoop() {
  constexpr std::uint32_t kPriority = 14;
  // Static, as the loop goes on using these 4096 bytes after the function has returned. There is
  // just one such stack, so a second loop must not be created here.
  alignas(16) static std::uint8_t stack[0x1000];
  return RunLoop::create("prox", stack, sizeof stack, kPriority);
}

}  // namespace

VnxStatus TarvekService::init(RunLoop* runLoop) {
  tarvek_log(3, kSource, __LINE__, "Initializing Tarvek!\n");
  if (const VnxStatus status = VnxService::init(runLoop)) return status;
  // The timers and the chip's completion use this loop, not the one passed in, which goes to the
  // base class.
  runLoop_ = createRunLoop();
  // Both timers end in onScanTimer(), so a scan triggered for coexistence takes the same path as a
  // regular one.
  for (TimerRunLoopEventSource* timer : {&scanTimer_, &coexTrigger_})
    timer->init(methodAction<&TarvekService::onScanTimer>, this);
  statistics_.setTarget(record());
  clients_.dispatchMode(static_cast<std::uint8_t>(requestedMode_));
  residency_.reset();
  if (const VnxStatus status = chip_.probe()) return status;
  // Comes after the probe because the flag means a working chip without calibration. If the probe
  // fails, init() has already returned.
  status_.set(TarvekStatus::kUncalibrated);
  paths_.setCosts(chip_.pathCosts());
  // The time since the last trim counts from here instead of from zero, and the detector starts
  // with the same timestamp.
  lastTrim_ = Vnx_get_current_timestamp();
  detector_.setUp(calibration_.detection, lastTrim_);
  prepareChip();
  return VNX_ST_OK;
}

VnxStatus TarvekService::start(RunLoop*) {
  tarvek_log(3, kSource, __LINE__, "%s:", "start");
  // runLoop_ is null until init() has run, so start() has to come after it.
  runLoop_->addEventSource(&scanTimer_);
  runLoop_->addEventSource(&coexTrigger_);
  return VNX_ST_OK;
}

void TarvekService::ready(RunLoop*) {
  registerResidency();
  chip_.listen(
      runLoop_,
      [](void* self, bool isValid, std::uint64_t time) {
        // The lambda captures nothing, so the service travels as the context pointer and is cast
        // back here.
        static_cast<TarvekService*>(self)->onScanComplete(isValid, time);
      },
      this);
  tarvek_log(3, kSource, __LINE__, "Setting up Tolvin coex manager");
  VnxServiceRow* faceModule = nullptr;
  // If no service has this name, the result is VNX_ST_NO_DEVICE, which ends in the same assert as
  // a failed registration.
  const VnxStatus registered =
      Vnx_service_find_by_name("isptolvin", &faceModule)
          ? Vnx_service_register_data_callback(faceModule, TarvekTolvinCoexManager::onPacket, &coex_, &coex_)
          : VNX_ST_NO_DEVICE;
  if (registered != VNX_ST_OK) Vnx_panic_assert(kSource, __LINE__, registered);
  // Set only after both callbacks are in place. Until then processCommand() answers
  // VNX_ST_NOT_READY.
  isReady_ = true;
  scanTimer_.signal();  // the host may have asked for a mode already
}

void TarvekService::registerResidency() {
  // A name's position is its state number, so a new one must not shift the others.
  static constexpr const char* kStates[] = {"OFF",      "ACT_ECE", "ACT_FULL", "LOW_ECE", "LOW_FULL", "PKT_ECE",
                                            "PKT_FULL", "MON_ECE", "MON_FULL", "TRIGGRD", "HIFREQ"};
  constexpr std::uint32_t kPower = 2;
  const std::uint64_t id = MVK_long_tag("ProxMode");
  MVK_quarnreporter reporter{id, "XWQ Sensors", "prox", kPower, MVK_QUARNREPORT_MICROSECONDS, std::size(kStates), 0};
  MVK_status status = MVK_quarnreport_add_state(&reporter, reportResidency, this);
  // Names are only set once the state has been added. A failure of either step is logged, and the
  // service runs on without the report.
  if (!MVK_ST_IS_ERROR(status)) status = MVK_quarnreport_set_channel_names(reporter.id, std::size(kStates), kStates);
  if (MVK_ST_IS_ERROR(status)) tarvek_log(3, kSource, __LINE__, "Couldn't register quarnreporters");
}

std::uint64_t TarvekService::reportResidency(void* context, std::uint32_t state, std::uint64_t* entries) {
  auto* self = static_cast<TarvekService*>(context);
  // Keeps the log from changing while the report is taken from it.
  const ScopedLock guard(&self->residencyLock_);
  return PowerStateLog::report(&self->residency_, state, entries);
}

VnxStatus TarvekService::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) {
  constexpr std::uint32_t kSerialNumber = 62;
  if (key != kSerialNumber) return VnxService::getProperty(key, out, length, extra);
  return Vnx_answer(out, length, chip_.info().serialNumber);
}

VnxStatus TarvekService::getPropertyByName(const char* name, void* out, std::uint32_t* length, void* extra) {
  // Compares the whole name, case included. The string must not be null and needs its terminator.
  if (std::string_view(name) != "XWQSupportsAggregateDictionary")
    return VnxService::getPropertyByName(name, out, length, extra);
  return Vnx_answer(out, length, std::uint32_t{1});
}

// To the host it is a device with five reports.
VnxStatus TarvekService::getDescriptor(void* out, std::uint32_t capacity, std::uint32_t* length) {
  constexpr VnxStatus kTooSmall{0xe00002e7};
  static constexpr std::uint8_t kDescriptor[] = {
      0x06, 0x00, 0xff, 0x95, 0x01, 0x15, 0x00, 0x26, 0xff, 0x00, 0x0a, 0x08, 0x00, 0xa1, 0x01, 0x09, 0xa0,
      0x85, 0xa0, 0x76, 0x78, 0x01, 0x82, 0x22, 0x01, 0x09, 0xa2, 0x85, 0xa2, 0x76, 0x58, 0x04, 0x82, 0x22,
      0x01, 0x09, 0xa1, 0x85, 0xa1, 0x76, 0x18, 0x04, 0x82, 0x22, 0x01, 0x09, 0xa3, 0x85, 0xa3, 0x76, 0x80,
      0x01, 0x82, 0x22, 0x01, 0x09, 0xa4, 0x85, 0xa4, 0x76, 0x20, 0x01, 0x82, 0x22, 0x01, 0xc0};
  // Breaks the build if an edit of the table loses or adds a byte.
  static_assert(sizeof kDescriptor == 66);
  *length = capacity;
  // Whatever status Vnx_answer() fails with, the caller sees kTooSmall.
  return Vnx_answer(out, length, kDescriptor) == VNX_ST_OK ? VNX_ST_OK : kTooSmall;
}

VnxStatus TarvekService::processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                                        std::uint32_t* length) {
  if (!isReady_) {
    tarvek_log(3, kSource, __LINE__, "Tarvek not ready yet!");
    return VNX_ST_NOT_READY;
  }
  if (code != ProximitySubscription::kCommand) return VnxService::processCommand(code, input, inputLength, out, length);
  return subscribe(input, inputLength, out, length);
}

VnxStatus TarvekService::subscribe(const void* input, std::uint32_t inputLength, void* out, std::uint32_t* length) {
  // Kept because length is zeroed next, so that the early returns report no output. Only the
  // answer to a mode subscription puts the capacity back.
  const std::uint32_t capacity = *length;
  *length = 0;
  ProximitySubscription wanted;
  // Lets an input through that lacks just isWanted. Whether the struct can be read is up to
  // Vnx_read() below.
  if (!input || inputLength < sizeof wanted - sizeof wanted.isWanted) return VNX_ST_BAD_ARGUMENT;
  // The event is the first byte and is checked before the rest is read. A number above kMode gets
  // VNX_ST_OK with no output and no subscription.
  if (*static_cast<const std::uint8_t*>(input) > ProximitySubscription::kMode) return VNX_ST_OK;
  if (!Vnx_read(input, inputLength, &wanted)) return VNX_ST_BAD_ARGUMENT;
  // Must not be dereferenced before the lookup below has found it among the registered services;
  // the lookup itself only compares the address.
  VnxServiceRow* const client = wanted.client;
  // The host can send this command too, with any address.
  if (std::ranges::find(Vnx_registered_services, client) == Vnx_registered_services.end()) return VNX_ST_BAD_ARGUMENT;

  // Events above kMode were turned away earlier, and whatever isn't kState is handled as kMode.
  const bool isState = wanted.event == ProximitySubscription::kState;
  const auto event = isState ? TarvekXWQClientManager::kState : TarvekXWQClientManager::kMode;
  tarvek_log(3, kSource, __LINE__, isState ? "XWQ Client state subscribe : %u" : "XWQ Client mode subscribe : %u",
             wanted.isWanted);
  if (!wanted.isWanted) {
    clients_.remove(client, event);
    return VNX_ST_OK;
  }
  if (const VnxStatus status = addClient(client, event)) return status;
  if (isState) return VNX_ST_OK;
  *length = capacity;
  // A new mode subscriber gets the mode event at once in the reply, while a state subscriber gets
  // no output.
  if (Vnx_answer(out, length, clients_.modeEvent()) == VNX_ST_OK) return VNX_ST_OK;
  tarvek_log(3, kSource, __LINE__, "Output buffer too small");
  *length = 0;
  return VNX_ST_NO_MEMORY;
}

VnxStatus TarvekService::addClient(VnxServiceRow* client, TarvekXWQClientManager::Event event) {
  // Read before the client is added, to notice the step from none to one. The first state
  // subscriber finds true here and wakes the timer, the second finds false and returns early. A
  // mode subscriber alone leaves the state subscribers empty and returns early too.
  const bool hadNone = !clients_.stateSubscribers();
  if (const VnxStatus status = clients_.add(client, event)) return status;
  if (!hadNone || !clients_.stateSubscribers()) return VNX_ST_OK;
  const ScopedLock guard(&stateLock_);
  haveClientsChanged_ = true;
  fireScanTimer();
  return VNX_ST_OK;
}

// A measurement is followed by the next schedule anyway.
void TarvekService::fireScanTimer() {
  // While a measurement runs nothing is signalled, and the note that the caller left under
  // stateLock_ waits for the next schedule.
  if (scanState_ != kMeasuring) scanTimer_.signal();
}
