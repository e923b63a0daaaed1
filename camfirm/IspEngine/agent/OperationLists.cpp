#include "camfirm/IspEngine/agent/OperationLists.h"

#include <algorithm>

#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CBuffer.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"

HostBytes::HostBytes(const CBuffer* buffer, std::uint32_t plane) {
  if (buffer && plane < buffer->planes)
    *this = {reinterpret_cast<const void*>(buffer->address[plane]), buffer->size[plane]};
}

SharedBlock::SharedBlock(std::uint64_t bytesWanted, CObject* owner) {
  if (!bytesWanted) return;
  bytes.reset(
      static_cast<std::uint8_t*>(CSharedMemory::Malloc(bytesWanted, SharedMemoryTag("GPOP"), owner, nullptr,
                                                       CACHE_MODE_LEGACY, "IspEngine/agent/OperationLists", __LINE__)));
  if (bytes) size = bytesWanted;
}

void SharedBlock::Deleter::operator()(std::uint8_t* bytes) const { CSharedMemory::Free(bytes); }

HostBytes sCIspCmdChGeneralProcessListHeader::Entry(HostBytes list, std::uint32_t index) {
  const auto offset = list.Read<std::uint32_t>(sizeof(std::uint32_t) * (std::uint64_t{index} + 1));
  return offset && index < Count(list) ? list.From(*offset) : HostBytes();
}

std::optional<sCIspBuffer> sActionBuffer::PartOf(HostBytes buffer, std::uint32_t slot) const {
  constexpr std::uint16_t kFirstByteFormat = 8;
  const std::uint64_t line = width * (format < kFirstByteFormat ? 2 : 1);
  const std::uint64_t bytes = slot == CIspOperationResKeyTq11::kResultSlot
                                  ? sizeof(CIspOperationResKeyTq11::Results)
                                  : std::max<std::uint64_t>(line, stride) * height;
  if (!buffer.Size() || !buffer.Holds(offset, bytes)) return std::nullopt;
  return sCIspBuffer{buffer.Address() + offset, 1, width, height, stride, format, static_cast<std::uint16_t>(slot)};
}

void sRequestStatistics::Begin() {
  latestBegin = IspTimeCodeGet();
  if (count++ == 0) first = latestBegin;
}

void sRequestStatistics::End() {
  last = IspTimeCodeGet();
  busy += last - latestBegin;
}

void sRequestStatistics::Info() const {
  constexpr double kTimeCodesPerMs = 6000;
  CLogger::Print("Tot request %d, duration %.3f ms\n", count, static_cast<double>(last - first) / kTimeCodesPerMs);
}
