#pragma once

#include "camfirm/drivers/FE/CConfigDrv.h"
#include "camfirm/ffw64_rtxc/ffw/CRoot.h"
#include "standins/camhost/IspTimerModel.h"
#include "tests/camfirm/KernelTest.h"
#include "tests/camfirm/LogCapture.h"

// A KernelTest whose ISP counts its time code.
class IspTimeTest : public KernelTest {
 protected:
  IspTimeTest() { machine.bus.attach(camhost::IspTimerModel::kBase, camhost::IspTimerModel::kSize, timer_); }
  ~IspTimeTest() override {
    delete CConfigDrv::instance;
    delete CRoot::Instance();  // the driver's parent
  }

  LogCapture log;

 private:
  camhost::IspTimerModel timer_{machine};
};
