#include "standins/hostrt/Value.h"

#include <gtest/gtest.h>

#include <cmath>

namespace hostrt {
namespace {

TEST(Value, KindOfANumberFollowsItsType) {
  EXPECT_EQ(Value(true).kind(), Kind::boolean);
  EXPECT_EQ(Value(std::uint8_t{1}).kind(), Kind::u8);
  EXPECT_EQ(Value(std::uint16_t{1}).kind(), Kind::u16);
  EXPECT_EQ(Value(1u).kind(), Kind::u32);
  EXPECT_EQ(Value(1).kind(), Kind::i32);
  EXPECT_EQ(Value(1ull).kind(), Kind::u64);
  EXPECT_EQ(Value(1ll).kind(), Kind::i64);
  EXPECT_EQ(Value(1.0f).kind(), Kind::f32);
  EXPECT_EQ(Value(1.0).kind(), Kind::f64);
}

TEST(Value, ComparesAcrossKinds) {
  const Value same[][2] = {{1, true},
                           {1.0, 1u},
                           {-1, -1ll},
                           {Value::dict({{"a", 1}, {"b", 2}}), Value::dict({{"b", 2u}, {"a", 1.0}})},
                           {Value::array({"x", {}}), Value::array({"x", {}})}};
  for (const auto& [a, b] : same) EXPECT_EQ(a, b) << a.text();

  const Value different[][2] = {{-1, ~0ull},
                                {"1", 1},
                                {{}, false},
                                {Value::array({1}), Value::array({1, 2})},
                                {Value::dict({{"a", 1}}), Value::dict({{"b", 1}})}};
  for (const auto& [a, b] : different) EXPECT_FALSE(a == b) << a.text();
}

TEST(Value, TrueIsAnyNumberEqualToOne) {
  for (const Value& value : {Value(true), Value(1u), Value(1.0)}) EXPECT_TRUE(value.isTrue()) << value.text();
  for (const Value& value : {Value(), Value(false), Value(2), Value("1")}) EXPECT_FALSE(value.isTrue()) << value.text();
}

TEST(Value, ConvertsNumbersWithoutSurprise) {
  EXPECT_EQ(Value(-1).asUInt(), ~0ull);
  EXPECT_EQ(Value(-2.9).asInt(), -2);
  EXPECT_EQ(Value(-1.0).asUInt(), 0u);
  EXPECT_EQ(Value(1e30).asInt(), INT64_MAX);
  EXPECT_EQ(Value(std::nan("")).asInt(), 0);
  EXPECT_EQ(Value("7").asInt(), 0);
}

TEST(Value, AbsentMembersAreNone) {
  const Value dict = Value::dict({{"a", Value::array({1, "two"})}});
  EXPECT_EQ(dict.get("a").at(1), "two");
  EXPECT_TRUE(dict.get("a").at(2).isNone());
  EXPECT_TRUE(dict.get("b").get("c").at(0).isNone());
}

TEST(Value, ShowsItselfAsText) {
  using std::chrono::milliseconds;
  const std::pair<Value, const char*> cases[] = {
      {{}, "(null)"},
      {true, "1"},
      {~0ull, "18446744073709551615"},
      {25.5f, "25.5"},
      {0.1f, "0.1"},
      {Value::array({1, "x"}), "(1, x)"},
      {Value::array({"", "x"}), "(, x)"},
      {Value::dict({{"a", 1}, {"b", Value::array({})}}), "{a = 1, b = ()}"},
      {Value::date(Value::Date(milliseconds(951782400250))), "2000-02-29T00:00:00.250Z"},
      {Value::date(Value::Date(milliseconds(-1))), "1969-12-31T23:59:59.999Z"}};
  for (const auto& [value, text] : cases) EXPECT_EQ(value.text(), text);
}

TEST(Value, RecognisesUtf8) {
  for (const char* text : {"", "plain", "\xC3\xA9", "\xE2\x82\xAC", "\xF0\x9F\x93\xB7", "\xF4\x8F\xBF\xBF"}) {
    EXPECT_TRUE(isUtf8(text)) << text;
  }
  const char* const wrong[] = {
      "\x80", "\xC3", "\xC3(", "\xC0\xAF", "\xE0\x80\xAF", "\xED\xA0\x80", "\xE2\x82", "\xF4\x90\x80\x80", "\xFF"};
  for (const char* text : wrong) EXPECT_FALSE(isUtf8(text)) << text;
}

}  // namespace
}  // namespace hostrt
