/*
 * Hands ticks to clients bound to a fixed array of slots. A tick comes from the slot's timer, or
 * from sampled() when the slot's source has a sample at or after the early deadline. ready() puts
 * the timer and watchdog of each slot on the run loop, bound or not, so a client may bind later.
 * When the source's batch period changes, propertyChanged() passes it on and the client chooses
 * between samples and timer anew.
 */
#include "sensfirm/Vnx/systick/Systick.h"

#include <algorithm>

#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/sensor/SensorProperty.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "sensfirm/Vnx/systick/SystickClient.h"
#include "sensfirm/Vnx/util/ScopedLock.h"
#include "sensfirm/kernel/MVK_panic.h"

VnxService* Services::systick() {
  static Systick service;
  return &service;
}

namespace {

constexpr std::uint64_t kWatchdogTime = 2'000'000;  // microseconds

// Set by the constructor, so instance() panics until the static in Services::systick() has been
// built.
Systick* service = nullptr;

bool timerTicked(void* context) {
  const auto* slot = static_cast<SystickSlot*>(context);
  slot->client->tick(slot->earlyDeadline);  // when it was due, however late it is now
  return false;
}

}  // namespace

Systick::Systick() { service = this; }

Systick* Systick::instance() {
  if (!service) MVK_panic("systick service is not available");
  return service;
}

void Systick::ready(RunLoop* runLoop) {
  if (endpoint()) Vnx_service_remove_endpoint_callback(record(), endpoint());
  // Captures nothing, so that it converts to a plain callback; hence it finds the array through
  // `service`.
  const auto watchdogExpired = [](void* context) -> bool {
    const auto* slot = static_cast<SystickSlot*>(context);
    if (!slot->isWatched()) return false;  // another thread has stopped the client while it was ticked
    Vnx_service_broadcast(VNX_EVENT_SNAPSHOT);
    MVK_panic("Systick Watchog%d not pet !", static_cast<int>(slot - service->slots_.data()));
  };
  for (SystickSlot& slot : slots_) {
    slot.timer.init(timerTicked, &slot);
    runLoop->addEventSource(&slot.timer);
    slot.watchdog.init(watchdogExpired, &slot);
    slot.watchdog.interval = kWatchdogTime;
    runLoop->addEventSource(&slot.watchdog);
  }
}

SystickSlot* Systick::bind(SystickClient* client) {
  SystickSlot* slot;
  {
    const ScopedLock guard(&lock_);
    // Searched and taken under one lock, or two threads could get the same slot. A ninth client
    // finds none and panics.
    slot = std::ranges::find(slots_, nullptr, &SystickSlot::client);
    if (slot == slots_.end()) MVK_panic("too many systick clients");
    slot->client = client;
  }
  Vnx_service_find_by_name("accel", &slot->source);
  return slot;
}

void Systick::setSuspended(bool run, Reason reason) {
  const std::uint32_t bit = 1u << reason;
  // The fetch returns the old bits, so the change is applied again to get the new ones. With both
  // reasons set (2 | 4 = 6), taking back kHost leaves 2, and the watchdogs stay off.
  const std::uint32_t left = run ? suspended_.fetch_and(~bit) & ~bit : suspended_.fetch_or(bit) | bit;
  for (SystickSlot& slot : slots_) {
    slot.watchdogEnabled = !left;
    if (left)
      slot.watchdog.cancel();
    else
      slot.pet();
  }
}

void Systick::broadcast(std::uint32_t event, MVK_argument first, MVK_argument second, MVK_argument third, void* extra) {
  if (event == VNX_EVENT_SAMPLED) return sampled(*first.as<const std::uint64_t*>(), extra);
  VnxService::broadcast(event, first, second, third, extra);
}

void Systick::sampled(std::uint64_t time, const void* source) {
  for (const SystickSlot& slot : slots_) {
    // Clients in timer mode are passed over, or they would tick twice for one period.
    if (!slot.client || slot.source != source || slot.client->mode() != SystickClient::kSamples) continue;
    if (time >= slot.earlyDeadline) slot.client->tick(time);
  }
}

void Systick::propertyChanged(MVK_argument key, MVK_argument value, MVK_argument, void* extra) {
  if (key.as<std::uint32_t>() != SensorProperty::kBatchPeriod) return;
  for (const SystickSlot& slot : slots_)
    if (slot.client && slot.source == extra) slot.client->setInterval(*value.as<const std::uint32_t*>());
}
