#include "camfirm/common/util/CMemoryDump.h"

#include <gtest/gtest.h>

#include <cstdarg>
#include <cstdio>
#include <string>

#include "tests/camfirm/NativeHeap.h"
#include "tests/camfirm/common/util/SharedMemory.h"

namespace {

std::string printed;

int print(const char* format, ...) {
  char line[256];
  va_list arguments;
  va_start(arguments, format);
  const int length = std::vsnprintf(line, sizeof(line), format, arguments);
  va_end(arguments);
  printed += line;
  return length;
}

TEST(CMemoryDumpTest, ShowsItsWordsWhileItLives) {
  {
    CMemoryDump dump("MemDump", nullptr, 20);
    ASSERT_EQ(CMemoryDump::instance, &dump);
    ASSERT_EQ(dump.Size(), 64u);
    dump.Words()[5] = 0x1234;
    static_cast<CObject&>(dump).Info(print);
    EXPECT_EQ(printed,
              "  00000000 : 00000000 00000000 00000000 00000000\n"
              "  00000010 : 00000000 00001234 00000000 00000000\n"
              "  00000020 : 00000000 00000000 00000000 00000000\n"
              "  00000030 : 00000000 00000000 00000000 00000000\n");
    EXPECT_EQ(SharedMemory::blocks[dump.Words()].tag, 0x4D454D44u);
  }
  EXPECT_EQ(CMemoryDump::instance, nullptr);
  EXPECT_TRUE(SharedMemory::blocks.empty());
}

TEST(CMemoryDumpTest, HasNoInstanceWithoutMemory) {
  SharedMemory::refuses = true;
  const CMemoryDump dump("MemDump", nullptr, 1024);
  SharedMemory::refuses = false;
  EXPECT_EQ(CMemoryDump::instance, nullptr);
  EXPECT_EQ(dump.Info(), 0);
}

}  // namespace
