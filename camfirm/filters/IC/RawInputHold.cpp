/*
 * Takes both register banks of one raw input from the ISP resource service, and gives them back
 * through the engine server so that waiting jobs can run.
 */
#include "camfirm/filters/IC/RawInputHold.h"

#include "camfirm/IspEngine/CIspEngineServer.h"
#include "camfirm/IspEngine/Tq11/CIspHwResourceServiceTq11.h"

namespace {

using Resources = CIspHwResourceServiceTq11;

constexpr std::uint32_t kPatienceMs = 200;  // several times what a job takes

// The server serves the jobs that have waited for the bank.
void BankReturn(std::uint8_t section, std::uint32_t bank) {
  CIspEngineServer::pGlobalInstance->SendRegisterBankUpdate({section}, bank);
}

}  // namespace

// Without an engine nobody else uses the input.
bool RawInputHold::Take(std::uint32_t input) {
  auto* resources = static_cast<Resources*>(Resources::instance);
  if (held_ || !resources || !CIspEngineServer::pGlobalInstance) return held_ = true;
  section_ = static_cast<std::uint8_t>(IspSection::RawInput0 + input);
  const std::uint32_t user = resources->RegisterOneUser({.tag = UserTag("REPL")});
  for (std::uint32_t waited = 0; !held_ && waited < kPatienceMs; ++waited) {
    if (waited) KS_delay(0, 1);
    std::uint32_t first = 0, second = 0;
    if (!resources->BankHold({section_}, first, user, eHoldMode::Try)) continue;
    held_ = resources->BankHold({section_}, second, user, eHoldMode::Try);
    // A hold on one bank alone is given back before the next try, so that jobs which need it can
    // finish instead of waiting for this task.
    if (!held_) BankReturn(section_, first);
  }
  // The hold outlasts this registration; Release needs only the section and the bank.
  resources->UnRegisterOneUser(user);
  return held_;
}

void RawInputHold::Release() {
  if (!held_) return;
  held_ = false;
  if (!Resources::instance || !CIspEngineServer::pGlobalInstance) return;
  for (std::uint32_t bank = 0; bank < kIspBanks; ++bank) BankReturn(section_, bank);
}
