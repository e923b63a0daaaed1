#pragma once

#include <array>
#include <cstdint>

class PelkoSensor;
class TypedRecordWriter;

// What a check keeps about a sensor, and writes into the host's diagnostic record.
class CheckComponent {
 public:
  explicit CheckComponent(const char* name) : name_(name) {}

  virtual void event(const PelkoSensor& owner, std::uint64_t time) = 0;
  virtual void dump(TypedRecordWriter& writer) const = 0;

 protected:
  const char* const name_;
};

// The stream at the moment when something last happened to it.
class StreamSnapshot final : public CheckComponent {
 public:
  using CheckComponent::CheckComponent;

  void event(const PelkoSensor& owner, std::uint64_t time) override;
  void dump(TypedRecordWriter& writer) const override;

 private:
  std::uint64_t time_ = 0;        // microseconds
  std::uint64_t lastSample_ = 0;  // likewise
  std::uint32_t samples_ = 0;
};

// The chip's registers when something was last wrong.
class RegisterSnapshot final : public CheckComponent {
 public:
  using Registers = std::array<std::uint8_t, 16>;

  RegisterSnapshot(const char* name, const Registers& registers) : CheckComponent(name), registers_(registers) {}

  void event(const PelkoSensor&, std::uint64_t) override {}
  void dump(TypedRecordWriter& writer) const override;

 private:
  const Registers& registers_;
};
