// What the client's own task does for others: it passes notices on to the host, and keeps the client's properties.

#include <algorithm>
#include <iterator>

#include "camfirm/common/framework/CRPCClient.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

enum eProperty : std::uint32_t { kPowerState = 0x1601, kTraceMask = 0x1602, kFlushInterval = 0x1603 };
constexpr std::uint32_t kFlushIntervalLimit = 30;  // ms

// Words of a property command.
constexpr int kProperty = 4;
constexpr int kValue = 5;

}  // namespace

int CRPCClient::CmdProcessor(std::int32_t code, std::uint64_t, std::uint64_t, void* memory) {
  using Handler = int (CRPCClient::*)(std::uint32_t * data);
  static constexpr Handler kHandlers[] = {
      &CRPCClient::CmdPowerControl, &CRPCClient::CmdErrorNotification, &CRPCClient::CmdPropertyWrite,
      &CRPCClient::CmdPropertyRead, &CRPCClient::CmdTracePost,         &CRPCClient::CmdMCacheRequest,
      &CRPCClient::CmdMCacheUpdate, &CRPCClient::CmdMCacheRelease,     &CRPCClient::CmdControllerNotification,
  };
  if (static_cast<std::uint32_t>(code) >= std::size(kHandlers)) return kFailed;
  const Handler handler = kHandlers[code];
  auto* data = static_cast<std::uint32_t*>(memory);
  // The first byte of all others says whether there is anything to do.
  const bool always = code == kPropertyWrite || code == kPropertyRead;
  const int result = always || (data[0] & 0xff) ? (this->*handler)(data) : 0;
  RefusedTracesSend();
  return result;
}

int CRPCClient::Send(std::uint16_t code, std::initializer_list<std::uint32_t> words) {
  sBackChannelRecord& record = area_->record;
  record = {};
  record.header.code = code;
  std::ranges::copy(words, record.words);
  const auto length = static_cast<std::uint32_t>(sizeof record.header + words.size() * sizeof(std::uint32_t));
  return PostCmdSynchronous(&record, length, length);
}

int CRPCClient::PowerControl(std::uint32_t state) {
  if (Send(CISP_CMD_CH_POWER_CONTROL, {0, state}) != 0 || area_->record.header.status) return kFailed;
  powerState_ = state;
  return 0;
}

int CRPCClient::CmdPowerControl(std::uint32_t* data) { return PowerControl(data[0] >> 8 & 1); }

int CRPCClient::CmdErrorNotification(std::uint32_t* data) {
  return Send(CISP_CMD_CH_ERROR_NOTIFICATION, {data[1], data[2], data[3]});
}

int CRPCClient::CmdControllerNotification(std::uint32_t* data) {
  return Send(static_cast<std::uint16_t>(data[2]), {data[1]});
}

int CRPCClient::CmdPropertyWrite(std::uint32_t* data) {
  const std::uint32_t value = data[kValue];
  switch (data[kProperty]) {
    case kPowerState:
      return PowerControl(value & 1);
    case kTraceMask:
      traceMask_ = value;
      break;
    case kFlushInterval:
      FlushIntervalSet(value);
      break;
  }
  return 0;
}

int CRPCClient::CmdPropertyRead(std::uint32_t* data) {
  std::uint32_t& value = data[kValue];
  switch (data[kProperty]) {
    case kPowerState:
      value = powerState_;
      break;
    case kTraceMask:
      value = traceMask_;
      break;
    case kFlushInterval:  // hosts set it this way, too
      FlushIntervalSet(value);
      break;
  }
  return 0;
}

void CRPCClient::TraceMaskSet(std::uint32_t mask, SemaphoreId done) {
  sCIOObjectCmd command;
  command.code = kPropertyWrite;
  command.Set<std::uint32_t>(kProperty * sizeof mask, kTraceMask);
  command.Set<std::uint32_t>(kValue * sizeof mask, mask);
  command.word = MsgWord(sizeof command.code + (kValue + 1) * sizeof mask, 0, eMsgClass::Command);
  Cmd(&command, done);
}

std::uint32_t CRPCClient::PropertyAccess(eCmd access, std::uint32_t id, std::uint32_t value) {
  sCIOObjectCmd command;
  command.code = access;
  command.Set<std::uint32_t>(kProperty * sizeof value, id);
  command.Set<std::uint32_t>(kValue * sizeof value, value);
  command.word = CmdWordNext(sizeof command.code + (kValue + 1) * sizeof value);
  Cmd(&command, kForEver);
  return command.Get<std::uint32_t>(kValue * sizeof value);
}

void CRPCClient::FlushIntervalSet(std::uint32_t milliseconds) {
  if (milliseconds < kFlushIntervalLimit) flushInterval_ = milliseconds;
}

int CRPCClient::CmdTracePost(std::uint32_t* data) { return data[1] < 2 ? TraceSend(data[1]) : kFailed; }
