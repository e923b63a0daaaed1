#include "camfirm/ffw64_rtxc/ffw/CObject.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "camfirm/ffw64_rtxc/ffw/CObjectTree.h"

constinit CObject::Outputter CObject::infoOutputterDefault = nullptr;

namespace {

CObject::Outputter DefaultOutputter() {
  return CObject::infoOutputterDefault ? CObject::infoOutputterDefault : CObject::InfoOutputterNull;
}

__attribute__((format(printf, 2, 3))) char* FormatName(char* destination, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(destination, CObject::kNameBytes, format, arguments);
  va_end(arguments);
  return destination;
}

int PrintInfo(CObject* object, void* outputter) {
  object->Info(*static_cast<CObject::Outputter*>(outputter));
  return 1;
}

int SetLevel(CObject* object, void* level) {
  object->DbgLevelSet(*static_cast<int*>(level));
  return 1;
}

}  // namespace

CObject::CObject(const char* name, CObject* parent) : outputter_(DefaultOutputter()) {
  FormatName(name_, "%s", name);
  node_ = new CObjectTree(this, parent ? parent->node_ : nullptr);
  DbgLevelSet(kDbgWarnings);
}

CObject::~CObject() { delete node_; }

int CObject::DbgLevelSet(int level) {
  const int previous = dbgLevel_;
  dbgLevel_ = level;
  return previous;
}

std::uint64_t CObject::SpecialFn(std::uint64_t, std::uint64_t, std::uint64_t, std::uint64_t) { return 0; }

int CObject::Info() const {
  if (const CObject* parent = Parent())
    outputter_("OBJECT: %s child of %s\n", name_, parent->name_);
  else
    outputter_("OBJECT: %s\n", name_);
  outputter_("  this = %p, children = %d, debug level = %d\n", static_cast<const void*>(this), ChildTot(), dbgLevel_);
  return 0;
}

int CObject::Info(Outputter to) {
  outputter_ = to ? to : DefaultOutputter();
  const int result = Info();
  outputter_ = DefaultOutputter();
  return result;
}

int CObject::InfoRecursive(Outputter to) {
  const int result = Info(to);
  if (node_) node_->Match(PrintInfo, &to);
  return result;
}

int CObject::DbgRecursiveSet(int level) {
  if (node_) node_->Match(SetLevel, &level);
  return DbgLevelSet(level);
}

CObject* CObject::Parent() const {
  const CObjectTree* parent = node_ ? node_->Parent() : nullptr;
  return parent ? parent->Object() : nullptr;
}

int CObject::ChildTot() const { return node_ ? static_cast<int>(node_->ChildTot()) : 0; }

CObject* CObject::Child(int index) const {
  if (!node_ || index < 0) return nullptr;
  const CObjectTree* child = node_->Child(index);
  return child ? child->Object() : nullptr;
}

char* CObject::NameAppend(char* destination, const char* suffix) const {
  return FormatName(destination, "%s%s", name_, suffix);
}

char* CObject::NameAppend(char* destination, const char* suffix, int number) const {
  return FormatName(destination, "%s%s%02d", name_, suffix, number);
}

char* CObject::NameAppend(char* destination, int number, const char* suffix) const {
  return FormatName(destination, "%s%02d%s", name_, number, suffix);
}

CObject* CObject::GetByName(const char* name) {
  CObjectTree* base = name ? CObjectTree::Base() : nullptr;
  if (!base) return nullptr;
  const auto differs = [](CObject* object, void* wanted) {
    return std::strcmp(object->Name(), *static_cast<const char**>(wanted));
  };
  const CObjectTree* node = base->Match(differs, &name);
  return node ? node->Object() : nullptr;
}

bool CObject::IsObject(const void* memory) {
  return memory && static_cast<const CObject*>(memory)->signature_ == kSignature;
}

int CObject::StringDelimiter(Outputter to, const char* title) {
  if (!to) return 0;
  constexpr int kColumns = 79;
  char line[kColumns + 2];
  const int used = title ? std::snprintf(line, sizeof line, "- %s ", title) : 0;
  std::memset(line + std::min(used, kColumns), '-', kColumns - std::min(used, kColumns));
  line[kColumns] = '\n';
  line[kColumns + 1] = '\0';
  int printed = to("\n");
  printed += to("%s", line);
  return printed + to("\n");
}

int CObject::InfoOutputterNull(const char*, ...) { return 0; }
