#pragma once

#include <map>
#include <set>

#include "sensfirm/kernel/drivers/MVK_interrupt_controller.h"
#include "standins/machine/Machine.h"

// An interrupt controller without registers: tests raise its lines, the kernel takes them.
class TestInterruptController : public MVK_device {
 public:
  explicit TestInterruptController(machine::Machine& machine) : MVK_device{kMethods, 0, 0, 0}, machine_(machine) {}

  void raise(MVK_interrupt_id id) {
    pending_.insert(id);
    update();
  }

 private:
  struct Handler {
    MVK_interrupt_handler function;
    void* context;
  };

  static TestInterruptController& of(MVK_device* device) { return *static_cast<TestInterruptController*>(device); }

  void update() {
    bool raised = false;
    for (MVK_interrupt_id id : pending_) raised |= enabled_.contains(id);
    machine_.setInterruptLine(raised);
  }

  void dispatch() {
    for (auto id = pending_.begin(); id != pending_.end();) {
      if (!enabled_.contains(*id)) {
        ++id;
        continue;
      }
      const Handler handler = handlers_[*id];
      pending_.erase(id);
      update();
      if (handler.function) handler.function(handler.context);
      id = pending_.begin();
    }
  }

  static MVK_status dispatch(MVK_device* device, std::uint32_t) {
    of(device).dispatch();
    return MVK_ST_OK;
  }
  static MVK_status enable(MVK_device* device, MVK_interrupt_id id, std::uint32_t on) {
    const bool before = of(device).enabled_.contains(id);
    on ? void(of(device).enabled_.insert(id)) : void(of(device).enabled_.erase(id));
    of(device).update();
    return before;
  }
  static MVK_status trigger(MVK_device* device, MVK_interrupt_id id) {
    of(device).raise(id);
    return MVK_ST_OK;
  }
  static MVK_status setHandler(MVK_device* device, MVK_interrupt_id id, MVK_interrupt_handler function, void* context) {
    of(device).handlers_[id] = {function, context};
    return MVK_ST_OK;
  }
  static MVK_status setOptions(MVK_device*, MVK_interrupt_id, std::uint32_t) { return MVK_ST_OK; }

  static inline const MVK_method kMethods[] = {
      MVK_unimplemented,
      MVK_unimplemented,
      MVK_unimplemented,
      MVK_METHOD(MVK_ICU_DISPATCH, dispatch),
      MVK_unimplemented,
      MVK_METHOD(MVK_ICU_ENABLE, enable),
      MVK_METHOD(MVK_ICU_TRIGGER, trigger),
      MVK_METHOD(MVK_ICU_SET_HANDLER, setHandler),
      MVK_unimplemented,
      MVK_METHOD(MVK_ICU_SET_OPTIONS, setOptions),
  };

  machine::Machine& machine_;
  std::set<MVK_interrupt_id> pending_;
  std::set<MVK_interrupt_id> enabled_;
  std::map<MVK_interrupt_id, Handler> handlers_;
};
