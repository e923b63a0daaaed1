#include "sensfirm/XWQ/XWQTouchService.h"

#include <algorithm>
#include <climits>
#include <cstring>

#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "sensfirm/Vnx/service/Vnx_wake_hint.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

VnxService* Services::touch() {
  static XWQTouchService service;
  return &service;
}

namespace {

enum Property : std::uint32_t { kSecondGesture = 208, kState = 209, kPress = 211, kOption = 212 };
enum Report : std::uint8_t {
  kTapReport = 0x90,
  kSecondReport = 0x91,
  kThirdReport = 0x92,
  kPressReport = 0x93,
  kMotionReport = 0xd0
};
constexpr std::uint32_t kReportFlags = 0x18'0000 | VNX_FLAG_WAKE;

// The reports 0x90, 0x92, 0x93 and 0xd0.
constexpr std::uint8_t kDescriptor[] = {
    0x05, 0x0D, 0x09, 0x01, 0xA1, 0x01, 0x05, 0x0D, 0x09, 0x35, 0xA1, 0x00, 0x85, 0x90, 0x05, 0x0D, 0x09, 0x35,
    0x15, 0x00, 0x25, 0x01, 0x95, 0x01, 0x75, 0x08, 0x81, 0x06, 0x05, 0x01, 0x09, 0x30, 0x17, 0x00, 0x00, 0x00,
    0x00, 0x27, 0x00, 0x80, 0x00, 0x00, 0x95, 0x01, 0x75, 0x10, 0x81, 0x02, 0x05, 0x01, 0x09, 0x31, 0x17, 0x00,
    0x00, 0x00, 0x00, 0x27, 0x00, 0x80, 0x00, 0x00, 0x95, 0x01, 0x75, 0x10, 0x81, 0x02, 0xC0, 0x05, 0x0D, 0x09,
    0x02, 0xA1, 0x00, 0x85, 0x92, 0x05, 0x0D, 0x09, 0x02, 0x15, 0x00, 0x25, 0x01, 0x95, 0x01, 0x75, 0x08, 0x81,
    0x06, 0x05, 0x01, 0x09, 0x30, 0x17, 0x00, 0x00, 0x00, 0x00, 0x27, 0x00, 0x80, 0x00, 0x00, 0x95, 0x01, 0x75,
    0x10, 0x81, 0x02, 0x05, 0x01, 0x09, 0x31, 0x17, 0x00, 0x00, 0x00, 0x00, 0x27, 0x00, 0x80, 0x00, 0x00, 0x95,
    0x01, 0x75, 0x10, 0x81, 0x02, 0xC0, 0x06, 0x60, 0xFF, 0x09, 0x03, 0xA1, 0x00, 0x85, 0x93, 0x06, 0x60, 0xFF,
    0x09, 0x03, 0x15, 0x00, 0x25, 0x01, 0x95, 0x01, 0x75, 0x08, 0x81, 0x06, 0xC0, 0x05, 0x20, 0x09, 0x01, 0xA1,
    0x00, 0x85, 0xD0, 0x95, 0x01, 0x75, 0x08, 0x82, 0x22, 0x01, 0xC0, 0xC0,
};
static_assert(sizeof kDescriptor == 174);

constexpr std::int32_t kSide = 0x8000;  // of the touch surface
constexpr std::int32_t flip(std::int16_t y) { return kSide - y; }

// Where taps are counted. The first region that has the point counts.
struct Region {
  std::int32_t top, bottom, left, right;
  bool has(std::int32_t x, std::int32_t y) const { return y >= top && y < bottom && x >= left && x < right; }
};
constexpr std::int32_t kMin = INT_MIN;
constexpr std::int32_t kMax = INT_MAX;
constexpr std::int32_t kUpper = 4369, kLower = 28399, kLowest = 30583;                    // 2/15, 13/15, 14/15
constexpr std::int32_t kLeft = 4681, kMidLeft = 9362, kMidRight = 23406, kRight = 28087;  // sevenths
constexpr Region kRegions[] = {
    {kMin, kUpper, kMin, kMidLeft},         {kMin, kUpper, kMidLeft, kMidRight},  {kMin, kUpper, kMidRight, kMax},
    {kUpper, kLower, kMin, kLeft},          {kUpper, kLower, kLeft, kMidLeft},    {kUpper, kLower, kMidLeft, kMidRight},
    {kUpper, kLower, kMidRight, kRight},    {kUpper, kLower, kRight, kMax},       {kLower, kMax, kMin, kMidLeft},
    {kLower, kLowest, kMidLeft, kMidRight}, {kLowest, kMax, kMidLeft, kMidRight}, {kLower, kMax, kMidRight, kMax},
};

}  // namespace

