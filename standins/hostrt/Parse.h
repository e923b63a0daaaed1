#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "standins/hostrt/Value.h"

namespace hostrt {

// What users write. Each answers nothing if the text is anything else.

Value readNumber(std::string_view text);  // -7, 0x2000 or 1.5
std::optional<std::uint32_t> readHexNumber(std::string_view text);
std::optional<std::vector<std::uint8_t>> readHexBytes(std::string_view text);  // blanks between bytes are allowed

std::optional<std::string> readFile(const std::string& path);

}  // namespace hostrt
