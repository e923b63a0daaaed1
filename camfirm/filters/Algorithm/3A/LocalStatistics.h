#pragma once

#include "camfirm/bases/HostMetaSections.h"

struct _FE_3A_Stats_Tq11;

// Makes visible what the hardware has written into a buffer of statistics. The dense AF tiles are left out, because
// they fill most of it, and only focus reads some of them.
void StatisticsInvalidate(CBuffer& statistics);

// Returns the front end's statistics of a frame, with their thumbnail and local histograms ready to be read. They lie
// in the host's metadata if that has a section for them, and else in their own buffer. Returns null if they are
// missing, or if one of the two areas reaches beyond its buffer.
const _FE_3A_Stats_Tq11* LocalStatisticsOf(const CBuffer* statistics, const HostMetaData& host);
