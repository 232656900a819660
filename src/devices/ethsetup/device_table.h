#pragma once

#include <QObject>
#include <future>
#include <optional>
#include <thread>
#include <vector>

#include "devices/common/list_files.h"
#include "devices/ethsetup/row_state.h"
#include "platform/clock.h"
#include "platform/job_thread.h"

namespace qelora::ethsetup {

/// The wizard's entries and what it finds out about them. All that may take time runs on other threads, which work on
/// copies of the entries.
class DeviceTable : public QObject {
  Q_OBJECT

 public:
  explicit DeviceTable(devices::WizardSettings settings, const platform::Clock& clock = platform::SystemClock());

  int Count() const { return settings_.count; }
  void SetCount(int count);
  bool OnlyChecked() const { return settings_.only_checked; }
  void SetOnlyChecked(bool only_checked) { settings_.only_checked = only_checked; }
  const QString& Address(int index) const { return settings_.entries[index].address; }
  /// Another address forgets all that was known of the entry.
  void SetAddress(int index, const QString& text);
  const devices::RowStatus& Status(int index) const { return rows_[index].status; }

  /// With their numbers assigned.
  devices::WizardSettings Settings() const;
  std::vector<devices::NetDeviceEntry> BrokerList() const;
  /// False while only checked entries are wanted and there is none.
  bool MayActivate() const;

  /// Does nothing for an empty entry, or while another is being checked.
  void CheckRow(int index);
  std::optional<int> RowBeingChecked() const;
  void ForgetChecks();

  void Initialize();
  void AbortInitialisation() { initialisation_.request_stop(); }
  bool IsInitialising() const { return initialisation_.joinable(); }

  /// One tick of the status monitor.
  void Monitor();

 signals:
  /// Something has changed between two ticks.
  void Changed();

 private:
  struct Check {
    int index;
    QString address;
    Moment deadline;
    std::future<int> type;  ///< 0 unless it is one of our modules.
    std::jthread thread;
  };

  void FollowCheck(Moment now);
  void FetchConnectedText(int index, int dsp);
  /// From any thread: makes a change on the table's own, unless the entry has got another address meanwhile.
  void ChangeLater(int index, const QString& address, std::function<void()> change);

  const platform::Clock& clock_;
  devices::WizardSettings settings_;
  std::vector<RowState> rows_;
  std::optional<Check> check_;
  platform::JobThread label_reader_;
  std::jthread initialisation_;
};

}  // namespace qelora::ethsetup
