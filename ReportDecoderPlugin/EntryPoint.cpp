// The function by which the host makes a decoder. A host that expects another version of the interface gets none.

#include <new>

#include "ReportDecoderPlugin/ReportDecoderPlugin.h"

[[gnu::visibility("default")]] hostrt::ReportPlugin* hostrt_create_report_plugin(std::uint32_t abi) {
  return abi == hostrt::kReportPluginAbi ? new (std::nothrow) ReportDecoderPlugin : nullptr;
}
