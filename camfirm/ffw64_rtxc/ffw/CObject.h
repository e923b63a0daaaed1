#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

class CObjectTree;

// A named node of the one object tree. Whoever deletes an object deletes its whole subtree.
class CObject : public ffwAllocated {
 public:
  using Outputter = int (*)(const char* format, ...);
  static constexpr std::uint32_t kSignature = 0x08042006;
  static constexpr std::uint64_t kNameBytes = 32;  // with the terminating zero; longer names are cut

  CObject(const char* name, CObject* parent);
  virtual ~CObject();
  CObject(const CObject&) = delete;
  CObject& operator=(const CObject&) = delete;

  virtual int DbgLevelSet(int level);  // the previous level
  virtual std::uint64_t SpecialFn(std::uint64_t, std::uint64_t, std::uint64_t, std::uint64_t);
  virtual int Info() const;  // prints through `outputter_` and answers 0; subclasses print this first

  int Info(Outputter to);
  int InfoRecursive(Outputter to);
  int DbgRecursiveSet(int level);

  const char* Name() const { return name_; }
  int DbgLevel() const { return dbgLevel_; }
  CObject* Parent() const;
  int ChildTot() const;
  CObject* Child(int index) const;  // newest first

  // A child's name, made of this one's: "%s%s", "%s%s%02d" or "%s%02d%s". `destination` holds kNameBytes.
  char* NameAppend(char* destination, const char* suffix) const;
  char* NameAppend(char* destination, const char* suffix, int number) const;
  char* NameAppend(char* destination, int number, const char* suffix) const;

  static CObject* GetByName(const char* name);
  static bool IsObject(const void* memory);  // memory must be readable: never ask it of an address from outside
  static int StringDelimiter(Outputter to, const char* title);
  static int InfoOutputterNull(const char* format, ...);

  static Outputter infoOutputterDefault;

  // Errors are logged from this level up, warnings from the next, at which every object starts.
  static constexpr int kDbgErrors = 10;
  static constexpr int kDbgWarnings = 20;
  bool LogsErrors() const { return dbgLevel_ >= kDbgErrors; }
  bool LogsWarnings() const { return dbgLevel_ >= kDbgWarnings; }

 protected:
  static constexpr int kForEver = -1;  // as a timeout; 0 polls, and others are kernel ticks of 1 ms

 private:
  std::int32_t dbgLevel_ = 0;
  std::uint32_t signature_ = kSignature;
  CObjectTree* node_ = nullptr;  // stays null when the heap is exhausted: the object works, but nobody finds it
  char name_[kNameBytes];

 protected:
  Outputter outputter_;
};
