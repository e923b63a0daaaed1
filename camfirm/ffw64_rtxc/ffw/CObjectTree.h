#pragma once

#include <cstdint>
#include <utility>

#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

class CObject;

// An object's place in the tree. The base node has no object and holds every top-level one.
class CObjectTree : public ffwAllocated {
 public:
  using LockFunction = void (*)(long handle);

  // Keeps every object that is in the tree alive while it lives. The owner may take it again. It must not wait for a
  // task that creates or deletes objects.
  class Lock {
   public:
    Lock();
    ~Lock();
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;
  };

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

  // Takes an object out of the tree, with what is below it. The host's debug tools must not find one whose destructor
  // has begun, which may wait for tasks, so objects that come and go are deleted by Delete(), which forgets them, too.
  static void Leave(const CObject& object);
  template <typename T>
  static void Delete(T*& object) {
    T* const leaving = std::exchange(object, nullptr);
    if (leaving) Leave(*leaving);
    delete leaving;
  }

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

  void Leave();
  Link* Unlink(const CObjectTree* child);  // the child's link, or the first for null; the caller deletes it
  static CObjectTree* UnusedBase();        // the base node, if nothing hangs there any more; the caller deletes it

  static CObjectTree* base;
  static LockFunction MutexGet;
  static LockFunction MutexGive;
  static ResourceId mutexHandle;

  CObjectTree* parent_;  // null once it has left
  CObject* object_;
  Link* children_ = nullptr;
  std::uint64_t childTot_ = 0;
};
