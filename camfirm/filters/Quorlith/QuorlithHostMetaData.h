#pragma once

#include <cstdint>

class CBuffer;
struct sMetaData;

// The host metadata of stored frames and stills. Sections that are absent, or that do not fit their buffer, are
// skipped.
namespace quorlith {

// Writes the exposure and white-balance sections from the frame's record. It is for frames whose statistics the
// algorithms never see. A null buffer is ignored.
void FillHostMetaData(const sMetaData& meta, CBuffer* buffer);

// A partial copy leaves the destination's logs of motion and lens positions as they are.
enum class eCopy { Partial, Full };

// Builds a still's host metadata from its frame's. The two buffers may be the same; if either is null, nothing happens.
void GenerateHostMetaData(const sMetaData& meta, CBuffer* destination, CBuffer* source, std::uint32_t channelsInSync,
                          eCopy copy);

}  // namespace quorlith
