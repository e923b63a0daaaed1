/*
 * Keeps log records in a ring of words under one lock and sends them out in packets. reserve takes
 * the lock and makes room, the caller stores its arguments, and commit completes the header and
 * releases the lock, so the two must be paired.
 */
#include "sensfirm/Motion/Shared/QvmLogRing.h"

#include <algorithm>
#include <utility>

#include "sensfirm/Vnx/runloop/RunLoopEventSource.h"

namespace {

QVM_LOG_FORMAT kFiller[] = "";

std::uint32_t offsetOf(const char* format) {
  const std::uintptr_t offset =
      reinterpret_cast<std::uintptr_t>(format) - reinterpret_cast<std::uintptr_t>(__start___qvma_log_string);
  // The offset gets the low 24 bits of a header, below the argument count.
  return offset & ((1u << QvmLogRing::kCountShift) - 1);
}

}  // namespace

QvmLogRing& QvmLogRing::shared() {
  static constinit QvmLogRing ring;
  return ring;
}

void QvmLogRing::setFlushSource(RunLoopEventSource* source) {
  const MVK_lock_guard guard(&lock_);
  flushSource_ = source;
}

void QvmLogRing::setLevel(std::int8_t level) {
  const MVK_lock_guard guard(&lock_);
  level_ = level;
}

std::uint32_t* QvmLogRing::reserve(std::uint32_t count, int level) {
  MVK_lock_acquire(&lock_);
  dropping_ = level >= kDetail && level > level_;
  // The caller still stores its arguments, so a dropped record needs somewhere to put them.
  if (dropping_) return scratch_.data();

  if (write_ + count + 1 >= kWords) wrap();
  const std::uint32_t end = write_ + count + 1;
  if (write_ < read_ && read_ <= end) {
    overflow_ = true;
    read_ = end;
  }
  words_[end - 1] = count << kCountShift;
  return &words_[std::exchange(write_, end)];
}

// A record is never split, so the rest of the ring is filled with empty ones.
void QvmLogRing::wrap() {
  // At read position 0 the ring would look empty after the wrap, and beyond the write position the
  // filler overwrites unread words. Both lose records.
  if (!read_ || read_ > write_) overflow_ = true;
  std::fill(words_.begin() + write_, words_.end(), offsetOf(kFiller));
  write_ = 0;
}

void QvmLogRing::commit(const char* format) {
  if (!std::exchange(dropping_, false)) {
    // reserve has moved the write position past the record, so its header is the word just before.
    words_[write_ - 1] |= offsetOf(format);
    if (flushSource_) flushSource_->signal();
  }
  MVK_lock_release(&lock_);
}

void QvmLogRing::flush(void (*send)(void*, Packet&), void* context) {
  const MVK_lock_guard guard(&lock_);
  if (send && read_ != write_) {
    Packet packet{};
    packet.flags = overflow_ ? Packet::kRecordsLost : 0;
    const auto sendPacket = [&] {
      packet.sequence = sequence_++;
      send(context, packet);
      packet = {};
    };
    for (; read_ != write_; read_ = (read_ + 1) % kWords) {
      packet.words[packet.count++] = words_[read_];
      if (packet.count == packet.words.size()) sendPacket();
    }
    // If 32 words have filled two packets exactly, a third goes out without words to carry this
    // flag.
    packet.flags |= Packet::kLast;
    sendPacket();
  }
  overflow_ = false;
  read_ = write_;
}
