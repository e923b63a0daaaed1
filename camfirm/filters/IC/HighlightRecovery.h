#pragma once

struct sMetaData;

// Works out how much of the second, short exposure's range the frame's highlights get, and writes it to the record.
//
// With r the ratio of the two exposures, the recovery gain is 1 + (r - 1) * blend factor of auto-exposure, up to the
// record's limit. The closer it comes to that limit, the less the short exposure is blended in: from 0.999 down to 0.6.
// The white-balance gains are divided by the recovery gain, so that the image keeps its brightness. With `keepGain` the
// record's recovery gain is used as it is.
void HighlightRecoveryCompute(sMetaData& record, bool keepGain);
