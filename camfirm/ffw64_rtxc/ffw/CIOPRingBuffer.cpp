#include "camfirm/ffw64_rtxc/ffw/CIOPRingBuffer.h"

#include <algorithm>
#include <cstring>

#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CISRManager.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "hardware/Hw.h"

namespace {

constexpr char kLogSource[] = "ffw64_rtxc/ffw/CIOPRingBuffer";
constexpr std::uint64_t kMax32 = ~std::uint32_t{0};

std::uint32_t AreaLength(std::uint64_t size) {
  if (size < sizeof(IopRingHeader)) return 0;
  return static_cast<std::uint32_t>(std::min(size - sizeof(IopRingHeader), kMax32));
}

}  // namespace

CIOPRingBuffer::CIOPRingBuffer(const char* name, CObject* parent, void* memory, std::uint64_t size, bool reader,
                               int irq, SemaphoreId semaphore, std::uint64_t doorbell, std::uint32_t doorbellValue,
                               bool initialise, Timestamp timestamp)
    : CObject(name, parent),
      header_(static_cast<IopRingHeader*>(memory)),
      area_(static_cast<std::uint8_t*>(memory) + sizeof(IopRingHeader)),
      length_(AreaLength(size)),
      reader_(reader),
      timestamp_(timestamp),
      semaphore_(semaphore),
      doorbell_(doorbell),
      doorbellValue_(doorbellValue) {
  if (initialise)
    Initialise();
  else if (reader)
    AdoptLength(size);
  if (reader && irq != kNoInterrupt) ListenTo(irq);
}

CIOPRingBuffer::~CIOPRingBuffer() {
  if (irq_ == kNoInterrupt) return;
  CISRManager::instance->Mask(irq_);
  CISRManager::instance->Unregister(isrHandle_);
}

void CIOPRingBuffer::Initialise() {
  if (length_ == 0) return;
  *header_ = {};
  header_->length = length_;
  header_->version = IopRingHeader::kVersion;
  WriteBackDataCacheRange(header_, sizeof *header_);
}

void CIOPRingBuffer::AdoptLength(std::uint64_t size) {
  InvalidateHeader();
  length_ = size ? std::min(length_, header_->length) : header_->length;
}

void CIOPRingBuffer::ListenTo(int irq) {
  irq_ = irq;
  CISRManager::instance->Mask(irq);
  isrHandle_ = CISRManager::instance->Register(irq, NewMessageInterruptHandler, this);
  if (semaphore_) KS_signal(semaphore_);  // there may be messages already
  CISRManager::instance->Unmask(irq);
}

int CIOPRingBuffer::NewMessageInterruptHandler(void* ring) {
  auto& self = *static_cast<CIOPRingBuffer*>(ring);
  self.RingDoorbell();  // acknowledges
  if (self.timestamp_) self.MeasureInterval();
  if (self.semaphore_) KS_ISRsignal(self.semaphore_);
  ++self.interrupts_;
  return 1;
}

void CIOPRingBuffer::MeasureInterval() {
  const std::uint64_t now = timestamp_();
  if (interrupts_ > 0) {
    const auto interval = static_cast<std::uint32_t>(std::min(now - lastInterrupt_, kMax32));
    longestInterval_ = std::max(longestInterval_, interval);
    shortestInterval_ = std::min(shortestInterval_, interval);
  }
  lastInterrupt_ = now;
}

void CIOPRingBuffer::RingDoorbell() const {
  if (doorbell_) HwWrite32(doorbell_, doorbellValue_);
}

void CIOPRingBuffer::InvalidateHeader() const { InvalidateDataCacheRange(header_, sizeof *header_); }

// Publishes one of the offsets.
void CIOPRingBuffer::Store(std::uint32_t& offset, std::uint32_t value) {
  offset = value;
  WriteBackDataCacheRange(&offset, sizeof offset);
}

int CIOPRingBuffer::WriteMessage(const void* data, unsigned long length, unsigned long argument, unsigned long tag) {
  InvalidateHeader();
  const std::uint32_t write = header_->writeOffset;
  const IopWriteStep step = IopNextWrite(length_, header_->readOffset, write, length);
  if (!step.fits) return kFailed;

  const IopRingItem item{static_cast<std::uint32_t>(tag), static_cast<std::uint32_t>(length),
                         static_cast<std::uint32_t>(argument), 0};
  if (step.leavesHeader) WriteItem(write, item, nullptr);
  WriteItem(step.at, item, data);
  Store(header_->writeOffset, step.next);
  RingDoorbell();
  ++written_;
  return 0;
}

