// Puts the board's devices to rest before the processor loses its power, and starts them again afterwards.

#include <initializer_list>

#include "camfirm/IspEngine/DefaultImageTune.h"
#include "camfirm/IspEngine/driver/CISPBESProcDrv.h"
#include "camfirm/IspEngine/driver/CPIODMA.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/CDualStreamControllerBase.h"
#include "camfirm/common/controller/target/ControllerEvents.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/TunableManager.h"
#include "camfirm/drivers/FE/CConfigDrv.h"
#include "camfirm/drivers/FE/CFEStatsDrv.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/LPDP/CLPDPTq11.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/drivers/SPMI/CSpmiController.h"
#include "camfirm/ffw64_rtxc/ffw/CTimeProfiler.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CGPIOManager.h"
#include "camfirm/filters/LensController/CLensController.h"
#include "camfirm/filters/MotionCapture/CMotionCaptureBase.h"
#include "camfirm/service/PowerControlService/CPowerControlService.h"

namespace {

// The host reads how far the firmware got.
void Mark(std::uint32_t progress) { CEnvironment::instance->LogToGPR(progress, GPR_PROGRESS); }

// Drivers offer these hooks as pointers that may be null; the step is then left out.
void CallIfSet(void (*function)()) {
  if (function) function();
}

void SuspendBoard() {
  CSystemConfigurator* board = CSystemConfigurator::instance;
  if (!board) return;
  board->GpioSuspend();
  // ResumeBoard() loads these registers back, so they have to be saved while they still hold their
  // values.
  board->SaveHWRegConfigs();
  for (std::uint64_t bus = 0; bus < CSystemConfigurator::kSpmiBuses; ++bus)
    if (CSpmiController* controller = board->SpmiInstanceGet(bus)) controller->Suspend();
}

void ResumeI2C() {
  CSystemConfigurator* board = CSystemConfigurator::instance;
  // The check for the board sits in the loop condition, so without a board no bus is touched.
  // Buses without a controller are skipped.
  for (std::uint64_t bus = 0; board && bus < CSystemConfigurator::kSMBuses; ++bus) {
    CSMBusController* controller = board->SMBInstanceGet(bus);
    if (!controller) continue;
    controller->Reset();
    controller->SetSMBRegisters(bus, false);
    controller->ErrorCountReset();
  }
}

void ResumeBoard() {
  // This mark lies between two steps of ResumeBoard(), so the host can tell a hang in the GPIO
  // reset from one in the register reload.
  constexpr std::uint32_t kGpioDone = 0x5a06'02ff;
  CSystemConfigurator* board = CSystemConfigurator::instance;
  if (!board) return;
  board->GpioReset();
  Mark(kGpioDone);
  board->LoadHWRegConfigs();
  board->ResetParams();
}

void ResumeTunables() {
  TunableManager* tunables = TunableManager::GetInstance();
  if (!tunables) return;
  tunables->ReLoadAllTunables();
  // Has to follow the reload, because it works on the default table as the manager holds it
  // afterwards.
  DefaultImageTune(tunables->GetTunableTable(TUNABLE_DEFAULT));
}

void ResumeSensorLink() {
  CLPDPTq11* link = CSystemConfigurator::instance ? CSystemConfigurator::instance->LPDPInstanceGet() : nullptr;
  if (!link) return;
  link->Reset();
  link->ErrorCountReset();
}

// Steps of the capture filters' start after a suspension.
void ResumeCapture(CDSControllerBase& generation, std::uint64_t channel, std::initializer_list<std::uint32_t> steps) {
  constexpr std::uint32_t kResume = 0x541;
  for (const std::uint32_t step : steps) generation.PropertyWrite(channel, kResume, step);
}

}  // namespace

// The hook is called through a plain function pointer, so the controller comes as a void* and is
// cast back here.
void CDualStreamControllerBase::suspendWrapper(void* controller, int mode) {
  static_cast<CDualStreamControllerBase*>(controller)->SuspendHook(mode);
}

// Any mode other than BeforeSuspend resumes.
void CDualStreamControllerBase::SuspendHook(int mode) { mode == CEnvironment::BeforeSuspend ? Suspend() : Resume(); }

