#include "camfirm/ffw64_rtxc/ffw/CObjectTree.h"

#include <utility>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

constinit CObjectTree* CObjectTree::base = nullptr;
constinit CObjectTree::LockFunction CObjectTree::MutexGet = nullptr;
constinit CObjectTree::LockFunction CObjectTree::MutexGive = nullptr;
constinit ResourceId CObjectTree::mutexHandle = 0;

// The owner may take it again: objects are dumped under it, and look at their children then.
struct CObjectTree::Lock {
  Lock() {
    if (MutexGet) MutexGet(mutexHandle);
  }
  ~Lock() {
    if (MutexGive) MutexGive(mutexHandle);
  }
};

void CObjectTree::Initialize(LockFunction get, LockFunction give, long handle) {
  MutexGet = get;
  MutexGive = give;
  mutexHandle = handle;
}

CObjectTree* CObjectTree::Base() {
  Lock lock;
  if (!base) base = new CObjectTree(nullptr, nullptr);
  return base;
}

CObjectTree::CObjectTree(CObject* object, CObjectTree* parent) : parent_(parent), object_(object) {
  if (!object) return;
  Lock lock;  // from here on, or the base node may go in between
  if (!parent_) parent_ = Base();
  Link* link = parent_ ? new Link(this) : nullptr;
  if (!link) return;
  link->next = parent_->children_;
  parent_->children_ = link;
  ++parent_->childTot_;
}

// The lock is not held while a child is deleted: its destructor may wait for a task that needs the tree.
CObjectTree::~CObjectTree() {
  if (parent_) delete parent_->Unlink(this);
  while (Link* link = Unlink(nullptr)) {
    CObject* child = link->child->object_;
    delete link;
    delete child;
  }
  delete UnusedBase();
}

CObjectTree::Link* CObjectTree::Unlink(const CObjectTree* child) {
  Lock lock;
  Link** at = &children_;
  while (*at && child && (*at)->child != child) at = &(*at)->next;
  Link* link = *at;
  if (!link) return nullptr;
  *at = link->next;
  --childTot_;
  return link;
}

CObjectTree* CObjectTree::UnusedBase() {
  Lock lock;
  return base && !base->children_ ? std::exchange(base, nullptr) : nullptr;
}

CObjectTree* CObjectTree::Child(std::uint64_t index) const {
  Lock lock;
  const Link* link = children_;
  while (link && index--) link = link->next;
  return link ? link->child : nullptr;
}

CObjectTree* CObjectTree::Match(int (*test)(CObject*, void*), void* argument) {
  Lock lock;
  return MatchInternal(test, argument);
}

CObjectTree* CObjectTree::MatchInternal(int (*test)(CObject*, void*), void* argument) {
  for (const Link* link = children_; link; link = link->next) {
    if (test(link->child->object_, argument) == 0) return link->child;
    if (CObjectTree* found = link->child->MatchInternal(test, argument)) return found;
  }
  return nullptr;
}
