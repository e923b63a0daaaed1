#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <type_traits>

#include "sensfirm/kernel/MVK_lock.h"

struct RunLoopEventSource;

// The motion library's log. Nothing is formatted on the device: a record is its arguments as 32-bit words, followed by
// a header with their number and the offset of the format in a section that isn't loaded. The host reads the words
// backwards and finds the formats in the image's file. Real numbers are single precision; 64-bit integers take two
// words, the low one first.
//
// Write records with QVM_LOG and QVM_LOG_DETAIL, from any thread. The compiler can place their formats only from
// functions that are neither inline nor templates.
class QvmLogRing {
 public:
  static constexpr std::uint32_t kWords = 512;
  static constexpr std::uint32_t kMostArguments = 16;  // words
  static constexpr std::uint32_t kCountShift = 24;     // of a header
  enum Level : std::int8_t { kSilent = -1, kAlways = 1, kDetail = 2 };

  struct Packet {
    enum Flag : std::uint8_t { kLast = 1, kRecordsLost = 2 };

    std::uint8_t type;  // the sender's
    std::uint8_t flags;
    std::uint16_t count;
    std::uint32_t sequence;
    std::array<std::uint32_t, 16> words;
  };
  static_assert(sizeof(Packet) == 72);

  static QvmLogRing& shared();

  void setFlushSource(RunLoopEventSource* source);  // is signalled for every record
  void setLevel(std::int8_t level);

  // Where the arguments go. Takes the ring's lock, which commit releases. A record of more detail than the log level
  // is dropped, and a full ring loses its oldest records.
  std::uint32_t* reserve(std::uint32_t count, int level);
  void commit(const char* format);

  // Empties the ring, in packets to `send` unless that is null. `send` must not log.
  void flush(void (*send)(void* context, Packet& packet), void* context);

  template <typename... Arguments>
  void write(int level, const char* format, Arguments... arguments) {
    static_assert(wordsOfTypes<Arguments...> <= kMostArguments);
    [[maybe_unused]] std::uint32_t* next = reserve(wordsOfTypes<Arguments...>, level);
    (store(next, arguments), ...);
    commit(format);
  }

  // For the check that the arguments fit the format.
  template <typename... Arguments>
  static constexpr std::uint32_t wordsOfTypes =
      (0 + ... + (sizeof(Arguments) == 8 && !std::is_floating_point_v<Arguments> ? 2 : 1));
  template <typename... Arguments>
  static std::integral_constant<std::uint32_t, wordsOfTypes<Arguments...>> wordsOfArguments(Arguments...);
  static constexpr std::uint32_t wordsOfFormat(const char* format) {
    std::uint32_t words = 0;
    for (; *format; ++format) {
      if (*format != '%') continue;
      while (format[1] == '.' || (format[1] >= '0' && format[1] <= '9')) ++format;
      words += format[1] == 'l' || format[1] == 'z' ? 2 : 1;
    }
    return words;
  }

 private:
  constexpr QvmLogRing() { words_.fill(~0u); }

  template <typename T>
  static void store(std::uint32_t*& next, T value) {
    if constexpr (std::is_floating_point_v<T>) {
      *next++ = std::bit_cast<std::uint32_t>(static_cast<float>(value));
    } else {
      *next++ = static_cast<std::uint32_t>(value);
      if constexpr (sizeof(T) == 8) *next++ = static_cast<std::uint32_t>(static_cast<std::uint64_t>(value) >> 32);
    }
  }
  void wrap();

  MVK_lock lock_;
  RunLoopEventSource* flushSource_ = nullptr;
  std::uint32_t write_ = 0;
  std::uint32_t read_ = 0;
  std::uint32_t sequence_ = 0;
  bool overflow_ = false;
  bool dropping_ = false;  // the record between reserve and commit
  std::int8_t level_ = kAlways;
  std::array<std::uint32_t, kWords> words_{};
  std::array<std::uint32_t, kMostArguments> scratch_{};
};

// The start of the formats, from the linker.
extern "C" const char __start___qvma_log_string[];
#define QVM_LOG_FORMAT [[gnu::section("__qvma_log_string")]] static const char

#define QVM_LOG_AT(level, format, ...)                                                                              \
  do {                                                                                                              \
    static_assert(QvmLogRing::wordsOfFormat(format) == decltype(QvmLogRing::wordsOfArguments(__VA_ARGS__))::value); \
    QVM_LOG_FORMAT kLogFormat[] = format;                                                                           \
    QvmLogRing::shared().write(level, kLogFormat __VA_OPT__(, ) __VA_ARGS__);                                       \
  } while (false)
#define QVM_LOG(...) QVM_LOG_AT(QvmLogRing::kAlways, __VA_ARGS__)
#define QVM_LOG_DETAIL(...) QVM_LOG_AT(QvmLogRing::kDetail, __VA_ARGS__)
