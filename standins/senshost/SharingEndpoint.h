#pragma once

#include "standins/senshost/HostMessages.h"
#include "standins/senshost/SharedBuffer.h"

namespace senshost {

// The host's side of an endpoint through which the firmware's kernel publishes a buffer. It gives the memory that it is
// asked for.
class SharingEndpoint {
 public:
  SharedBuffer buffer;
  std::function<void(std::uint64_t size)> onRequest;  // instead of giving memory
  void give(SharedBuffer memory);

 protected:
  SharingEndpoint(HostMessages& messages, machine::SharedMemory& memory, std::uint32_t endpoint);
  ~SharingEndpoint() = default;

  virtual void take(std::uint64_t message) = 0;
  void takeBuffer(std::uint64_t message);  // names the firmware's own memory, or asks for some
  void send(std::uint64_t message) { messages_.send(endpoint_, message); }

  machine::SharedMemory& memory_;

 private:
  HostMessages& messages_;
  const std::uint32_t endpoint_;
};

}  // namespace senshost
