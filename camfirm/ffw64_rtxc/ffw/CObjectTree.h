#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

class CObject;

// An object's place in the tree. The base node has no object and holds every top-level one.
class CObjectTree : public ffwAllocated {
 public:
  using LockFunction = void (*)(long handle);

  CObjectTree(CObject* object, CObjectTree* parent);  // under the base node when there is no parent
  virtual ~CObjectTree();                             // deletes the child objects
  CObjectTree(const CObjectTree&) = delete;
  CObjectTree& operator=(const CObjectTree&) = delete;

  // The lock is a resource handle with its two functions; all null: no lock.
  static void Initialize(LockFunction get, LockFunction give, long handle);
  static CObjectTree* Base();

  // The first node below this one, depth first and newest first, whose object makes `test` return 0.
  CObjectTree* Match(int (*test)(CObject* object, void* argument), void* argument);
  CObjectTree* MatchInternal(int (*test)(CObject* object, void* argument), void* argument);  // under the lock already

  CObjectTree* Child(std::uint64_t index) const;  // newest first; null when there are fewer

  CObject* Object() const { return object_; }
  CObjectTree* Parent() const { return parent_; }
  std::uint64_t ChildTot() const { return childTot_; }

 private:
  struct Link : ffwAllocated {
    explicit Link(CObjectTree* node) : child(node) {}
    CObjectTree* child;
    Link* next = nullptr;
  };
  struct Lock;

  Link* Unlink(const CObjectTree* child);  // the child's link, or the first for null; the caller deletes it
  static CObjectTree* UnusedBase();        // the base node, if nothing hangs there any more; the caller deletes it

  static CObjectTree* base;
  static LockFunction MutexGet;
  static LockFunction MutexGive;
  static ResourceId mutexHandle;

  CObjectTree* parent_;
  CObject* object_;
  Link* children_ = nullptr;
  std::uint64_t childTot_ = 0;
};
