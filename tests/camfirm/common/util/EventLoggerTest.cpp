/*
 * Checks a logger that keeps the times of numbered events for its latest pages and prints them as
 * a report. The tests record pages with known delays, take the captured log text, and round its
 * times to milliseconds before they compare it. Recording needs a started logger, and a reset
 * drops what was recorded.
 */
#include "camfirm/common/util/EventLogger.h"

#include <algorithm>
#include <string>

#include "tests/camfirm/IspTimeTest.h"

namespace {

class EventLoggerTest : public IspTimeTest {
 protected:
  static constexpr std::uint32_t kPages = 3;

  // A page with events 0 and 1, so many milliseconds apart.
  void record(std::uint32_t page, std::uint32_t milliseconds) {
    logger.Record(page, 0, "in", 0);
    KS_delay(0, milliseconds);
    logger.Record(page, 1, "out", 0);
    // Fills the page up to 20 ms, so that pages start 20 ms apart. The delay is unsigned, so
    // milliseconds must not exceed 20.
    KS_delay(0, 20 - milliseconds);
  }

  // Log text with lengths of time in whole milliseconds, and without points in time.
  std::string takeRounded() {
    const std::string text = log.take();
    std::string rounded;
    for (std::size_t at = 0; at < text.size();) {
      // The end of the run of digits at this place; with no digit here it equals at, and the
      // character is copied as it is.
      const std::size_t end = std::min(text.find_first_not_of("0123456789", at), text.size());
      if (end == at) {
        // A number without the unit " us", such as a page or a count, is kept unchanged.
        rounded += text[at++];
      } else if (text.compare(end, 3, " us") != 0) {
        rounded += text.substr(at, end - at);
        at = end;
      } else {
        // A time behind '@' is a point in time and differs from run to run, so it becomes T.
        // Others are rounded to the nearest millisecond: 3987 us gives 4ms.
        rounded += text[at - 1] == '@' ? "T" : std::to_string((std::stoi(text.substr(at)) + 500) / 1000) + "ms";
        at = end + 3;
      }
    }
    return rounded;
  }

  CObject parent{"Flow", nullptr};
  EventLogger logger{"FlowEvents", &parent, kPages, 4};
};

TEST_F(EventLoggerTest, StartsAndStopsOnce) {
  logger.Stop();
  logger.Start();
  logger.Start();
  logger.Report();
  logger.Stop();
  logger.Report();
  EXPECT_EQ(log.take(),
            "FlowEvents is not started yet\nFlowEvents started\nFlowEvents is already started\n"
            "No event is recorded yet!\n\nFlowEvents stopped\nNo event is recorded yet!\n\n");
}

TEST_F(EventLoggerTest, ReportsTheLatestPages) {
  logger.Start();
  log.take();
  record(0x10, 4);
  logger.Report();
  EXPECT_EQ(takeRounded(), "pageId=0x10 in @T, inFrmDelta=0ms\n\t out @T delta=4ms, diff=4ms\n");

  // With room for three pages, these push out page 0x10, though it still counts among the 4
  // received.
  record(0x11, 6);
  record(0x12, 8);
  record(0x13, 2);
  // The logger was made for four events, 0 to 3, so event 4 leaves no trace in the report.
  logger.Record(0x13, 4, "no such event", 0);
  logger.Report();
  // Page 0x11 ends at 6 ms and page 0x12 at 20 + 8 = 28 ms, hence an outFrmDelta of 22 ms. The
  // newest page has no procTime and stays out of the statistics: the average is (6 + 8) / 2 = 7
  // ms.
  EXPECT_EQ(takeRounded(),
            "\n::ReportStart FlowEvents (Flow):\n"
            "pageId=0x11 in @T procTime=6ms, inFrmDelta=0ms, outFrmDelta=0ms\n\t out @T delta=6ms, diff=6ms\n"
            "pageId=0x12 in @T procTime=8ms, inFrmDelta=20ms, outFrmDelta=22ms\n\t out @T delta=8ms, diff=8ms\n"
            "pageId=0x13 in @T, inFrmDelta=20ms\n\t out @T delta=2ms, diff=2ms\n"
            "::ReportEnd Processing Time Stat: 4 Recvd, AveProcTime=7ms, AveOutFrmDelta=22ms, WorstProcTime=8ms\n\n");

  logger.Reset();
  logger.Report();
  EXPECT_EQ(log.take(), "No event is recorded yet!\n\n");
}

TEST_F(EventLoggerTest, ReportsEveryLoggerThatHasRecorded) {
  EventLogger idle("Idle", nullptr, kPages, 4);
  // The list holds an idle logger and a null entry; both are passed over without a line in the
  // log.
  EventLogger* list[] = {&idle, nullptr, &logger};
  EventLogger::mEventLoggerList = list;
  EventLogger::mEventLoggerCnt = 3;
  logger.Start();
  record(1, 1);
  log.take();
  EventLogger::ReportAll();
  EXPECT_EQ(log.take().find("pageId=0x1 "), 0u);
  EXPECT_FALSE(EventLogger::mbAllPaused);
  // The static list points at local variables and must be cleared before they go out of scope.
  EventLogger::mEventLoggerList = nullptr;
  EventLogger::mEventLoggerCnt = 0;
}

}  // namespace
