#include <new>

#include "ReportDecoderPlugin/ReportDecoderPlugin.h"

[[gnu::visibility("default")]] hostrt::ReportPlugin* hostrt_create_report_plugin(std::uint32_t abi) {
  return abi == hostrt::kReportPluginAbi ? new (std::nothrow) ReportDecoderPlugin : nullptr;
}
