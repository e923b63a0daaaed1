#pragma once

#include "camfirm/IspEngine/Tq11/CIspEngineClientTq11.h"
#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"

namespace algoctl {

// The output record of a job that the engine has finished, as the statistics intake sees it.
struct FinishedJob {
  FinishedJob(sAlgoControlChDescr& descriptor, sEntry& record)
      : ch(descriptor),
        meta(MetaDataOf(record)),
        host(HostMetaDataOf(record.buffers[QuorlithOutSlot::kHostMetaData])),
        processed(ProcessedFrameOf(record)),
        request(*CIspEngineClientTq11::ppReqList[processed.requestIndex]),
        buffers(record.buffers) {}

  sFrameExtraInfo ExtraInfo(std::uint32_t frameNumber) const {
    return {.frameNumber = frameNumber,
            .width = processed.size.width,
            .height = processed.size.height,
            .kind = processed.kind};
  }

  sAlgoControlChDescr& ch;
  sMetaData& meta;
  HostMetaData host;  // may be empty
  const sAlgoControlProcessedFrame& processed;
  CIspHWRegConfigTq11& request;  // holds the job's result registers and tables
  CBuffer* const* buffers;
};

// Makes what the engine has written visible. Call it before the processor writes into the same buffer.
inline void EngineDataFetch(CBuffer& buffer) {
  buffer.PayloadSet(buffer.size[0]);
  buffer.Invalidate();
}

}  // namespace algoctl
