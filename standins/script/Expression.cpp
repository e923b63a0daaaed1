#include "standins/script/Expression.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <string>

namespace script {
namespace {

using Number = std::uint64_t;

struct Operator {
  std::string_view sign;
  int rank;  // a higher one binds more tightly
  Number (*apply)(Number, Number);
  double (*applyReal)(double, double) = nullptr;  // used when either operand is real
};

Number divisor(Number value) { return value ? value : throw Error("division by zero"); }

constexpr int kLowestRank = 1;
const Operator kOperators[] = {
    {"|", 1, [](Number a, Number b) { return a | b; }},
    {"^", 2, [](Number a, Number b) { return a ^ b; }},
    {"&", 3, [](Number a, Number b) { return a & b; }},
    {"<<", 4, [](Number a, Number b) { return b < 64 ? a << b : 0; }},
    {">>", 4, [](Number a, Number b) { return b < 64 ? a >> b : 0; }},
    {"+", 5, [](Number a, Number b) { return a + b; }, [](double a, double b) { return a + b; }},
    {"-", 5, [](Number a, Number b) { return a - b; }, [](double a, double b) { return a - b; }},
    {"*", 6, [](Number a, Number b) { return a * b; }, [](double a, double b) { return a * b; }},
    {"/", 6, [](Number a, Number b) { return a / divisor(b); }, [](double a, double b) { return a / b; }},
    {"%", 6, [](Number a, Number b) { return a % divisor(b); }},
};

struct Unit {
  std::string_view name;
  Number microseconds;
};
constexpr Unit kUnits[] = {{"us", 1}, {"ms", 1000}, {"s", 1'000'000}};

[[noreturn]] void refuse(const std::string& token) { throw Error(token + " is neither a number nor a text in quotes"); }

Number parseNumber(std::string token) {
  const std::string written = token;
  std::erase(token, '_');
  int base = 10;
  if (token.starts_with("0x") || token.starts_with("0X")) base = 16;
  if (token.starts_with("0b") || token.starts_with("0B")) base = 2;
  const char* const begin = token.data() + (base == 10 ? 0 : 2);
  const char* const end = token.data() + token.size();

  Number value = 0;
  const auto [rest, error] = std::from_chars(begin, end, value, base);
  if (error == std::errc::result_out_of_range) throw Error(written + " needs more than 64 bits");
  if (error == std::errc() && rest == end) return value;
  const auto unit = std::ranges::find(kUnits, std::string_view(rest, end), &Unit::name);
  if (error != std::errc() || base != 10 || unit == std::end(kUnits)) refuse(written);
  if (value > ~Number{0} / unit->microseconds) throw Error(written + " needs more than 64 bits");
  return value * unit->microseconds;
}

double parseReal(const std::string& token) {
  double value = 0;
  const auto [rest, error] = std::from_chars(token.data(), token.data() + token.size(), value);
  if (error != std::errc() || rest != token.data() + token.size()) refuse(token);
  return value;
}

bool isReal(const Value& value) { return std::holds_alternative<double>(value); }

Value negated(const Value& value) { return isReal(value) ? Value(-real(value)) : Value(-number(value)); }

class Parser {
 public:
  Parser(std::string_view text, const Scope& scope, std::vector<Function>* called)
      : whole_(text), rest_(text), scope_(scope), called_(called) {}

  Expression all() {
    Expression result = binary(kLowestRank);
    skipSpaces();
    if (!rest_.empty()) fail();
    return result;
  }

 private:
  static constexpr int kMostOperands = 200;  // they are computed recursively, at times on the firmware's stack

  [[noreturn]] void fail() const { throw Error("'" + std::string(whole_) + "' is not an expression"); }

  void skipSpaces() { rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t"), rest_.size())); }

  bool take(std::string_view sign) {
    skipSpaces();
    if (!rest_.starts_with(sign)) return false;
    rest_.remove_prefix(sign.size());
    return true;
  }

  Expression binary(int rank) {
    Expression left = operand();
    for (;;) {
      const auto found = std::ranges::find_if(
          kOperators, [&](const Operator& candidate) { return candidate.rank >= rank && take(candidate.sign); });
      if (found == std::end(kOperators)) return left;
      left = [found, left, right = binary(found->rank + 1)] {
        const Value first = left(), second = right();
        if (found->applyReal && (isReal(first) || isReal(second)))
          return Value(found->applyReal(real(first), real(second)));
        return Value(found->apply(number(first), number(second)));
      };
    }
  }

  Expression operand() {
    if (++operands_ > kMostOperands) throw Error("the expression is too long");
    if (take("-")) return [value = operand()] { return negated(value()); };
    if (take("~")) return [value = operand()] { return Value(~number(value())); };
    if (take("(")) {
      Expression inner = binary(kLowestRank);
      if (!take(")")) fail();
      return inner;
    }
    if (take("\"")) return [value = Value(quoted('"'))] { return value; };
    if (take("'")) return [value = Value(tag(quoted('\'')))] { return value; };
    return name();
  }

  Expression name() {
    const auto end = std::ranges::find_if_not(rest_, [](char c) { return std::isalnum(c) || c == '_' || c == '.'; });
    const std::string token(rest_.begin(), end);
    if (token.empty()) fail();
    rest_.remove_prefix(token.size());
    if (token.find('.') != std::string::npos) return [value = Value(parseReal(token))] { return value; };
    if (std::isdigit(token.front())) return [value = Value(parseNumber(token))] { return value; };
    if (take("(")) return call(scope_.function(token));
    return [token, &scope = scope_] { return scope.value(token); };
  }

  Expression call(const Function& function) {
    std::vector<Expression> arguments;
    while (!take(")")) {
      if (!arguments.empty() && !take(",")) fail();
      arguments.push_back(binary(kLowestRank));
    }
    const std::size_t most = std::ranges::count(function.arguments, ' ') + !function.arguments.empty();
    const std::size_t least = most - std::ranges::count(function.arguments, '[');
    if (arguments.size() < least || arguments.size() > most) throw Error("the function is " + function.usage());
    if (called_) called_->push_back(function);
    return [run = function.call, arguments] {
      Values values;
      for (const Expression& argument : arguments) values.push_back(argument());
      return run(values);
    };
  }

  // The rest of a text whose opening quote has been taken.
  std::string quoted(char quote) {
    std::string result;
    while (!rest_.empty() && rest_.front() != quote) result += character();
    if (rest_.empty()) fail();
    rest_.remove_prefix(1);
    return result;
  }

  char next() {
    if (rest_.empty()) fail();
    const char c = rest_.front();
    rest_.remove_prefix(1);
    return c;
  }

  char character() {
    const char c = next();
    if (c != '\\') return c;
    const char escaped = next();
    if (escaped == 'n') return '\n';
    if (escaped == 't') return '\t';
    if (escaped == '0') return '\0';
    if (escaped != 'x') return escaped;
    const std::string digits{next(), next()};
    return static_cast<char>(parseNumber("0x" + digits));
  }

  // Characters packed into a number, the first one highest.
  static Number tag(const std::string& characters) {
    if (characters.size() > sizeof(Number)) throw Error("'" + characters + "' needs more than 64 bits");
    Number value = 0;
    for (const char c : characters) value = value << 8 | static_cast<std::uint8_t>(c);
    return value;
  }

  std::string_view whole_;
  std::string_view rest_;
  const Scope& scope_;
  std::vector<Function>* called_;
  int operands_ = 0;
};

}  // namespace

Expression parseExpression(std::string_view text, const Scope& scope, std::vector<Function>* called) {
  return Parser(text, scope, called).all();
}

}  // namespace script
