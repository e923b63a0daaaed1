/*
 * Plays everything around the motion library so that a test can drive it. runMotion starts the run
 * loop, registers and initialises the neighbours and the five motion services, subscribes to what
 * those five post, and then calls the test's body. Sensor values go in through feel or post and
 * host commands through command, request or set; results come back in reports or in a Neighbour's
 * received. The helpers pass, feel, command and set serve the loop behind main_, so they work only
 * inside that body.
 */
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "sensfirm/Motion/Pelko/Vnx/QvmMessages.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmVnxService.h"
#include "sensfirm/Vnx/app/ServicePhases.h"
#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/sensor/AxisSample.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/util/FixedPoint.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_time.h"
#include "sensfirm/kernel/drivers/MVK_gpio.h"
#include "tests/sensfirm/Vnx/HubTest.h"

// The records in these words of the log, as their formats with the arguments behind: "Ping %d 7".
inline std::vector<std::string> decodeLog(const std::vector<std::uint32_t>& words) {
  std::vector<std::string> lines;
  // Each header stands behind its arguments, so the words are read from the end. The top byte
  // counts the arguments and the low 24 bits are an offset into the format strings: {7,
  // 0x01000010} is the format at 0x10 with the argument 7.
  for (std::size_t end = words.size(); end;) {
    const std::uint32_t header = words[--end];
    std::string line = __start___qvma_log_string + (header & 0xffffff);
    // The words must start at a record's first argument, because end has to land on zero exactly.
    end -= header >> 24;
    for (std::size_t i = 0; i < header >> 24; ++i) line += " " + std::to_string(words[end + i]);
    // Inserting at the front brings the lines back into the order of logging.
    if (!line.empty()) lines.insert(lines.begin(), line);
  }
  return lines;
}

// A sensor or another neighbour of the motion library, which keeps what it is told.
struct Neighbour : VnxService {
  // The row points back at this object, so a Neighbour must keep its address while its row is
  // registered.
  explicit Neighbour(const char* name, QvmUsage ownUsage = {}) : row{.name = name, .service = this}, usage(ownUsage) {}

  bool matchUsage(std::uint32_t page, std::uint32_t wanted) override {
    return page == usage.page && wanted == usage.usage;
  }
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* client) override {
    // Key 0 is the report interval, kept per client so that one client's change leaves the others'
    // wishes alone. Other keys are accepted and ignored.
    if (key == 0) Vnx_read(data, length, &intervals[client]);
    return VNX_ST_OK;
  }
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void*) override {
    if (key == 0) return Vnx_answer(out, length, interval());
    return key == 214 ? Vnx_answer(out, length, closed) : VNX_ST_UNSUPPORTED;
  }
  VnxStatus sendData(std::uint32_t, const void* data, std::uint32_t length, void*, const VnxSendCompletion*) override {
    // A copy, so the test can look at the bytes long after the sender's buffer has gone.
    received.emplace_back(static_cast<const char*>(data), length);
    return VNX_ST_OK;
  }

  // Zero means that a client wants nothing and is skipped: wishes of 0, 20000 and 5000 give 5000,
  // and no wish at all gives 0, a sensor that is off.
  std::uint32_t interval() const {
    std::uint32_t shortest = 0;
    for (const auto& [client, wanted] : intervals)
      if (wanted && (!shortest || wanted < shortest)) shortest = wanted;
    return shortest;
  }
  void post(VnxReportCode code, QvmVector3f values, float auxiliary = 25) {
    // Packed, so that the axes follow the 16-bit number without padding; the whole struct is sent
    // as it lies in memory.
    const struct [[gnu::packed]] {
      std::uint16_t number;
      AxisSample axes;
    } sample{0,
             {0, Vnx_float_to_fixed(values.x), Vnx_float_to_fixed(values.y), Vnx_float_to_fixed(values.z),
              static_cast<std::uint32_t>(Vnx_float_to_fixed(auxiliary))}};
    Vnx_service_post_data(&row, code, 0, Vnx_get_current_timestamp(), &sample, sizeof sample);
  }

  VnxServiceRow row;
  QvmUsage usage;
  std::map<void*, std::uint32_t> intervals;
  // The answer to key 214; a test sets it before the library asks.
  std::uint8_t closed = 0;
  std::vector<std::string> received;
};

// The whole motion library among neighbours that a test plays.
class MotionTest : public HubTest {
 protected:
  struct Report {
    VnxServiceRow* from;
    std::uint16_t code;
    std::uint32_t flags;
    // The payload alone, without what precedes it in the posted data.
    std::string bytes;
  };

  template <typename T>
  static T as(const std::string& bytes, std::uint32_t offset = 0) {
    // Zeroed first, because EXPECT_TRUE lets the test go on after a failed read.
    T value{};
    EXPECT_TRUE(
        Vnx_read(bytes.data(), bytes.size(), reinterpret_cast<std::array<char, sizeof value>*>(&value), offset));
    return value;
  }
  template <typename T>
  static std::string bytesOf(const T& value) {
    return {reinterpret_cast<const char*>(&value), sizeof value};
  }

