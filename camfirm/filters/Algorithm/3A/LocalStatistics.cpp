#include "camfirm/filters/Algorithm/3A/LocalStatistics.h"

#include <cstring>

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

StatisticsBlock StatisticsBlock::In(const HostMetaData& host, _FE_3A_Stats_Tq11& copy) {
  const std::span shared = StatisticsInHostMetaData(host);
  if (shared.empty()) return {};
  std::memcpy(&copy, shared.data(), sizeof copy);
  return {&copy, shared};
}

StatisticsBlock StatisticsBlock::In(CBuffer* buffer) {
  if (!buffer) return {};
  StatisticsInvalidate(*buffer);
  const auto* header = BufferRecord<_FE_3A_Stats_Tq11>(buffer);
  return {header, {reinterpret_cast<const std::uint8_t*>(buffer->address[0]), buffer->size[0]}};
}

LocalStatistics LocalStatisticsOf(const CBuffer* statistics, const HostMetaData& host) {
  using Header = _FE_3A_Stats_Tq11;
  const std::span shared = StatisticsInHostMetaData(host);
  const Header* header =
      shared.empty() ? BufferRecord<Header>(statistics) : reinterpret_cast<const Header*>(shared.data());
  if (!header) return {};

  const std::uint64_t room = shared.empty() ? statistics->size[0] : shared.size();
  bool fits = true;
  const auto area = [&](std::uint32_t offset, std::uint32_t size) -> std::span<const std::uint16_t> {
    if (std::uint64_t{offset} + size > room) fits = false;
    if (!fits || offset == 0) return {};
    const auto* start = reinterpret_cast<const std::uint8_t*>(header) + offset;
    if (shared.empty()) InvalidateDataCacheRange(start, size);
    return {reinterpret_cast<const std::uint16_t*>(start), size / sizeof(std::uint16_t)};
  };
  const volatile Header& once = *header;
  const LocalStatistics found = {.header = header,
                                 .thumbnail = area(once.thumbnailOffset, once.thumbnailSize),
                                 .thumbnailChannels = once.thumbnailChannels,
                                 .localHist = area(once.localHistOffset, once.localHistSize),
                                 .localHistBins = once.localHistBins};
  return fits ? found : LocalStatistics{};
}
