/*
 * Stands in for a real bus in driver tests and turns the traffic into text. Reads and direct
 * writes end in finish(), which first moves the waiting queued writes into the record and then
 * adds the new transfer, so the text keeps the order in which the calls were made. A test fills
 * answers or sets silent beforehand, lets the driver run and compares the text from take().
 */
#pragma once

#include <cstdio>
#include <deque>
#include <string>
#include <utility>

#include "camfirm/drivers/I2C/CSMBusController.h"

// A bus without hardware that writes down the bytes of each transfer: "0e:03012c" for a write to chip 0x0e, and
// "0e:00?1" for a read of one byte. Queued writes count only when they are triggered.
class RecordingBus : public CSMBusController {
 public:
  RecordingBus() : CSMBusController("bus", nullptr) {}

  // Returns what was recorded since the last call and leaves the record empty. Writes still
  // waiting in queued_ are not included.
  std::string take() { return std::exchange(transfers_, {}); }

  std::deque<std::uint8_t> answers;  // The bytes that reads return; 0 after them.
  bool silent = false;               // Synchronous transfers fail.

  // A silent bus still fills the buffer and uses up answers, because silent is looked at only in
  // finish().
  int Read(std::uint16_t address, const std::uint8_t* reg, std::size_t regLength, std::uint8_t* buffer,
           std::size_t length, std::uint32_t) override {
    for (std::size_t i = 0; i < length; ++i) {
      buffer[i] = answers.empty() ? 0 : answers.front();
      if (!answers.empty()) answers.pop_front();
    }
    return finish(hex(address, 1) + ':' + hex(reg, regLength) + '?' + std::to_string(length));
  }
  using CSMBusController::Write;
  int Write(std::uint16_t address, const std::uint8_t* reg, std::size_t regLength, const std::uint8_t* data,
            std::size_t length, std::uint32_t) override {
    return finish(hex(address, 1) + ':' + hex(reg, regLength) + hex(data, length));
  }
  int WriteNoAck(std::uint8_t address, std::uint8_t reg, std::uint8_t value, std::uint32_t timeout) override {
    return Write(address, &reg, 1, &value, 1, timeout);
  }
  int EnqueueQuickWrite(std::uint16_t address, std::uint32_t reg, std::size_t regLength, std::uint32_t value,
                        std::size_t length, std::uint32_t) override {
    queued_ += hex(address, 1) + ':' + hex(reg, regLength) + hex(value, length) + ' ';
    return BUS_OK;
  }
  int Trigger(bool, eDeviceI2CUpdateType, SemaphoreId) override {
    transfers_ += std::exchange(queued_, {});
    return BUS_OK;
  }

 private:
  // Takes the last 2 * bytes of eight zero-padded digits, so bytes must not exceed 4: 0x2c with
  // one byte becomes "0000002c", then "2c".
  static std::string hex(std::uint32_t value, std::size_t bytes) {
    char digits[9];
    std::snprintf(digits, sizeof digits, "%08x", value);
    return digits + 8 - 2 * bytes;
  }
  static std::string hex(const std::uint8_t* bytes, std::size_t length) {
    std::string text;
    for (std::size_t i = 0; i < length; ++i) text += hex(bytes[i], 1);
    return text;
  }
  int finish(const std::string& transfer) {
    transfers_ += std::exchange(queued_, {}) + transfer + ' ';
    if (silent) ErrorCountAdd(1);
    return silent ? BUS_FAILED : BUS_OK;
  }

  std::string transfers_;
  std::string queued_;
};
