#pragma once

#include <cstddef>
#include <span>
#include <utility>

// Keeps the newest records. One slot always stays empty. Its owner guards it.
template <typename Record>
class RecordRing {
 public:
  void init(std::span<Record> slots) {
    slots_ = slots;
    write_ = read_ = 0;
  }

  std::size_t count() const { return write_ < read_ ? write_ + slots_.size() - read_ : write_ - read_; }

  // Null when it is full, unless the oldest may go.
  Record* push(const Record& record, bool overwrite) {
    const std::size_t next = after(write_);
    if (next == read_) {
      if (!overwrite) return nullptr;
      drop(1);
    }
    slots_[write_] = record;
    return &slots_[std::exchange(write_, next)];
  }

  // There must be one, and as many as are dropped.
  Record pop() { return slots_[std::exchange(read_, after(read_))]; }
  void drop(std::size_t records) { read_ = (read_ + records) % slots_.size(); }

  // From the oldest on, those that lie in one piece.
  std::span<const Record> front() const {
    return slots_.subspan(read_, (write_ < read_ ? slots_.size() : write_) - read_);
  }

 private:
  std::size_t after(std::size_t slot) const { return slot + 1 == slots_.size() ? 0 : slot + 1; }

  std::span<Record> slots_;
  std::size_t write_ = 0;
  std::size_t read_ = 0;
};
