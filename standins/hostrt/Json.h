#pragma once

#include <string>

#include "standins/hostrt/Value.h"

namespace hostrt {

enum class JsonNumbers : bool { plain, withKinds };  // 7 or {"u32": 7}

// What JSON can't hold is null (a number that is none or infinite) or a string (a date, an object).
std::string toJson(const Value& value, JsonNumbers numbers = JsonNumbers::plain);

}  // namespace hostrt
