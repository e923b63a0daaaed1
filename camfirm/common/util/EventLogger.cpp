#include "camfirm/common/util/EventLogger.h"

#include <algorithm>
#include <cstring>

#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

namespace {

constexpr Ticks kPrintPause = 2;  // ms, so that the host can take the lines

std::uint32_t Microseconds(std::uint32_t from, std::uint32_t to) { return ClockToMicroSecondConvert(to - from); }

std::uint32_t Average(std::uint64_t sum, std::uint32_t count) { return count ? sum / count : 0; }

}  // namespace

constinit EventLogger** EventLogger::mEventLoggerList = nullptr;
constinit int EventLogger::mEventLoggerCnt = 0;
constinit bool EventLogger::mbAllPaused = false;

EventLogger::EventLogger(const char* name, CObject* parent, std::uint32_t pages, std::uint32_t eventsPerPage,
                         bool startsPaused)
    : CObject(name, parent), eventsPerPage_(eventsPerPage), pageCount_(pages), startsPaused_(startsPaused) {}

EventLogger::~EventLogger() { Free(); }

bool EventLogger::Allocate() {
  events_ = static_cast<Event*>(_ffwCalloc(std::size_t{pageCount_} * eventsPerPage_, sizeof(Event)));
  pages_ = static_cast<Page*>(_ffwCalloc(pageCount_, sizeof(Page)));
  counters_ = static_cast<std::uint32_t*>(_ffwCalloc(eventsPerPage_, sizeof(*counters_)));
  names_ = static_cast<EventName*>(_ffwCalloc(eventsPerPage_, sizeof(EventName)));
  return events_ && pages_ && counters_ && names_;
}

void EventLogger::Free() {
  for (void* memory : {static_cast<void*>(events_), static_cast<void*>(pages_), static_cast<void*>(counters_),
                       static_cast<void*>(names_)}) {
    _ffwFree(memory);
  }
  events_ = nullptr;
  pages_ = nullptr;
  counters_ = nullptr;
  names_ = nullptr;
}

void EventLogger::ClearPages() {
  for (std::uint32_t i = 0; i < pageCount_; ++i) pages_[i] = {events_ + i * eventsPerPage_, kEmptyPage, 0, 0};
  currentPage_ = 0;
  pagesReceived_ = 0;
  worstTime_ = 0;
  recording_ = !startsPaused_;
}

void EventLogger::Start() {
  if (started_) {
    CLogger::Print("%s is already started\n", Name());
    return;
  }
  if (!Allocate()) {
    Free();
    return;
  }
  ClearPages();
  started_ = true;
  CLogger::Print("%s started\n", Name());
}

void EventLogger::Stop() {
  if (!started_) {
    CLogger::Print("%s is not started yet\n", Name());
    return;
  }
  started_ = false;
  Free();
  CLogger::Print("%s stopped\n", Name());
}

void EventLogger::ResumeByHost() {
  const bool wasPaused = started_ && !recording_;
  if (wasPaused && startsPaused_) Reset();
  if (wasPaused) recording_ = true;
  CLogger::Print(wasPaused ? "%s Resumed\n" : "%s is already running yet\n", Name());
}

void EventLogger::PauseByHost() {
  CLogger::Print(started_ && recording_ ? "%s Paused\n" : "%s is not started yet\n", Name());
  recording_ = false;
}

void EventLogger::Reset() {
  if (!started_) return;
  ClearPages();
  std::memset(names_, 0, eventsPerPage_ * sizeof(EventName));
  std::memset(counters_, 0, eventsPerPage_ * sizeof(*counters_));
}

EventLogger::Page& EventLogger::BeginPage(std::uint32_t id) {
  if (pagesReceived_ > 0) {
    const Page& complete = pages_[currentPage_];
    worstTime_ = std::max(worstTime_, Microseconds(complete.first(), complete.last()));
    currentPage_ = (currentPage_ + 1) % pageCount_;
  }
  ++pagesReceived_;
  Page& page = pages_[currentPage_];
  page.id = id;
  page.count = 0;
  return page;
}

