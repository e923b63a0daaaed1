// Where devices and the host's buffers lie in the image's virtual memory.

#include "sensfirm/kernel/MVK_vm.h"
#include "sensfirm/kernel/MVK_vm_layout.h"

namespace {
const MVK_vm_range ranges[] = {
    {MVK_VM_DEVICES, 0xffff'ffff'c100'0000, 0xffff'ffff'e100'0000},
    {2, 0xffff'ffff'e200'0000, 0xffff'ffff'e400'0000},
    {MVK_VM_HOST_BUFFERS, 0xffff'ffff'e500'0000, 0xffff'ffff'ee00'0000},
    {4, 0xffff'ffff'ef00'0000, 0xffff'ffff'f000'0000},
    {MVK_VM_SMALL_DEVICES, 0xffff'ffff'f100'0000, 0xffff'ffff'f200'0000},
    {},
};
}

const MVK_vm_range* _mvk_vm_ranges = ranges;
