#pragma once

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

// Logs an error from a member of the filter, if its debug level asks for errors. The file defines kLogSource.
#define ALGO_ERROR(format, ...)                                                                              \
  do {                                                                                                       \
    if (LogsErrors()) CLogger::Error("ALGO ERR: ", kLogSource, __LINE__, format __VA_OPT__(, ) __VA_ARGS__); \
  } while (false)
