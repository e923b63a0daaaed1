#pragma once

#include <cstdint>

// Codes and keys of the board's chips. The sources hold none: a product's build fills them in. They are never logged.
struct SecureDefaults {
  std::uint8_t powerChipAccessCode[4] = {};  // opens the test mode

  static SecureDefaults instance;
};

inline constinit SecureDefaults SecureDefaults::instance;
