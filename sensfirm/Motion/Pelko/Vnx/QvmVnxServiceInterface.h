#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "sensfirm/Motion/Shared/Math/QvmVector3.h"
#include "sensfirm/Vnx/service/VnxPacket.h"
#include "sensfirm/Vnx/service/Vnx_status.h"
#include "sensfirm/Vnx/service/Vnx_subscribe.h"

class RunLoop;
struct VnxServiceRow;

struct QvmUsage {
  std::uint32_t page;
  std::uint32_t usage;
};
inline constexpr QvmUsage kQvmAccelerometer{0xff00, 3};
inline constexpr QvmUsage kQvmGyroscope{0xff00, 9};
inline constexpr QvmUsage kQvmCompass{0xff00, 10};
inline constexpr QvmUsage kQvmBarometer{0x20, 0x31};

// A sensor's report as its subscribers get it.
class QvmSensorReport {
 public:
  struct Axes {
    QvmVector3f values;
    float auxiliary;
    bool isPrimary;  // not a copy for the sensor's second stream
  };

  QvmSensorReport(const VnxPacketHeader* header, const void* packet, std::uint32_t length)
      : header_(header), packet_(packet), length_(length) {}

  std::uint64_t time() const { return header_->time; }

  // Nothing when the report has another code or is too short.
  std::optional<Axes> axes(VnxReportCode code) const;
  std::optional<std::array<float, 2>> pair(VnxReportCode code) const;

 private:
  const VnxPacketHeader* header_;
  const void* packet_;
  std::uint32_t length_;
};

// A handle on another service, to which each handle is a client of its own. Failures are logged.
class QvmVnxServiceInterface {
 public:
  // The sensors' drivers have no locks: they belong to this run loop, which is held up while a handle uses a property.
  // So don't call with a lock that a sensor's data callback or an action of that run loop takes.
  static inline RunLoop* sensorRunLoop = nullptr;

  bool findByName(const char* name);
  bool findByUsage(QvmUsage usage);
  VnxServiceRow* record() const { return record_; }  // null until found

  // Finds the sensor. The method gets a QvmSensorReport, on the sensor's thread.
  template <auto kMethod, typename Owner>
  bool registerDataCallback(QvmUsage usage, Owner* owner) {
    const auto callback = [](void* context, VnxServiceRow*, const VnxPacketHeader* header, std::uint32_t,
                             const void* data, std::uint32_t length, std::uint32_t) {
      if (header) (static_cast<Owner*>(context)->*kMethod)(QvmSensorReport(header, data, length));
    };
    return registerDataCallback(usage, callback, owner);
  }
  bool registerDataCallback(QvmUsage usage, VnxDataCallback callback, void* context);

  VnxStatus setProperty(std::uint32_t key, std::uint32_t value);
  VnxStatus setInterval(std::uint32_t microseconds);  // 0 withdraws the request
  VnxStatus setProperty22(
      std::uint32_t microseconds);  // for how long samples may be collected before they are delivered

  // With `length` as the room and then the answer's length.
  bool getProperty(std::uint32_t key, void* out, std::uint32_t* length);
  // These answer 0 when the read fails.
  std::uint8_t getByteProperty(std::uint32_t key) { return getNumber<std::uint8_t>(key); }
  std::uint32_t getInterval();

 private:
  template <typename Number>
  Number getNumber(std::uint32_t key) {
    Number value = 0;
    return getExactly(key, &value, sizeof value) ? value : 0;
  }
  bool getExactly(std::uint32_t key, void* out, std::uint32_t size);
  void logFailedRead(std::uint32_t key, VnxStatus status) const;
  std::uint32_t logName() const;

  VnxServiceRow* record_ = nullptr;
};

// For getDescriptor of the library's services.
VnxStatus QvmAnswerDescriptor(std::span<const std::uint8_t> descriptor, void* out, std::uint32_t capacity,
                              std::uint32_t* length);

// The HID descriptor of a device of the library's usage page, whose one report is so many bytes.
constexpr std::array<std::uint8_t, 21> QvmByteReportDescriptor(std::uint8_t usage, std::uint8_t bytes) {
  return {0x06, 0x0c, 0xff, 0x09, usage, 0xa1, 0x01,  0x85, 0x00, 0x15, 0x00,
          0x26, 0xff, 0x00, 0x75, 0x08,  0x95, bytes, 0x81, 0x02, 0xc0};
}
