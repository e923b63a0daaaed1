#pragma once

#include <cstdint>

#include "camfirm/bases/sMetaData.h"
#include "interproc/HostMetaData.h"

// Turns the host metadata of a stored frame back into a frame record. The host may have changed it, and a section that
// is absent leaves its fields as they are.
namespace ic {

// Returns the format in which the frame was written to memory.
sRawPixelInfo StoredFormatOf(const HostMetaData& stored);

// What reprocessing and replay take alike. `rangeGain` is the black level's, which the stored ISP gain includes.
// With `normalise` the white-balance gains are divided by the ratio of the largest to the smallest.
void StoredSettingsTake(const HostMetaData& stored, sMetaData& frame, std::uint16_t rangeGain, bool normalise);

void StoredIspGainTake(const HostMetaData& stored, sMetaData& frame, std::uint16_t rangeGain);

// What only a replay takes, after the above.
void StoredReplaySettingsTake(const HostMetaData& stored, sMetaData& frame, std::uint16_t rangeGain);

// Copies what the replaying pipeline cannot produce again into a replayed frame's own metadata.
void ReplayHostMetaDataConvert(const HostMetaData& from, const HostMetaData& to);

}  // namespace ic
