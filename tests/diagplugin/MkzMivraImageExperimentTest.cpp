#include "diagplugin/MkzMivraImageExperiment.h"

#include "tests/diagplugin/DiagnosticsTest.h"

namespace {

using hostrt::Value;

class MkzMivraImageExperimentTest : public DiagnosticsTest {
 protected:
  const std::shared_ptr<MkzMivraImageExperiment> experiment = std::make_shared<MkzMivraImageExperiment>();
};

TEST_F(MkzMivraImageExperimentTest, NeedsARunLoop) {
  hostrt::RunLoop::setCurrent(nullptr);
  EXPECT_FALSE(run(*experiment, {{"images", 1}, {"timeout", 1}}));
  EXPECT_EQ(error.code, 1);
}

TEST_F(MkzMivraImageExperimentTest, CountsOnlyWholeImages) {
  world().modules[0]->firstInputs = {{0x76, 1, 2, 3}, {0x77, 1}, TvkQuarnHIDDeviceInterface::Report(792, 0x75)};
  const auto result = run(*experiment, {{"images", 2}, {"timeout", 1}});
  ASSERT_TRUE(result) << error.description();
  const Value images = result->auxiliaryData[0].second;
  ASSERT_EQ(images.size(), 2u);
  EXPECT_EQ(images.at(1).get("frameID"), 2);
  EXPECT_EQ(images.at(1).get("dScanI").at(47), 247);
  EXPECT_EQ(images.at(1).get("dScanQ").at(47), -247);
  EXPECT_EQ(images.at(1).get("tmonDataInC"), 31.5);
  EXPECT_EQ(images.at(1).get("timestampInMilliseconds"), 66);
}

TEST_F(MkzMivraImageExperimentTest, ASecondRunGetsItsOwnImages) {
  ASSERT_TRUE(run(*experiment, {{"images", 3}, {"timeout", 1}})) << error.description();
  const auto again = std::make_shared<MkzMivraImageExperiment>();
  const hostrt::Time start = hostrt::now();
  const auto result = run(*again, {{"images", 15}, {"timeout", 1}});
  ASSERT_TRUE(result) << error.description();
  const Value images = result->auxiliaryData[0].second;
  ASSERT_EQ(images.size(), 15u);
  EXPECT_EQ(images.at(0).get("frameID"), 4);
  EXPECT_GT(hostrt::now() - start, std::chrono::milliseconds(490));
}

TEST_F(MkzMivraImageExperimentTest, StopsWithoutAnyHIDManager) {
  describe("refuse hid create");
  EXPECT_DEATH(run(*experiment, {}), "No HID Manager available\\?!");
}

}  // namespace
