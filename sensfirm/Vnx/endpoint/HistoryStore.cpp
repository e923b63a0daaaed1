#include "sensfirm/Vnx/endpoint/HistoryStore.h"

#include "sensfirm/Vnx/endpoint/ReportStore.h"
#include "sensfirm/Vnx/runloop/Vnx_deferred.h"

void HistoryStore::attachHistoryRing(HostEndpoint*, void* memory, std::uint32_t size, std::uint32_t depth) {
  if (!ring_.init(memory, size, true)) return;
  ring_.setHighWaterMark(depth);
  ring_.setNotifyThreshold(-1);
}

bool HistoryStore::keep(const Report& report, VnxBuffers buffers) {
  if (report.mode == kHistory) {
    sendToHistory(report.key, buffers);
    return true;
  }
  const bool kept = reports_->keep(report, buffers);
  const auto replayAll = [](void* reports) { static_cast<ReportStore*>(reports)->replay(nullptr, 0); };
  if (reports_->isFillingUp()) Vnx_deferred_call(replayAll, reports_);
  return kept;
}

bool HistoryStore::sendToHistory(std::uint32_t key, VnxBuffers buffers) {
  return ring_.write(key, ReportRing::kHistory, buffers);
}
