#include "standins/camhost/BlurService.h"

#include "camfirm/filters/Algorithm/BlurM/BlurM.h"
#include "standins/camhost/Host.h"

namespace camhost {
namespace {

enum Status : std::uint32_t { Done = 0, BadParameter = 3 };

Status measure(SharedWindow& window, const sBackChannelRpc& rpc) {
  auto* context = reinterpret_cast<BlurM::Context*>(window.at(rpc.buffers[0].address, BlurM::Context::kBytes));
  if (!context || rpc.bufferTot != 1 + kBlurMLevels) return BadParameter;
  const std::uint8_t* levels[kBlurMLevels];
  for (std::uint32_t level = 0; level < kBlurMLevels; ++level)
    levels[level] = window.at(rpc.buffers[1 + level].address, context->inputs[level].size);
  BlurM::Process(context, levels);
  return Done;
}

}  // namespace

void serveBlurMeasure(Host& host) {
  host.channels.serve = [&window = host.window, others = host.channels.serve](std::uint32_t address) {
    auto* record = window.at<sBackChannelRecord>(address);
    if (record && record->header.code == sBackChannelRpc::kCode && record->rpc.identifier == BlurM::kRemoteRequest)
      record->rpc.result = measure(window, record->rpc);
    else
      others(address);
  };
}

}  // namespace camhost
