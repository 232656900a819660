#pragma once

#include <QDeadlineTimer>
#include <QString>
#include <QStringList>
#include <chrono>
#include <memory>
#include <optional>

#include "child.h"
#include "support/client/client.h"
#include "support/remote/remote_window.h"
#include "support/steady/rows.h"
#include "support/watch/watch.h"

namespace qelora::drill {

/// A program that measures a steady signal, or what another program makes of one. All that it shows and publishes must
/// be what the rig gives, or be missing.
class Meter {
 public:
  /// `prefix` stands before the names of the row's signals: the titles of the programs whose results it measures.
  explicit Meter(const test::Row& row, const QString& prefix = {});

  QString Program() const { return row_.program; }
  bool IsStarted() const { return process_ != nullptr; }
  /// Whether what it measures is there.
  bool HasSignal(test::Client& client) const;

  /// Starts it with these choices, and has it save them.
  void SetUp(test::Client& client);
  void Start();
  void CheckLives() const;
  /// As `drill::End`.
  void End(int signal);
  void StopFor(std::chrono::milliseconds duration);
  /// From now on its channels are watched through this one, until it has gone.
  void UseServer(test::Client& client);
  void ForgetServer();

  void Look();
  /// Whether each of its values has come since `Forget`, and is right.
  bool IsRight() const;
  void Forget();
  QString Summary() const;
  /// The false values since the last call.
  QStringList TakeFaults();

 private:
  void GoOn();
  void Collect(std::optional<test::Watch>& watch);

  const test::Row row_;
  const QString prefix_;
  const QString measured_;
  std::unique_ptr<Child> process_;
  QDeadlineTimer stopped_until_;
  bool is_stopped_ = false;
  std::optional<test::RemoteWindow> window_;
  /// What it shows, and what it publishes.
  std::optional<test::Watch> shown_;
  std::optional<test::Watch> published_;
  QStringList faults_;
};

}  // namespace qelora::drill
