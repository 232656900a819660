#pragma once

#include <QObject>
#include <array>
#include <functional>
#include <map>
#include <optional>
#include <thread>
#include <vector>

#include "devices/btsetup/radio.h"
#include "devices/common/status.h"
#include "platform/job_thread.h"
#include "qxadc/device_type.h"

namespace qelora::btsetup {

inline constexpr int kMostRows = 10;
inline constexpr char kUnknownText[] = "Не определено";

/// The kinds of result that a host gets.
enum class Report { kNumbers = 0, kNoRadio = 256, kActivation = 257, kNothingFound = 258, kDeactivation = 259 };
/// The value of all but the first.
enum Outcome { kDone = 0, kFailed = 1, kNotAvailable = 2 };

struct Row {
  int type = qxadc::kTypeOltra;
  std::vector<FoundModule> found;
  int choice = -1;  ///< An index into `found`, if it is one.
  bool is_connected = false;
  devices::RowStatus status{.text = kUnknownText};
};

/// The wizard without its window: its rows, and the search, connection and disconnection, which run on another thread.
class Connector : public QObject {
  Q_OBJECT

 public:
  enum class Phase { kCountingRadios, kIdle, kSearching, kSwitching, kNoRadio };

  explicit Connector(const devices::BtSettings& timeouts);
  /// Closes the links.
  ~Connector() override;

  Phase CurrentPhase() const { return phase_; }
  bool IsConnected() const { return !links_.empty(); }
  bool MayActivate() const;
  bool MayDeactivate() const { return phase_ == Phase::kIdle && IsConnected(); }

  int RowCount() const { return row_count_; }
  const Row& RowAt(int row) const { return rows_[row]; }
  /// A connected row stays; the others are set to the first type.
  void ApplyRows(int count);
  void SetType(int row, int type);
  void Choose(int row, int choice);

  /// Looks for the type of this row, and then lists the modules for every row. It ends any connection.
  void StartSearch(int row);
  void Activate();
  void Deactivate();
  /// Lets the connected rows follow their links.
  void WatchLinks();

 signals:
  void Changed();
  void Reported(qelora::btsetup::Report report, const std::vector<float>& values);

 private:
  void WatchRadios(const std::stop_token& stop);
  void OnRadioCount(int count);
  void FinishSearch(const std::vector<std::vector<FoundModule>>& found_for_rows);
  /// Connects the rows from this one on.
  void ActivateFrom(int row);
  void FinishActivation(int row, std::optional<int> connected_slot);
  void CloseLinks();
  /// Finds and connects the module with this number anew.
  void Restore(int type, int number);
  void TakeNewSlots(int type, const std::vector<FoundModule>& found);

  void ShowInAllRows(const QString& text);
  void Enter(Phase phase);
  /// From another thread: goes on on the connector's own, unless the radio has gone.
  void Resume(std::function<void()> step);

  const devices::BtSettings timeouts_;
  Phase phase_ = Phase::kCountingRadios;
  int row_count_ = 1;
  std::array<Row, kMostRows> rows_;
  /// Each type has at most one link: to the module that was found in this slot.
  std::map<int, int> links_;
  bool is_restoring_ = false;
  std::stop_source ending_;
  platform::JobThread jobs_;
  std::jthread radio_watch_;
};

}  // namespace qelora::btsetup
