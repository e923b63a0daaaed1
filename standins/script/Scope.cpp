#include "standins/script/Scope.h"

#include <algorithm>

namespace script {

std::string Function::usage() const {
  std::string text = name + "(";
  for (const char c : arguments) text += c == ' ' ? std::string(", ") : std::string(1, c);
  return text + ")";
}

const Value& Scope::value(const std::string& name) const {
  for (const auto* names : {&values_, &constants_})
    if (const auto found = names->find(name); found != names->end()) return found->second;
  throw Error("nothing is named " + name + ", and a text needs quotes");
}

const Function& Scope::function(const std::string& name) const {
  const auto found = std::ranges::find(functions_, name, &Function::name);
  if (found == functions_.end()) throw Error("there is no function " + name + "()");
  return *found;
}

}  // namespace script
