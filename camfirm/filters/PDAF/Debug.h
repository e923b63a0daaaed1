#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"
#include "camfirm/filters/PDAF/Controller.h"

// Phase detection's state, packed for the host's tools.
namespace PDAF {

struct ChannelState {
  const Sensor& sensor;
  const ROIManager& rois;
  const Scene& scene;
  const Controller& controller;
  const Output& output;
};

namespace Debug {

extern std::uint32_t testWord;  // set by a property, and shown in every record

// Travels with each result into the host's metadata.
struct Metadata {
  static constexpr int kHistoryEntries = 288;

  bool IsEmpty() const { return version == 0; }
  // Describes the latest update, and adds it to the history, which an empty record begins anew.
  void Save(const ChannelState& state);

  std::uint16_t version;
  std::uint16_t revision;
  std::uint32_t test;
  std::uint32_t reserved;
  std::uint8_t flow[4100];  // the main estimate
  std::uint8_t corr[4108];  // the correction
  std::uint8_t history[kHistoryEntries][40];
  std::uint16_t historyIndex;  // of the newest entry
  std::uint16_t historyCount;
  std::uint8_t miniMapHeader[24];
  std::uint8_t miniMap[sizeof MiniMap::map];
};
static_assert(sizeof(Metadata) == 25912 && offsetof(Metadata, historyIndex) == 19740);

}  // namespace Debug

namespace Trace {

// Printed to the log as a JSON object whose data is base64.
struct Channel : ffwAllocated {
  void Set(const ChannelState& state, Scene::Chain slot);
  void Print() const;

  std::uint8_t bytes[4064];
  std::size_t length;
};

// Prints lines of `lineLength` characters, a multiple of 4 and at most 128. Each format takes one string.
void PrintBase64Buffer(const void* data, std::size_t size, const char* lineFormat, const char* lastFormat,
                       std::size_t lineLength);
void PrintData(const void* data, std::size_t size);  // the data lines of a trace

}  // namespace Trace
}  // namespace PDAF
