/*
 * Models hardware in good order: camera streams, two groups of them, a counter for each listed
 * channel name, and one module. Lookups by port or channel name let callers change single parts or
 * take them out. What is asked of the hardware goes through admit, which records the text and
 * fails if that very text was refused. The mutex is taken only in admit and calls; the rest of the
 * world is changed without it.
 */
#include "standins/hostrt/World.h"

#include <algorithm>

#include "diagplugin/MkzTolvinQuarnReportChannelNames.h"
#include "standins/hostrt/tavrosk/VexpaKeys.h"

namespace hostrt {
namespace {

// Healthy metadata is the same for every frame. The frame number is a parameter so that a function
// put around this one can decide by it.
Value goodMetadata(std::int64_t /*frame*/) {
  return Value::dict({{"MetaDataProjectorMode", 2},
                      {kVexpaCaptureStreamMetadata_InfraredLightSource, 1},
                      {"MetaDataProjectorIndex", 0},
                      {"MetaDataProjectorPowerLow", 120},
                      {"MetaDataProjectorPowerHigh", 480},
                      {"MetaDataProjectorPowerFlood", 0},
                      {"MetaDataProjectorProbeMode", 0},
                      {"MetaDataProjectorPowerProbeA", 0},
                      {"MetaDataProjectorPowerProbeB", 0},
                      {"MetaDataProjectorPulseWidth", 900},
                      {kVexpaCaptureStreamMetadata_FloodActiveTemperature, 30.5},
                      {"NTCTemperatureIdle", 28.5},
                      {"NTCTemperatureStandby", 29.0},
                      {"NTCTemperatureActive", 31.25},
                      {"DIETemperatureIdle", 30.0},
                      {"DIETemperatureStandby", 30.5},
                      {"DIETemperatureActive", 34.0},
                      {"HardwareEvents", 0}});
}

Value goodStatus(std::int64_t frameCount) { return Value::dict({{"Offset", 0}, {"FrameCount", frameCount}}); }

std::shared_ptr<TvkVexpaCaptureStream> goodStream(const char* port) {
  const auto stream = std::make_shared<TvkVexpaCaptureStream>(port);
  stream->metadata = goodMetadata;
  stream->status = goodStatus;
  // Error counters are a stored property, changed by storing a new dictionary, while metadata and
  // status are functions asked anew.
  stream->store(kVexpaCaptureStreamProperty_ErrorCounters,
                Value::dict({{kVexpaCaptureStreamPropertyValue_I2CErrorCount, 0},
                             {kVexpaCaptureStreamPropertyValue_MIPIErrorCount, 0},
                             {"LPDPErrorCount", 0},
                             {"UARTErrorCount", 0},
                             {"SIFErrorCount", 0},
                             {"ProjectorErrorCount", 0}}));
  return stream;
}

std::unique_ptr<World>& instance() {
  static auto& world = *new std::unique_ptr<World>(new World);  // threads may still ask while the process ends
  return world;
}

}  // namespace

World::World() {
  for (const char* port : {kVexpaCapturePortType_BackFacingCamera, kVexpaCapturePortType_BackFacingTelephotoCamera,
                           kVexpaCapturePortType_BackFacingSuperWideCamera, kVexpaCapturePortType_FrontFacingCamera,
                           kVexpaCapturePortType_FrontFacingInfraredCamera}) {
    streams.push_back(goodStream(port));
  }
  // Relies on the order of the ports above: the first three face back, the last two front. The
  // front group comes first in groups.
  const auto front = streams.begin() + 3;
  for (const auto& members :
       {TvkVexpaCaptureStreams(front, streams.end()), TvkVexpaCaptureStreams(streams.begin(), front)}) {
    groups.push_back(std::make_shared<TvkVexpaCaptureSynchronizedStreamsGroup>(members));
  }
  for (const char* name : MkzTolvinQuarnReportChannelNames) {
    // The count must start as a number, since none would mark the counter as unreadable.
    counters.push_back({{"Tq10ISP", "Tq10ISP Events", name}, 0u, 0});
  }
  modules.push_back(std::make_shared<TvkQuarnHIDDeviceInterface>());
}

World& World::current() { return *instance(); }

// Destroys the old world, so references from current and pointers from counter must not be kept
// across a reset.
void World::reset() { instance().reset(new World); }

bool World::admit(const std::string& call, Error* error) {
  const std::lock_guard lock(mutex_);
  // Recorded before the check, so that calls shows refused requests as well.
  calls_.push_back(call);
  if (!refused_.contains(call)) return true;
  if (error) *error = {"Tavrosk", 1, "Refused: " + call, nullptr};
  return false;
}

std::vector<std::string> World::calls() const {
  const std::lock_guard lock(mutex_);
  return calls_;
}

std::shared_ptr<TvkVexpaCaptureStream> World::stream(const std::string& port) const {
  const auto found = std::find_if(streams.begin(), streams.end(), [&](const auto& s) { return s->name() == port; });
  return found == streams.end() ? nullptr : *found;
}

World::Counter* World::counter(const std::string& name) {
  const auto found =
      std::find_if(counters.begin(), counters.end(), [&](const Counter& c) { return c.description.name == name; });
  // Points into the vector, so it holds only until counters are added or removed.
  return found == counters.end() ? nullptr : &*found;
}

bool World::remove(const std::string& name) {
  // A group goes as a whole if one member matches: removing FrontFacingCamera also drops the group
  // that holds the infrared camera, which itself stays in streams.
  std::erase_if(groups, [&](const auto& group) {
    const auto members = group->members();
    return std::any_of(members.begin(), members.end(), [&](const auto& stream) { return stream->name() == name; });
  });
  // The counts are added rather than joined by ||, which would skip the counters once a stream was
  // erased.
  return std::erase_if(streams, [&](const auto& stream) { return stream->name() == name; }) +
             std::erase_if(counters, [&](const Counter& counter) { return counter.description.name == name; }) >
         0;
}

void World::raiseCounters() {
  for (Counter& counter : counters) {
    // A counter that can't be read stays so. Otherwise a count of 10 with a rise of 3 becomes 13.
    if (!counter.count.isNone()) counter.count = counter.count.asUInt() + counter.rise;
  }
}

}  // namespace hostrt
