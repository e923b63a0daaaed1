#pragma once

#include <cstdint>
#include <span>

#include "camfirm/bases/HostMetaSections.h"

struct _FE_3A_Stats_Tq11;

// Makes visible what the hardware has written into a buffer of statistics. The dense AF tiles are left out, because
// they fill most of it, and only focus reads some of them.
void StatisticsInvalidate(CBuffer& statistics);

// Returns the part of the host's metadata that holds a frame's statistics, up to the record's end. It is empty if they
// have a buffer of their own. That the host has switched the section on doesn't tell: the back end never writes there.
std::span<const std::uint8_t> StatisticsInHostMetaData(const HostMetaData& host);

// Returns a frame's statistics, with their thumbnail and local histograms ready to be read, from the host's metadata or
// their own buffer. Returns null if they are missing, or if one of the two areas reaches beyond its buffer.
const _FE_3A_Stats_Tq11* LocalStatisticsOf(const CBuffer* statistics, const HostMetaData& host);
