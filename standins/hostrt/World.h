#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "standins/hostrt/Error.h"
#include "standins/hostrt/Value.h"
#include "standins/hostrt/tavrosk/TvkQuarnHIDDeviceInterface.h"
#include "standins/hostrt/tavrosk/TvkQuarnReport.h"
#include "standins/hostrt/tavrosk/TvkVexpaCaptureDevice.h"

namespace hostrt {

// The hardware that the plug-ins find. A new world has all of it, and all is well; WorldText.h describes others.
class World {
 public:
  struct Counter {
    TvkQuarnChannelDescription description;
    Value count;             // none: it can't be read
    std::uint64_t rise = 0;  // with every stream that starts
  };

  World();

  static World& current();
  static void reset();  // while no plug-in is at work

  // Everything that a plug-in asks of the hardware is recorded as a text such as "BackFacingCamera start", and fails if
  // that text is refused.
  bool admit(const std::string& call, Error* error);
  void refuse(std::string call) { refused_.insert(std::move(call)); }
  std::vector<std::string> calls() const;

  std::shared_ptr<TvkVexpaCaptureStream> stream(const std::string& port) const;  // null if there is none
  Counter* counter(const std::string& name);                                     // likewise
  bool remove(const std::string& name);  // a stream, with its groups, or a counter; false: there was none

  void raiseCounters();

  TvkVexpaCaptureStreams streams;
  TvkVexpaCaptureDevice::Groups groups;
  std::vector<Counter> counters;
  std::vector<std::shared_ptr<TvkQuarnHIDDeviceInterface>> modules;
  bool displayIsOn = true;

 private:
  mutable std::mutex mutex_;  // of the calls
  std::vector<std::string> calls_;
  std::set<std::string> refused_;
};

}  // namespace hostrt