VnxStatus XWQTouchService::init(RunLoop* runLoop) {
  if (const VnxStatus status = VnxService::init(runLoop)) return status;
  if (!sent_.publish() || !received_.publish()) return VNX_ST_ERROR;
  if (!transport_.init(runLoop, this)) return VNX_ST_ERROR;
  const auto sendProximity = [](void* self, std::uint8_t state) {
    static_cast<XWQTouchService*>(self)->sendProximity(state);
  };
  const auto sendMotion = [](void* self, std::uint8_t state) {
    static_cast<XWQTouchService*>(self)->sendMotion(state);
  };
  proximity_.init(runLoop, sendProximity, this);
  motion_.init(runLoop, sendMotion, this);
  return VNX_ST_OK;
}

void XWQTouchService::ready(RunLoop*) {
  for (XWQTouchDataSource* source : sources_) source->attach();
}

void XWQTouchService::sendProximity(std::uint8_t state) {
  sent_.count(0);
  transport_.sendProximity(state);
}

void XWQTouchService::sendMotion(std::uint8_t state) {
  const std::uint8_t report[] = {kMotionReport, state};
  post(0, report, sizeof report);
  sent_.count(1);
  transport_.sendMotion(state);
}

template <typename Ask>
VnxStatus XWQTouchService::offer(Ask ask) const {
  VnxStatus status = VNX_ST_UNSUPPORTED;
  for (XWQTouchDataSource* source : sources_)
    if (status == VNX_ST_UNSUPPORTED) status = ask(source);
  return status;
}

VnxStatus XWQTouchService::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) {
  struct {
    std::uint64_t kind;
    std::uint64_t state;
  } wanted;
  std::uint8_t flag;
  const bool isFlag = length == sizeof flag && Vnx_read(data, length, &flag);
  switch (key) {
    case kSecondGesture:
      if (isFlag) secondGestureEnabled_ = flag;
      return isFlag ? VNX_ST_OK : VNX_ST_BAD_ARGUMENT;
    case kOption:
      if (isFlag) option_ = flag;
      return isFlag ? VNX_ST_OK : VNX_ST_BAD_ARGUMENT;
    case kState:
      if (length != sizeof wanted || !Vnx_read(data, length, &wanted)) return VNX_ST_BAD_ARGUMENT;
      return offer([&](XWQTouchDataSource* source) { return source->setState(wanted.kind, wanted.state); });
    case kPress:
      reportPress();
      return VNX_ST_OK;
    default:
      return VnxService::setProperty(key, data, length, extra);
  }
}

VnxStatus XWQTouchService::sendData(std::uint32_t, const void* data, std::uint32_t length, void* extra,
                                    const VnxSendCompletion*) {
  return offer([&](XWQTouchDataSource* source) { return source->deliver(data, length, extra); });
}

VnxStatus XWQTouchService::getDescriptor(void* out, std::uint32_t capacity, std::uint32_t* length) {
  if (capacity < sizeof kDescriptor) return VNX_ST_UNDERRUN;
  std::memcpy(out, kDescriptor, sizeof kDescriptor);
  *length = sizeof kDescriptor;
  return VNX_ST_OK;
}

void XWQTouchService::touchEvent(XWQTouchTransport::Event event, std::int16_t x, std::int16_t y) {
  received_.count(event);
  switch (event) {
    case XWQTouchTransport::kFlush:
      for (XWQTouchDataSource* source : sources_) source->flush();
      return;
    case XWQTouchTransport::kPress:
      return reportPress();
    case XWQTouchTransport::kTap:
      countTap(x, y);
      return reportGesture(kTapReport, x, y);
    case XWQTouchTransport::kSecondGesture:
      if (secondGestureEnabled_) reportGesture(kSecondReport, x, y);
      return;
    case XWQTouchTransport::kThirdGesture:
      return reportGesture(kThirdReport, x, y);
  }
}

void XWQTouchService::countTap(std::int16_t x, std::int16_t y) {
  constexpr std::uint32_t kAddSample = 5;  // to the service's aggregate statistics
  constexpr std::uint32_t kTapRegion = 56;
  constexpr std::uint32_t kOne = 0x10000;
  const auto* region = std::ranges::find_if(kRegions, [&](const Region& area) { return area.has(x, flip(y)); });
  const std::uint32_t sample[] = {kTapRegion, static_cast<std::uint32_t>(region - kRegions) * kOne};
  Vnx_service_command(record(), kAddSample, sample, sizeof sample);
}

void XWQTouchService::reportGesture(std::uint8_t report, std::int16_t x, std::int16_t y) {
  struct [[gnu::packed]] {
    std::uint8_t report;
    std::uint8_t state;
    std::uint16_t x, y;
  } gesture{report, 1, static_cast<std::uint16_t>(x), static_cast<std::uint16_t>(flip(y))};
  Vnx_post_wake_hint();
  post(kReportFlags, &gesture, sizeof gesture);
  gesture.state = 0;
  post(kReportFlags, &gesture, sizeof gesture);
}

void XWQTouchService::reportPress() {
  constexpr std::uint8_t kReport[] = {kPressReport, 1};
  post(kReportFlags, kReport, sizeof kReport);
}

void XWQTouchService::post(std::uint32_t flags, const void* report, std::uint32_t length) {
  Vnx_service_post_wake_hint(record(), flags, Vnx_get_current_timestamp(), report, length);
}
