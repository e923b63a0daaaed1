#include "camfirm/ffw64_rtxc/ffw/CObjectTree.h"

#include <utility>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

constinit CObjectTree* CObjectTree::base = nullptr;
constinit CObjectTree::LockFunction CObjectTree::MutexGet = nullptr;
constinit CObjectTree::LockFunction CObjectTree::MutexGive = nullptr;
constinit ResourceId CObjectTree::mutexHandle = 0;

CObjectTree::Lock::Lock() {
  if (MutexGet) MutexGet(mutexHandle);
}

CObjectTree::Lock::~Lock() {
  if (MutexGive) MutexGive(mutexHandle);
}

void CObjectTree::Initialize(LockFunction get, LockFunction give, long handle) {
  MutexGet = get;
  MutexGive = give;
  mutexHandle = handle;
}

CObjectTree* CObjectTree::Base() {
  const Lock lock;
  if (!base) base = new CObjectTree(nullptr, nullptr);
  return base;
}

CObjectTree::CObjectTree(CObject* object, CObjectTree* parent) : parent_(parent), object_(object) {
  if (!object) return;
  const Lock lock;  // from here on, or the base node may go in between
  if (!parent_) parent_ = Base();
  Link* link = parent_ ? new Link(this) : nullptr;
  if (!link) return;
  link->next = parent_->children_;
  parent_->children_ = link;
  ++parent_->childTot_;
}

// The lock is not held while a child is deleted: its destructor may wait for a task that needs the tree.
CObjectTree::~CObjectTree() {
  Leave();
  while (Link* link = Unlink(nullptr)) {
    CObject* child = link->child->object_;
    delete link;
    delete child;
  }
  delete UnusedBase();
}

void CObjectTree::Leave(const CObject& object) {
  const Lock lock;
  const CObject* wanted = &object;
  const auto differs = [](CObject* each, void* leaving) -> int {
    return each != *static_cast<const CObject**>(leaving);
  };
  if (CObjectTree* node = base ? base->MatchInternal(differs, &wanted) : nullptr) node->Leave();
}

void CObjectTree::Leave() {
  if (CObjectTree* parent = std::exchange(parent_, nullptr)) delete parent->Unlink(this);
}

CObjectTree::Link* CObjectTree::Unlink(const CObjectTree* child) {
  const Lock lock;
  Link** at = &children_;
  while (*at && child && (*at)->child != child) at = &(*at)->next;
  Link* link = *at;
  if (!link) return nullptr;
  *at = link->next;
  --childTot_;
  return link;
}

CObjectTree* CObjectTree::UnusedBase() {
  const Lock lock;
  return base && !base->children_ ? std::exchange(base, nullptr) : nullptr;
}

CObjectTree* CObjectTree::Child(std::uint64_t index) const {
  const Lock lock;
  const Link* link = children_;
  while (link && index--) link = link->next;
  return link ? link->child : nullptr;
}

CObjectTree* CObjectTree::Match(int (*test)(CObject*, void*), void* argument) {
  const Lock lock;
  return MatchInternal(test, argument);
}

CObjectTree* CObjectTree::MatchInternal(int (*test)(CObject*, void*), void* argument) {
  for (const Link* link = children_; link; link = link->next) {
    if (test(link->child->object_, argument) == 0) return link->child;
    if (CObjectTree* found = link->child->MatchInternal(test, argument)) return found;
  }
  return nullptr;
}
