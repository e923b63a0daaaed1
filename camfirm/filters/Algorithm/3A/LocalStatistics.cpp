#include "camfirm/filters/Algorithm/3A/LocalStatistics.h"

#include "camfirm/drivers/FE/FEStats.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"

void StatisticsInvalidate(CBuffer& statistics) {
  if (!statistics.cached) return;
  const std::uint32_t bytes = statistics.payload[0];
  if (bytes < sizeof(_FE_3A_Stats_Tq11)) return statistics.Invalidate();
  const auto* header = reinterpret_cast<const _FE_3A_Stats_Tq11*>(statistics.address[0]);
  InvalidateDataCacheRange(header, sizeof *header);
  const std::uint32_t tiles = header->denseAfOffset;  // the last area
  InvalidateDataCacheRange(header + 1, (tiles > sizeof *header && tiles < bytes ? tiles : bytes) - sizeof *header);
}

std::span<const std::uint8_t> StatisticsInHostMetaData(const HostMetaData& host) {
  const std::uint8_t* section = host.Bytes(kHostMetaStatistics, sizeof(_FE_3A_Stats_Tq11));
  if (!section || reinterpret_cast<const _FE_3A_Stats_Tq11*>(section)->totalSize == 0) return {};
  return {section, host.Capacity() - (section - reinterpret_cast<const std::uint8_t*>(host.Header()))};
}

const _FE_3A_Stats_Tq11* LocalStatisticsOf(const CBuffer* statistics, const HostMetaData& host) {
  using Header = _FE_3A_Stats_Tq11;
  const std::span shared = StatisticsInHostMetaData(host);
  const Header* header =
      shared.empty() ? BufferRecord<Header>(statistics) : reinterpret_cast<const Header*>(shared.data());
  if (!header) return nullptr;

  const std::uint64_t room = shared.empty() ? statistics->size[0] : shared.size();
  const std::uint64_t areas[][2] = {{header->thumbnailOffset, header->thumbnailSize},
                                    {header->localHistOffset, header->localHistSize}};
  for (const auto [offset, size] : areas) {
    if (offset + size > room) return nullptr;
    if (shared.empty()) InvalidateDataCacheRange(reinterpret_cast<const std::uint8_t*>(header) + offset, size);
  }
  return header;
}
