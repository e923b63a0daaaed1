/*
 * Ties one pooled kernel resource to an object's lifetime, so the pool must exist before
 * construction and until destruction.
 */
#include "camfirm/service/CServiceResource.h"

#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

CServiceResource::CServiceResource() : resource_(CResourcePool::instance->ObjectAcquire()) { KS_defres(resource_, 1); }

CServiceResource::~CServiceResource() { CResourcePool::instance->Return(resource_); }
