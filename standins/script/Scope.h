#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "standins/script/Value.h"

namespace script {

struct Function {
  std::string name;
  std::string arguments;  // a word for each; those in brackets may be left out
  std::string help;
  std::function<Value(const Values&)> call;
  // Optional, for a function that is expensive: a number that grows whenever its result may have changed.
  std::function<std::uint64_t()> revision = nullptr;

  std::string usage() const;  // "name(FIRST, [SECOND])"
};

// What the expressions of a script may name.
class Scope {
 public:
  void add(Function function) { functions_.push_back(std::move(function)); }
  void set(const std::string& name, Value value) { values_[name] = std::move(value); }
  // A name of which there are too many for the help text. `set` may hide it.
  void define(std::string_view name, Value value) { constants_.emplace(name, std::move(value)); }

  const Value& value(const std::string& name) const;  // throws for an unknown name
  const Function& function(const std::string& name) const;

  const std::vector<Function>& functions() const { return functions_; }
  const std::map<std::string, Value>& values() const { return values_; }

 private:
  std::vector<Function> functions_;
  std::map<std::string, Value> values_;
  std::map<std::string, Value> constants_;
};

}  // namespace script