  void runMotion(const std::function<void()>& body) {
    runWithRunLoop([&](RunLoop& main) {
      main_ = &main;
      MVK_gpio = &_mvk_gpio;
      MVK_dev_control(MVK_gpio, MVK_DEV_INIT);
      // The motion services have to stay the last five: the subscription below picks them by
      // position, which keeps the sensors' own data out of reports.
      VnxServiceRow* const rows[] = {&accel.row,   &gyro.row,    &compass.row, &barometer.row, &camera.row,
                                     &radio.row,   &cover.row,   &touch.row,   &qvma,          &gesture,
                                     &orientation, &plainMotion, &courseMotion};
      registerServices(rows);
      for (VnxServiceRow* row : rows) Vnx_service_internal_command(row, VNX_COMMAND_INIT, &main, row);
      for (VnxServiceRow* row : std::span(rows).last(5))
        Vnx_service_register_data_callback(row, keepReport, this, this);
      // Ready comes after all rows are registered and initialised, whatever their order.
      for (VnxServiceRow* row : rows) row->service->ready(&main);
      // Start-up work gets two seconds to settle, so that a body begins with a quiet library.
      pass(2 * kQvmSecond);
      body();
    });
  }

  void pass(std::uint64_t microseconds = 100) { serve(*main_, microseconds); }

  // The sensors that are on deliver these values for so long.
  void feel(std::uint64_t microseconds, QvmVector3f acceleration, QvmVector3f rate = {},
            std::optional<QvmVector3f> field = {}) {
    // Time is cut into whole ticks, and a remainder below 5 ms is dropped.
    constexpr std::uint64_t kTick = 5 * kQvmMillisecond;
    for (std::uint64_t tick = 0; tick < microseconds / kTick; ++tick, ++ticks_) {
      const auto isDue = [&](const Neighbour& sensor) {
        // An interval of 20 ms is due on every fourth tick, and one below 5 ms on every tick. As
        // ticks_ runs on between calls, a sensor keeps its rhythm across them.
        return sensor.interval() && ticks_ % std::max<std::uint64_t>(sensor.interval() / kTick, 1) == 0;
      };
      if (isDue(gyro)) gyro.post(VNX_REPORT_GYRO, rate);
      if (isDue(accel)) accel.post(VNX_REPORT_ACCEL, acceleration);
      if (field && isDue(compass)) compass.post(VNX_REPORT_COMPASS, *field);
      // Goes to the next multiple of the tick, so time spent elsewhere doesn't add up: at 12 ms it
      // passes 3 ms.
      pass(kTick - Vnx_get_current_timestamp() % kTick);
    }
  }

  // Doesn't serve the loop afterwards, unlike command and set, so work that the service has put
  // off is still pending on return.
  VnxStatus request(VnxServiceRow& to, const std::string& bytes) {
    return Vnx_service_command(&to, kQvmHostCommand, bytes.data(), bytes.size());
  }
  template <typename Command>
  void command(const Command& record) {
    std::string bytes = bytesOf(record);
    // The first byte selects the length on the wire, which can differ from the struct's size.
    bytes.resize(QvmCommand::lengthOf(bytes[0]));
    EXPECT_EQ(request(qvma, bytes), VNX_ST_OK);
    pass();
  }
  VnxStatus set(VnxServiceRow& to, std::uint32_t key, std::uint32_t value) {
    const VnxStatus status = Vnx_service_set_property(&to, key, &value, sizeof value);
    pass();
    return status;
  }

  // Without a sender this looks at qvma. The first byte of the payload is the message type, and
  // the order is that of arrival.
  std::vector<std::string> messages(std::uint8_t type, const VnxServiceRow* from = nullptr) const {
    std::vector<std::string> found;
    for (const Report& report : reports)
      if (report.from == (from ? from : &qvma) && report.code == VNX_REPORT_SERVICE_DATA && report.bytes[0] == type)
        found.push_back(report.bytes);
    return found;
  }
  template <typename Message>
  Message last(std::uint8_t type, const VnxServiceRow* from = nullptr) const {
    const auto found = messages(type, from);
    return as<Message>(found.empty() ? "" : found.back());
  }

  Neighbour accel{"accel", kQvmAccelerometer}, gyro{"gyro", kQvmGyroscope}, compass{"compass", kQvmCompass},
      barometer{"pressure", kQvmBarometer};
  Neighbour camera{"wexol"}, radio{"wjx"}, cover{"xwq-smart-cover"}, touch{"ttw"};
  QvmVnxService& service = *static_cast<QvmVnxService*>(Services::qvma());
  VnxServiceRow qvma{.name = "qvma", .service = &service};
  VnxServiceRow gesture{.name = "gesture", .service = Services::gesture()};
  VnxServiceRow orientation{.name = "orientation", .service = Services::orientation()};
  VnxServiceRow plainMotion{.name = "devmotion6", .service = Services::deviceMotion6()};
  VnxServiceRow courseMotion{.name = "devmotion10", .service = Services::deviceMotion10()};
  // Grows through the whole test; clear it to count from a certain point.
  std::vector<Report> reports;

  static constexpr QvmVector3f kFaceUp{0, 0, -1};

 private:
  static void keepReport(void* self, VnxServiceRow* row, const VnxPacketHeader* header, std::uint32_t, const void* data,
                         std::uint32_t length, std::uint32_t flags) {
    const std::string bytes(static_cast<const char*>(data), length);
    // The payload is the tail of the data: with 40 bytes and a header length of 30 it starts at
    // byte 10.
    static_cast<MotionTest*>(self)->reports.push_back(
        {row, header->code, flags & ~VNX_FLAG_REPORT_CODE, bytes.substr(length - header->length)});
  }

  RunLoop* main_ = nullptr;
  std::uint64_t ticks_ = 0;
};

// A tolerance of 0 demands equal values.
inline void expectNear(QvmVector3f found, QvmVector3f expected, float tolerance) {
  for (std::size_t axis = 0; axis < 3; ++axis) EXPECT_NEAR(found[axis], expected[axis], tolerance) << "axis " << axis;
}
