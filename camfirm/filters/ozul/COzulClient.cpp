#include "camfirm/filters/ozul/COzulClient.h"

constinit COzulClient* COzulClient::instance = nullptr;
constinit bool COzulClient::inited = false;
