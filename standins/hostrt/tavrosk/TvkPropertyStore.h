#pragma once

#include <map>
#include <string>

#include "standins/hostrt/Error.h"
#include "standins/hostrt/Value.h"

// A part of the capture stack, which is configured and read through properties.
class TvkPropertyStore {
 public:
  virtual ~TvkPropertyStore() = default;

  bool setProperty(const std::string& key, const hostrt::Value& value, hostrt::Error* error);
  hostrt::Value property(const std::string& key, hostrt::Error* error) const;  // none if it can't be read

  const std::string& name() const { return name_; }

  // Without asking the world whether it allows this.
  void store(const std::string& key, const hostrt::Value& value) { properties_[key] = value; }
  virtual hostrt::Value read(const std::string& key) const;

 protected:
  explicit TvkPropertyStore(std::string name) : name_(std::move(name)) {}

 private:
  std::string name_;
  std::map<std::string, hostrt::Value> properties_;
};
