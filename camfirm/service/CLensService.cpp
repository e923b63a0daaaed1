#include "camfirm/service/CLensService.h"

constinit CLensService* CLensService::instance = nullptr;

CLensService::CLensService(const char* name, CObject* parent) : CObject(name, parent) { instance = this; }

CLensService::~CLensService() { instance = nullptr; }

int CLensService::AddLenXYPos(std::uint64_t, const _sLenPositionXY*) { return 0; }
