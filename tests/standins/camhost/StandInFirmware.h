#pragma once

#include <cstdint>

// Enough of a camera firmware to try its host: the handshake, the rings, and a few commands on IO, whose argument and
// result is the word at byte 8 of the record.
namespace StandInFirmware {

enum Command : std::uint16_t {
  Increment = 1,
  Log = 2,       // so many lines
  Allocate = 3,  // shared memory of that size; the result is its address
  Notify = 4,  // sends a record of its own and waits for its return; the result is the time that took, in microseconds
  Misbehave = 5  // sends a record that lies nowhere
};

[[noreturn]] void run();

}  // namespace StandInFirmware
