#pragma once

namespace rtxc {

template <typename T>
class OrderedList;

// The base of whatever is kept in an OrderedList: an entry is in one list at a time, and knows which.
template <typename T>
struct Link {
  OrderedList<T>* list = nullptr;
  T* previous = nullptr;
  T* next = nullptr;
};

// Entries in the order of T::precedes, which must not change while they are listed.
template <typename T>
class OrderedList {
 public:
  T* first() const { return first_; }

  void add(T& entry) {
    T* before = nullptr;
    T** place = &first_;
    while (*place && !entry.precedes(**place)) {
      before = *place;
      place = &before->next;
    }
    entry.list = this;
    entry.previous = before;
    entry.next = *place;
    if (entry.next) entry.next->previous = &entry;
    *place = &entry;
  }

  static void remove(T& entry) {
    if (!entry.list) return;
    (entry.previous ? entry.previous->next : entry.list->first_) = entry.next;
    if (entry.next) entry.next->previous = entry.previous;
    entry.list = nullptr;
  }

 private:
  T* first_ = nullptr;
};

}  // namespace rtxc
