#pragma once

#include <cstdint>
#include <memory>
#include <string>

namespace hostrt {

// Operations that can fail take an `Error*`, which may be null, and fill it only when they fail.
struct Error {
  std::string domain;
  std::int64_t code = 0;
  std::string text;
  std::shared_ptr<const Error> underlying;

  // The text with domain and code, followed by the errors underneath.
  std::string description() const;
};

}  // namespace hostrt
