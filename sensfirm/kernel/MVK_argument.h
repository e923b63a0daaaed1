#pragma once

#include <cstdint>
#include <type_traits>

// A number or a pointer, for calls whose function number decides what their arguments are.
class MVK_argument {
 public:
  constexpr MVK_argument() = default;
  constexpr MVK_argument(std::nullptr_t) {}
  template <typename T>
  requires std::is_integral_v<T> || std::is_enum_v<T>
  constexpr MVK_argument(T value) : bits_(static_cast<std::uint64_t>(value)) {}
  template <typename T>
  MVK_argument(T* pointer) : bits_(reinterpret_cast<std::uintptr_t>(pointer)) {}

  template <typename T>
  T as() const {
    if constexpr (std::is_pointer_v<T>)
      return reinterpret_cast<T>(static_cast<std::uintptr_t>(bits_));
    else
      return static_cast<T>(bits_);
  }

 private:
  std::uint64_t bits_ = 0;
};
