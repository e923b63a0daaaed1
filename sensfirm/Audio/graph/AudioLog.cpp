#include "sensfirm/Audio/graph/AudioLog.h"

#include "sensfirm/Vnx/profile/SmartCoverProfiler.h"
#include "sensfirm/kernel/MVK_panic.h"

VnxStatus AudioLog::null(const char* pointer, VnxStatus status, Place place) const {
  Vnx_log(kLevel, file, place.line,
          wording_ == kAudio ? "ptr \"%s\" is null, cant cont, %s(), ln %d, stat %#x"
                             : "pointer \"%s\" is null, cannot continue, %s(), line %d, status: 0x%x",
          pointer, place.operation, place.line, status);
  return status;
}

VnxStatus AudioLog::condition(const char* text, VnxStatus status, Place place) const {
  Vnx_log(kLevel, file, place.line,
          wording_ == kAudio ? "cond \"%s\" fail, %s() ln %d, stat %#x"
                             : "condition \"%s\" failed, %s() line %d, status: 0x%x",
          text, place.operation, place.line, status);
  return status;
}

VnxStatus AudioLog::refusal(VnxStatus status, Place place) const {
  Vnx_log(kLevel, file, place.line,
          wording_ == kAudio ? "fail, stat %#x, %s(), ln %d: " : "failed, status: 0x%x, %s(), line %d: ", status,
          place.operation, place.line);
  return status;
}

VnxStatus AudioLog::call(const char* text, VnxStatus status, Place place) const {
  if (status != VNX_ST_OK) reportCall(text, status, place);
  return status;
}

VnxStatus AudioLog::call(const char* text, MVK_status status, Place place) const {
  if (MVK_ST_IS_ERROR(status)) reportCall(text, status, place);
  return Vnx_status_of(status);
}

void AudioLog::reportCall(const char* text, std::uint32_t status, const Place& place) const {
  Vnx_log(kLevel, file, place.line,
          wording_ == kAudio ? "exp \"%s\" fail, %s(), ln %d, stat %#x"
                             : "expression \"%s\" failed, %s(), line %d, status: 0x%x",
          text, place.operation, place.line, status);
}

void AudioLog::expect(bool holds, const char* text, Place place) const {
  if (!holds) Vnx_log(kLevel, file, place.line, "cond \"%s\" fail, %s() ln %d", text, place.operation, place.line);
}

void AudioLog::expectCall(const char* text, VnxStatus status, Place place) const {
  if (status == VNX_ST_OK) return;
  Vnx_log(kLevel, file, place.line,
          wording_ == kAudio ? "exp \"%s\" fail, %s(), ln %d" : "expression \"%s\" FAILED, %s(), line %d", text,
          place.operation, place.line);
}

VnxStatus AudioLog::assertion(const char* text, VnxStatus status, Place place) const {
  Vnx_log(kAssertionLevel, file, place.line, "AssertMacros: (%s) %s", text, "");
  return status;
}

void audioRequire(bool holds, const char* failure) {
  if (!holds) MVK_panic("audio panic.. cond fail: %s", failure);
}

void recordAudioEvent(AudioEvent event, std::uint32_t first, std::uint32_t second, std::uint32_t third,
                      std::uint32_t fourth) {
  constexpr std::uint32_t kAudioGroup = 5;
  SmartCoverProfiler::logSnapshotEvent(kAudioGroup, static_cast<std::uint32_t>(event), first, second, third, fourth);
}
