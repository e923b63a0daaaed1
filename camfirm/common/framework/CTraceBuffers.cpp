/*
 * Keeps trace records in two arrays behind one kernel resource: Add() writes to the filling one
 * and flips to the other once it is full, while Take() copies an array out and resets its count.
 */
#include "camfirm/common/framework/CTraceBuffers.h"

#include <algorithm>
#include <utility>

#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"

CTraceBuffers::CTraceBuffers() : lock_(CResourcePool::instance->ObjectAcquire()) { KS_defres(lock_, 1); }

CTraceBuffers::~CTraceBuffers() { CResourcePool::instance->Return(lock_); }

CTraceBuffers::eAdded CTraceBuffers::Add(std::uint32_t kind, std::initializer_list<std::uint32_t> arguments) {
  CResourceLock lock(lock_);
  const bool full = count_[filling_] == sTraceBlock::kRecords;
  // Flipping onto records not yet taken would overwrite them, so the new one is lost instead.
  if (full && count_[Other()]) return eAdded::Dropped;
  if (full) filling_ = Other();

  sTraceRecord& record = records_[filling_][count_[filling_]++];
  record = {};
  record.code = sTraceRecord::kCode;
  record.kind = kind;
  std::ranges::copy(arguments, record.arguments);
  record.timeCode = IspTimeCodeGet();
  record.microseconds = IspMicrosecondsGet();
  return full ? eAdded::Switched : eAdded::Kept;
}

std::uint32_t CTraceBuffers::Take(std::uint32_t buffer, sTraceRecord* records) {
  CResourceLock lock(lock_);
  // Cleared under the same lock as the count, so that records added later can order the buffer
  // anew.
  ordered_[buffer] = false;
  const std::uint32_t count = std::exchange(count_[buffer], 0);
  std::copy_n(records_[buffer], count, records);
  return count;
}

bool CTraceBuffers::Order(std::uint32_t buffer) {
  CResourceLock lock(lock_);
  return !std::exchange(ordered_[buffer], true);
}