void EventLogger::Record(std::uint32_t pageId, std::uint32_t event, const char* name, std::uint32_t value) {
  if (!started_ || !recording_ || mbAllPaused || event >= eventsPerPage_) return;
  const bool samePage = pagesReceived_ > 0 && pages_[currentPage_].id == pageId;
  Page& page = samePage ? pages_[currentPage_] : BeginPage(pageId);
  if (page.count == eventsPerPage_) return;
  if (counters_[event]++ == 0) std::strncpy(names_[event], name, sizeof(EventName) - 1);
  page.events[page.count++] = {event, static_cast<std::uint32_t>(IspTimeCodeGet()), value};
}

void EventLogger::PrintEvents(const Page& page) const {
  for (std::uint32_t i = 1; i < page.count; ++i) {
    const Event& event = page.events[i];
    CLogger::Print("\t %s @%d us delta=%d us, diff=%d us\n", names_[event.id], ClockToMicroSecondConvert(event.time),
                   Microseconds(page.events[i - 1].time, event.time), Microseconds(page.first(), event.time));
  }
}

std::uint32_t EventLogger::PrintPageInfo(const Page& page, std::uint32_t previousFirst, std::uint32_t previousLast,
                                         std::uint32_t* outDelta) const {
  const std::uint32_t time = Microseconds(page.first(), page.last());
  *outDelta = Microseconds(previousLast, page.last());
  CLogger::Print("pageId=%#x %s @%d us procTime=%d us, inFrmDelta=%d us, outFrmDelta=%d us\n", page.id,
                 names_[page.events[0].id], ClockToMicroSecondConvert(page.first()), time,
                 Microseconds(previousFirst, page.first()), *outDelta);
  PrintEvents(page);
  KS_delay(0, kPrintPause);
  return time;
}

void EventLogger::PrintPartialPageInfo(const Page& page, std::uint32_t previousFirst) const {
  CLogger::Print("pageId=%#x %s @%d us, inFrmDelta=%d us\n", page.id, names_[page.events[0].id],
                 ClockToMicroSecondConvert(page.first()), Microseconds(previousFirst, page.first()));
  PrintEvents(page);
}

void EventLogger::Report() {
  if (!started_ || pagesReceived_ == 0) {
    CLogger::Print("No event is recorded yet!\n\n");
    return;
  }
  const Page& current = pages_[currentPage_];
  if (pagesReceived_ == 1) {
    PrintPartialPageInfo(current, current.first());
    return;
  }
  CLogger::Print("\n");
  CLogger::Print("::ReportStart %s (%s):\n", Name(), Parent() ? Parent()->Name() : "");

  const std::uint32_t complete = std::min(pagesReceived_, pageCount_) - 1;
  const std::uint32_t oldest = (currentPage_ + pageCount_ - complete) % pageCount_;
  const Page* previous = &pages_[oldest];
  std::uint64_t times = 0;
  std::uint64_t outDeltas = 0;
  for (std::uint32_t i = 0; i < complete; ++i) {
    const Page& page = pages_[(oldest + i) % pageCount_];
    std::uint32_t outDelta = 0;
    times += PrintPageInfo(page, previous->first(), previous->last(), &outDelta);
    outDeltas += outDelta;
    previous = &page;
  }
  PrintPartialPageInfo(current, previous->first());
  CLogger::Print(
      "::ReportEnd Processing Time Stat: %d Recvd, AveProcTime=%d us, AveOutFrmDelta=%d us, WorstProcTime=%d us\n\n",
      pagesReceived_, Average(times, complete), Average(outDeltas, complete - 1), worstTime_);
}

void EventLogger::ReportAll() {
  mbAllPaused = true;
  for (int i = 0; i < mEventLoggerCnt; ++i) {
    EventLogger* logger = mEventLoggerList[i];
    if (!logger || logger->pagesReceived_ == 0) continue;
    KS_delay(0, kPrintPause);
    logger->Report();
  }
  mbAllPaused = false;
}

void EventLogger::ShowEventLoggerList() { CLogger::Print("EventLogger is not enabled!\n"); }

void EventLogger::ShowEventLoggerInfo(std::uint32_t) { CLogger::Print("EventLogger is not enabled!\n"); }
