#pragma once

#include <cstdint>

// Codes and keys of the board's chips. The sources hold none: a product's build fills them in. They are never logged.
struct SecureDefaults {
  std::uint8_t powerChipAccessCode[4] = {};  // opens the test mode
  std::uint8_t projectorAccessCode = 0;      // likewise

  // What the VD56G0 gets if the host has given it nothing. All zeros mean that there is no default.
  std::uint8_t sensorHostPublicKey[56] = {};
  std::uint8_t sensorKeyDerivationInput[32] = {};

  static SecureDefaults instance;
};

inline constinit SecureDefaults SecureDefaults::instance;
