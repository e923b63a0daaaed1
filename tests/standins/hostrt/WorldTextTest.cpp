#include "standins/hostrt/WorldText.h"

#include <gtest/gtest.h>

namespace hostrt {
namespace {

TEST(WorldText, RefusesWhatMakesNoSense) {
  const char* const lines[] = {"refuse",
                               "refuze device streams",
                               "absent SideCamera",
                               "group",
                               "group SideCamera",
                               "status BackFacingCamera",
                               "status BackFacingCamera Offset",
                               "errors SideCamera none",
                               "frame BackFacingCamera x none",
                               "count 1 Number Nothing",
                               "count x Number Vstl NTC",
                               "rise -1 Number Vstl NTC",
                               "modules 99999",
                               "input",
                               "input 7",
                               "display dim"};
  for (const char* line : lines) {
    World world;
    Error error;
    EXPECT_FALSE(describeWorld(world, std::string("# first\n\ndisplay off\r\n") + line, &error)) << line;
    EXPECT_EQ(error.text, std::string("can't make sense of \"") + line + "\"");
    EXPECT_FALSE(world.displayIsOn) << line;
  }
}

}  // namespace
}  // namespace hostrt