// Devices come to rest from the users down to the board: first the generation controller, then the
// lens loops, the supply rails and the buses. It uses generation_ throughout, so the controller
// must have been powered on. Each mark is written after its step, so the last one seen names the
// last step that finished.
void CDualStreamControllerBase::Suspend() {
  generation_->Reset();
  Mark(0x5a04'0100);
  // The lens loops would go on writing to chips without power.
  if (CLensController* lenses = generation_->LensController())
    for (std::uint64_t channel = 0; channel < channels_; ++channel) lenses->Suspend(channel);
  if (CPowerSupply::instance) CPowerSupply::instance->TurnOffAllRail();
  Mark(0x5a04'0200);
  SuspendBoard();
  Mark(0x5a04'0300);
  if (CMotionCaptureBase::instance) CMotionCaptureBase::instance->XWQRingBufferReset();
  Mark(0x5a04'0400);
  CallIfSet(CISPBESProcDrv::suspendFunc);
  Mark(0x5a04'0500);
  MultiSessionDestroy();
  profiler_->Profiling("CISP_CMD_SUSPEND_Done");
}

// A camera that the host had not stopped gets its supply back, so that it can be stopped or recover.
void CDualStreamControllerBase::ModulesPowerOn() {
  if (!CPowerSupply::instance) return;
  for (const Channel& channel : Channels()) {
    // The channel machines keep their state across the suspension, and this is how a camera that
    // was left running is recognised. Idle channels stay without supply.
    const int state = CFSM::instance->Get(channel.fsm);
    if (state == CHANNEL_STREAMING || state == CHANNEL_STANDBY)
      CPowerSupply::instance->TurnOnPower(channel.number, RAIL_ALL);
  }
}

void CDualStreamControllerBase::Resume() {
  // Keeps the mark for the host and the profiler's entry for the same step together.
  const auto done = [this](std::uint32_t progress, const char* label) {
    Mark(progress);
    profiler_->Profiling(label);
  };
  CConfigDrv::Instance()->TimerConfig(true, 2);
  profiler_->ProfilingBegin();
  profiler_->Profiling("RESUME_BEGIN");
  CConfigDrv::Instance()->Reset();
  done(0x5a06'0000, "ConfigDrv_Reset_Done");
  for (CPIODMA* engine : {CPIODMA::pInstance, CPIODMA::pInstance2})
    if (engine) engine->Init(true);
  done(0x5a06'0100, "Piodma_Reset_Done");
  ResumeI2C();
  // The marks name steps and don't rise with time: 0x0500 comes before 0x02ff, 0x03ff and 0x0400.
  // Compare them for equality, not by size.
  done(0x5a06'0500, "SMB_Reset_Done");
  ResumeBoard();
  done(0x5a06'03ff, "HWRegConfig_Reload_Done");
  ResumeTunables();
  done(0x5a06'0400, "Tunables_Reload_Done");
  // The capture start is split. Step 1 is written before the sensor link and the supply are reset,
  // steps 5 and 7 once the modules that were in use have power again.
  for (std::uint64_t channel = 0; channel < channels_; ++channel) ResumeCapture(*generation_, channel, {1});
  ResumeSensorLink();
  done(0x5a06'0600, "Sensor_Reset_Done");
  // The reset goes before ModulesPowerOn(), so that it can't undo the rails switched on there.
  if (CPowerSupply::instance) CPowerSupply::instance->Reset();
  ModulesPowerOn();
  done(0x5a06'0700, "PowerSupply_Reset_Done");
  for (std::uint64_t channel = 0; channel < channels_; ++channel) ResumeCapture(*generation_, channel, {5, 7});
  CallIfSet(CFEStatsDrv::resumeFunc);
  CallIfSet(CISPBESProcDrv::resumeFunc);
  if (CPowerControlService::instance) CPowerControlService::instance->Resume();
  // Comes after the drivers and the power service have resumed, since the generation controller
  // builds on them.
  generation_->Resume();
  done(0x5a06'0800, "CISP_CMD_RESUME_Done");
  // Shown after the last entry and before profiling ends, so that the output covers the whole
  // resume.
  profiler_->Show();
  profiler_->ProfilingEnd();
}
