/*
 * Ties several streams into a group that publishes, as properties, its master and the
 * configuration keys it supports.
 */
#include "standins/hostrt/tavrosk/TvkVexpaCaptureSynchronizedStreamsGroup.h"

#include "standins/hostrt/World.h"
#include "standins/hostrt/tavrosk/VexpaKeys.h"

using hostrt::Value;
using hostrt::World;

TvkVexpaCaptureSynchronizedStreamsGroup::TvkVexpaCaptureSynchronizedStreamsGroup(TvkVexpaCaptureStreams members)
    : TvkPropertyStore("group"), members_(std::move(members)) {
  // at() throws std::out_of_range for an empty list, so a group can't exist without a master.
  store(kVexpaCaptureSynchronizedStreamsGroupProperty_SynchronizationMaster, Value::object(members_.at(0)));
  store(kVexpaCaptureSynchronizedStreamsGroupProperty_MasterConfigurationSupportedKeys,
        Value::array({kVexpaCaptureSynchronizedStreamsGroupMasterConfigurationKey_SlaveConfigurationByPortType}));
}

TvkVexpaCaptureStreams TvkVexpaCaptureSynchronizedStreamsGroup::streams() const {
  // A refusal looks like a group without streams, as no error is passed on.
  return World::current().admit("group streams", nullptr) ? members_ : TvkVexpaCaptureStreams();
}
