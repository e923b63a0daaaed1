// Collects trace records, and sends them when a buffer is full or when no more have come for a while.

#include "camfirm/common/framework/CRPCClient.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

constexpr char kLogSource[] = "common/framework/CRPCClient";

// Of these kinds, one bit of the mask enables every record.
constexpr struct {
  unsigned long kind;
  int bit;
} kWholeKinds[] = {{6, 6}, {9, 28}};

}  // namespace

bool CRPCClient::IsTraced(unsigned long kind, int subkind) const {
  const auto enabled = [this](int bit) { return (traceMask_ >> bit & 1) != 0; };
  for (const auto& whole : kWholeKinds)
    if (whole.kind == kind && enabled(whole.bit)) return true;
  return enabled(subkind & 31);
}

void CRPCClient::TracePost2Host(unsigned long kind, int subkind, std::uint32_t a, std::uint32_t b, std::uint32_t c,
                                std::uint32_t d) {
  if (!enabled_ || !traceBlock_ || !IsTraced(kind, subkind)) return;
  KS_stop_timer(flushTimer_);
  const auto added = traces_.Add(static_cast<std::uint32_t>(kind << 8 | subkind), {a, b, c, d});
  if (added == CTraceBuffers::eAdded::Dropped) {
    if (LogsErrors()) FFW_ERROR("\033[31mBoth ping and pong trace buffer is full!\033[39m");
    return TraceOrder(traces_.Filling());
  }
  KS_start_timer(flushTimer_, static_cast<long>(rtxc_timer_convert_ms_to_ticks(flushInterval_)), 0, flush_);
  if (added == CTraceBuffers::eAdded::Switched) TraceOrder(traces_.Other());
}

// Blocks wait in the pipe with all other records, so that a slow host gets those, too.
void CRPCClient::TraceOrder(std::uint32_t buffer) {
  if (!traces_.Order(buffer) || Post(kTracePost, {1, buffer}) == 0) return;
  if (LogsWarnings()) FFW_WARNING("%s: KTrace lost", Name());
  traceRefused_ = true;
}

// The pipe was full, so that one of its messages could take the blocks along.
void CRPCClient::RefusedTracesSend() {
  if (!traceRefused_.exchange(false)) return;
  for (const std::uint32_t buffer : {traces_.Other(), traces_.Filling()}) TraceSend(buffer);
}

int CRPCClient::SignalProcessor(SemaphoreId semaphore) {
  if (semaphore == flush_) TraceOrder(traces_.Filling());
  return 0;
}

// The client's task sends them: an answer that another task waits for would go to either of the two.
void CRPCClient::Suspend() {
  if (!enabled_) return;
  for (const std::uint32_t buffer : {traces_.Other(), traces_.Filling()}) {
    sCIOObjectCmd command;
    command.code = kTracePost;
    command.Set<std::uint32_t>(0, 1);
    command.Set<std::uint32_t>(4, buffer);
    command.word = MsgWord(sizeof command.code + 2 * sizeof buffer, sequence_++, eMsgClass::Command);
    Cmd(&command, kForEver);
  }
}

int CRPCClient::TraceSend(std::uint32_t buffer) {
  const std::uint32_t count = traces_.Take(buffer, traceBlock_->records);
  if (!count) return 0;
  traceBlock_->header = {0, CISP_CMD_CH_SIGNPOST_NOTIFICATION_GROUP, 0};
  traceBlock_->count = count;
  return PostCmdSynchronous(traceBlock_, sizeof *traceBlock_, sizeof *traceBlock_);
}
