#pragma once

// Names the driver of a class that was created last, as long as it exists.
template <typename Driver>
class LastCreated {
 public:
  static inline constinit Driver* instance = nullptr;

 protected:
  LastCreated() { instance = static_cast<Driver*>(this); }
  ~LastCreated() {
    if (instance == static_cast<Driver*>(this)) instance = nullptr;
  }
};
