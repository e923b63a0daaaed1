/*
 * Checks the exact bytes of entries, and that one without enough room writes nothing.
 */
#include "sensfirm/Vnx/util/TypedRecordWriter.h"

#include <gtest/gtest.h>

#include <string_view>

namespace {

TEST(TypedRecordWriterTest, WritesWholeEntriesOnly) {
  char buffer[9] = "########";
  TypedRecordWriter writer(buffer, 8);
  // The integer needs the five bytes left, but one is kept for the end, so it is dropped.
  writer.addString("a").addInteger(7).addEnd();
  EXPECT_EQ(std::string_view(buffer, 8), std::string_view("\2a\0\3####", 8));
  EXPECT_EQ(writer.length(), 4u);

  TypedRecordWriter roomy(buffer, 9);
  roomy.addString("a").addInteger(0x01020304);
  EXPECT_EQ(std::string_view(buffer, 8), std::string_view("\2a\0\0\4\3\2\1", 8));
}

}  // namespace
