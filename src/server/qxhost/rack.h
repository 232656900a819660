#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "server/qxhost/hosted_module.h"

namespace qelora::qxhost {

/// The modules that are plugged in, and the thread that keeps their table current. Any thread may call.
class Rack {
 public:
  Rack();

  int TableDescriptor() const { return table_.Descriptor(); }
  /// One thread at a time may write a record.
  qxadc::LinkTable& Links() { return table_.As<qxadc::ModuleTable>()->Links(); }

  /// False when the address is taken or the table is full.
  bool Plug(qxadc::Address address, int serial, std::shared_ptr<qxadc::Module> module);
  void Unplug(qxadc::Address address);

  /// Null when there is no such module.
  std::shared_ptr<HostedModule> Find(qxadc::Address address) const;
  std::vector<std::shared_ptr<HostedModule>> Modules() const;

 private:
  void KeepPublishing(std::stop_token stop) const;

  const qxadc::SharedMemory table_;
  mutable std::mutex mutex_;
  std::map<qxadc::Address, std::shared_ptr<HostedModule>> modules_;
  std::jthread publisher_;
};

}  // namespace qelora::qxhost
