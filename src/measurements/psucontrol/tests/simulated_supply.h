#pragma once

#include <QStringList>
#include <map>
#include <mutex>

#include "support/serial/serial_peer.h"

namespace qelora::psucontrol {

/// A two-output supply on a serial port, with 10 Ω on output 1 and 100 Ω on output 2.
class SimulatedSupply {
 public:
  explicit SimulatedSupply(const QString& port_name);

  /// From now on commands that begin so are not carried out, and get this answer. With "" for both it is silent.
  void Answer(const QString& command, const QByteArray& answer);
  void BehaveAgain();

  /// All commands received, oldest first; and of them those that are no queries.
  QStringList Received() const;
  QStringList Changes() const;

 private:
  QByteArray Receive(const QByteArray& bytes);
  QByteArray Execute(const QString& command);
  double Volts(int output);
  int Status();

  mutable std::mutex mutex_;
  QByteArray line_;
  QStringList received_;
  std::map<QString, QByteArray> answers_;
  /// By command, such as "VSET1" or "BEEP".
  std::map<QString, double> settings_;
  test::SerialPeer peer_;
};

}  // namespace qelora::psucontrol
