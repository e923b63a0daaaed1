#include "camfirm/drivers/SENSOR/SyscfgImage.h"

#include <cstring>

#include "camfirm/common/misc/Platform.h"
#include "camfirm/drivers/NVMParser/NvmNumbers.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CMMU.h"

namespace SensorFamily {
namespace {

struct BlockHeader {
  Nvm::U8 unused[32];
  Nvm::U32 length;
};

bool CopyFromHost(std::uint64_t address, void* out, std::size_t length) {
  if (!InSharedWindow(address, length) || CMMU::instance->WireShared(address, length, 0) != 0) return false;
  std::memcpy(out, reinterpret_cast<const void*>(address), length);
  CMMU::instance->UnwireShared(address, length, 0);
  return true;
}

}  // namespace

SyscfgImage::~SyscfgImage() { _ffwFree(image_.data()); }

bool SyscfgImage::Load(std::uint64_t bootArgument) {
  constexpr std::uint32_t kMaxBytes = 65536;
  const std::uint64_t block = BootArgOrZero(bootArgument);
  BlockHeader header;
  if (!image_.empty() || !CopyFromHost(block, &header, sizeof header)) return false;
  if (header.length == 0 || header.length > kMaxBytes) return false;
  auto* copy = static_cast<std::uint8_t*>(_ffwMalloc(header.length));
  if (copy && CopyFromHost(block + sizeof header, copy, header.length))
    image_ = {copy, +header.length};
  else
    _ffwFree(copy);
  return !image_.empty();
}

}  // namespace SensorFamily
