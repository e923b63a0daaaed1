#include "camfirm/IspEngine/CIspEngineServer.h"

CIspEngineServer::CIspEngineServer(const char* name, CObject* parent, int priority, std::uint32_t inputs,
                                   std::uint32_t connections, std::uint32_t rows, std::uint32_t columns,
                                   std::uint32_t depth)
    : CFilter(name, parent, priority, inputs, 0, 0),
      connectionCount_(connections),
      rows_(rows),
      columns_(columns),
      requestCount_(rows * columns * depth) {
  if (!mutexCmpnDma) mutexCmpnDma = chainLock_;
}

CIspEngineServer::~CIspEngineServer() {
  if (mutexCmpnDma == chainLock_) mutexCmpnDma = 0;
  if (pGlobalInstance == this) pGlobalInstance = nullptr;
}
