#include "camfirm/bases/FilterCommand.h"

#include <algorithm>
#include <iterator>

#include "camfirm/ffw64_rtxc/ffw/CIOObject.h"
#include "camfirm/ffw64_rtxc/ffw/Rounding.h"

namespace {

sCIOObjectCmd NewRecord(CIOObject& filter, std::int32_t code, std::size_t blockBytes) {
  sCIOObjectCmd record;
  record.code = code;
  record.word = filter.CmdWordNext(static_cast<std::uint32_t>(sizeof code + blockBytes));
  return record;
}

// The record lives in the caller's frame, so even a time-out of 0 waits for a tick.
int Transact(CIOObject& filter, sCIOObjectCmd& record, int timeout, std::size_t offset, std::span<std::uint8_t> reply) {
  const int result = filter.Cmd(&record, timeout ? timeout : 1);
  if (result == 0) std::copy_n(record.payload + offset, reply.size(), reply.begin());
  return result;
}

}  // namespace

AlgorithmCmd::SessionList AlgorithmCmd::SessionList::From(std::uint8_t count, const std::uint8_t* sessions) {
  SessionList list;
  for (std::size_t i = 0; i < std::size(list.session); ++i)
    list.session[i] = sessions && i < count ? sessions[i] : kNoSession;
  return list;
}

sCIOObjectCmd CChannelCmd::Record(CIOObject& filter, std::int32_t code, std::uint64_t channel, bool now,
                                  std::span<const std::uint8_t> arguments) {
  sCIOObjectCmd record = NewRecord(filter, code, kArgumentsOffset + RoundUp<std::size_t>(arguments.size(), kAlignment));
  record.Set(0, channel);
  record.payload[kNowOffset] = now;
  std::ranges::copy(arguments, record.payload + kArgumentsOffset);
  return record;
}

int CChannelCmd::Exchange(CIOObject& filter, std::int32_t code, std::uint64_t channel, bool now,
                          std::span<std::uint8_t> arguments, int timeout) {
  sCIOObjectCmd record = Record(filter, code, channel, now, arguments);
  return Transact(filter, record, timeout, kArgumentsOffset, arguments);
}

void CChannelCmd::Repost(CIOObject& filter, sCIOObjectCmd* record, std::int32_t code, std::uint64_t channel,
                         std::span<const std::uint8_t> arguments) {
  filter.CmdRepost(record, Record(filter, code, channel, true, arguments));
}

sCIOObjectCmd CFilterCmd::Record(CIOObject& filter, std::int32_t code, bool now, std::size_t offset,
                                 std::span<const std::uint8_t> arguments) {
  sCIOObjectCmd record = NewRecord(filter, code, offset + arguments.size());
  record.payload[0] = now;
  std::ranges::copy(arguments, record.payload + offset);
  return record;
}

int CFilterCmd::Exchange(CIOObject& filter, std::int32_t code, bool now, std::size_t offset,
                         std::span<std::uint8_t> arguments, int timeout) {
  sCIOObjectCmd record = Record(filter, code, now, offset, arguments);
  return Transact(filter, record, timeout, offset, arguments);
}

void CFilterCmd::Repost(CIOObject& filter, sCIOObjectCmd* record, std::int32_t code, bool now, std::size_t offset,
                        std::span<const std::uint8_t> arguments) {
  filter.CmdRepost(record, Record(filter, code, now, offset, arguments));
}
