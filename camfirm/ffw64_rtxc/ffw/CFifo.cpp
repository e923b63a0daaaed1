#include "camfirm/ffw64_rtxc/ffw/CFifo.h"

#include <utility>

#include "camfirm/ffw64_rtxc/ffw/Result.h"

CFifo::CFifo(std::uint64_t capacity) : nodes_(new Node[capacity]) {
  for (Node* node = nodes_; nodes_ && node < nodes_ + capacity; ++node) node->next = std::exchange(free_, node);
}

CFifo::~CFifo() { delete[] nodes_; }

int CFifo::DbgLevelSet(int level) { return std::exchange(dbgLevel_, level); }

std::uint64_t CFifo::SpecialFn(std::uint64_t, std::uint64_t, std::uint64_t, std::uint64_t) { return 0; }

int CFifo::Put(std::uint64_t value) {
  Node* node = free_;
  if (!node) return kFailed;
  free_ = node->next;
  node->next = nullptr;
  node->value = value;
  (tail_ ? tail_->next : head_) = node;
  tail_ = node;
  ++count_;
  return 0;
}

std::uint64_t CFifo::Get() { return Remove(0); }

std::uint64_t CFifo::Remove(std::uint64_t index) {
  if (index >= count_) return 0;
  Node* before = nullptr;
  while (index--) before = before ? before->next : head_;
  Node*& link = before ? before->next : head_;
  Node* node = link;
  link = node->next;
  if (node == tail_) tail_ = before;
  node->next = std::exchange(free_, node);
  --count_;
  return node->value;
}

std::uint64_t CFifo::PeekByIndex(std::uint64_t index) const {
  if (index >= count_) return 0;
  const Node* node = head_;
  while (index--) node = node->next;
  return node->value;
}

void CFifo::Flush() {
  while (Get()) {
  }
}
