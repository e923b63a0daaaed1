#pragma once

#include <cstdint>

#include "camfirm/IspEngine/IspSections.h"

class CISPLogicalDMAManagerTq11;
class CIspFDRegConfigTq11;
class CIspHWRegConfigTq11;

// A job on its way from a client through the server to the execution loop.
struct sIspEngineRequest {
  std::uint32_t connection = 0;
  std::uint32_t job = 0;  // its slot; 0xFFFFFFFF for an on-demand operation
  std::uint32_t tag = 0;  // the client's own
  std::uint32_t row = 0;  // with the column, the queue in which it keeps its order
  std::uint32_t column = 0;
  CIspHWRegConfigTq11* image = nullptr;
  CIspFDRegConfigTq11* fdImage = nullptr;  // only with face detection
  CISPLogicalDMAManagerTq11* manager = nullptr;
  void* resultContext = nullptr;  // for an operation's ReadAllResultFromHW
  eDataSource source = eDataSource::None;
  SectionList sections;
};

// A request that the server has accepted.
struct _sIspRequest : sIspEngineRequest {
  std::uint32_t connectionSerial = 0;  // tells the connection from a later one with the same handle
  std::uint32_t bank = 0;              // of all its sections, once it is committed
};
