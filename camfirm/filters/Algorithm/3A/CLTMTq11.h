#pragma once

#include "camfirm/filters/Algorithm/3A/CLTM.h"

// Local tone mapping of generation 11, whose statistics come from colour processing by way of algorithm control.
class CLTMTq11 : public CLTM {
 public:
  CLTMTq11(const char* name, CObject* parent, int priority);

  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;

 private:
  int ResetInternalState() override;
  void StatisticsProcess(std::span<const CBufferRef> inputs, bool still);
  void ResultPost(CBuffer* result, bool still) override;
};
