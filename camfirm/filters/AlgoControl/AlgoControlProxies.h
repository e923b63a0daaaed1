#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

class CAlgoControl;

enum eAlgoControlMapping : std::uint32_t {
  ALGOCONTROL_MAPPING_PER_CHANNEL = 0,  // each channel has its own instances, which know it as channel 0
  ALGOCONTROL_MAPPING_SHARED = 1,       // entry 0 serves all channels
};

// Stands for one part of the processing pipe, and forwards its settings to one or two instances of algorithm control.
// A proxy runs in the caller's task and owns no instance.
class CAlgoControlProcBase : public CObject {
 public:
  CAlgoControlProcBase(const char* name, CObject* parent, std::uint64_t handleCount, eAlgoControlMapping mapping);
  ~CAlgoControlProcBase() override;

  virtual void MapChannel(std::uint64_t channel, std::uint64_t* index, std::uint64_t* instanceChannel) const;
  // Either instance may be null. An index beyond the handle count is ignored.
  virtual void InitHandle(std::uint64_t index, CAlgoControl* primary, CAlgoControl* secondary);
  virtual int PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value);
  // UNBUILT: MapComponent, ComponentEnable, ComponentRegionSet and PropertyRead

 protected:
  struct Handle {
    CAlgoControl* primary;
    CAlgoControl* secondary;
  };

  // Calls the operation of each instance that serves the channel, and returns their results ORed together.
  template <typename... Parameters, typename... Arguments>
  int Both(int (CAlgoControl::*operation)(std::uint64_t, Parameters...), std::uint64_t channel,
           Arguments... arguments) const {
    const Handle handle = HandleGet(channel);
    const int first = handle.primary ? (handle.primary->*operation)(channel, arguments...) : 0;
    return handle.secondary ? first | (handle.secondary->*operation)(channel, arguments...) : first;
  }

  // Also replaces the channel with the number that the instances know it by.
  Handle HandleGet(std::uint64_t& channel) const;

 private:
  Handle* handles_;
  std::uint64_t handleCount_;
  eAlgoControlMapping mapping_;
};

// The raw blocks.
class CAlgoControlBayerProc : public CAlgoControlProcBase {
 public:
  using CAlgoControlProcBase::CAlgoControlProcBase;
  // UNBUILT: the settings of the raw blocks
};

// The noise and colour blocks.
class CAlgoControlNoiClrProc : public CAlgoControlProcBase {
 public:
  using CAlgoControlProcBase::CAlgoControlProcBase;
  int HITHBufferSizeGet(std::uint64_t channel, std::uint32_t* size);
  // UNBUILT: the settings of the noise and colour blocks
};

// The back-end scalers.
class CAlgoControlBESProc : public CAlgoControlProcBase {
 public:
  using CAlgoControlProcBase::CAlgoControlProcBase;
  // UNBUILT: the settings of the back-end scalers
};
