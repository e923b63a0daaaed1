#pragma once

#include <map>
#include <string>

#include "standins/senshost/ServiceEndpoint.h"

namespace senshost {

// The host's sides of all endpoints of the firmware's services, by name.
class ServiceEndpoints {
 public:
  ServiceEndpoints(HostMessages& messages, machine::SharedMemory& memory,
                   std::function<void(const std::string& text)> onComplaint);

  ServiceEndpoint& operator[](const std::string& name) { return endpoints_.at(name); }
  auto begin() { return endpoints_.begin(); }
  auto end() { return endpoints_.end(); }

 private:
  std::map<std::string, ServiceEndpoint> endpoints_;
};

}  // namespace senshost
