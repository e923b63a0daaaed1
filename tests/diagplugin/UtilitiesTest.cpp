#include "diagplugin/Utilities.h"

#include <gtest/gtest.h>

#include "diagplugin/Extensions.h"
#include "diagplugin/MkzCameraSyncExperiment.h"
#include "standins/hostrt/Module.h"
#include "standins/hostrt/mokrusel/MkzLab.h"

namespace {

using hostrt::Error;
using hostrt::Value;

TEST(Utilities, NamesCameras) {
  EXPECT_EQ(MkzCameraNameForPortType("FrontFacingInfraredCamera"), "FrontInfrared");
  EXPECT_TRUE(MkzCameraNameForPortType("SideFacingCamera").isNone());
}

TEST(Utilities, ZeroLimitAdmitsNothingElse) {
  const MkzMeasurements measurements = {{"none", {0, MkzDimensionlessUnit::errors}},
                                        {"some", {1, MkzDimensionlessUnit::errors}},
                                        {"negative", {-1, MkzDimensionlessUnit::errors}}};
  const auto passes = [&](const char* key) {
    return MkzZeroLimitedResult(measurements, key, "result", MkzDimensionlessUnit::errors, nullptr)->passed();
  };
  EXPECT_TRUE(passes("none"));
  EXPECT_FALSE(passes("some"));
  EXPECT_FALSE(passes("negative"));
}

TEST(Extensions, ErrorsNestAsDictionaries) {
  const auto lowest = std::make_shared<const Error>(Error{"bus", 1, "no answer", nullptr});
  const auto middle = std::make_shared<const Error>(Error{"device", 2, "not open", lowest});
  const Value dictionary = dictionaryRepresentation({"capture", -3, "no frames", middle});
  EXPECT_EQ(dictionary.get("message"), "no frames");
  EXPECT_EQ(dictionary.get("underlying-error").get("underlying-error"),
            Value::dict({{"message", "no answer"}, {"code", 1}, {"domain", "bus"}}));
}

TEST(Extensions, AlphaNumericsOfAnyScript) {
  for (const char* text : {"", "Abc019", "\xC3\xA9t\xC3\xA9", "\xE6\x97\xA5\xE6\x9C\xAC", "\xD9\xA3"}) {
    EXPECT_TRUE(isAlphaNumeric(text)) << text;
  }
  for (const char* text : {"a b", "a-b", "a_b", "a\xE2\x82\xAC", "\xC3", "\n"})
    EXPECT_FALSE(isAlphaNumeric(text)) << text;
}

TEST(Registration, MakesFreshObjectsThatShareTheirPorts) {
  Error error;
  ASSERT_TRUE(hostrt::loadModule(PLUGIN_FILE, &error)) << error.text;
  const auto* block = MkzLab::defaultLab().find<MkzLab::ExperimentBlock>("CameraSyncExperiment.Back");
  ASSERT_TRUE(block);
  const auto first = std::static_pointer_cast<MkzCameraSyncExperiment>((*block)());
  const auto second = std::static_pointer_cast<MkzCameraSyncExperiment>((*block)());
  EXPECT_NE(first, second);
  EXPECT_EQ(&first->ports.items(), &second->ports.items());
}

}  // namespace
