/*
 * Saves the buffer of an enabled port into a bundle as one file and tags that file with the port's
 * settings.
 */
#include "camfirm/IspEngine/driver/CISPLogicalDMA.h"

#include <cstdio>
#include <iterator>

#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CBundle.h"

void CISPLogicalDMA::BufferDump(CBundle* bundle, std::uint32_t directory) {
  constexpr std::uint32_t kDmaFile = 6;
  if (!enable_) return;
  // With the default settings this is 480 lines of 640 bytes, 307200 bytes.
  const std::uint32_t bytes = height * stride;
  char name[kNameBytes];
  const int length = std::snprintf(name, sizeof name, "dma_%d", static_cast<int>(id_));
  const std::uint32_t file = bundle->CreateFile(name, length, bytes, directory, kDmaFile);
  // A buffer outside the shared window still gets its file and tags; only the contents are not
  // written.
  if (InSharedWindow(static_cast<std::uint32_t>(address), bytes))
    bundle->WriteFile(file, bytes, reinterpret_cast<const void*>(address), 0, false);

  std::uint32_t addressRegister = 0, isInput = 0;
  GetDmaInfo(addressRegister, isInput);
  const std::uint32_t tags[] = {id_, stride, height, addressRegister, isInput};
  for (std::uint32_t tag = 0; tag < std::size(tags); ++tag) bundle->SetTag(file, tag, tags[tag]);
}
