#pragma once

#include <QElapsedTimer>
#include <QObject>
#include <QStringList>
#include <functional>
#include <limits>
#include <span>
#include <vector>

#include "activex/unit/unit_host.h"
#include "support/client/client.h"
#include "support/remote/remote_window.h"

namespace qelora::test {

/// What a steady signal gives, by the program's accuracy.
struct Range {
  double low = 0;
  double high = 0;

  bool Holds(double value) const { return low <= value && value <= high; }
};

constexpr Range Near(double value, double tolerance) {
  return {value - tolerance, value + tolerance};
}

/// What counts of a result that holds many values.
using Figure = std::function<double(std::span<const float>)>;

/// Watches all that a program shows, sends and publishes of steady signals. Each value must stay what these give,
/// whatever happens beside the program, or be missing: NaN, or a read-out without a number.
///
///   test::Watch watch;
///   watch.AddReadout(window, "frequency", test::Near(1000, 0.05));
///   ... call `Look` every 50 ms or so until `IsRight`, then `Judge`, and go on looking while things happen ...
///   EXPECT_THAT(watch.Faults(), testing::IsEmpty());
class Watch {
 public:
  /// What the read-out with this `objectName` shows.
  void AddReadout(RemoteWindow& window, const QString& name, Range expected);
  /// The window's title, which must name the channel. One that says it is away is missing.
  void AddTitle(RemoteWindow& window, const QString& channel);
  /// Each result of this kind that the host gets.
  void AddResult(unit::UnitHost& host, int kind, Figure figure, Range expected);
  /// Results that must never come.
  void AddAlarm(unit::UnitHost& host, int kind);
  /// Each sample of the channel, which need not be there all the time.
  void AddChannel(Client& client, const QString& name, Range expected);

  /// Takes whatever has come.
  void Look();
  /// Whether every value has come since `Forget`, and the latest of each is right.
  bool IsRight() const;
  /// Whether nothing is shown, and nothing has come for a second.
  bool IsMissing() const;
  void Forget();

  /// From now on each wrong value is a fault.
  void Judge();
  /// One line for each value that has been wrong since then.
  QStringList Faults() const;
  /// The latest of each value.
  QString Summary() const;

 private:
  static constexpr double kMissing = std::numeric_limits<double>::quiet_NaN();

  struct Value {
    QString name;
    Range expected;
    /// Gives the values that have come since the last call; NaN stands for one that is missing.
    std::function<std::vector<double>()> take;
    bool is_alarm = false;
    double latest = kMissing;
    QElapsedTimer since_latest = {};
    /// The wrong ones.
    int count = 0;
    double lowest = 0;
    double highest = 0;
    double first_s = 0;
  };

  void Take(Value& value, double taken);

  std::vector<Value> values_;
  QElapsedTimer since_judging_;
  QObject context_;
};

}  // namespace qelora::test
