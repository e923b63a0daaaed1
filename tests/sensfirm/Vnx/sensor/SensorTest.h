/*
 * Supplies the two ends between which the sensor tests run: a driver without hardware and a
 * receiver of its packets. The base class calls the driver's overrides when requests change; they
 * note the call as text and answer from plain members that a test may set beforehand. On the other
 * end, a FakeClient registers with the sensor's row and takes the published packets apart into
 * fields that can be compared.
 */
#pragma once

#include <cstring>
#include <map>
#include <string>
#include <vector>

#include "sensfirm/Vnx/sensor/AxisSample.h"
#include "sensfirm/Vnx/sensor/SensorProperty.h"
#include "sensfirm/Vnx/sensor/VorteAxisSensor.h"
#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "sensfirm/Vnx/util/Vnx_time.h"
#include "tests/sensfirm/Vnx/HubTest.h"
#include "tests/sensfirm/Vnx/RecordedCounters.h"
#include "tests/sensfirm/Vnx/ServiceProperties.h"

// A sensor whose chip does whatever it is told, and writes it down.
class FakeSensor : public VorteAxisSensor, public ServiceProperties {
 public:
  // The row is part of the second base, so it exists by the time the body sends the init command.
  // That command goes out before names and intervals are set.
  explicit FakeSensor(const char* name = "accel")
      : VorteAxisSensor(3), ServiceProperties{{.name = name, .service = this}} {
    Vnx_service_internal_command(&row, VNX_COMMAND_INIT, nullptr, &row);
    setNames(0x2a, "Maker", "Part", "7");
    setSupportedIntervals(kIntervals);
  }

  VnxStatus setEnabled(bool on) override { return note(on ? "enable" : "disable"); }
  VnxStatus setActive(bool on) override { return note(on ? "activate" : "deactivate"); }
  VnxStatus configure(std::uint32_t interval, std::uint32_t batch) override {
    TablePair pair;
    // The base class must learn which interval the chip really delivers, so the nearest one in the
    // table is reported. The record keeps the interval that was asked for.
    nearestInterval(interval, &pair);
    setDriverInterval(pair.key);
    return note("configure " + std::to_string(interval) + " " + std::to_string(batch));
  }
  VnxStatus readRegister(std::uint32_t address, void* buffer, std::uint32_t length) override {
    if (address == kBrokenRegister) return VNX_ST_ERROR;
    // Each byte becomes the low byte of the address, which lets a test predict what any register
    // holds.
    std::memset(buffer, static_cast<int>(address), length);
    return VNX_ST_OK;
  }
  VnxStatus writeRegister(std::uint32_t address, const void* data, std::uint32_t length) override {
    // Replaces what was written to this address before.
    written[address].assign(static_cast<const char*>(data), length);
    return VNX_ST_OK;
  }
  // A view of the member vector, so `registers` must not change while the result is in use.
  std::span<const std::uint8_t> registerList() const override { return registers; }
  std::int32_t ditherAmplitude(std::uint32_t) override { return noise; }
  VnxStatus setRange(std::uint32_t value) override {
    // 100 is the highest range accepted. A refused value leaves the old range in place.
    if (value > 100) return VNX_ST_BAD_ARGUMENT;
    range = value;
    return VNX_ST_OK;
  }
  VnxStatus getRange(std::uint32_t* value) override {
    *value = range;
    return VNX_ST_OK;
  }

  // What the chip was asked to do since the last call.
  std::string takeCalls() { return std::exchange(calls, {}); }

  static constexpr std::uint32_t kBrokenRegister = 0x66;
  // The first number of a pair is the interval in microseconds, from slowest to fastest;
  // configure() passes it on as the key.
  static constexpr TablePair kIntervals[] = {{2'000'000, 0}, {20'000, 1}, {10'000, 2}, {5'000, 3}};

  // Compared with the whole text of a call, so a failing configure has to be named with both of
  // its numbers.
  std::string failing;  // the call that fails
  std::string calls;
  std::map<std::uint32_t, std::string> written;
  std::vector<std::uint8_t> registers = {0x10, 0x20};
  std::uint32_t range = 8;
  // With 0 the published values stay exact.
  std::int32_t noise = 0;

 private:
  VnxStatus note(const std::string& call) {
    // Noted before the result is chosen, so failed calls are in the record too.
    calls += call + ";";
    return call == failing ? VNX_ST_ERROR : VNX_ST_OK;
  }
};

// A client that keeps the samples it gets.
struct FakeClient {
  struct Sample {
    std::uint16_t code;
    std::uint64_t time;
    std::uint16_t number;
    AxisSample axes;
    std::string extra;
  };

  // The object's own address is registered, and tests use the same address as the client when they
  // ask for an interval. The client must therefore not move and has to outlive the publishing.
  explicit FakeClient(VnxServiceRow* row) { Vnx_service_register_data_callback(row, keep, this, this); }

  static void keep(void* client, VnxServiceRow*, const VnxPacketHeader* header, std::uint32_t, const void* data,
                   std::uint32_t length, std::uint32_t) {
    // After the header comes the sample number, then the axes at kOffset, then whatever the driver
    // appended. Fields are copied out because the packet need not be aligned for them.
    const char* payload = static_cast<const char*>(data) + sizeof *header;
    Sample sample{.code = header->code, .time = header->time, .number = {}, .axes = {}, .extra = {}};
    std::memcpy(&sample.number, payload, sizeof sample.number);
    std::memcpy(&sample.axes, payload + AxisSample::kOffset, sizeof sample.axes);
    // `length` counts from the start of the header, so the end is measured from `data` and not
    // from the payload.
    sample.extra.assign(payload + AxisSample::kOffset + sizeof sample.axes, static_cast<const char*>(data) + length);
    static_cast<FakeClient*>(client)->samples.push_back(sample);
  }

  // The times stay in order of arrival, so a comparison also checks the order of delivery.
  std::vector<std::uint64_t> times(std::uint16_t code) const {
    std::vector<std::uint64_t> result;
    for (const Sample& sample : samples)
      if (sample.code == code) result.push_back(sample.time);
    return result;
  }

  std::vector<Sample> samples;
};
