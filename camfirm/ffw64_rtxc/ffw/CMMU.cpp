#include "camfirm/ffw64_rtxc/ffw/CMMU.h"

#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/board/PageTables.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CMMULogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwMMU.h"

constinit CMMU* CMMU::instance = nullptr;
constinit std::uint64_t CMMU::cacheLineSize = kCacheLineBytes;
constinit std::uint64_t CMMU::wiringPageSize = kMMUPageBytes;
constinit std::uint64_t CMMU::wiringPageMask = kMMUPageBytes - 1;

namespace {

constexpr _sMemInfo kIdentity{_sMemInfo::Shared, _sMemInfo::Identity};
constexpr _sMemInfo kCached{_sMemInfo::Shared, _sMemInfo::CachedView};

}  // namespace

CMMU::CMMU(const char* name, CObject* parent, bool wiring, bool tracking)
    : CObject(name, parent), wiring_(wiring), tracking_(tracking) {
  instance = this;
  cacheLineSize = _ffwMMUGetCacheLineSize();
  wiringPageSize = _ffwMMUGetPageSize();
  wiringPageMask = wiringPageSize - 1;
  _ffwMMUInit(wiring);
}

CMMU::~CMMU() {
  delete logger_;
  if (lock_) CResourcePool::instance->Return(lock_);
  instance = nullptr;
}

void CMMU::InitLogger() { logger_ = new CMMULogger(tracking_, wiringPageSize); }

int CMMU::Info() const {
  CObject::Info();
  return logger_ ? logger_->MmuLog(true, outputter_) : 0;
}

std::uint64_t CMMU::BaseRegionLength(std::uint64_t address) const {
  return logger_ ? logger_->BaseRegionLength(address) : 0;
}

std::uint32_t CMMU::WireShared(std::uint64_t address, std::uint64_t length, std::uint32_t flags, std::uint64_t tag,
                               bool force) {
  return Change(LOG_WIRED, address, length, flags, tag, force);
}

std::uint32_t CMMU::UnwireShared(std::uint64_t address, std::uint64_t length, std::uint32_t flags, std::uint64_t tag) {
  return Change(LOG_UNWIRED, address, length, flags, tag, false);
}

std::uint32_t CMMU::Change(eLogOperation operation, std::uint64_t address, std::uint64_t length, std::uint32_t flags,
                           std::uint64_t tag, bool force) {
  if (length == 0) return 0;
  if (address == 0) return kMMUInvalidRequest;
  if (!InSharedWindow(address, 1)) return 0;
  if (!InSharedWindow(address, length)) return kMMUInvalidRequest;

  const CResourceLock lock(Lock());
  const std::uint32_t found = logger_ ? logger_->LogEnter(operation, address, address, length, flags, tag) : 0;
  const bool isMapped = found & (CMMULogger::kSameRange | CMMULogger::kInside);
  const bool changes = operation == LOG_WIRED ? force || !isMapped : found & CMMULogger::kSameRange;
  if (!wiring_ || !changes) return 0;

  const Pages pages = PagesOf(address, length, found);
  if (pages.length == 0) return 0;
  const std::uint32_t status = operation == LOG_WIRED ? Wire(pages) : Unwire(pages);
  if (status == 0) return 0;
  CLogger::Print("sts 0x%x %p, 0x%lx\n", status, reinterpret_cast<void*>(pages.start), pages.length);
  if (logger_) logger_->MmuLog(true, CLogger::Print);
  return status;
}

ResourceId CMMU::Lock() {
  if (lock_) return lock_;
  lock_ = CResourcePool::instance->ObjectAcquire();
  KS_defres(lock_, 1);
  return lock_;
}

// Pages shared with a neighbour are the neighbour's.
CMMU::Pages CMMU::PagesOf(std::uint64_t address, std::uint64_t length, std::uint32_t found) {
  std::uint64_t start = address & ~wiringPageMask;
  std::uint64_t end = (address + length + wiringPageMask) & ~wiringPageMask;
  if (found & CMMULogger::kFirstPageShared) start += wiringPageSize;
  if (found & CMMULogger::kLastPageShared && start < end) end -= wiringPageSize;
  return {start, end - start};
}

std::uint32_t CMMU::Wire(const Pages& pages) {
  const std::uint32_t status = _ffwMMUWire(pages.start, pages.start, pages.length, &kIdentity);
  if (status) return status;
  return _ffwMMUWire(BSP_SHARED_CACHED_VIRTUAL_VP(pages.start), pages.start, pages.length, &kCached);
}

std::uint32_t CMMU::Unwire(const Pages& pages) {
  const std::uint32_t status = _ffwMMUUnwire(pages.start, pages.length, &kIdentity);
  if (status) return status;
  return _ffwMMUUnwire(BSP_SHARED_CACHED_VIRTUAL_VP(pages.start), pages.length, &kCached);
}
