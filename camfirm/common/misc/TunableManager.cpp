#include "camfirm/common/misc/TunableManager.h"

#include <algorithm>

#include "camfirm/common/misc/Tq11TunableManager.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "hardware/Hw.h"

namespace {

constexpr char kLogSource[] = "common/misc/TunableManager";

constexpr std::uint32_t kKnownChips[] = {6, 9, 10, 11, 12};
constexpr std::uint64_t kReportedChannels = 4;
constexpr int kMonitorPriority = 64;
constexpr std::uint64_t kMonitorStackBytes = 1024;

}  // namespace

constinit TunableManager* TunableManager::instance = nullptr;

TunableManager* TunableManager::Create(std::uint32_t chipId, std::uint32_t sets, CObject* parent) {
  if (!instance && std::ranges::count(kKnownChips, chipId)) instance = TqxTunableManager(parent, sets);
  return instance;
}

TunableManager::TunableManager(const char* name, CObject* parent, std::uint32_t sets, std::uint32_t capacity)
    : CObject(name, parent),
      sets_(static_cast<SaveSet*>(_ffwCalloc(sets, sizeof(SaveSet)))),
      setCount_(sets),
      capacity_(capacity) {
  FFW_ASSERT(sets_);
  for (SaveSet& set : std::span(sets_, sets)) {
    set.entries = static_cast<Saved*>(_ffwCalloc(capacity, sizeof(Saved)));
    FFW_ASSERT(set.entries);
  }
}

TunableManager::~TunableManager() {
  if (monitor_) CTaskPool::instance->Terminate(monitor_);
  for (const SaveSet& set : std::span(sets_, setCount_)) _ffwFree(set.entries);
  _ffwFree(sets_);
  if (instance == this) instance = nullptr;
}

int TunableManager::Info() const {
  CObject::Info();
  outputter_("tunableMode =%d, BWR=%d\n", mode_, GetRTBWR());
  for (std::uint64_t channel = 0; channel < kReportedChannels; ++channel) {
    std::uint32_t read = 0, write = 0;
    const std::uint32_t total = GetRTBWR(channel, read, write);
    outputter_("  ch=%ld, BWR=%d, rBWR=%d, wBWR=%d\n", channel, total, read, write);
    DumpRTDmaConfig(channel);
  }
  return 0;
}

void TunableManager::LoadStaticTunables(std::uint64_t base, std::span<const sTunable> table) {
  for (const sTunable& tunable : table)
    HwWrite32(base + tunable.offset, tunable.AppliedTo(HwRead32(base + tunable.offset)));
}

void TunableManager::LoadStaticTunables(std::uint64_t base, std::span<const sTunable64> table) {
  for (const sTunable64& tunable : table)
    HwWrite64(base + tunable.offset, tunable.AppliedTo(HwRead64(base + tunable.offset)));
}

std::uint32_t TunableManager::TunableRegisterRead(std::uint32_t set, std::uint64_t base, std::uint32_t offset) {
  const std::uint32_t value = HwRead32(base + offset);
  if (set < setCount_ && !sets_[set].complete && sets_[set].count < capacity_)
    sets_[set].entries[sets_[set].count++] = {base + offset, value};
  return value;
}

void TunableManager::CompleteLoading(std::uint32_t set) {
  if (set < setCount_) sets_[set].complete = true;
}

void TunableManager::RestoreTunables(std::uint32_t set) {
  if (set >= setCount_) return;
  for (const Saved& saved : std::span(sets_[set].entries, sets_[set].count)) HwWrite32(saved.address, saved.value);
}

void TunableManager::Spawn(std::uint32_t argument) {
  monitoredDma_ = argument & 0xFF;
  monitorPeriod_ = std::max(argument >> 16, 1u);  // without a pause the task would starve all less urgent ones
  if (monitor_) {
    if (LogsErrors()) FFW_ERROR("trying to spawn a perf monitor task where there is one alrea!!.");
    return;
  }
  EnablePerfMonitorCounters(monitoredDma_);
  monitor_ =
      CTaskPool::instance->Spawn("PerfMonitor", kMonitorPriority, kMonitorStackBytes, PerfMonitorTask, this, true);
}

void TunableManager::Abort() {
  if (monitor_) abort_ = true;
}

void TunableManager::PerfMonitorTask() {
  auto& self = *static_cast<TunableManager*>(KS_inqtask_arg(0));
  while (!self.abort_) {
    self.ReadSifQStat(self.monitoredDma_);
    self.ReadDmaStallCnt();
    KS_delay(0, self.monitorPeriod_);
  }
  self.DisablePerfMonitorCounters(self.monitoredDma_);
  self.abort_ = false;
  self.monitor_ = 0;
  CTaskPool::instance->Terminate(0);
}

void TunableManager::NotOverridden() const {
  if (LogsErrors()) FFW_ERROR("This function should be override in child class");
}

void TunableManager::DumpDmaInfo(bool) { NotOverridden(); }

void TunableManager::SelectDma(std::uint32_t) { NotOverridden(); }

void TunableManager::ReadSifQStat(std::uint32_t) { NotOverridden(); }

void TunableManager::ReadDmaStallCnt() { NotOverridden(); }

void TunableManager::EnablePerfMonitorCounters(std::uint32_t) { NotOverridden(); }

void TunableManager::DisablePerfMonitorCounters(std::uint32_t) { NotOverridden(); }
