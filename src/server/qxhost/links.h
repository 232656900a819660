#pragma once

#include <future>
#include <list>

#include "drivers/btlink/library.h"
#include "drivers/ethlink/library.h"
#include "server/qxhost/open_slots.h"
#include "server/qxhost/stop_process.h"

namespace qelora::qxhost {

/// The Ethernet and Bluetooth libraries, for the host's users and for the rig. Any thread may call.
class Links {
 public:
  /// A module of the rig that the host keeps open itself.
  struct Own {
    qxadc::Address address;
    ModuleMaker make_module;
    QString place;  ///< For the journal.
  };

  Links(Rack& rack, drivers::btlink::Radio& radio, StopProcess& stop_process,
        const platform::Clock& clock = platform::SystemClock());
  ~Links();

  /// Begins what a user asks, and returns the socket on which the `LinkReply` will come; invalid when there is none.
  platform::FileDescriptor Serve(const qxadc::Request& request, UserId user);
  void Forget(UserId user) { slots_.Forget(user); }
  void FollowSleep(bool falls_asleep) { slots_.FollowSleep(falls_asleep); }
  bool Owns(qxadc::Address in_rack, UserId user) const { return slots_.Owns(in_rack, user); }

  /// These two do not wait for the link, and journal a failure.
  void OpenOwn(const Own& module, const drivers::ethlink::Endpoint& endpoint);
  void OpenOwn(const Own& module, drivers::btlink::DeviceAddress device);
  void CloseOwn(qxadc::Address address);
  void WaitForOwn(platform::Deadline deadline);

 private:
  Completion BeginOnEthernet(qxadc::Address name, const qxadc::LinkRequest& link, UserId user,
                             ModuleMaker make_module = {});
  /// `block` must outlive the completion.
  Completion BeginOnBluetooth(qxadc::Address name, const qxadc::LinkRequest& link, UserId user,
                              qxadc::DeviceInfoBlock& block);
  Completion OpenOnBluetooth(qxadc::Address slot, const qxadc::LinkRequest& link, UserId user,
                             ModuleMaker make_module = {});
  drivers::StatusWord SetMode(qxadc::Address name, int mode);
  drivers::btlink::Library& BluetoothSet(int type) { return type == qxadc::kTypeOltra ? tomu_ : osc_; }

  /// Each job has a thread of its own.
  void Run(std::function<void()> job);
  void RunOwn(const Own& module, Completion open);

  Rack& rack_;
  drivers::btlink::Radio& radio_;
  drivers::ethlink::Library ethernet_;
  drivers::btlink::Library tomu_;
  drivers::btlink::Library osc_;
  OpenSlots slots_;
  std::stop_source ending_;
  std::mutex mutex_;
  std::list<std::future<void>> jobs_;
};

}  // namespace qelora::qxhost
