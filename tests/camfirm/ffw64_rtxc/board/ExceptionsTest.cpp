/*
 * Checks the names of exception types and frame words, and that the common handler calls the
 * registered function once and then keeps the core stopped.
 */
#include "camfirm/ffw64_rtxc/board/Exceptions.h"

#include <gtest/gtest.h>

#include "standins/machine/NativeProcessor.h"

namespace {

TEST(ExceptionsTest, NamesTypesAndTheWordsOfAFrame) {
  for (const auto& [type, name] : {std::pair{0, "Synchronous"}, {1, "IRQ"}, {2, "FIQ"}, {3, "SError"}})
    EXPECT_STREQ(ARM_GetExceptionString(type), name);
  for (int type : {-1, 4, 1000}) EXPECT_STREQ(ARM_GetExceptionString(type), "--INVALID--");

  for (const auto& [word, name] : {std::pair{ExceptionFrame::Link, "LINK"},
                                   {ExceptionFrame::Lr, "LR"},
                                   {ExceptionFrame::Spsr, "SPSR"},
                                   {ExceptionFrame::X0, "X0"}})
    EXPECT_STREQ(ARM_GetContextString(word), name);
  EXPECT_STREQ(ARM_GetContextString(ExceptionFrame::Words - 1), "X29");
  for (std::uint64_t word : {38, 39, 1000}) EXPECT_EQ(ARM_GetContextString(word), nullptr);
}

// The lambdas below capture nothing, so what they share with the test lives here.
std::uint64_t frame[ExceptionFrame::Words];
int reported;

TEST(ExceptionsTest, AnExceptionIsReportedOnceAndStopsTheCore) {
  reported = 0;
  BSP_exception_register([](int type, std::uint64_t* where) {
    EXPECT_EQ(type, SystemErrorException);
    EXPECT_EQ(where, frame);
    return ++reported;
  });
  machine::Machine machine;
  machine::NativeProcessor processor([] { CommonCExceptionHandler(SystemErrorException, frame); });
  machine.attach(processor);
  // A pending interrupt must not wake the stopped core into a second report.
  machine.setInterruptLine(true);
  // A false result means that the condition was not met within the thousand microseconds.
  EXPECT_FALSE(machine.run(machine::Clock::kTicksPerMicrosecond * 1000, [] { return reported > 1; }));
  EXPECT_EQ(reported, 1);
  EXPECT_NE(BSP_exception_register(nullptr), nullptr);
}

}  // namespace
