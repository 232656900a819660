#pragma once

#include <QString>
#include <QTimer>
#include <atomic>
#include <chrono>
#include <functional>
#include <optional>
#include <vector>

#include "server/dataport/dataport.h"
#include "server/shared/host_calls.h"

namespace qelora::vibgauge {

struct Module {
  QString name;  ///< with its serial number
  int type = 0;
  int dsp = 0;
  int serial = 0;
  bool has_external_clock = false;
};

/// A line of a module's digital port. The module's index may change while the line is set.
struct Pin {
  int module_serial = 0;
  int bit = 0;

  bool operator==(const Pin&) const = default;
};

/// The alarm output: a contact that closes for a hold time, and the digital line that follows it as soon as the
/// modules' host answers. Its end waits for that.
class DryContact {
 public:
  /// `report_failure` gets the code of a call that the module refused.
  DryContact(dataport::CDataportCtrl& port, std::function<void(int)> report_failure);

  /// Asks the server for its modules again, and sets the pin anew in case its module has just come back.
  void ReadModules();
  /// In the server's order.
  const std::vector<Module>& modules() const { return modules_; }
  std::optional<int> IndexOf(int module_serial) const;
  /// An external clock comes in through a digital port, so no line is driven while any module uses one.
  bool CanDrivePins() const;

  /// Makes the pin an output that shows the contact's state, and clears the one before it if that was set.
  void Connect(const std::optional<Pin>& pin);

  void Close(std::chrono::seconds hold);
  void Open();
  /// May be called from any thread.
  bool IsClosed() const { return closed_; }

 private:
  void Drive(bool high);

  dataport::CDataportCtrl& port_;
  std::function<void(int)> report_failure_;
  std::vector<Module> modules_;
  std::optional<Pin> pin_;
  std::atomic<bool> closed_ = false;
  QTimer hold_;
  /// An "on" is outdated by any later order; an "off" never is, as that may be for another line.
  std::atomic<int> last_order_ = 0;
  server::HostCalls calls_;
};

}  // namespace qelora::vibgauge
