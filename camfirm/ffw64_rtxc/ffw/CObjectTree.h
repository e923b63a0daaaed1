#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

class CObject;

// An object's place in the tree. The base node has no object and holds every top-level one.
class CObjectTree : public ffwAllocated {
 public:
  CObjectTree(CObject* object, CObjectTree* parent);  // under the base node when there is no parent
  virtual ~CObjectTree();                             // deletes the child objects

  // The lock is a resource handle with its two functions; all null: no lock.
  static void Initialize(void (*get)(long), void (*give)(long), long handle);
  static CObjectTree* Base();

  // The first node below this one, depth first and newest first, whose object makes `test` return 0.
  CObjectTree* Match(int (*test)(CObject* object, void* argument), void* argument);
  CObjectTree* MatchInternal(int (*test)(CObject* object, void* argument), void* argument);  // under the lock already

  CObject* Object() const { return object_; }
  CObjectTree* Parent() const { return parent_; }
  std::uint64_t ChildTot() const { return childTot_; }

 private:
  struct Link : ffwAllocated {
    CObjectTree* child;
    Link* next;
  };

  static CObjectTree* base;
  static void (*MutexGet)(long);
  static void (*MutexGive)(long);
  static long mutexHandle;

  CObjectTree* parent_;
  CObject* object_;
  Link* children_ = nullptr;
  std::uint64_t childTot_ = 0;
};
