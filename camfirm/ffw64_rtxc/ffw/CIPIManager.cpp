#include "camfirm/ffw64_rtxc/ffw/CIPIManager.h"

constinit CIPIManager* CIPIManager::instance = nullptr;

CIPIManager::CIPIManager(const char* name, CObject* parent) : CObject(name, parent) { instance = this; }

CIPIManager::~CIPIManager() { instance = nullptr; }
