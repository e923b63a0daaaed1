#pragma once

#include <cstdint>

#include "sensfirm/Vnx/service/Vnx_status.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

// Logs the failed checks of one source file, which names its object `kLog`. The host's tools match the texts, which
// read like source code but are literals. Each operation returns the status that it was given, as a
// service's:
//
//   if (!data) return kLog.null("inPropertyData", VNX_ST_BAD_ARGUMENT);
class AudioLog {
 public:
  static constexpr std::uint32_t kLevel = 1;
  static constexpr std::uint32_t kAssertionLevel = 3;

  enum Wording { kAudio, kVoiceTrigger };

  // The caller's operation and line, unless an operation is named.
  struct Place {
    Place(const char* inOperation = __builtin_FUNCTION(), int inLine = __builtin_LINE())
        : operation(inOperation), line(inLine) {}

    const char* operation;
    int line;
  };

  constexpr explicit AudioLog(const char* sourceFile, Wording wording = kAudio) : file(sourceFile), wording_(wording) {}

  VnxStatus null(const char* pointer, VnxStatus status, Place place = {}) const;
  VnxStatus condition(const char* text, VnxStatus status, Place place = {}) const;
  VnxStatus refusal(VnxStatus status, Place place = {}) const;
  VnxStatus call(const char* text, VnxStatus status, Place place = {}) const;  // silent for VNX_ST_OK
  VnxStatus call(const char* text, MVK_status status, Place place = {}) const;

  // For failures after which the operation goes on. They are silent when there is none.
  void expect(bool holds, const char* text, Place place = {}) const;
  void expectCall(const char* text, VnxStatus status, Place place = {}) const;

  VnxStatus assertion(const char* text, VnxStatus status, Place place = {}) const;

  const char* const file;

 private:
  void reportCall(const char* text, std::uint32_t status, const Place& place) const;

  const Wording wording_;
};

#define AUDIO_LOG(...) Vnx_log(AudioLog::kLevel, kLog.file, __LINE__, __VA_ARGS__)

// Ends the operation with the status of a call that failed, and logs it under `text`.
#define AUDIO_TRY(text, expression) \
  if (const VnxStatus failure_ = kLog.call(text, expression)) return failure_

// The same for a call that has said all there is to say.
#define AUDIO_PASS(expression) \
  if (const VnxStatus failure_ = (expression)) return failure_

// The arguments for "%c%c%c%c".
#define FOUR_CHARS(code) \
  printableChar((code) >> 24), printableChar((code) >> 16), printableChar((code) >> 8), printableChar(code)

constexpr char printableChar(std::uint32_t bits) {
  const auto character = static_cast<char>(bits);
  return character >= ' ' && character <= '~' ? character : ' ';
}

// For what can only go wrong in a faulty build.
void audioRequire(bool holds, const char* failure);

// What the audio graph tells the profiler.
enum class AudioEvent : std::uint32_t {
  kHapticEngine = 1,
  kPlayLine = 2,
  kHandshake = 3,
  kPlayAsset = 6,
  kWaitForActiveLine = 10,
  kTransitionFailed = 11,
  kPowerChangeRefused = 14,
  kCallbackQueued = 15,
  kCallbackDispatched = 16,
  kPreWarm = 17,
  kAltOutputMode = 20,
  kPowerRequest = 22,
  kPowerRequestDone = 23,
  kWakeHintBegins = 32,
  kWakeHintEnds = 33,
};
void recordAudioEvent(AudioEvent event, std::uint32_t first = 0, std::uint32_t second = 0, std::uint32_t third = 0,
                      std::uint32_t fourth = 0);
