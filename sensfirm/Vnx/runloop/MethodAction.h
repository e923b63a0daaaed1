#pragma once

template <typename Class>
void callMethod(void* object, void (Class::*method)()) {
  (static_cast<Class*>(object)->*method)();
}

// An event source's action that calls a method of its context:
//
//   source.init(methodAction<&Sensor::readSamples>, this);
template <auto kMethod>
bool methodAction(void* object) {
  callMethod(object, kMethod);
  return false;
}
