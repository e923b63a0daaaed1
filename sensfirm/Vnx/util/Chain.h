#pragma once

// Nodes linked by their `next`, in the order they came.
template <typename T>
class Chain {
 public:
  constexpr Chain() = default;
  Chain(const Chain&) = delete;
  Chain& operator=(const Chain&) = delete;

  T* first() const { return first_; }

  void append(T* node) {
    node->next = nullptr;
    *end_ = node;
    end_ = &node->next;
  }

  void remove(T* node) {
    T** link = &first_;
    while (*link && *link != node) link = &(*link)->next;
    if (!*link) return;
    *link = node->next;
    if (end_ == &node->next) end_ = link;
  }

 private:
  T* first_ = nullptr;
  T** end_ = &first_;  // where the next one is linked
};
