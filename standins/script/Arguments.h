#pragma once

#include <functional>
#include <string>
#include <vector>

#include "standins/script/Condition.h"

namespace script {

// A number that goes into memory or a register, with its width, or a byte of a text.
struct Item {
  std::uint64_t value;
  unsigned bytes;
};
std::vector<std::uint8_t> pack(const std::vector<Item>& items);

// The words that follow a command, taken from left to right. Each call throws when its word is missing or unfit.
class Arguments {
 public:
  Arguments(const std::vector<std::string>& words, const Scope& scope) : words_(words), scope_(scope) {}

  bool empty() const { return next_ == words_.size(); }
  bool nextIs(std::string_view word) const { return !empty() && words_[next_] == word; }
  const std::string& word();  // as it is written
  const std::string& name();  // one that expressions can use
  Value value() { return parseExpression(word(), scope_)(); }
  std::uint64_t number() { return script::number(value()); }
  std::uint64_t number(std::uint64_t otherwise) { return empty() ? otherwise : number(); }
  std::string text() { return script::text(value()); }
  double real() { return script::real(value()); }
  Condition condition() { return {*this, scope_}; }
  std::vector<Item> items();                                  // all that are left
  std::vector<std::uint8_t> data() { return pack(items()); }  // the same, as bytes

 private:
  struct Format;
  void addItems(std::vector<Item>& items, Format& format);

  const std::vector<std::string>& words_;
  const Scope& scope_;
  std::size_t next_ = 0;
};

}  // namespace script
