/*
 * Guards access to properties: setting and getting ask the current world under the store's name,
 * while read looks a key up without asking.
 */
#include "standins/hostrt/tavrosk/TvkPropertyStore.h"

#include "standins/hostrt/World.h"

using hostrt::Error;
using hostrt::Value;
using hostrt::World;

bool TvkPropertyStore::setProperty(const std::string& key, const Value& value, Error* error) {
  if (!World::current().admit(name_ + " set " + key, error)) return false;
  store(key, value);
  return true;
}

Value TvkPropertyStore::property(const std::string& key, Error* error) const {
  // A refusal and a key that was never set both give an empty Value.
  return World::current().admit(name_ + " get " + key, error) ? read(key) : Value();
}

Value TvkPropertyStore::read(const std::string& key) const {
  const auto found = properties_.find(key);
  return found == properties_.end() ? Value() : found->second;
}
