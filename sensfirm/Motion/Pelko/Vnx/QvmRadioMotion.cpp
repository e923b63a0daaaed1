/*
 * Turns the activity, or an override from the host, into a motion state and passes it to the
 * radios. Two outputs are kept, lines_ for the state and uart_ for an extra value, and each
 * remembers what was last applied so that repeats can be dropped. Activity, overrides and the
 * baseband's setup request all end in setBasebandGpioMotion or sendUartValue, which expect lock_
 * to be held. Packets with the state or the value go out only after the baseband has asked for
 * them through configureUart.
 */
#include "sensfirm/Motion/Pelko/Vnx/QvmRadioMotion.h"

#include <algorithm>
#include <span>
#include <utility>

#include "sensfirm/Motion/Shared/QvmLogRing.h"
#include "sensfirm/Vnx/board/radio.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {

constexpr std::uint8_t kConfigureTag = '@';
constexpr std::uint32_t kWithoutMotion = 4;  // the flags of packets for the baseband

}  // namespace

QvmRadioMotion::State QvmRadioMotion::stateOf(const QvmActivityClassRecord& activity) {
  using namespace QvmActivity;
  // The codes without a name come from other classifiers, and from the host's simulation.
  static constexpr std::uint32_t kStationaryCodes[] = {kStatic, kSemiStatic};
  static constexpr std::uint32_t kOnFootCodes[] = {kWalking, kWalkingSlowly, kRunning, 0x90040,
                                                   0xa0040,  0xb0010,        0xc0010};
  static constexpr std::uint32_t kVehicleCodes[] = {
      kStaticInVehicle, kSemiStaticInVehicle, kDriving,          0x2000, 0x3000, 0x4000,
      0x61000,          kTypeDrivingArm,      kTypeDrivingStowed};
  static constexpr std::uint32_t kSemiStationaryCodes[] = {kTypeSemiStationary, 0xd000c, 0xe000c, 0x100000};
  const auto isOneOf = [&](std::span<const std::uint32_t> codes) {
    return std::ranges::count(codes, activity.code) != 0;
  };

  // Certainty comes before the code: even a walking code gives kUnknown when it is below kUnsure.
  // So does a code that is in none of the tables.
  if (activity.certainty < kUnsure) return kUnknown;
  if (isOneOf(kStationaryCodes)) return kStationary;
  if (isOneOf(kOnFootCodes)) return kOnFoot;
  if (isOneOf(kVehicleCodes)) return kInVehicle;
  return isOneOf(kSemiStationaryCodes) ? kSemiStationary : kUnknown;
}

void QvmRadioMotion::start(RunLoop* runLoop, VnxServiceRow* service) {
  service_ = service;
  if (!Vnx_service_find_by_name("wjx", &radio_)) QVM_LOG("Cannot find tressik.");
  activityState_.attach<&QvmRadioMotion::onActivityState>(runLoop, this);
  activityState_.setDemanding();

  const MVK_lock_guard guard(&lock_);
  postToBaseband(kHelloTag, Vnx_get_current_timestamp(), std::nullopt);
  // Forced because lines_ starts with kUnknown as both the effective and the applied state, so
  // kOnChange would return without setting the lines.
  setBasebandGpioMotion(Vnx_get_current_timestamp(), kForced);
}

void QvmRadioMotion::onActivityState() {
  const QvmActivityState state = activityState_.read();
  const MVK_lock_guard guard(&lock_);
  // Kept up to date during an override as well, so that the current activity takes over as soon as
  // the override ends.
  lines_.automatic = stateOf(state.activity);
  setBasebandGpioMotion(state.time, kOnChange);
}

void QvmRadioMotion::overrideGpio(const QvmOverrideCommand& command) {
  constexpr std::uint8_t kLastUartOverride = 7;
  QVM_LOG("OverrideGpio,enabled,%d,value,%02x", command.enabled, command.value);
  const MVK_lock_guard guard(&lock_);
  // Disabling ends both overrides, whatever the value. When enabling, the value picks the output:
  // 0 to 4 are states for the lines, 5 to 7 belong to the UART, and higher ones are ignored.
  if (!command.enabled) {
    overrideLines(false, command.value);
    overrideUart(false, command.value);
  } else if (command.value <= kSemiStationary) {
    overrideLines(true, command.value);
  } else if (command.value <= kLastUartOverride) {
    overrideUart(true, command.value);
  }
}

