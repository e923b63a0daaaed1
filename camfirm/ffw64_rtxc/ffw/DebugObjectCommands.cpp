// Lets the host's debugger walk the tree of objects, print them, set how much they log, and call their special
// functions.

#include "camfirm/ffw64_rtxc/ffw/CDebugAgent.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CObjectTree.h"
#include "camfirm/ffw64_rtxc/ffw/CRoot.h"
#include "camfirm/ffw64_rtxc/ffw/DebugCommands.h"
#include "camfirm/ffw64_rtxc/ffw/DebugHandles.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"

namespace DebugCommands {

namespace {

CObject* FindObject(std::uint32_t handle) {
  CObjectTree* base = CObjectTree::Base();
  if (!base) return nullptr;
  const auto differs = [](CObject* object, void* wanted) -> int {
    return HandleOf(object) != *static_cast<std::uint32_t*>(wanted);
  };
  const CObjectTree* node = base->Match(differs, &handle);
  return node ? node->Object() : nullptr;
}

template <void (*work)(CDebugCommand&, CObject&)>
eDebugStatus OnObject(CDebugCommand& command, CObject* none = nullptr) {
  const CObjectTree::Lock lock;
  const auto handle = command.Get<std::uint32_t>(kFirstParameter);
  CObject* object = handle ? FindObject(handle) : none;
  if (!object) return RejectHandle(command, handle);
  work(command, *object);
  return DEBUG_DONE;
}

void SizesSet(CDebugCommand& command, std::uint32_t offset, const CObject& object) {
  command.Set<std::int32_t>(offset, object.DbgLevel());
  command.Set<std::int32_t>(offset + 4, object.ChildTot());
}

void Describe(CDebugCommand& command, std::uint32_t offset, const CObject& object) {
  command.Set<std::uint32_t>(offset, HandleOf(&object));
  NameSet(command, offset + 4, object.Name());
  SizesSet(command, offset + 4 + sizeof(Name), object);
}

void PutChildrenTotal(CDebugCommand& command, CObject& object) {
  const int total = object.ChildTot();
  command.Set<std::int32_t>(kSecondParameter, total);
  command.Log("%s: CHILDREN TOT - handle : %p [%s], children %d\n", command.Agent(), static_cast<void*>(&object),
              object.Name(), total);
}

void PutChild(CDebugCommand& command, CObject& object) {
  constexpr std::uint32_t kChild = kThirdParameter;
  const auto index = command.Get<std::int32_t>(kSecondParameter);
  CObject* child = object.Child(index);
  if (!child) {
    command.Set<std::uint32_t>(kChild, 0);
    command.Log("%s:  CMD = %x - handle : %p [%s] - Wrong child index: %d > %d\n", command.Agent(), command.Code(),
                static_cast<void*>(&object), object.Name(), index, object.ChildTot());
    return;
  }
  Describe(command, kChild, *child);
  command.Log("%s: CHILD BY INDEX - handle : %p [%s], child[%03d] %p [%s]\n", command.Agent(),
              static_cast<void*>(&object), object.Name(), index, static_cast<void*>(child), child->Name());
}

void List(CDebugCommand& command, CObject& object) {
  int counter = 0;
  char prefix[CDebugAgent::kPrefixBytes];
  CObject::StringDelimiter(command.Dump(), CEnvironment::instance->Name());
  CDebugAgent::ObjectListInternal(object, counter, 0, prefix, command.Dump());
  CObject::StringDelimiter(command.Dump(), nullptr);
}

void PrintInfo(CDebugCommand& command, CObject& object) {
  if (command.DumpsIntoLog())
    command.printAfterwards = HandleOf(&object);
  else
    object.Info(command.Dump());
}

void PrintInfoRecursive(CDebugCommand& command, CObject& object) { object.InfoRecursive(command.Dump()); }

void PutLevel(CDebugCommand& command, CObject& object) {
  command.Set<std::int32_t>(kSecondParameter, object.DbgLevel());
  command.Log("%s: GET DEBUG LEVEL - object: %p - level = %d\n", command.Agent(), static_cast<void*>(&object),
              object.DbgLevel());
}

void ChangeLevel(CDebugCommand& command, CObject& object) {
  const int level = NewDebugLevel(command);
  const int previous = object.DbgLevelSet(level);
  command.Set<std::int32_t>(kSecondParameter, previous);
  command.Log("%s: SET DEBUG LEVEL - object: %p - level = %d [before = %d]\n", command.Agent(),
              static_cast<void*>(&object), level, previous);
}

void ChangeLevels(CDebugCommand& command, CObject& object) {
  const int level = NewDebugLevel(command);
  command.Set<std::int32_t>(kSecondParameter, object.DbgLevelSet(level));
  object.DbgRecursiveSet(level);
  command.Log("%s: SET RECURSIVE DEBUG LEVEL - root: %p - level = %d\n", command.Agent(), static_cast<void*>(&object),
              level);
}

void CallSpecial(CDebugCommand& command, CObject& object) {
  const auto argument = [&](std::uint32_t index) { return command.Get<std::uint64_t>(kSecondParameter + 8 * index); };
  const std::uint64_t result = object.SpecialFn(argument(0), argument(1), argument(2), argument(3));
  command.Log("%s: SPECIAL FN - object: %p - return = %llX \n", command.Agent(), static_cast<void*>(&object),
              static_cast<unsigned long long>(result));
}

}  // namespace

eDebugStatus RootGet(CDebugCommand& command) {
  const CObject* root = CRoot::Instance();
  Describe(command, kFirstParameter, *root);
  command.Log("%s: ROOT GET - Root handle : %p\n", command.Agent(), static_cast<const void*>(root));
  return DEBUG_DONE;
}

eDebugStatus EnvironmentGet(CDebugCommand& command) {
  const CObject* environment = CEnvironment::instance;
  Describe(command, kFirstParameter, *environment);
  command.Log("%s: ENV GET - Environment handle : %p\n", command.Agent(), static_cast<const void*>(environment));
  return DEBUG_DONE;
}

eDebugStatus ObjectByName(CDebugCommand& command) {
  const CObjectTree::Lock lock;
  const CObject* object = FindByName(command, CObject::GetByName);
  if (!object) return DEBUG_REJECTED;
  command.Set<std::uint32_t>(kAfterName, HandleOf(object));
  SizesSet(command, kAfterName + sizeof(std::uint32_t), *object);
  command.Log("%s: OBJECT BY NAME - handle : %p, name %s\n", command.Agent(), static_cast<const void*>(object),
              object->Name());
  return DEBUG_DONE;
}

eDebugStatus ChildrenTotal(CDebugCommand& command) { return OnObject<PutChildrenTotal>(command); }
eDebugStatus ChildByIndex(CDebugCommand& command) { return OnObject<PutChild>(command); }
eDebugStatus ObjectList(CDebugCommand& command) { return OnObject<List>(command, CRoot::Instance()); }
eDebugStatus ObjectInfo(CDebugCommand& command) { return OnObject<PrintInfo>(command); }
eDebugStatus ObjectInfoRecursive(CDebugCommand& command) {
  return OnObject<PrintInfoRecursive>(command, CRoot::Instance());
}
eDebugStatus DebugLevelGet(CDebugCommand& command) { return OnObject<PutLevel>(command); }
eDebugStatus DebugLevelSet(CDebugCommand& command) { return OnObject<ChangeLevel>(command); }
eDebugStatus DebugLevelSetRecursive(CDebugCommand& command) {
  return OnObject<ChangeLevels>(command, CRoot::Instance());
}

// The function may wait for tasks that need the tree, so the object isn't held meanwhile.
eDebugStatus SpecialFunction(CDebugCommand& command) {
  const auto handle = command.Get<std::uint32_t>(kFirstParameter);
  CObject* object = FindObject(handle);
  if (!object) return RejectHandle(command, handle);
  CallSpecial(command, *object);
  return DEBUG_DONE;
}

void ObjectInfoLog(std::uint32_t handle) {
  const CObjectTree::Lock lock;
  if (CObject* object = FindObject(handle)) object->Info(CLogger::Print);
}

}  // namespace DebugCommands
