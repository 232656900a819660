#pragma once

// For tests of the network data link, whose port is fixed.

#include <QString>
#include <QStringList>
#include <span>

#include "support/home.h"
#include "support/process.h"

namespace qelora::test {

/// Moves the whole process into a new network that has only loopback. It must have no threads yet, so call this in the
/// initializer of a constant. False when the user may not.
bool EnterOwnNetwork();

/// An address that counts as one of this computer, as long as the object lives. Only for an own network.
class ExtraAddress {
 public:
  explicit ExtraAddress(const QString& address);
  ~ExtraAddress();

 private:
  const QString address_;
};

/// A second installation, in a second network that a cable joins to ours.
class OtherComputer {
 public:
  static constexpr char kOurAddress[] = "10.8.0.1";
  static constexpr char kAddress[] = "10.8.0.2";

  OtherComputer();
  ~OtherComputer();

  /// Runs `work` with the other home as the current one.
  void Visit(const std::function<void()>& work);
  /// The arguments of `kRunner` that run a program of the suite in the other network.
  QStringList Command(const QString& program, const QStringList& arguments = {}) const;
  static constexpr char kRunner[] = "/usr/bin/nsenter";

 private:
  void SwapHomes();

  Process network_;
  QList<QByteArray> resting_home_;
  std::unique_ptr<Home> home_;
};

/// Senders and receivers in Python, which share no code with the programs: see link_peer.py.
class LinkPeer {
 public:
  LinkPeer();

  /// Runs one line, and returns the value if it is an expression. Throws when it fails.
  QString Run(const QString& line);
  double Number(const QString& expression) { return Run(expression).toDouble(); }
  /// Waits until the expression is true.
  [[nodiscard]] bool Sees(const QString& condition) { return Run("wait(lambda: " + condition + ')') == "True"; }

 private:
  Process process_;
};

/// How many samples are not those that the peer's `Sender.stream` gives channel `number` from sample `first` on.
int CountWrongSamples(std::span<const float> samples, int number, std::int64_t first);

/// Every server starts a hidden `netpublish`, which in a test ends by itself unless it finds another one to hide.
/// Call this between the start of the server and that of the test's own.
void AwaitNoNetpublish();

}  // namespace qelora::test
