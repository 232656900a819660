#pragma once

#include <QByteArray>
#include <cstdint>
#include <optional>

#include "platform/clock.h"
#include "qxadc/device_info.h"
#include "server/shared/listed_module.h"
#include "sync/Synchronization/source.h"

namespace qelora::synchronization {

/// Keeps a module open and its serial port buffering, and brings both back after a failure. The pauses that the port
/// needs pass between calls, so none of these waits. The module's number may pass to another one while it is unplugged:
/// that one is left alone, and the module is found under whatever number it comes back.
class ModuleLink {
 public:
  /// The row must outlive this.
  ModuleLink(const SyncSourceRow& row, const platform::Clock& clock);
  ModuleLink(const ModuleLink&) = delete;
  ~ModuleLink();

  void SetBaud(int baud);

  struct Reading {
    enum { kDone, kSettling, kFailed, kReopened, kGone } outcome;
    QByteArray bytes = {};
  };
  /// What the receiver has sent. The last three outcomes are failures, after which the port is set up anew.
  Reading ReadReceiver();

  /// The module's state, just asked for; empty when it does not answer.
  std::optional<qxadc::DeviceInfoBlock> ReadStatus() const;
  /// The same with the present time of its PTP clock.
  std::optional<qxadc::DeviceInfoBlock> ReadClock();
  void SetDeviceTime(std::int64_t time_s) const;

 private:
  enum class Step { kConfigure, kStart, kRead };

  void Configure() const;
  void Schedule(Step step);
  Reading Recover();
  bool IsLost() const;
  bool IsAt(int number) const;
  bool Reopen();

  template <typename Function, typename... Arguments>
  int Call(Function function, Arguments... arguments) const {
    return server::CallModule({row_.type, number_, row_.serial}, function, arguments...);
  }

  const SyncSourceRow& row_;
  int number_;  ///< The module's present one, within its type.
  const platform::Clock& clock_;
  int baud_;
  Step step_ = Step::kRead;
  platform::Clock::SteadyTime step_time_;
};

}  // namespace qelora::synchronization
