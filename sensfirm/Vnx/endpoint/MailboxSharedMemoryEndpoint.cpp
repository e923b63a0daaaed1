/*
 * Connects an endpoint to the host by 64-bit mailbox messages, while the records themselves go
 * through rings in shared memory. setUp is a state machine that advances with the host's answers:
 * greeting, memory, places of the rings, and enabling where the flags ask for it. After that,
 * messages announce requests or suspend and resume the endpoint. Messages that find the mailbox
 * stopped are owed and sent from handleMessages later. wake and notify may come from other
 * threads, so what they share with the run loop is atomic or under a lock.
 */
#include "sensfirm/Vnx/endpoint/MailboxSharedMemoryEndpoint.h"

#include <cstring>

#include "sensfirm/Vnx/endpoint/EndpointAdapter.h"
#include "sensfirm/Vnx/endpoint/EndpointSharedMemoryAllocator.h"
#include "sensfirm/Vnx/endpoint/EndpointStore.h"
#include "sensfirm/Vnx/endpoint/MessageTurns.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

namespace {

constexpr char kSource[] = "MailboxSharedMemoryEndpoint";

// Types of messages: bits 48 to 55. The rest is for the endpoint.
constexpr unsigned kTypeShift = 48;
constexpr std::uint64_t kPayload = (std::uint64_t{1} << kTypeShift) - 1;

enum FromFirmware : std::uint8_t {
  kHello = 0x80,
  kNotify = 0x85,
  kResumed = 0x86,
  kSuspended = 0x87,
  kEnable = 0x88,
  kNeedMemory = 0x89,
  kRequestRing = 0x8a,
  kReportRing = 0x8b,
  kHistoryRing = 0x8c,
  kOwnMemorySize = 0x8d,
  kOwnMemoryAddress = 0x8e,
};
enum FromHost : std::uint8_t {
  kHelloAnswer = 0xa0,
  kMemory = 0xa1,
  kRequests = 0xa2,
  kResume = 0xa3,
  kSuspend = 0xa4,
  kEnabled = 0xa5,
};

constexpr std::uint64_t kHelloPayload = 8;
constexpr std::uint64_t kMarker = 0x0001;  // in the lowest bits of messages that tell sizes
constexpr std::uint32_t kUnit = 64;        // of sizes and offsets

// A hello is messageOf(0x80, 8), which gives 0x0080000000000008. Payload bits above 47 are cut
// off, so they can't change the type.
constexpr std::uint64_t messageOf(std::uint8_t type, std::uint64_t payload) {
  return std::uint64_t{type} << kTypeShift | (payload & kPayload);
}
constexpr std::uint8_t typeOf(std::uint64_t message) { return static_cast<std::uint8_t>(message >> kTypeShift); }

// Offset 0x10000 and size 0x4000 become 0x400 and 0x100 units, so the result is 0x40001000001. A
// size must stay below 4 MiB, or it runs into the bits of the offset. Remainders below 64 bytes
// are lost.
constexpr std::uint64_t placement(std::uint64_t offset, std::uint64_t size) {
  return offset / kUnit << 32 | size / kUnit << 16 | kMarker;
}

MVK_mbi_endpoint_id routeTo(const char* name) {
  constexpr unsigned kHostMailbox = 0;
  // A row without capacity ends the table, and rows with number 0 are passed over. An unknown name
  // is a panic, since the endpoint can't work without a route.
  for (const MVK_mbi_endpoint_row* row = MVK_mbi_endpoints; row->capacity; ++row)
    if (row->number && !std::strcmp(row->name, name)) return MVK_mbi_endpoint(kHostMailbox, row->number);
  Vnx_panic_assert(kSource, 115);
}

}  // namespace

void MailboxSharedMemoryEndpoint::open() {
  sizes_ = lookupConfig(*this);
  // Flag and size must agree: when either is missing the other is cleared too, so total() and
  // placeRings leave out the history ring.
  if (!sizes_.history) flags &= ~kHasHistory;
  if (!(flags & kHasHistory)) sizes_.history = 0;
  if (allocator_) allocator_->requested += sizes_.total();
  SharedMemoryEndpoint::open();
}

