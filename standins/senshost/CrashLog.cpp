/*
 * Sends the firmware its orders and turns messages that name a crash record into parsed records,
 * kept in order of arrival. One that fails to parse goes to onComplaint, if that is set.
 */
#include "standins/senshost/CrashLog.h"

namespace senshost {
namespace {
constexpr std::uint32_t kEndpoint = 1;
constexpr std::uint64_t kStop = 0x22;
constexpr std::uint64_t kSnapshot = 0x40;
constexpr std::uint64_t kClear = 0x10000;
}  // namespace

CrashLog::CrashLog(HostMessages& messages, machine::SharedMemory& memory)
    : SharingEndpoint(messages, memory, kEndpoint) {}

void CrashLog::take(std::uint64_t message) {
  const SharedBuffer named = SharedBuffer::named(message);
  // Until there is a buffer, a message is about the buffer itself and not about a record in it.
  if (!named.address || !buffer.address) return takeBuffer(message);  // no record yet
  const std::optional<CrashRecord> record = CrashRecord::parse(memory_.at(named.address, named.size), named.size);
  if (record)
    records.push_back(*record);
  else if (onComplaint)
    onComplaint("a crash record that can't be read");
}

void CrashLog::stop() { send(kStop); }
void CrashLog::snapshot() { send(kSnapshot); }
void CrashLog::clear() { send(kClear); }

}  // namespace senshost
