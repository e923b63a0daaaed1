// The properties of the firmware as a whole. Many are only passed on to the services that have them.

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

#include "sensfirm/Vnx/app/PelkoApp.h"
#include "sensfirm/Vnx/app/Vnx_version_text.h"
#include "sensfirm/Vnx/board/PowerStateManager.h"
#include "sensfirm/Vnx/board/radio.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/service/VnxServiceRow.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/Vnx/systick/Systick.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/kernel/MVK_power.h"

namespace {

enum Property : std::uint32_t {
  kVersion = 20,
  kStayAwake = 44,
  kDeviceInfo = 69,
  kOfService = 70,   // for the service whose id the data begins with
  kOfServices = 71,  // a ServiceRecord for each
  kFirstHaptics = 208,
  kHapticsState = 210,
  kLastHaptics = 211,
  kStravo = 218,
  kPowerRequest = 221,
  kMotionLines = 222,
  kPowerClients = 223,
  kWatchdogs = 228,
};

constexpr const char* kSpeakers[] = {"arc", "btmspk"};

struct ServiceRecord {
  std::uint32_t service;  // id
  std::uint32_t values[2];
};
static_assert(sizeof(ServiceRecord) == 12);

VnxServiceRow* find(const char* name) {
  VnxServiceRow* row = nullptr;
  Vnx_service_find_by_name(name, &row);
  return row;
}

VnxServiceRow* find(std::uint32_t id) {
  VnxServiceRow* row = nullptr;
  Vnx_service_find_by_id(id, &row);
  return row;
}

VnxStatus getSpeakers(void* out, std::uint32_t* length) {
  std::uint8_t info[std::size(kSpeakers)][32] = {};
  for (std::size_t i = 0; i < std::size(kSpeakers); ++i) {
    std::uint32_t size = sizeof info[i];
    if (VnxServiceRow* row = find(kSpeakers[i])) Vnx_service_get_property(row, kDeviceInfo, info[i], &size);
  }
  return Vnx_answer(out, length, info);
}

VnxStatus setSpeakers(const void* data, std::uint32_t length) {
  for (const char* name : kSpeakers)
    if (VnxServiceRow* row = find(name)) Vnx_service_set_property(row, kDeviceInfo, data, length);
  return VNX_ST_OK;
}

// Also the run loops', which would stop the system when a debugger halts one of them.
VnxStatus suspendWatchdogs(bool suspend) {
  Systick::instance()->setSuspended(!suspend, Systick::kHost);
  if (suspend)
    RunLoop::pausePulseMonitor();
  else
    RunLoop::resumePulseMonitor();
  return VNX_ST_OK;
}

VnxStatus getPowerClients(void* out, std::uint32_t* length) {
  const std::uint32_t room = std::exchange(*length, 0);
  if (!PowerStateManager::shared) return VNX_ST_UNSUPPORTED;
  const std::span<const std::int8_t> counts = PowerStateManager::shared->counts();
  if (room < counts.size()) {
    Vnx_log_failure("Vnx_ap_force_wake", 45, VNX_ST_BAD_ARGUMENT);
    return VNX_ST_BAD_ARGUMENT;
  }
  std::ranges::copy(counts, static_cast<std::int8_t*>(out));
  *length = static_cast<std::uint32_t>(counts.size());
  return VNX_ST_OK;
}

}  // namespace

VnxStatus PelkoApp::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) {
  switch (key) {
    case kVersion:
      *length = Vnx_version_text(static_cast<char*>(out), *length);
      return VNX_ST_OK;
    case kDeviceInfo:
      return getSpeakers(out, length);
    case kOfServices:
      return getServiceRecords(out, length);
    case kHapticsState:
      return haptics_ ? Vnx_service_get_property(haptics_, key, out, length) : fail(398, VNX_ST_BAD_ARGUMENT);
    case kStravo:
      if (VnxServiceRow* row = find("Stravo")) return Vnx_service_get_property(row, key, out, length);
      return VNX_ST_NO_SERVICE;
    case kPowerClients:
      return getPowerClients(out, length);
    default:
      return VnxService::getProperty(key, out, length, extra);
  }
}

