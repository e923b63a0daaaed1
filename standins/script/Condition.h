#pragma once

#include <optional>
#include <string>
#include <vector>

#include "standins/script/Expression.h"

namespace script {

class Arguments;

// Comparisons joined by `and` and `or`, as after `wait`, `expect` and `if`. `and` binds more tightly, and evaluation
// stops as soon as the result is known.
class Condition {
 public:
  // Takes its words from the arguments. Throws if they don't make a condition.
  Condition(Arguments& arguments, const Scope& scope);

  bool holds() const;
  const std::string& written() const { return written_; }
  std::string difference() const;  // what the comparisons that failed have found

 private:
  struct Comparison {
    Expression left;
    Expression right;
    std::function<bool(const Value&, const Value&)> compare;

    bool holds() const { return compare(left(), right()); }
  };

  Comparison parseComparison(Arguments& arguments, const Scope& scope);
  const std::string& take(Arguments& arguments);
  std::optional<std::uint64_t> revision() const;

  std::string written_;
  std::vector<std::vector<Comparison>> alternatives_;
  std::vector<Function> called_;
  mutable std::optional<std::uint64_t> failedAt_;  // the revision at which the condition was last found false
};

}  // namespace script
