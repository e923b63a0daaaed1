#pragma once

#include <cstdint>

// Properties that all sensors share: numbers of 32 bits unless noted. Derived sensors have more.
namespace SensorProperty {
enum Key : std::uint32_t {
  kSampleInterval = 0,
  kPowerDown = 12,
  kUncalibrated = 13,
  kVendor = 15,  // text
  kPart = 16,    // text
  kChip = 17,
  kRevision = 18,        // text
  kSecondRevision = 19,  // text
  kBatchInterval = 22,
  kTester = 23,
  kRates = 33,  // list, Hz
  kFilterEnabled = 34,
  kFastSampling = 35,
  kDecimation = 36,
  kIgnored = 38,
  kFilterActive = 43,
  kSettleDelay = 45,
  kRateLimited = 50,
  kTestData = 51,
  kTestResult = 52,
  kTestLock = 53,
  kRegisters = 56,  // their number, then {register, value} of 16 bits each
  kState = 57,      // to 60: diagnostic records
  kReportEnable = 61,
  kIntervals = 63,  // list
  kBatchPeriod = 64,
  kBatching = 67,  // five numbers
  kTestMode = 80,
  kClientMode = 84,
  kAuxiliary = 88,
  kForcedClientMode = 89,
  kVendorId = 90,   // 16 bits
  kProductId = 91,  // 16 bits
};
}  // namespace SensorProperty
