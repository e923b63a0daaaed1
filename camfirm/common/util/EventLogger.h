#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// Records timed events in pages, one for each frame or other unit of work, and reports them as text. The oldest page
// gives way to the newest.
class EventLogger : public CObject {
 public:
  // Event numbers are below `eventsPerPage`, and a page holds that many events.
  EventLogger(const char* name, CObject* parent, std::uint32_t pages, std::uint32_t eventsPerPage,
              bool startsPaused = false);
  ~EventLogger() override;

  void Start();
  void Stop();
  void Reset();

  // One task records. The first event of another page id completes the page before it. The name is kept when an event
  // first occurs.
  void Record(std::uint32_t pageId, std::uint32_t event, const char* name, std::uint32_t value);
  void Pause(bool paused) { recording_ = !paused; }

  // These two also print what they did.
  void ResumeByHost();
  void PauseByHost();
  void Report();
  static void ReportAll();
  static void ShowEventLoggerList();
  static void ShowEventLoggerInfo(std::uint32_t index);

  static EventLogger** mEventLoggerList;
  static int mEventLoggerCnt;
  static bool mbAllPaused;

 private:
  struct Event {
    std::uint32_t id;
    std::uint32_t time;  // low word of the time code
    std::uint32_t value;
  };
  static_assert(sizeof(Event) == 12);

  struct Page {
    Event* events;
    std::uint32_t id;
    std::uint32_t count;
    std::uint16_t flags;

    std::uint32_t first() const { return events[0].time; }
    std::uint32_t last() const { return events[count - 1].time; }
  };
  static_assert(sizeof(Page) == 24);

  using EventName = char[32];
  static constexpr std::uint32_t kEmptyPage = 0xFFFFFFFF;

  bool Allocate();
  void Free();
  void ClearPages();
  Page& BeginPage(std::uint32_t id);
  void PrintEvents(const Page& page) const;
  std::uint32_t PrintPageInfo(const Page& page, std::uint32_t previousFirst, std::uint32_t previousLast,
                              std::uint32_t* outDelta) const;
  void PrintPartialPageInfo(const Page& page, std::uint32_t previousFirst) const;

  Event* events_ = nullptr;
  Page* pages_ = nullptr;
  std::uint32_t currentPage_ = 0;
  std::uint32_t* counters_ = nullptr;  // by event
  std::uint32_t pagesReceived_ = 0;
  const std::uint32_t eventsPerPage_;
  const std::uint32_t pageCount_;
  std::uint32_t worstTime_ = 0;  // microseconds from a page's first event to its last
  EventName* names_ = nullptr;   // by event
  bool recording_ = false;
  const bool startsPaused_;
  bool started_ = false;
};
