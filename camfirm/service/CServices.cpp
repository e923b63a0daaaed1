#include "camfirm/service/CServices.h"

#include "camfirm/service/CLensService.h"
#include "camfirm/service/CPipelineDecimationService.h"
#include "camfirm/service/CProcWindowService.h"
#include "camfirm/service/CTuningParamService.h"

CServices::CServices(const char* name, CObject* parent) : CObject(name, parent) {
  char child[kNameBytes];
  new CLensService(NameAppend(child, "lens"), this);
  new CTuningParamService(NameAppend(child, "tuning"), this);
  new CPipelineDecimationService(NameAppend(child, "Decimation"), this);
  new CProcWindowService(NameAppend(child, "ProcWin"), this);
}