void QvmRadioMotion::overrideLines(bool enabled, std::uint8_t value) {
  // Turning the override on or off is signalled even if the state stays the same; a new value
  // within an override is signalled only if it differs from the applied one.
  const bool switches = std::exchange(lines_.overridden, enabled) != enabled;
  lines_.overrideValue = value;
  setBasebandGpioMotion(Vnx_get_current_timestamp(), switches ? kForced : kOnChange);
}

void QvmRadioMotion::overrideUart(bool enabled, std::uint8_t value) {
  const bool switches = std::exchange(uart_.overridden, enabled) != enabled;
  // Value 5 gives 0. Enabling with 6 sends 0x81, and disabling afterwards sends the automatic
  // value, which stays 0.
  uart_.overrideValue = value == 6 ? 0x81 : value == 7 ? 1 : 0;
  if (switches || uart_.effective() != uart_.applied) sendUartValue();
}

void QvmRadioMotion::setBasebandGpioMotion(std::uint64_t time, Force force) {
  const std::uint8_t state = lines_.effective();
  if (force == kOnChange && state == lines_.applied) return;
  // A change from kUnknown to kSemiStationary leaves the lines at 1, but it still counts as a
  // change because applied holds the state and not the bits. The packet carries the full value 4.
  const std::uint32_t bits =
      state == kSemiStationary ? std::uint8_t{kUnknown} : state;  // two lines have no room for a fifth state
  if (const VnxStatus status = radio_signal_motion(bits))
    QVM_LOG("setBasebandGpioMotion,context,0x%x,result,0x%08x", bits, status);
  if (uartConfiguration_ & kSendsState) postToBaseband(kStateTag, time, state);
  lines_.applied = state;

  const struct [[gnu::packed]] {
    std::uint8_t state;
    std::uint32_t zero;
  } notice{lines_.automatic, 0};
  // The service gets the automatic state, also while an override decides what the lines and the
  // packet show.
  if (radio_) Vnx_service_send_data(radio_, &notice, sizeof notice);
}

void QvmRadioMotion::sendUartValue() {
  uart_.applied = uart_.effective();
  if (uartConfiguration_ & kSendsValue) postToBaseband(kValueTag, Vnx_get_current_timestamp(), uart_.applied);
}

void QvmRadioMotion::postToBaseband(Tag tag, std::uint64_t time, std::optional<std::uint8_t> value) const {
  struct [[gnu::packed]] {
    std::uint8_t zero;
    std::uint8_t length;
    std::uint64_t time;
    Tag tag;
    std::uint8_t value;
  } packet{0, sizeof packet, time, tag, value.value_or(0)};
  // The length counts the whole packet: 12 bytes with a value, 11 without. The value is the last
  // field, so shortening the length is enough to drop it.
  if (!value) --packet.length;
  Vnx_service_post_data(service_, VNX_REPORT_INTERNAL, kWithoutMotion, time, &packet, packet.length);
}

VnxStatus QvmRadioMotion::configureUart(const void* data, std::uint32_t length, const VnxSendCompletion& completion) {
  struct [[gnu::packed]] {
    std::uint8_t tag;
    std::uint16_t configuration;
  } request;
  // The request must be exactly 3 bytes, a tag and a 16-bit configuration. Anything else is turned
  // down before the lock is taken or the completion called.
  if (length != sizeof request || !Vnx_read(data, length, &request) || request.tag != kConfigureTag)
    return VNX_ST_UNSUPPORTED;

  const MVK_lock_guard guard(&lock_);
  uartConfiguration_ = request.configuration;
  const VnxStatus status = uartConfiguration_ <= (kSendsState | kSendsValue) ? VNX_ST_OK : VNX_ST_BAD_ARGUMENT;
  const struct [[gnu::packed]] {
    VnxStatus status;
    std::uint8_t tag;
  } answer{status, kConfigureTag};
  completion.function(completion.object, completion.word, &answer, sizeof answer,
                      uartConfiguration_ & kSendsState ? 0 : kWithoutMotion);
  QVM_LOG("recvBBUartConfig,config,0x%02x,result,0x%08x", uartConfiguration_, status);
  if (status != VNX_ST_OK) return status;
  // Sent after the answer and regardless of what was applied before, so the baseband starts from
  // the current state and value. Each goes out only if its bit is set; configuration 1 brings the
  // state alone.
  setBasebandGpioMotion(Vnx_get_current_timestamp(), kForced);
  sendUartValue();
  return VNX_ST_OK;
}