void MailboxSharedMemoryEndpoint::start(RunLoop* runLoop) {
  if (flags & kStoresAndWakes) powerClient_ = PowerStateManager::newClient();
  // The handler and the test for announcements are set before listen connects the source to the
  // run loop.
  const auto call = [](void* self) { return static_cast<MailboxSharedMemoryEndpoint*>(self)->handleMessages(); };
  messages_.init(call, this);
  messages_.isAnnouncement = [](std::uint64_t message) { return typeOf(message) == kRequests; };
  messages_.listen(runLoop, routeTo(name));
  // Then the host's greeting is the first message, and the kGreet step that would send a hello is
  // skipped.
  if (flags & kPeerBegins)
    step_ = Step::kAwaitGreeting;
  else
    setUp(0);
}

void MailboxSharedMemoryEndpoint::send(std::uint8_t type, std::uint64_t payload) {
  const MVK_status status = MVK_mbi_send(messages_.route, messageOf(type, payload), MVK_MBI_FOREVER);
  if (MVK_ST_IS_ERROR(status)) Vnx_panic_assert(kSource, 324, status);
}

void MailboxSharedMemoryEndpoint::notify(std::uint32_t value) {
  sendOrOwe(messageOf(kNotify, value), &owedNotification_);
}

// A run loop must not wait for a stopped endpoint, so the message is sent when the host starts it again.
void MailboxSharedMemoryEndpoint::sendOrOwe(std::uint64_t message, std::atomic<std::uint64_t>* owed) {
  const bool wasOpen = MVK_mbi_is_ready(messages_.route);
  const MVK_status status = MVK_mbi_send_if_open(messages_.route, message, MVK_MBI_FOREVER);
  if (status != MVK_ST_NOT_READY) {
    if (MVK_ST_IS_ERROR(status)) Vnx_panic_assert(kSource, 324, status);
    return;
  }
  // The slot holds one message. If one is owed already, the exchange fails and the new one is
  // dropped, so the first stays.
  std::uint64_t none = 0;
  owed->compare_exchange_strong(none, message);
  // handleMessages may have looked into the slot before the message was there. The signal makes it
  // look again.
  if (!wasOpen && MVK_mbi_is_ready(messages_.route)) messages_.signal();  // The host opened it just now.
}

void MailboxSharedMemoryEndpoint::payBack(std::atomic<std::uint64_t>* owed) {
  // Taken out before sending, so that sendOrOwe can put it back if the endpoint is still stopped.
  // Zero can mean none because every type is nonzero.
  if (const std::uint64_t message = owed->exchange(0)) sendOrOwe(message, owed);
}

bool MailboxSharedMemoryEndpoint::handleMessages() {
  // The answer to a suspension or resumption goes first, and as long as it is owed readMessages
  // takes nothing from the mailbox.
  payBack(&owedAnswer_);
  payBack(&owedNotification_);
  if (!(flags & kTakesTurns)) {
    // Without a turn the messages stay in the mailbox. MessageTurns signals this source again when
    // the other one has ended.
    readMessages();
  } else if (MessageTurns::begin(&messages_)) {
    readMessages();
    MessageTurns::end();
  }
  return false;
}

void MailboxSharedMemoryEndpoint::readMessages() {
  std::uint64_t message;
  while (!owedAnswer_ && messages_.receive(&message)) handle(message);
}

void MailboxSharedMemoryEndpoint::handle(std::uint64_t message) {
  switch (typeOf(message)) {
    case kRequests:
      return receive();
    case kResume:
      return resume();
    case kSuspend:
      return suspend();
    case kHelloAnswer:
    case kMemory:
    case kEnabled:
      return setUp(message);
    default:
      return Vnx_log(1, kSource, 376, "unexpected: msg=%016llx", static_cast<unsigned long long>(message));
  }
}

// A host that answers out of turn is not heard: the endpoint keeps waiting for the right answer.
void MailboxSharedMemoryEndpoint::setUp(std::uint64_t message) {
  const auto isExpected = [&](FromHost type) {
    if (typeOf(message) == type) return true;
    Vnx_log(1, kSource, 376, "unexpected: msg=%016llx", static_cast<unsigned long long>(message));
    return false;
  };
  // A message of 0 means that the endpoint itself moves on, in kGreet and kDone. The steps that
  // wait would reject it, as 0 has none of the expected types.
  switch (step_) {
    case Step::kGreet:
      step_ = Step::kAwaitGreeting;
      return send(kHello, kHelloPayload);
    case Step::kAwaitGreeting:
      if (isExpected(kHelloAnswer)) setUpMemory();
      return;
    case Step::kAwaitMemory:
      // If mapping fails the step stays the same, so the host can send another address.
      if (isExpected(kMemory) && mapMemory(message & kPayload)) placeRings(memory_.data(), 0);
      return;
    case Step::kAwaitEnabling:
      if (!isExpected(kEnabled)) return;
      step_ = Step::kDone;
      [[fallthrough]];
    case Step::kDone:
      ready = true;
      adapter->subscribeAll();
  }
}

