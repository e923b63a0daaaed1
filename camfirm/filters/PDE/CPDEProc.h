#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"

struct sCIspCmdChDataFileLoad;

enum ePDEProcInput : std::uint32_t {
  CPDEPROC_INPUT_VIDEO,
  CPDEPROC_INPUT_SYNC,
  CPDEPROC_INPUT_VUK,
  CPDEPROC_INPUT_STILL,
  kPDEProcInputs = 6
};
enum ePDEProcOutput : std::uint32_t {
  CPDEPROC_OUTPUT_FRAME,
  CPDEPROC_OUTPUT_IC,
  CPDEPROC_OUTPUT_DEPTH,
  CPDEPROC_OUTPUT_DEPTH_NORMALIZED,
  CPDEPROC_OUTPUT_AEIR,
  kPDEProcOutputs = 7
};
enum ePDEProcPool : std::uint32_t {
  CPDEPROC_POOL_VUK = 5,
  CPDEPROC_POOL_META = 9,
  CPDEPROC_POOL_INTERNAL = 11,
  kPDEProcPools
};

struct sPDEOutputConfig {
  std::uint16_t output;
  std::uint16_t width;
  std::uint16_t height;
  std::uint16_t stride;  // bytes
  std::uint32_t format;
};

// Computes depth for the IR camera and for the rear pair.
// UNBUILT: the filter releases its inputs and produces nothing.
class CPDEProc : public CMultiFilter {
 public:
  CPDEProc(const char* name, CObject* parent, int priority, std::uint32_t option);

  static constexpr std::uint64_t kChannels = 4;
  int PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value);
  int OutputConfig(std::uint64_t channel, const sPDEOutputConfig* config);
  // Both take the host's whole record.
  int CalDataGet(std::uint64_t channel, void* record, std::uint32_t length);
  int CalDataSet(std::uint64_t channel, void* record, std::uint32_t length);
  int TolvinSetRef(const sCIspCmdChDataFileLoad* load);
  int TolvinSetCalib(const sCIspCmdChDataFileLoad* load);
  int TolvinSetSpotDB(const sCIspCmdChDataFileLoad* load);
};
