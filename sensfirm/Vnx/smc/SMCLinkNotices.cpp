// What the management controller says unasked: it is ready, the charger has changed, or the power is about to.

#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/smc/SMCLink.h"
#include "sensfirm/Vnx/util/ScopedLock.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/kernel/MVK_tag.h"
#include "sensfirm/kernel/drivers/MVK_gpio.h"
#include "sensfirm/kernel/drivers/MVK_pmgr.h"

namespace {

constexpr char kSource[] = "SMC";

enum Notice : std::uint16_t { kCharger = 232, kReady = 233, kPower = 236 };

struct [[gnu::packed]] Charger {
  enum Path : std::uint8_t { kNone = 0, kFirst = 1, kSecond = 2 };
  std::uint64_t first;
  std::uint64_t second;
  Path path;
};
static_assert(sizeof(Charger) == 17);

// Makes the pins and the power domain safe for the board's lowest power state.
void prepareForPowerDown() {
  constexpr std::uint32_t kPins[] = {0, 5, 6, 32, 33};
  constexpr std::uint32_t kConfiguration = 0x10040a;
  constexpr std::uint32_t kDomain = 49;
  for (const std::uint32_t pin : kPins) MVK_dev_call(MVK_gpio, MVK_GPIO_CONFIGURE, pin, kConfiguration, nullptr);
  MVK_dev_call(&_mvk_pmgr, MVK_PMGR_SET_STATE, kDomain, MVK_PMGR_OFF);
}

}  // namespace

void SMCLink::takeNotice(const VnxPacketHeader& packet) {
  const void* payload = &packet + 1;
  switch (packet.code) {
    case kReady:
      return peerReady();
    case kCharger:
      return chargerChanged(payload, packet.length);
    case kPower:
      return powerChanges(payload, packet.length);
    default:
      return;
  }
}

void SMCLink::peerReady() {
  Vnx_log(1, kSource, 308, "SMC endpoint ready");
  Vnx_service_broadcast(VNX_EVENT_SMC_READY, {}, {}, {}, record());
  const Lock guard(&lock_, 330);
  isPeerReady_ = true;
  isWaitingForPeer_ = false;
  if (!isInFlight_) timeout_.cancel();  // after a restart of the peer, a request may still wait
  sendNext();
}

// The charger's field disturbs the compass, and its plug the motion.
void SMCLink::chargerChanged(const void* payload, std::uint32_t length) const {
  enum CompassProperty : std::uint32_t { kFirstValue = 213, kSecondValue = 218 };
  constexpr std::uint32_t kMotionProperty = 214;
  Charger charger;
  if (length != sizeof charger || !Vnx_read(payload, length, &charger)) return Vnx_log_failure(kSource, 354);
  if (charger.path > Charger::kSecond) return Vnx_log(1, kSource, 365, "unknown charge path %u", charger.path);
  if (compass_) {
    const std::uint64_t first = charger.path == Charger::kFirst ? charger.first : 0;
    const std::uint64_t second = charger.second;
    Vnx_service_set_property(compass_, kFirstValue, &first, sizeof first);
    Vnx_service_set_property(compass_, kSecondValue, &second, sizeof second);
  }
  if (motionLibrary_) Vnx_service_set_property(motionLibrary_, kMotionProperty, payload, length);
}

// The controller waits until it is told to go on.
void SMCLink::powerChanges(const void* payload, std::uint32_t length) {
  constexpr std::uint16_t kLowest = 3;
  constexpr std::uint16_t kGoOn = 33;
  struct [[gnu::packed]] {
    std::uint16_t state;
    std::uint8_t keepsPins;
  } notice;
  if (Vnx_read(payload, length, &notice) && notice.state == kLowest && !notice.keepsPins) prepareForPowerDown();
  const ScopedLock guard(&lock_);
  send(kGoOn, MVK_tag("okgo"), true, {});
}
