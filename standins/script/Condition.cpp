/*
 * Parses and evaluates the conditions of script commands. The constructor turns the words into
 * alternatives, each a list of comparisons that must all hold, and gathers the functions they
 * call. `holds` uses the revisions of those functions to skip work while a false result can't have
 * changed. After a failure, `written` and `difference` supply the text of the error message.
 */
#include "standins/script/Condition.h"

#include <algorithm>
#include <cmath>

#include "standins/script/Arguments.h"

namespace script {
namespace {

// Numbers and texts have no order between each other.
template <typename Order>
bool ordered(const Value& left, const Value& right) {
  // Values of the same kind are compared as they are. A whole number and a real one meet as real
  // numbers below.
  if (left.index() == right.index()) return Order()(left, right);
  if (std::holds_alternative<std::string>(left) || std::holds_alternative<std::string>(right))
    throw Error("cannot compare " + show(left) + " with " + show(right));
  return Order()(real(left), real(right));
}

bool contains(const Value& left, const Value& right) { return text(left).find(text(right)) != std::string::npos; }

const struct Sign {
  std::string_view name;
  bool (*compare)(const Value&, const Value&);
} kSigns[] = {
    {"==", ordered<std::equal_to<>>}, {"!=", ordered<std::not_equal_to<>>},
    {"<", ordered<std::less<>>},      {"<=", ordered<std::less_equal<>>},
    {">", ordered<std::greater<>>},   {">=", ordered<std::greater_equal<>>},
    {"contains", contains},           {"lacks", [](const Value& a, const Value& b) { return !contains(a, b); }},
};

}  // namespace

Condition::Condition(Arguments& arguments, const Scope& scope) {
  alternatives_.push_back({parseComparison(arguments, scope)});
  while (arguments.nextIs("and") || arguments.nextIs("or")) {
    // `a == 1 or b == 2 and c == 3` becomes two alternatives, the first with one comparison and
    // the second with two.
    if (take(arguments) == "or") alternatives_.emplace_back();
    alternatives_.back().push_back(parseComparison(arguments, scope));
  }
}

const std::string& Condition::take(Arguments& arguments) {
  const std::string& word = arguments.word();
  written_ += (written_.empty() ? "" : " ") + word;
  return word;
}

Condition::Comparison Condition::parseComparison(Arguments& arguments, const Scope& scope) {
  const std::string& left = take(arguments);
  const std::string& sign = take(arguments);
  const std::string& right = take(arguments);
  const auto found = std::ranges::find(kSigns, sign, &Sign::name);
  if (found == std::end(kSigns)) throw Error("'" + sign + "' is not a comparison");
  Comparison comparison{parseExpression(left, scope, &called_), parseExpression(right, scope, &called_),
                        found->compare};
  if (sign == "==" && arguments.nextIs("within")) {
    take(arguments);
    // Worked out once, while parsing, unlike the two sides, which are evaluated at each check.
    const double tolerance = real(parseExpression(take(arguments), scope)());
    comparison.compare = [tolerance](const Value& a, const Value& b) {
      return std::abs(real(a) - real(b)) <= tolerance;
    };
  }
  return comparison;
}

// Nothing if any function may change without notice, as memory does.
std::optional<std::uint64_t> Condition::revision() const {
  std::uint64_t sum = 0;
  for (const Function& function : called_) {
    if (!function.revision) return std::nullopt;
    // The sum shows a change as long as revisions only grow; one that fell while another rose
    // could hide it.
    sum += function.revision();
  }
  return sum;
}

// A wait asks after every register access, so a result is kept for as long as its inputs stay the same.
bool Condition::holds() const {
  const std::optional<std::uint64_t> current = revision();
  // Only failures are remembered. Without a revision the comparison is skipped and the condition
  // evaluated, and `failedAt_` is then cleared by a false result.
  if (current && current == failedAt_) return false;
  const bool result =
      std::ranges::any_of(alternatives_, [](const auto& all) { return std::ranges::all_of(all, &Comparison::holds); });
  if (!result) failedAt_ = current;
  return result;
}

std::string Condition::difference() const {
  std::string result;
  for (const auto& all : alternatives_) {
    // Names the first failure of each alternative, since the comparisons after it didn't matter.
    // Both sides are evaluated again here, so the text shows their values now, and it's empty if
    // none fails any more.
    const auto failed = std::ranges::find_if_not(all, &Comparison::holds);
    if (failed == all.end()) continue;
    result +=
        (result.empty() ? "found " : ", and ") + show(failed->left()) + " to compare with " + show(failed->right());
  }
  return result;
}

}  // namespace script
