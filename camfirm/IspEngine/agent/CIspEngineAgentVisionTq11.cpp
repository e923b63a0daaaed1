#include "camfirm/IspEngine/agent/CIspEngineAgentVisionTq11.h"

#include <algorithm>

#include "camfirm/bases/GeneralProcess.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr char kLogSource[] = "IspEngine/Tq11/CIspEngineAgentVisionTq11";
constexpr std::uint64_t kStackBytes = 16384;

// An action names the request's buffers by their index. One beyond them leaves its slot empty.
class RequestBuffers final : public COperationListRunner::BufferSource {
 public:
  explicit RequestBuffers(std::span<CBuffer* const> buffers) : buffers_(buffers) {}

  std::optional<sCIspBuffer> Describe(const sActionBuffer& reference, std::uint32_t,
                                      std::uint32_t slot) const override {
    if (reference.Index() >= buffers_.size()) return sCIspBuffer{};
    const CBuffer* const buffer = buffers_[reference.Index()];
    if (!buffer) return std::nullopt;
    return (reference.IsWholeBuffer() ? Whole(*buffer) : reference).PartOf(HostBytes(buffer), slot);
  }

 private:
  static sActionBuffer Whole(const CBuffer& buffer) {
    constexpr std::uint16_t k16Bits = 4;
    sActionBuffer whole = {};
    whole.stride = static_cast<std::uint16_t>(buffer.stride[0]);
    whole.height = static_cast<std::uint16_t>(buffer.stride[0] ? buffer.size[0] / buffer.stride[0] : 0);
    whole.format = k16Bits;
    return whole;
  }

  const std::span<CBuffer* const> buffers_;
};

}  // namespace

CIspEngineAgentVisionTq11::CIspEngineAgentVisionTq11(const char* name, CObject* parent, int priority,
                                                     std::uint64_t channels)
    : CMultiFilter(name, parent, priority, channels, channels, 1, 1, 1, 1, 1) {
  constexpr int kVerbose = 50;
  DbgLevelSet(kVerbose);
  Spawn(kStackBytes, 0, nullptr, true);
}

void CIspEngineAgentVisionTq11::SetDualBank(bool on) {
  dualBank_ = on;
  CLogger::Print("GPVis: dual bank %s\n", on ? "On" : "Off");
}

void CIspEngineAgentVisionTq11::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers,
                                                std::uint64_t, void*) {
  constexpr std::size_t kBuffersPerMessage = 5;
  TracePoint(KTRACE_EVENT_CVISOINBUFFERIN);
  statistics_.Begin();
  if (auto* request = BufferRecord<sGeneralProcessInfo>(count ? buffers[0] : nullptr)) {
    const auto images =
        std::span(request->outputs).first(std::min<std::size_t>(request->outputCount, std::size(request->outputs)));
    if (runner_.Open("IspEngVisionClient") == 0)
      runner_.Run(HostBytes(request->operations), HostBytes(request->actions), RequestBuffers(images),
                  {.dualBank = dualBank_, .threshold = {}});
    else
      FFW_ERROR("%s: the engine is not available", Name());

    const std::uint64_t output = OutputIndexGet(PinChannelGet(pin), 0, 0);
    BuffersPost(output, {request->operations, request->actions, request->outputMetaData}, nullptr, 0, kForEver);
    for (std::size_t first = 0; first < images.size(); first += kBuffersPerMessage) {
      CBuffer* message[kBuffersPerMessage] = {};
      std::copy_n(&images[first], std::min(kBuffersPerMessage, images.size() - first), message);
      BuffersPost(output, message, nullptr, 0, kForEver);
    }
    request->Release();
  }
  BuffersRelease({buffers, count});
  statistics_.End();
}
