#pragma once

#include "ReportDecoderPlugin/MivraReports.h"
#include "standins/hostrt/Value.h"

inline constexpr std::uint8_t kMivraImageReportID = 0x76;

// One image of the sensor module.
struct MkzMivraQuorselImage {
  explicit MkzMivraQuorselImage(const MivraImageReport& report = {.reportID = kMivraImageReportID});

  hostrt::Value frameID;
  hostrt::Value dScanI;  // signed, one for each channel
  hostrt::Value dScanQ;
  hostrt::Value tmonDataInC;
  hostrt::Value timestampInMilliseconds;
};
