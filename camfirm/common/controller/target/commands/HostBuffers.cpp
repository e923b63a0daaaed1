#include "camfirm/common/controller/target/commands/HostBuffers.h"

#include <algorithm>

#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

int HostBuffersPost(CPipe* pipe, std::initializer_list<CBuffer*> buffers, const void* context,
                    std::size_t contextLength) {
  if (!pipe || !pipe->Consumer()) return kFailed;
  ffwMsg message{};
  message.WordSet(MsgWord(ffwMsg::kBufferListLength + (context ? ffwMsg::kContextMax : 0), 0, eMsgClass::BufferList));
  message.list.count = buffers.size();
  std::ranges::copy(buffers, message.list.buffers);
  std::copy_n(static_cast<const std::uint8_t*>(context), contextLength, message.list.context);
  return pipe->Post(&message, 0);
}
