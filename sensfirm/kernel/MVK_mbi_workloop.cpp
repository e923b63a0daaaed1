// Opens the kernel's own endpoints, and creates the work loop that serves them.

#include <initializer_list>

#include "sensfirm/kernel/MVK_crashlog.h"
#include "sensfirm/kernel/MVK_mbi.h"
#include "sensfirm/kernel/MVK_mgmt.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_quarnreport.h"
#include "sensfirm/kernel/MVK_syslog.h"
#include "sensfirm/kernel/MVK_workloop.h"

namespace {

constexpr std::size_t kStackBytes = 0x800;
constexpr std::uint32_t kPriority = 57;

MVK_workloop workloop;

// The kernel's own endpoints, each with the function that sets it up.
struct KernelEndpoint {
  MVK_kernel_endpoint number;
  MVK_status (*open)(MVK_mbi_endpoint_id endpoint);
};
constexpr std::initializer_list<KernelEndpoint> kKernelEndpoints = {
    {MVK_ENDPOINT_MANAGEMENT, MVK_mgmt_open},
    {MVK_ENDPOINT_CRASHLOG, MVK_crashlog_open},
    {MVK_ENDPOINT_SYSLOG, MVK_syslog_open},
    {MVK_ENDPOINT_QUARNREPORTING, MVK_quarnreport_open},
};

// All but the management may be unsupported.
void check(MVK_kernel_endpoint number, MVK_status status) {
  if (status == MVK_ST_OK) return;
  const bool required = number == MVK_ENDPOINT_MANAGEMENT;
  if (!required && status == MVK_ST_NOT_SUPPORTED) return;
  const char* expression =
      required ? "(MVK_ST_OK == status)" : "((MVK_ST_OK == status) || (MVK_ST_NOT_SUPPORTED == status))";
  MVK_panic("ASSERTION FAILED: %s:%d: \n\t%s, %llx, %llx\n", "endpoint", 0, expression, 0ull + status, 0ull + number);
}

}  // namespace

MVK_workloop* MVK_mbi_workloop() { return &workloop; }

MVK_status MVK_mbi_open_kernel_endpoints() {
  const MVK_status status = MVK_workloop_create(&workloop, "mvk_ep_work", nullptr, kStackBytes, kPriority);
  if (status != MVK_ST_OK) return status;
  for (const KernelEndpoint& endpoint : kKernelEndpoints)
    check(endpoint.number, endpoint.open(MVK_mbi_endpoint(0, endpoint.number)));
  return MVK_ST_OK;
}
