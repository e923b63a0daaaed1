#include "camfirm/ffw64_rtxc/ffw/CObject.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include "camfirm/ffw64_rtxc/ffw/CObjectTree.h"
#include "camfirm/ffw64_rtxc/ffw/CRoot.h"
#include "tests/camfirm/Printed.h"

namespace {

// The names of the objects that a dump speaks of, in order.
std::string dumpedNames(const std::string& printed) {
  std::string names;
  for (std::size_t at = 0; (at = printed.find("OBJECT: ", at)) != std::string::npos; ++at)
    names += printed.substr(at + 8, printed.find_first_of(" \n", at + 8) - at - 8) + ' ';
  return names;
}

int depth;

struct Probe : CObject {
  Probe(const char* name, CObject* parent, std::string& deleted) : CObject(name, parent), log(deleted) {}
  ~Probe() override {
    EXPECT_EQ(depth, 0) << "deleted under the tree's lock";
    log += Name();
  }
  std::string& log;
};

// The host asks for a dump while its constructor waits.
struct Slow : CObject {
  explicit Slow(CObject* parent)
      : CObject("slow", parent), dumped(parent->InfoRecursive(Printed::print)), partner(parent) {}
  int Info() const override {
    outputter_("partner %s", partner ? partner->Name() : "none");
    return 0;
  }
  const int dumped;
  const CObject* const partner;
};

TEST(CObjectTest, NamesAreCutAtThirtyOneCharacters) {
  const std::string longName(40, 'x');
  CObject object(longName.c_str(), nullptr);
  EXPECT_EQ(CObject::GetByName(longName.c_str()), nullptr);
  EXPECT_EQ(CObject::GetByName(longName.substr(0, 31).c_str()), &object);
  EXPECT_EQ(CObject::GetByName(nullptr), nullptr);

  CObject parent("VARSK", nullptr);
  char name[CObject::kNameBytes];
  EXPECT_STREQ(parent.NameAppend(name, "Pool"), "VARSKPool");
  EXPECT_STREQ(parent.NameAppend(name, "ChMan", 3), "VARSKChMan03");
  EXPECT_STREQ(parent.NameAppend(name, 12, "In"), "VARSK12In");
  EXPECT_STREQ(parent.NameAppend(name, longName.c_str()), ("VARSK" + longName.substr(0, 26)).c_str());
}

TEST(CObjectTest, ChildrenAreFoundNewestFirst) {
  CObject parent("parent", nullptr);
  CObject first("first", &parent);
  CObject second("second", &parent);
  EXPECT_EQ(parent.ChildTot(), 2);
  EXPECT_EQ(parent.Child(0), &second);
  EXPECT_EQ(parent.Child(1), &first);
  EXPECT_EQ(parent.Child(2), nullptr);
  EXPECT_EQ(first.Parent(), &parent);
  EXPECT_EQ(parent.Parent(), nullptr);
}

TEST(CObjectTest, DeletingAnObjectDeletesItsSubtreeWithoutTheLock) {
  depth = 0;
  CObjectTree::Initialize([](long) { ++depth; }, [](long) { --depth; }, 1);
  std::string deleted;
  auto* parent = new Probe("a", nullptr, deleted);
  auto* child = new Probe("b", parent, deleted);
  new Probe("c", child, deleted);
  auto* gone = new Probe("d", parent, deleted);
  new Probe("e", parent, deleted);

  delete gone;
  EXPECT_EQ(parent->ChildTot(), 2);
  delete parent;
  EXPECT_EQ(deleted, "daebc");
  EXPECT_EQ(CObject::GetByName("c"), nullptr);
  CObjectTree::Initialize(nullptr, nullptr, 0);
}

TEST(CObjectTest, NobodyFindsAnObjectWhoseDestructorHasBegun) {
  struct Leaving : CObject {
    Leaving() : CObject("leaving", nullptr) {}
    ~Leaving() override { EXPECT_EQ(GetByName("child"), nullptr); }
  };
  auto* object = new Leaving;
  new CObject("child", object);
  CObjectTree::Delete(object);
  EXPECT_EQ(object, nullptr);
}

// Another task deletes the last top-level object, and the base node with it, as soon as it gets the lock.
TEST(CObjectTest, ANewObjectKeepsTheTreeThatItJoins) {
  static CObject* last;
  depth = 0;
  last = new CObject("last", nullptr);
  const auto give = [](long) {
    if (--depth == 0) delete std::exchange(last, nullptr);
  };
  CObjectTree::Initialize([](long) { ++depth; }, give, 1);
  {
    CObject object("new", nullptr);
    EXPECT_EQ(last, nullptr);
    EXPECT_EQ(CObject::GetByName("new"), &object);
  }
  CObjectTree::Initialize(nullptr, nullptr, 0);
}

// The host's debug tools find it while its constructor is at work.
TEST(CObjectTest, ANewObjectCanBeDumpedOnceItIsInTheTree) {
  static bool dumped;
  depth = 0;
  dumped = false;
  const auto give = [](long) {
    if (--depth == 0 && !std::exchange(dumped, true)) CObject::GetByName("new")->Info(Printed::print);
  };
  CObjectTree::Initialize([](long) { ++depth; }, give, 1);
  alignas(CObject) unsigned char memory[sizeof(CObject)];
  std::memset(memory, 0x55, sizeof memory);
  auto* object = new (memory) CObject("new", nullptr);
  CObjectTree::Initialize(nullptr, nullptr, 0);
  EXPECT_EQ(dumpedNames(Printed::take()), "new ");
  object->~CObject();
}

TEST(CObjectTest, AHalfMadeObjectHasNoPointersFromEarlierUsesOfItsMemory) {
  CObject parent("parent", nullptr);
  constexpr std::size_t kUsed = 4096;
  void* used = _ffwMalloc(kUsed);
  std::memset(used, 0x55, kUsed);
  _ffwFree(used);
  new Slow(&parent);
  EXPECT_NE(Printed::take().find("partner none"), std::string::npos);
}

TEST(CObjectTest, WorksUnseenWhenTheHeapIsExhausted) {
  std::vector<void*> blocks;
  for (std::size_t size = 1 << 20; size >= 64; size /= 2)
    while (void* block = _ffwMalloc(size)) blocks.push_back(block);
  {
    CObject parent("parent", nullptr);
    CObject child("child", &parent);
    EXPECT_EQ(parent.ChildTot(), 0);
    EXPECT_EQ(parent.Child(0), nullptr);
    EXPECT_EQ(child.Parent(), nullptr);
    EXPECT_EQ(CObject::GetByName("child"), nullptr);
    EXPECT_EQ(parent.DbgRecursiveSet(0), 20);
  }
  for (void* block : blocks) _ffwFree(block);
}

TEST(CObjectTest, DebugLevelsAreSetForASubtree) {
  CObject parent("parent", nullptr);
  CObject child("child", &parent);
  CObject other("other", nullptr);
  EXPECT_EQ(child.DbgLevel(), 20);
  parent.DbgLevelSet(7);
  EXPECT_EQ(parent.DbgRecursiveSet(0), 7);
  EXPECT_EQ(parent.DbgLevel(), 0);
  EXPECT_EQ(child.DbgLevel(), 0);
  EXPECT_EQ(other.DbgLevel(), 20);
}

TEST(CObjectTest, DumpsEachObjectBeforeItsChildren) {
  CObject parent("a", nullptr);
  CObject old("b", &parent);
  CObject oldChild("c", &old);
  CObject recent("d", &parent);
  parent.InfoRecursive(Printed::print);
  EXPECT_EQ(dumpedNames(Printed::take()), "a d b c ");

  char expected[128];
  std::snprintf(expected, sizeof expected, "OBJECT: c child of b\n  this = %p, children = 0, debug level = 20\n",
                static_cast<void*>(&oldChild));
  oldChild.Info(Printed::print);
  EXPECT_EQ(Printed::take(), expected);
}

TEST(CObjectTest, DelimiterFillsEightyColumns) {
  EXPECT_EQ(CObject::StringDelimiter(Printed::print, "ROOT"), 82);
  EXPECT_EQ(Printed::take(), "\n- ROOT " + std::string(72, '-') + "\n\n");
  CObject::StringDelimiter(Printed::print, std::string(100, 'x').c_str());
  EXPECT_EQ(Printed::take(), "\n- " + std::string(77, 'x') + "\n\n");
  EXPECT_EQ(CObject::StringDelimiter(nullptr, "ROOT"), 0);
}

TEST(CObjectTest, KnowsAnObjectByItsSignature) {
  CObject* root = CRoot::Instance();
  EXPECT_EQ(CRoot::Instance(), root);
  EXPECT_TRUE(CObject::IsObject(root));
  EXPECT_FALSE(CObject::IsObject(nullptr));
  alignas(CObject) const unsigned char zeroes[sizeof(CObject)] = {};
  EXPECT_FALSE(CObject::IsObject(zeroes));
  delete root;
  EXPECT_EQ(CObject::GetByName("ROOT"), nullptr);
}

}  // namespace
