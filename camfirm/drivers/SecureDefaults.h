#pragma once

#include <cstdint>

// Codes and keys of the board's chips. The sources hold none: a product's build fills them in. They are never logged.
struct SecureDefaults {
  std::uint8_t powerChipAccessCode[4] = {};  // opens the test mode
  std::uint8_t projectorAccessCode = 0;      // likewise

  static SecureDefaults instance;
};

inline constinit SecureDefaults SecureDefaults::instance;
