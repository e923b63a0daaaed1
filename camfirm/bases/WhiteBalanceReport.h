#pragma once

struct sAWBMetaData;
struct sCIspMetaDataSharedAWB;

// Copies what a white-balance result and the host's section have in common.
void WhiteBalanceReport(sCIspMetaDataSharedAWB& out, const sAWBMetaData& awb);
