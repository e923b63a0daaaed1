/*
 * Checks that the planes named by the host can hold a picture, and sends a list of buffers with
 * optional context bytes down a pipe, as one message built on the stack.
 */
#include "camfirm/common/controller/target/commands/HostBuffers.h"

#include <algorithm>

#include "camfirm/common/controller/target/ChannelOutputs.h"
#include "camfirm/common/controller/target/OutputPlanes.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

bool HasRoomFor(const sDSCOutput& output, const sHostImagePair& image) {
  const sOutputPlanes needed = OutputPlanesGet(output);
  const sHostPlane* planes[] = {&image.first, &image.second};
  // A plane that the format does not need is not looked at. A needed size of 4096 at a stride of
  // 64 asks for 64 lines.
  for (std::size_t i = 0; i < std::min(needed.count, std::size(planes)); ++i)
    if (planes[i]->stride < output.width || !planes[i]->HoldsLines(Quotient(needed.size[i], needed.stride[i])))
      return false;
  return true;
}

int HostBuffersPost(CPipe* pipe, std::initializer_list<CBuffer*> buffers, const void* context,
                    std::size_t contextLength) {
  if (!pipe || !pipe->Consumer()) return kFailed;
  ffwMsg message{};
  // With a context, the length counts its maximum size, whatever contextLength is.
  message.WordSet(MsgWord(ffwMsg::kBufferListLength + (context ? ffwMsg::kContextMax : 0), 0, eMsgClass::BufferList));
  message.list.count = buffers.size();
  std::ranges::copy(buffers, message.list.buffers);
  std::copy_n(static_cast<const std::uint8_t*>(context), contextLength, message.list.context);
  return pipe->Post(&message, 0);
}
