#include "camfirm/filters/IC/ScriptLine.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

template <typename Number>
std::vector<Number> Parse(const char* line, std::uint32_t count, std::uint32_t kind) {
  std::vector<Number> fields(count);
  fields.resize(ParseScriptCmd(line, fields.data(), count, kind));
  return fields;
}

TEST(ScriptLineTest, ReadsTheFieldsOfOneLine) {
  using Integers = std::vector<std::uint32_t>;
  EXPECT_EQ(Parse<std::uint32_t>("   # 1 2", 2, kScriptIntegers), Integers{});
  EXPECT_EQ(Parse<std::uint32_t>("1 2  3", 2, kScriptIntegers), (Integers{1, 2}));
  EXPECT_EQ(Parse<std::uint32_t>("\t0x10  3 \n4", 5, kScriptIntegers), (Integers{16, 3}));
  EXPECT_EQ(Parse<float>("-1.25 +3", 4, kScriptFloats), (std::vector{-1.25f, 3.0f}));
}

}  // namespace
