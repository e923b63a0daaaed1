#pragma once

#include "sensfirm/kernel/drivers/MVK_gpio.h"
#include "sensfirm/kernel/drivers/MVK_pmgr.h"
#include "sensfirm/kernel/drivers/MVK_scm.h"
#include "sensfirm/kernel/drivers/MVK_smb.h"
#include "sensfirm/kernel/drivers/MVK_spi.h"
#include "tests/sensfirm/Vnx/HubTest.h"

// For whatever sits on the sensors' buses. Attach models of the slaves in attachSlaves(), which comes before the body.
class BusTest : public HubTest {
 protected:
  virtual void attachSlaves() {}

  void openDevices() override {
    HubTest::openDevices();
    attachSlaves();
    MVK_device* const kDevices[] = {&_mvk_pmgr,  &_mvk_gpio,     &_mvk_spi,       &_mvk_smb_0,
                                    &_mvk_smb_1, &_mvk_scm_spi0, &_mvk_scm_i2cm0, &_mvk_scm_i2cm1};
    for (MVK_device* device : kDevices) ASSERT_EQ(MVK_dev_control(device, MVK_DEV_INIT), MVK_ST_OK);
  }
};
