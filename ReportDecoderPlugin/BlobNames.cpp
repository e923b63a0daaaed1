#include "ReportDecoderPlugin/BlobNames.h"

const char* const blob_names[kBlobs] = {
    "BLOB_LAFE", "BLOB_LFCL", "BLOB_LPMp", "BLOB_LSPR", "BLOB_LSSp",
    "BLOB_LSSC", "BLOB_LSRx", "BLOB_LSPM", "BLOB_LRTC", "BLOB_LSFN",
};

extern "C" [[gnu::visibility("default"), gnu::alias("blob_names")]] const char* const _blob_names[kBlobs];
