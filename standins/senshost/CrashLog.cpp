#include "standins/senshost/CrashLog.h"

#include "standins/senshost/HostMemory.h"

namespace senshost {
namespace {
constexpr std::uint32_t kEndpoint = 1;
constexpr std::uint64_t kStop = 0x22;
constexpr std::uint64_t kSnapshot = 0x40;
constexpr std::uint64_t kClear = 0x10000;
}  // namespace

CrashLog::CrashLog(HostMessages& messages, machine::SharedMemory& memory) : messages_(messages), memory_(memory) {
  messages.serve(kEndpoint, [this](std::uint64_t message) { take(message); });
}

void CrashLog::take(std::uint64_t message) {
  const SharedBuffer named = SharedBuffer::named(message);
  if (!named.address) {
    if (onRequest) return onRequest(named.size);
    return give({memory_.allocate(named.size, HostMemory::kPageBytes), named.size});
  }
  if (!buffer.address) {  // the firmware's own memory, which holds nothing yet
    buffer = named;
    return;
  }
  const std::optional<CrashRecord> record = CrashRecord::parse(memory_.at(named.address, named.size), named.size);
  if (record)
    records.push_back(*record);
  else if (onComplaint)
    onComplaint("a crash record that can't be read");
}

void CrashLog::give(SharedBuffer memory) {
  buffer = memory;
  messages_.send(kEndpoint, memory.message());
}

void CrashLog::stop() { messages_.send(kEndpoint, kStop); }
void CrashLog::snapshot() { messages_.send(kEndpoint, kSnapshot); }
void CrashLog::clear() { messages_.send(kEndpoint, kClear); }

}  // namespace senshost
