// The blur measure's use of the back channel: measurement on the host, and debug files.

#include <cstdio>
#include <cstring>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Algorithm/BlurM/BlurMTypes.h"
#include "camfirm/filters/Algorithm/BlurM/CBlurM.h"

namespace {

constexpr char kLogSource[] = "filters/Algorithm/BlurM/CBlurM";
constexpr std::uint32_t kServesUserRequests = 1u << 18;  // Among the services of the host's daemon.
constexpr std::uint32_t kReadAndWritten = 0, kOnlyRead = 1;

using FileName = char[sizeof sCIspCmdBackChannelDbgRPCFileInfo::name];

const char* StatusName(std::uint32_t status) {
  static constexpr const char* kNames[] = {"OK",
                                           "TIMEOUT",
                                           "RUN_ERROR_NO_RESOURCE",
                                           "RUN_ERROR_PARAMETER",
                                           "RUN_ERROR_FILE_ACCESS",
                                           "RUN_ERROR_OTHERS",
                                           "RUN_ERROR_ISP_TEAR_DOWN"};
  return status < std::size(kNames) ? kNames[status] : "EXE_STATUS_UNKNOWN";
}

void FileWrite(int channel, const char* name, std::uint64_t address, std::size_t bytes) {
  const int status =
      CRPCClient::instance->FileWrite(name, std::strlen(name), reinterpret_cast<const void*>(address), bytes, false);
  CLogger::Print("BlurM: CH%d wrote %s (%zu bytes, status = %s)\n", channel, name, bytes, StatusName(status));
}

}  // namespace

bool CBlurM::RemoteStart(sBlurMTask& task) {
  if (rpcMode == BLURM_IN_FIRMWARE) return false;
  if (!client_ && CRPCClient::instance && (CRPCClient::instance->Enabled() & kServesUserRequests))
    client_ = CRPCClient::instance;
  if (!client_) return false;

  WriteBackDataCacheRange(task.pContext, BlurM::Context::kBytes);
  Request& request = task.request = {};
  request.identifier = BlurM::kRemoteRequest;
  request.buffers[request.bufferTot++] = {static_cast<std::uint32_t>(task.contextAddress), BlurM::Context::kBytes,
                                          kReadAndWritten};
  for (std::uint32_t level = 0; level < kBlurMLevels; ++level)
    request.buffers[request.bufferTot++] = {static_cast<std::uint32_t>(task.pyramid->address[level]),
                                            task.pyramid->size[level], kOnlyRead};
  if (rpcMode == BLURM_ON_HOST_WAITING) {
    request.semaphore = answered_;
  } else {
    request.noWait = 1;
    request.completion = RemoteDone;
    request.context = this;
    request.sequence = task.info.frameNumber;
  }
  client_->SendUserRequest(&request);
  return true;
}

// Runs in the back channel's task.
void CBlurM::RemoteDone(Request* request, std::uint32_t status) {
  CBlurM& self = *static_cast<CBlurM*>(request->context);
  self.task_.status = status;
  if (status == BlurM::kHostFailed && self.LogsErrors())
    FFW_ERROR("RPC ERROR: BLURM RPC_STATUS=%s!!!\n", StatusName(status));
  KS_signal(self.done_);
}

void CBlurM::PyramidWrite(const sBlurMTask& task) {
  const sMetaData& meta = *task.meta;
  if (!CRPCClient::instance) {
    CLogger::Print("BlurM: CH%d #%08d failed to write inputs (RPC client not available)\n", meta.chIndex,
                   meta.frameNumber);
    return;
  }
  const CBuffer& pyramid = *task.pyramid;
  const sFrameExtraInfo& info = task.info;
  for (std::size_t plane = 0; plane < CBuffer::kPlanesMax; ++plane) {
    if (pyramid.address[plane] == 0 || pyramid.size[plane] == 0) continue;
    FileName name;
    std::snprintf(name, sizeof name, "CH%d-%08d-pos%d.%dx%d.%zu.%zux%zu-%zu.pyr", meta.chIndex, info.frameNumber,
                  meta.af.targetPosition, info.width, info.height, plane,
                  std::size_t{BlurM::LevelExtent(info.width, plane)},
                  std::size_t{BlurM::LevelExtent(info.height, plane)}, std::size_t{pyramid.stride[plane]});
    FileWrite(meta.chIndex, name, pyramid.address[plane], pyramid.size[plane]);
  }
}

void CBlurM::ContextWrite(const sBlurMTask& task) {
  const sMetaData& meta = *task.meta;
  const std::uint32_t frame = task.info.frameNumber;
  if (CRPCClient::instance) {
    FileName name;
    std::snprintf(name, sizeof name, "CH%d-%08d-pos%d.ctx", meta.chIndex, frame, meta.af.targetPosition);
    FileWrite(meta.chIndex, name, task.contextAddress, BlurM::Context::kBytes);
  } else {
    CLogger::Print("BlurM: CH%d #%08d failed to write context (RPC client not available)\n", meta.chIndex, frame);
  }
  if (--writeCount != 0)
    CLogger::Print("BlurM: CH%zu finished writing #%08d (%d to go)\n", channel_, frame, writeCount);
  else
    CLogger::Print("BlurM: CH%zu finished writing #%08d (done)\n", channel_, frame);
}