VnxStatus PelkoApp::getServiceRecords(void* out, std::uint32_t* length) const {
  auto* next = static_cast<std::uint8_t*>(out);
  std::uint32_t room = std::exchange(*length, 0);
  for (VnxServiceRow* row : Vnx_registered_services) {
    if (room < sizeof(ServiceRecord)) break;
    ServiceRecord answer;
    std::uint32_t size = sizeof answer;
    if (row == record() || Vnx_service_get_property(row, kOfServices, &answer, &size) != VNX_ST_OK) continue;
    if (size != sizeof answer) continue;
    std::memcpy(next, &answer, size);
    next += size;
    room -= size;
    *length += size;
  }
  return VNX_ST_OK;
}

VnxStatus PelkoApp::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) {
  std::uint32_t value = 0;
  Vnx_read(data, length, &value);
  const bool isNumber = length == sizeof value;
  switch (key) {
    case kStayAwake:
      return isNumber ? setStayAwake(value) : VNX_ST_BAD_ARGUMENT;
    case kDeviceInfo:
      return setSpeakers(data, length);
    case kOfService:
      return setOfService(data, length);
    case kOfServices:
      return setServiceRecords(data, length);
    case kStravo:
      if (VnxServiceRow* row = find("Stravo")) return Vnx_service_set_property(row, key, data, length);
      return VNX_ST_NO_SERVICE;
    case kPowerRequest:
      return requestPower(data, length);
    case kMotionLines:
      return isNumber ? radio_signal_motion(value) : fail(733, VNX_ST_BAD_ARGUMENT);
    case kWatchdogs:
      return isNumber ? suspendWatchdogs(value) : VNX_ST_BAD_ARGUMENT;
    default:
      break;
  }
  if (key < kFirstHaptics || key > kLastHaptics) return VnxService::setProperty(key, data, length, extra);
  return haptics_ ? Vnx_service_set_property(haptics_, key, data, length) : fail(633, VNX_ST_BAD_ARGUMENT);
}

// A service that forwarded to itself would do so for ever.
VnxStatus PelkoApp::setOfService(const void* data, std::uint32_t length) const {
  std::uint32_t id;
  if (!Vnx_read(data, length, &id)) return VNX_ST_BAD_ARGUMENT;
  VnxServiceRow* row = find(id);
  if (!row) return VNX_ST_NO_DEVICE;
  return row == record() ? VNX_ST_NOT_ALLOWED : Vnx_service_set_property(row, kOfService, data, length);
}

VnxStatus PelkoApp::setServiceRecords(const void* data, std::uint32_t length) const {
  ServiceRecord entry;
  for (std::uint32_t offset = 0; Vnx_read(data, length, &entry, offset); offset += sizeof entry) {
    VnxServiceRow* row = find(entry.service);
    if (!row) return fail(687, VNX_ST_NO_DEVICE);
    if (row == record()) return fail(688, VNX_ST_NOT_ALLOWED);
    const VnxStatus status = Vnx_service_set_property(row, kOfServices, &entry, sizeof entry);
    if (status != VNX_ST_OK) return fail(691, status);
  }
  return VNX_ST_OK;
}

VnxStatus PelkoApp::setStayAwake(std::uint32_t mode) {
  constexpr std::uint32_t kAutomatic = 2;
  if (mode >= kAutomatic) return mode == kAutomatic ? VNX_ST_UNSUPPORTED : VNX_ST_BAD_ARGUMENT;
  const bool stay = mode;
  if (std::exchange(staysAwake_, stay) != stay) MVK_power_keep_awake(stay);
  return VNX_ST_OK;
}

VnxStatus PelkoApp::requestPower(const void* data, std::uint32_t length) {
  constexpr std::uint32_t kProcessor = 1;
  struct {
    std::uint32_t target;
    std::uint32_t on;
  } request;
  if (!Vnx_read(data, length, &request)) return fail(715, VNX_ST_BAD_ARGUMENT);
  if (request.target != kProcessor) return fail(716, VNX_ST_BAD_ARGUMENT);
  if (request.on || powerRequests_) {
    powerRequests_ += request.on ? 1 : -1;
    MVK_power_keep_awake(request.on);
  }
  Vnx_log(1, kSource, 728, "Seting XWQ_CPU power state: %d [count=%d]", request.on, powerRequests_);
  return VNX_ST_OK;
}
