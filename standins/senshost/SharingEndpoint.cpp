/*
 * Keeps track of the buffer that a kernel endpoint shares. A message with an address names the
 * firmware's own memory and gets no reply; address 0 asks for memory, which is allocated and sent
 * back at once unless onRequest takes over and leaves the call of give() to others.
 */
#include "standins/senshost/SharingEndpoint.h"

#include "standins/senshost/HostMemory.h"

namespace senshost {

SharingEndpoint::SharingEndpoint(HostMessages& messages, machine::SharedMemory& memory, std::uint32_t endpoint)
    : memory_(memory), messages_(messages), endpoint_(endpoint) {
  messages.serve(endpoint, [this](std::uint64_t message) { take(message); });
}

void SharingEndpoint::takeBuffer(std::uint64_t message) {
  const SharedBuffer named = SharedBuffer::named(message);
  if (named.address)
    buffer = named;
  else if (onRequest)
    onRequest(named.size);
  else
    give({memory_.allocate(named.size, HostMemory::kPageBytes), named.size});
}

void SharingEndpoint::give(SharedBuffer memory) {
  buffer = memory;
  send(memory.message());
}

}  // namespace senshost
