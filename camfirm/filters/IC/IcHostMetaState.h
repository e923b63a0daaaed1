#pragma once

#include <cstdint>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/filters/IC/HostMetaLayout.h"

// The layout of this channel's host metadata, and the values that capture keeps only to report them there.
struct IcHostMetaState : HostMetaLayout {
  std::uint32_t setfileMainVersion = 0;
  std::uint32_t setfileSubVersion = 0;
  std::uint8_t lscTableSource = 0;
  bool reportsStrobeStatus = false;

  bool torchChanged = false;  // The two times have not been reported yet.
  std::uint64_t torchOnTime = 0;
  std::uint64_t torchOffTime = 0;

  sPowerSupplyMeasurements power = {};

  // A ring of the camera's most recent events, also from earlier streams.
  sHostCaptureEvent events[sCIspMetaDataSharedEventRing::kEvents] = {};
  std::uint32_t eventStart = 0;
  std::uint16_t eventCount = 0;
  std::uint32_t eventValue = 0;
};