void CIOPRingBuffer::WriteItem(std::uint32_t at, const IopRingItem& item, const void* payload) {
  const std::size_t length = payload ? item.length : 0;
  std::memcpy(area_ + at, &item, offsetof(IopRingItem, extra));
  if (length) std::memcpy(area_ + at + sizeof item, payload, length);
  WriteBackDataCacheRange(area_ + at, sizeof item + length);
}

bool CIOPRingBuffer::IsEmpty() const {
  InvalidateHeader();
  return header_->readOffset == header_->writeOffset;
}

bool CIOPRingBuffer::WaitForMessage() const {
  if (!semaphore_) return false;
  KS_wait(semaphore_);
  if (!IsEmpty()) return true;
  if (LogsWarnings()) FFW_WARNING("IOP racing");
  return false;
}

IopRingItem CIOPRingBuffer::ItemAt(std::uint32_t offset) const {
  IopRingItem item;
  InvalidateDataCacheRange(area_ + offset, sizeof item);
  std::memcpy(&item, area_ + offset, sizeof item);
  return item;
}

IopReadStep CIOPRingBuffer::NextRead() const {
  return IopNextRead(length_, header_->readOffset, header_->writeOffset, header_->version >> 16,
                     [this](std::uint32_t offset) { return ItemAt(offset); });
}

int CIOPRingBuffer::ReadMessage(void* buffer, unsigned long& length, bool wait, unsigned long* tag,
                                unsigned long* argument, unsigned* version) {
  if (IsEmpty() && !(wait && WaitForMessage())) return kFailed;
  const std::uint32_t format = header_->version >> 16;
  const IopReadStep step = NextRead();
  if (!step.found) {
    if (LogsWarnings()) FFW_WARNING("IOP Ring buffer holds no valid item");
    return kFailed;
  }
  if (step.length > length) {
    if (LogsWarnings()) FFW_WARNING("IOP Ring buffer skip item with larger size");
    return kFailed;
  }

  const std::uint8_t* payload = area_ + step.at + sizeof(IopRingItem);
  InvalidateDataCacheRange(payload, step.length);
  std::memcpy(buffer, payload, step.length);
  Store(header_->readOffset, step.next);
  ++read_;

  length = step.length;
  if (version) *version = format;
  if (format == IopRingHeader::kOlderFormat) return 0;
  if (tag) *tag = step.item.tag;
  if (argument) *argument = step.item.argument;
  return 0;
}

bool CIOPRingBuffer::DiscardLongerThan(unsigned long limit) {
  if (IsEmpty()) return false;
  const IopReadStep step = NextRead();
  if (!step.found || step.length <= limit) return false;
  Store(header_->readOffset, step.next);
  return true;
}

void CIOPRingBuffer::DiscardAllMessage() {
  InvalidateHeader();
  Store(header_->readOffset, header_->writeOffset);
  read_ = written_ = interrupts_ = 0;
  longestInterval_ = 0;
}

void CIOPRingBuffer::DebugInfo(ringbufferInfo* info) const {
  InvalidateHeader();
  *info = {header_->readOffset, header_->writeOffset, read_, written_, interrupts_};
}

int CIOPRingBuffer::Info() const {
  CObject::Info();
  InvalidateHeader();
  outputter_("pBuffer is %p\n", static_cast<const void*>(header_));
  outputter_("bufLen is %lu\n", static_cast<unsigned long>(length_ + sizeof *header_));
  outputter_("reader is %d\n", reader_);
  outputter_("peerNotifier is %p\n", nullptr);
  outputter_("newMsgSema is %lu\n", static_cast<unsigned long>(semaphore_));
  outputter_("isrHandle is %d\n", isrHandle_);
  outputter_("isrNbr is %d\n", irq_);
  outputter_("regAddr is 0x%x regValue is 0x%x\n", static_cast<std::uint32_t>(doorbell_), doorbellValue_);
  outputter_("count (0x%x 0x%x 0x%x)\n", read_, written_, interrupts_);
  outputter_("TC %p int (0x%x 0x%x 0x%llu)\n", reinterpret_cast<void*>(timestamp_), longestInterval_, shortestInterval_,
             static_cast<unsigned long long>(lastInterrupt_));
  outputter_("Read IOP_RINGBUFFER_VERSION is 0x%x\n", header_->version);
  outputter_("Read rdptr is 0x%x and wrptr is 0x%x\n", header_->readOffset, header_->writeOffset);
  return 0;
}
