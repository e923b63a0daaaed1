#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// The packets that the ISP exchanges with the always-on processor. All fields are little-endian and unaligned.
namespace xwq {

enum Kind : std::uint8_t { kReport = 0, kRequest = 1, kResponse = 2 };

// The meaning of a code depends on the endpoint. A reply has its request's code with kReply set.
enum Code : std::uint16_t {
  kPing = 0,
  kRateSet = 4,
  kRateGet = 10,
  kMotion = 200,
  kI2CRead = 0x20,
  kI2CWrite = 0x21,
  kProximitySubscribe = 0x20,
  kProximityUnsubscribe = 0x21,
  kDetectionModeSubscribe = 0x22,
  kDetectionModeUnsubscribe = 0x23,
  kTolvinMessage = 196,
  kTarvekState = 234,
  kReply = 0x80,
};

struct [[gnu::packed]] Header {
  static constexpr std::uint32_t kRequestReplyRoom = 256;

  std::uint8_t prefixVersion = 2;
  std::uint8_t prefix[15] = {};
  std::uint32_t length = 0;  // of the payload
  std::uint8_t version = 0;
  std::uint8_t flags : 4 = 0;
  std::uint8_t kind : 4 = kReport;
  std::uint16_t code = 0;
  std::uint16_t sequence = 0;
  std::uint64_t time = 0;  // microseconds
  std::uint16_t reserved = 0;
  std::uint32_t replyRoom = 0;
};
static_assert(sizeof(Header) == 40 && offsetof(Header, code) == 22 && offsetof(Header, replyRoom) == 36);

// The header of the older motion coprocessor's packets, which end in a CRC-16.
struct LegacyHeader {
  std::uint8_t reserved0[3];
  std::uint8_t code;
  std::uint8_t reserved4[3];
  std::uint8_t sequence;
};

struct [[gnu::packed]] MotionPayload {
  // The version is the number of bytes that the sender fills.
  static constexpr std::uint8_t kWithGravity = 54;
  static constexpr std::uint8_t kWithAcceleration = 82;
  static constexpr std::uint8_t kWithRotation = 94;

  struct [[gnu::packed]] Vector {
    float x, y, z;
  };
  struct [[gnu::packed]] Quaternion {
    float x, y, z, w;
  };

  std::uint8_t status;
  std::uint8_t version;
  std::uint64_t sampleTime;  // microseconds of the always-on processor
  Quaternion attitude;
  Quaternion predictedAttitude;
  Vector gravity;
  std::uint8_t flag;
  std::uint8_t reserved[2];
  std::uint8_t accelerationFlag;
  std::uint64_t accelerationTime;  // nanoseconds
  Vector acceleration;
  float bias;
  Vector rotation;
};
static_assert(sizeof(MotionPayload) == MotionPayload::kWithRotation && offsetof(MotionPayload, acceleration) == 66);

struct RateRequest {
  std::uint32_t reserved = 0;
  std::uint32_t property = 213;  // the interval of the stabilisation's samples
  std::uint32_t rate = 0;
};

struct [[gnu::packed]] I2CRequest {
  static constexpr std::size_t kDataMax = 128;

  std::uint32_t reserved0 = 0;
  std::uint32_t options = 0;  // of the transfer
  std::uint8_t bus = 0;
  std::uint8_t device = 0;
  std::uint16_t reg = 0;
  std::uint8_t count = 0;
  std::uint8_t data[kDataMax] = {};  // only in writes
};
static_assert(sizeof(I2CRequest) == 141);

struct TolvinMessage {
  std::uint64_t time = 0;    // microseconds
  std::uint16_t source = 2;  // the face module
  std::uint16_t signal = 0;  // the session's type, and above it its state
  std::uint32_t value = 0;
};
static_assert(sizeof(TolvinMessage) == 16);

// A packet's bytes. Nothing in a received one is trusted: its fields count only if IsIntact().
class Packet {
 public:
  static constexpr std::size_t kBytesMax = 256;

  Packet() : bytes{} {}
  // Makes a packet whose header announces `length` bytes of the payload.
  Packet(Kind kind, std::uint16_t code, std::span<const std::byte> payload, std::size_t length);
  Packet(Kind kind, std::uint16_t code, std::span<const std::byte> payload)
      : Packet(kind, code, payload, payload.size()) {}

  // Tells whether it is long enough for its header, and has the right check word if it carries one.
  bool IsIntact() const;
  std::uint16_t Code() const { return legacy ? legacyHeader.code : header.code; }
  std::uint16_t Sequence() const { return legacy ? legacyHeader.sequence : header.sequence; }
  std::uint16_t SequenceAfter(std::uint16_t sequence) const { return (sequence + 1) & (legacy ? 0xFF : 0xFFFF); }
  std::span<const std::uint8_t> Payload() const;  // never more than what arrived

  // Copies a record out of the payload. If that ends before, the rest is zero.
  template <typename Record>
  Record Get(std::size_t offset = 0) const {
    Record record{};
    CopyPayload(&record, sizeof record, offset);
    return record;
  }
  std::size_t CopyPayload(void* to, std::size_t room, std::size_t offset) const;
  // Returns the status with which every reply begins, or kFailed if it is missing.
  int ReplyStatus() const;

  union {
    std::uint8_t bytes[kBytesMax];
    Header header;
    LegacyHeader legacyHeader;
  };
  std::size_t size = 0;
  bool legacy = false;
};

inline constexpr std::size_t kReplyDataOffset = sizeof(std::uint32_t);  // behind the status

template <typename Record>
std::span<const std::byte> BytesOf(const Record& record) {
  return std::as_bytes(std::span(&record, 1));
}

}  // namespace xwq
