/*
 * Checks that the pool hands out indices from 0 up, reuses returned ones first in, first out, and
 * refuses those it can't take back.
 */
#include "camfirm/ffw64_rtxc/ffw/CIndexPool.h"

#include <gtest/gtest.h>

#include <cstdio>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "tests/camfirm/Printed.h"

namespace {

TEST(CIndexPoolTest, ReusesTheIndexReturnedFirst) {
  CIndexPool pool(4);
  for (int index : {0, 1, 2, 3, -1}) EXPECT_EQ(pool.Get(), index);
  for (int index : {2, 0}) EXPECT_EQ(pool.Return(index), 0);
  for (int index : {2, 0, -1}) EXPECT_EQ(pool.Get(), index);
  pool.Reset();
  EXPECT_EQ(pool.Return(1), ~0) << "none is out";
  for (int index : {0, 1, 2, 3, -1}) EXPECT_EQ(pool.Get(), index);
}

TEST(CIndexPoolTest, RefusesForeignIndices) {
  CLogger logger(Printed::vprint, std::vsnprintf);
  CIndexPool pool(4);
  // With one index out, the refusals below come from the range and not from an empty list of
  // loans.
  pool.Get();
  EXPECT_EQ(pool.Return(4), ~0);
  EXPECT_NE(Printed::take().find("index exceed the entries range : 4 4\n"), std::string::npos);
  EXPECT_EQ(pool.Return(~0ul), ~0);
  EXPECT_NE(Printed::take().find("ERR: ffw64_rtxc/ffw/CIndexPool, "), std::string::npos);
  pool.DbgLevelSet(0);
  // Level 0 silences the message, but the index is still refused.
  EXPECT_EQ(pool.Return(4), ~0);
  EXPECT_EQ(Printed::take(), "");
}

}  // namespace
