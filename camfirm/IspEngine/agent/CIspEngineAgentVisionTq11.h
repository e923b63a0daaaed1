#pragma once

#include "camfirm/IspEngine/agent/COperationListRunner.h"
#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"

// Runs the operation lists of the host's generic requests on the buffers that come with them. Every buffer of a request
// goes back to the host, also when its lists are faulty.
class CIspEngineAgentVisionTq11 : public CMultiFilter {
 public:
  CIspEngineAgentVisionTq11(const char* name, CObject* parent, int priority, std::uint64_t channels);

  void SetDualBank(bool on);  // from the next request on

  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;

 private:
  COperationListRunner runner_{this, "GPVis"};
  bool dualBank_ = false;
  sRequestStatistics statistics_;
};
