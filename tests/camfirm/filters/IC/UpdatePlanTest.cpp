#include "camfirm/filters/IC/UpdatePlan.h"

#include <gtest/gtest.h>

#include "tests/camfirm/FrameworkTest.h"
#include "tests/camfirm/LogCapture.h"

namespace ic {
namespace {

using UpdatePlanTest = FrameworkTest;

// Lists the entries: E for an exposure, G for a gain, M for a description, and r for the read-out sync.
std::string Entries(const CImageCaptureMultiQ& queue) {
  std::string text;
  sUpdateEntry entry;
  for (std::uint32_t i = 0; queue.UpdatePeek(entry, i); ++i) {
    text += entry.Get<sExposureUnit>() ? "E" : "";
    text += entry.Get<sAnalogGainUnit>() ? "G" : "";
    text += entry.Get<sFrameMetaUnit>() ? "M" : "";
    text += entry.AtReadoutSync() ? "r|" : "|";
  }
  return text;
}

bool Plan(CImageCaptureMultiQ& queue, const UpdateLatencies& latency, bool readoutSlot = false) {
  UpdatePlan plan(queue, latency, readoutSlot);
  if (!plan) return false;
  plan.PlaceSynced(latency.exposure, sExposureUnit{});
  plan.PlaceSynced(latency.gain, sAnalogGainUnit{});
  plan.Place(0, sFrameMetaUnit{});
  return true;
}

TEST_F(UpdatePlanTest, EachSettingLiesItsLatencyBeforeItsFrame) {
  const struct {
    UpdateLatencies latency;
    bool readoutSlot;
    int results;
    const char* entries;
  } cases[] = {
      {{1, 0, 1, 0}, false, 1, "E|GM|"},     {{1, 0, 1, 0}, false, 3, "E|EGM|EGM|GM|"},
      {{1, 0, 1, 0}, true, 1, "r|E|GM|"},    {{2, 1, 2, 0}, false, 2, "E|EG|GM|M|"},
      {{3, 1, 3, 1}, false, 1, "Er||Gr|M|"}, {{3, 1, 3, 1}, false, 2, "Er||EGr|M|Gr|M|"},
  };
  for (const auto& c : cases) {
    CImageCaptureAEMultiQ queue(8);
    for (int i = 0; i < c.results; ++i) Plan(queue, c.latency, c.readoutSlot);
    EXPECT_EQ(Entries(queue), c.entries);
  }
}

TEST_F(UpdatePlanTest, AFullQueueRefusesAWholeResultAndAFlushFreesIt) {
  CImageCaptureAEMultiQ queue(3);
  EXPECT_TRUE(Plan(queue, {1, 0, 1, 0}));
  EXPECT_FALSE(Plan(queue, {3, 1, 3, 1}));
  EXPECT_EQ(Entries(queue), "E|GM|");
  queue.UpdateFlush();
  EXPECT_EQ(queue.UpdateFreeEntries(), 3u);
}

TEST_F(UpdatePlanTest, AnInsertionReplacesAQueuedSettingAndSaysSo) {
  LogCapture log;
  CImageCaptureAEMultiQ queue(3);
  Plan(queue, {1, 0, 1, 0});
  const sUpdateUnit unit(sExposureUnit{.exposure = 7});
  EXPECT_FALSE(queue.UpdateUnitInsert(unit, 2, true));
  EXPECT_FALSE(queue.UpdateUnitInsert(unit, -1, true));
  EXPECT_TRUE(queue.UpdateUnitInsert(unit, 0, true));

  sUpdateEntry entry;
  queue.UpdatePeek(entry);
  EXPECT_EQ(entry.Get<sExposureUnit>()->exposure, 7u);
  EXPECT_EQ(Entries(queue), "Er|GM|");
  EXPECT_NE(LogCapture::take().find("UpdateUnitInsert:211:ERROR: Overwrite settings in Q type 1"), std::string::npos);
}

}  // namespace
}  // namespace ic
