#include "standins/camhost/PixelEngineService.h"

#include "camfirm/filters/PDAF/PixelEngine/Engine.h"
#include "standins/camhost/Host.h"

namespace camhost {
namespace {

using namespace PDAF::PixelEngine;

enum Status : std::uint32_t { Done = 0, BadParameter = 3 };

// The planes come first, and then the Context.
Status run(SharedWindow& window, const sBackChannelRpc& rpc, std::uint32_t planeCount) {
  if (rpc.bufferTot != planeCount + 1) return BadParameter;
  auto* context = window.at<Context>(rpc.buffers[planeCount].address);
  if (!context || context->tag != Context::kTag) return BadParameter;
  const void* planes[kPlanesMax];
  for (std::uint32_t i = 0; i < planeCount; ++i) {
    planes[i] = window.at(rpc.buffers[i].address, PlanePartOf(*context, i).end);
    if (!planes[i]) return BadParameter;
  }
  Process(std::span(planes, planeCount), context);
  return Done;
}

}  // namespace

void servePixelEngine(Host& host) {
  host.channels.serve = [&window = host.window, others = host.channels.serve](std::uint32_t address) {
    auto* record = window.at<sBackChannelRecord>(address);
    const bool isRequest = record && record->header.code == sBackChannelRpc::kCode;
    const std::uint32_t planes = isRequest ? record->rpc.identifier - kRemoteFunctionBase : 0;
    if (planes == 1 || planes == 2 || planes == kPlanesMax)
      record->rpc.result = run(window, record->rpc, planes);
    else
      others(address);
  };
}

}  // namespace camhost
