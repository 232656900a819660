#pragma once

#include <QProcess>
#include <QString>
#include <optional>

namespace qelora::drill {

/// A program of the suite whose end can be explained afterwards. Killed when the object ends.
class Child {
 public:
  /// Throws when it does not start.
  explicit Child(const QString& program);
  /// One that runs already. How it ends cannot be known, and counts as well.
  explicit Child(qint64 process) : id_(process) {}
  ~Child();

  qint64 Id() const { return id_; }
  bool IsRunning() const;
  void Signal(int number) const;
  void WriteLine(const QByteArray& line);

  /// These three are for a child that has ended.
  bool HasEndedWell() const;
  bool HasDiedOf(int signal) const;
  /// The exit code or the signal.
  QString Ending() const;

 private:
  std::optional<QProcess> process_;
  qint64 id_ = 0;
};

/// The last lines of standard error of each program that has been a child in this home.
QString ErrorOutputOfChildren();

}  // namespace qelora::drill
