#pragma once

#include <cstddef>
#include <string>
#include <vector>

// What the black box of the sensor module counts. Offsets are those of a whole report.
struct BlackBoxEvent {
  std::string label;      // in text; the blobs share theirs
  std::string key;        // in objects
  std::size_t counterAt;  // u32 in the full report
  std::size_t optionAt;   // u8 in the configuration
};

struct BlackBoxModule {
  std::string name;
  bool isBlob;
  std::size_t index;    // its bit in the summary
  std::size_t blockAt;  // in the full report: u16 identifier, u16 number of events, the counters
  std::vector<BlackBoxEvent> events;
};

// In the order in which they are shown.
const std::vector<BlackBoxModule>& blackBoxModules();
