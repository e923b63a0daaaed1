// Register lists of image sensors, and the log of what was written.
#include <algorithm>
#include <cstring>
#include <iterator>
#include <span>

#include "camfirm/bases/CImageSensor.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr std::size_t kAddressBytes = 2;
constexpr std::size_t kMaxBurstValues = 59;

// The bytes of one write: the first register's address, high byte first, and the values of a run of registers.
struct Burst {
  // The zero fill matters beyond tidiness: BurstLog reads four bytes even when a burst holds a
  // single value, and the fourth then shows as 0.
  std::uint8_t bytes[kAddressBytes + kMaxBurstValues] = {};
  std::size_t values = 0;
};

// Needs at least one entry, as the address is read before `count` is looked at. The first entry
// always matches its own address, so a burst holds one value or more, and the loops that advance
// by `values` come to an end.
Burst FirstBurstOf(const sSensorRegister* list, std::size_t count) {
  Burst burst;
  burst.bytes[0] = static_cast<std::uint8_t>(list->address >> 8);
  burst.bytes[1] = static_cast<std::uint8_t>(list->address);
  // A run stops at the first gap in the addresses, at the end of the list or at 59 values. For
  // addresses 0x100, 0x101 and 0x103 the bytes are 01 00 and two values, and the next burst starts
  // at 0x103.
  for (std::size_t& n = burst.values; n < std::min(count, kMaxBurstValues) && list[n].address == list->address + n; ++n)
    burst.bytes[kAddressBytes + n] = static_cast<std::uint8_t>(list[n].value);
  return burst;
}

}  // namespace

// The log shows the first four bytes as two little-endian words.
void CImageSensor::BurstLog(const std::uint8_t* burst) {
  // The address lies high byte first in the burst, so register 0x0340 is logged as 0x4003.
  EventLog(EVT_I2C_WRITE, static_cast<std::uint32_t>(burst[0] | burst[1] << 8),
           static_cast<std::uint32_t>(burst[2] | burst[3] << 8));
}

void CImageSensor::sendSensorConfig(std::size_t count, const sSensorRegister* list) {
  for (std::size_t at = 0; at < count;) {
    const Burst burst = FirstBurstOf(list + at, count - at);
    bus_->Write(deviceAddress_, burst.bytes, kAddressBytes, burst.bytes + kAddressBytes, burst.values,
                kBusDefaultTimeout);
    BurstLog(burst.bytes);
    at += burst.values;
  }
}

// Packs each burst into the list's own memory, so the register list is destroyed and can't be sent
// or searched again.
void CImageSensor::sendSensorConfigQueued(std::size_t count, sSensorRegister* list) {
  for (std::size_t at = 0; at < count;) {
    const Burst burst = FirstBurstOf(list + at, count - at);
    auto* packed = reinterpret_cast<std::uint8_t*>(list + at);
    // The burst was gathered in a local copy because this overwrites the entries it came from. Its
    // n + 2 bytes must fit into n entries, or they would spill into entries not yet read; the
    // tightest case is one value, with three bytes.
    std::memcpy(packed, burst.bytes, kAddressBytes + burst.values);
    bus_->EnqueueWrite(deviceAddress_, packed, kAddressBytes, packed + kAddressBytes, burst.values, kBusDefaultTimeout);
    BurstLog(burst.bytes);
    at += burst.values;
  }
  // Runs once, after the whole list is queued, and also for an empty list.
  bus_->Trigger(true, I2C_UPDATE_UNTIMED, 0);
}

void CImageSensor::RegisterListSearch(const sRegSearchEntry* entries, std::size_t entryCount,
                                      const sSensorRegister* list, std::size_t listCount, std::uint8_t* out,
                                      bool useDefault) {
  const std::span registers(list, listCount);
  for (std::size_t i = 0; i < entryCount; ++i) {
    // With duplicate addresses the first entry in the list counts. Without a match and without
    // `useDefault`, `out[i]` keeps what the caller had there.
    const auto found = std::ranges::find(registers, entries[i].address, &sSensorRegister::address);
    if (found != registers.end())
      out[i] = static_cast<std::uint8_t>(found->value);
    else if (useDefault)
      out[i] = entries[i].defaultValue;
  }
}

int CImageSensor::CustomSettingsSet(std::uint32_t count, const std::uint16_t* addresses, const std::uint8_t* values) {
  // Comes before anything is stored, so a set that is too large leaves the earlier one in place. A
  // count of 0 clears the set.
  if (count > kMaxCustomSettings) return 1;
  customCount_ = static_cast<std::uint16_t>(count);
  std::copy_n(addresses, count, customAddresses_);
  std::copy_n(values, count, customValues_);
  return 0;
}

void CImageSensor::CustomSettingsProgram() {
  for (std::size_t i = 0; i < customCount_; ++i) {
    if (bus_) bus_->Write(deviceAddress_, customAddresses_[i], customValues_[i], kBusDefaultTimeout);
    CLogger::Print("%s: sensor setting overwritten! address=%#x, value=%#x.\n", Name(), customAddresses_[i],
                   customValues_[i]);
  }
}

void CImageSensor::EventLog(evtType type, std::uint64_t value, std::uint32_t argument) {
  // The counter runs on and its remainder picks the slot, so the newest event replaces the oldest.
  // Register events keep the low 32 bits of the value, while timestamps keep all 64.
  events_[eventCounter_++ % kEvents] = {type, argument,
                                        type <= EVT_SOURCE_GO ? value : static_cast<std::uint32_t>(value)};
}

void CImageSensor::EventDump() const {
  static constexpr const char* kNames[] = {"RVSync",      "FVSync",    "DmaDone", "SourceGo",
                                           "Misc_Signal", "I2C_Write", "I2C_Misc"};
  outputter_("  Sensor Name = \033[35m%s\033[0m, evtCounter %d\n", Name(), eventCounter_);
  if (eventCounter_ == 0) outputter_("    No events issued so far.\n");
  // Goes from the oldest kept event to the newest. After kEvents + 3 events it starts at number 3,
  // since 0 to 2 have been overwritten.
  for (std::uint32_t number = eventCounter_ - std::min(eventCounter_, kEvents); number != eventCounter_; ++number) {
    const std::uint32_t index = number % kEvents;
    const auto& [type, argument, value] = events_[index];
    // The type indexes kNames, whose order must follow evtType. A type beyond the names ends the
    // whole dump.
    if (type >= std::size(kNames)) return;
    if (type > EVT_SOURCE_GO) {
      outputter_("%s -%#02d: [%s] \t-> reg: %#04x, value: %#d, %#04x\n", Name(), index, kNames[type],
                 static_cast<std::uint32_t>(value), argument, argument);
      continue;
    }
    const double seconds = static_cast<double>(value) / static_cast<double>(IspTimestampFrequency());
    outputter_(type == EVT_RVSYNC ? "%s -\033[32m%#02d:     [%s] \t->         ts: [%f] fc= %d\033[0m\n"
                                  : "%s -%#02d:     [%s] \t->         ts: [%f] fc= %d\n",
               Name(), index, kNames[type], seconds, argument);
  }
}
