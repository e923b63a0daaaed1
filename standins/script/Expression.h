#pragma once

#include <functional>
#include <string_view>

#include "standins/script/Scope.h"

namespace script {

// Computes its value anew at every call, so that a condition can be watched.
using Expression = std::function<Value()>;

// The scope must outlive the expression. Throws when the text isn't one whole expression. The functions that it
// calls are appended to `called`.
Expression parseExpression(std::string_view text, const Scope& scope, std::vector<Function>* called = nullptr);

}  // namespace script
