#include "standins/hostrt/Format.h"

#include <gtest/gtest.h>

#include "standins/hostrt/Error.h"
#include "standins/hostrt/Json.h"
#include "standins/hostrt/Log.h"

namespace hostrt {
namespace {

TEST(Format, FillsTexts) {
  EXPECT_EQ(format("%@ of %@ at 100%%", {3, "port"}), "3 of port at 100%");
  EXPECT_EQ(format("%d %i %u %lu", {-1, 0xFFFFFFFFu, -1, ~0ull}), "-1 -1 4294967295 18446744073709551615");
  EXPECT_EQ(format("[%5d|%-5u|%05d|%04x]", {7, 7, 7, 255}), "[    7|7    |00007|00ff]");
  EXPECT_EQ(format("%lf %.1f", {0.5, 2}), "0.500000 2.0");
  EXPECT_EQ(format("[%4@|%-4@]", {"ab", "cd"}), "[  ab|cd  ]");
  EXPECT_EQ(format("%@ %@", {"100%d"}), "100%d (null)");
}

TEST(Error, DescribesWhatLiesUnderneath) {
  const Error lower = {"device", -5, "no answer", nullptr};
  const Error upper = {"capture", 200, "Failed to start", std::make_shared<const Error>(lower)};
  EXPECT_EQ(upper.description(), "Failed to start (capture 200): no answer (device -5)");
}

TEST(Log, KeepsLinesInOrder) {
  Log::clear();
  const Log log("tests", "first");
  log.error("Failed to open %@!", {"port"});
  log.debug("100%%");
  const auto lines = Log::lines();
  ASSERT_EQ(lines.size(), 2u);
  EXPECT_EQ(lines[0].level, LogLevel::error);
  EXPECT_EQ(lines[0].text, "Failed to open port!");
  EXPECT_EQ(lines[1].text, "100%");
}

TEST(Json, WritesEveryKind) {
  const Value value = Value::dict({{"text", "a\"b\\\n\xC3\xA9"},
                                   {"numbers", Value::array({~0ull, -1, 0.1f, true, 1.0 / 0.0})},
                                   {"inner", Value::dict({{"none", {}}, {"empty", Value::dict({})}})}});
  EXPECT_EQ(toJson(value), R"({
  "text": "a\"b\\\u000a)"
                           "\xC3\xA9"
                           R"(",
  "numbers": [18446744073709551615, -1, 0.1, true, null],
  "inner": {
    "none": null,
    "empty": {}
  }
})");
  EXPECT_EQ(toJson(Value::array({std::uint8_t{7}, 0.5}), JsonNumbers::withKinds), R"([{"u8": 7}, {"f64": 0.5}])");
}

}  // namespace
}  // namespace hostrt