void MailboxSharedMemoryEndpoint::setUpMemory() {
  if (!allocator_) {
    step_ = Step::kAwaitMemory;
    // The size stands where placement puts it, with an offset of zero.
    return send(kNeedMemory, std::uint64_t{sizes_.total() / kUnit} << 16 | kMarker);
  }
  std::uint8_t* memory = allocator_->carve(sizes_.total());
  // The host needs the size and address of the whole memory before the rings, whose offsets count
  // from its start.
  send(kOwnMemorySize, allocator_->capacity() / kUnit);
  send(kOwnMemoryAddress, allocator_->hostAddress());
  placeRings(memory, static_cast<std::uint32_t>(memory - allocator_->memory()));
}

bool MailboxSharedMemoryEndpoint::mapMemory(std::uint64_t hostAddress) {
  const VnxStatus status = memory_.map(hostAddress, sizes_.total(), mappingFlags());
  if (status != VNX_ST_OK) Vnx_log_failure(kSource, 219, status);
  return status == VNX_ST_OK;
}

// `offset` is where the memory begins for the host.
void MailboxSharedMemoryEndpoint::placeRings(std::uint8_t* memory, std::uint32_t offset) {
  // The order in memory is history, requests, reports. With 0x10000 bytes of history and 0x4000 of
  // requests, the requests begin at 0x10000 and the reports at 0x14000. Each ring is attached
  // before the host learns its place.
  if (sizes_.history) {
    store->attachHistoryRing(this, memory, sizes_.history, sizes_.depth);
    send(kHistoryRing, placement(offset, sizes_.history));
  }
  const std::uint32_t requests = sizes_.history;
  attachRequests(memory + requests, sizes_.requests);
  send(kRequestRing, placement(offset + requests, sizes_.requests));
  const std::uint32_t reports = requests + sizes_.requests;
  attachReports(memory + reports, sizes_.reports);
  send(kReportRing, placement(offset + reports, sizes_.reports));

  // Set before the call of setUp, which acts on the step.
  step_ = flags & kPeerEnables ? Step::kAwaitEnabling : Step::kDone;
  if (flags & kPeerEnables) return send(kEnable, 0);
  setUp(0);
}

void MailboxSharedMemoryEndpoint::suspend() {
  setState(kSuspending);
  sendOrOwe(messageOf(kSuspended, 0), &owedAnswer_);
  // Has to come before the look into the store, since wake does nothing unless the state is
  // kClosed.
  setState(kClosed);
  // A report that another thread has stored since couldn't wake the host yet.
  if (const auto value = store ? store->wakeValueFor(this) : std::nullopt) wake(*value);
}

void MailboxSharedMemoryEndpoint::resume() {
  setState(kWaking);
  // Stored reports are replayed before the host hears that the endpoint is back.
  if (store) store->replay(nullptr, 0);
  sendOrOwe(messageOf(kResumed, 0), &owedAnswer_);
  setState(kOpen);
  if (store) store->replay(nullptr, 0);  // what other threads have reported since
  holdPower(false);
}

void MailboxSharedMemoryEndpoint::wake(std::uint32_t value) {
  // Of several threads that want to wake the host, the one that changes the state goes on, so it
  // is told once.
  if (!changeState(kClosed, kWaking)) return;
  holdPower(true);  // first: the host releases it when it is back, which may be at once
  // A value that doesn't fit into 16 bits is told by its upper half: 0x120000 gives 0x12, while
  // 0x12 stays as it is.
  notify(value < 0x10000 ? value : value >> 16);
}

void MailboxSharedMemoryEndpoint::holdPower(bool hold) {
  if (powerClient_ == PowerStateManager::kNoClient) return;
  const MVK_lock_guard guard(&powerLock_);
  // Counts just the changes, so a resumption without a wake before it doesn't release a reference
  // that was never taken.
  if (std::exchange(holdsPower_, hold) != hold) PowerStateManager::netRefCount(powerClient_, hold);
}
