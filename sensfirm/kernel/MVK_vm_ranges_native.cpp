// Natively, devices lie where they do in the image, and the host's buffers where a process has room for them.

#include "sensfirm/kernel/MVK_vm.h"
#include "sensfirm/kernel/MVK_vm_layout.h"

namespace {
const MVK_vm_range ranges[] = {
    {MVK_VM_DEVICES, 0xffff'ffff'c100'0000, 0xffff'ffff'e100'0000},
    {MVK_VM_HOST_BUFFERS, 0x6000'0000, 0x6900'0000},
    {},
};
}

const MVK_vm_range* _mvk_vm_ranges = ranges;
