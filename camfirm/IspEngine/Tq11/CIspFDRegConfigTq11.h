#pragma once

#include <cstdint>

#include "camfirm/IspEngine/CIspFDRegConfig.h"

class CBuffer;

class CIspFDRegConfigTq11 : public CIspFDRegConfig {
 public:
  static constexpr std::uint32_t kBytes = 648;

  // After CIspHWRegConfigTq11::Init, with the same count. Returns kFailed when the host grants no memory.
  static int Init(std::uint32_t images);
  static void Destroy();  // waits until all other images are deleted

  // A shadow image starts as a copy of the defaults.
  CIspFDRegConfigTq11(const char* name, CObject* parent, std::uint32_t bankId, bool isBank);
  ~CIspFDRegConfigTq11() override;

  // The words of a shadow image from the byte `offset` on.
  std::uint32_t* RegisterWindow(std::uint32_t offset) const;

  void CopySectionFrom(CIspFDRegConfig* source, std::uint32_t section, std::uint32_t how) override;
  void ResetSection(std::uint32_t section) override;
  void WritePipeSelToHW(std::uint32_t, std::uint32_t) override {}
  void DumpSectionRegister(std::uint32_t) override {}
  bool CmpSectionFrom(CIspFDRegConfig*, std::uint32_t, bool) override { return false; }

  // Fetches the control and result registers, whatever the arguments.
  void ReadResultFromHW(std::uint32_t section, std::uint32_t bank);

 private:
  // Consecutive registers, and where they lie in the image.
  struct Run {
    std::uint64_t address;
    std::uint32_t offset;
    std::uint32_t words;
  };

  void Fetch(Run run);
  void Put(Run run) const;
  void ReadBack(std::uint32_t section, bool control);
  void Commit(std::uint32_t bank, std::uint32_t section, bool control) const;

  CBuffer* buffer_ = nullptr;  // null in a bank
  std::uint32_t versions_[kSections] = {};
};
