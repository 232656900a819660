#pragma once

#include <QStringList>
#include <atomic>
#include <chrono>
#include <deque>
#include <map>
#include <mutex>
#include <random>

#include "support/serial/serial_peer.h"

namespace qelora::psucontrol {

/// A two-output supply on a serial port, with 10 Ω on output 1 and 100 Ω on output 2.
class SimulatedSupply {
 public:
  explicit SimulatedSupply(const QString& port_name);

  /// From now on commands that begin so are not carried out, and get this answer. With "" for both it is silent.
  void Answer(const QString& command, const QByteArray& answer);
  void BehaveAgain();
  /// From now on the model is told so much later.
  void DelayModel(std::chrono::milliseconds delay) { model_delay_ = delay; }
  /// From now on each reading is told so much later.
  void DelayReadings(std::chrono::milliseconds delay) { reading_delay_ = delay; }

  /// From now on some answers come late, twice, or with a byte lost or replaced by a digit.
  void DisturbAnswers() { is_disturbed_ = true; }
  /// Once it has received so many more bytes, the line loses all for so long, either way.
  void CutLine(int after_bytes, std::chrono::milliseconds duration);

  /// All commands received, oldest first; and of them those that are no queries.
  QStringList Received() const;
  QStringList Changes() const;
  /// The number that a command such as "VSET1" or "OUT" has set last.
  double Setting(const QString& command) const;

 private:
  using Clock = std::chrono::steady_clock;

  QByteArray Receive(const QByteArray& bytes);
  void Send(QByteArray answer);
  QByteArray Execute(const QString& command);
  double Volts(int output);
  int Status();

  mutable std::mutex mutex_;
  QByteArray line_;
  QStringList received_;
  std::map<QString, QByteArray> answers_;
  std::deque<std::pair<Clock::time_point, QByteArray>> on_their_way_;
  int bytes_before_cut_ = 0;
  std::chrono::milliseconds cut_length_{};
  Clock::time_point cut_until_;
  std::atomic<bool> is_disturbed_ = false;
  std::atomic<std::chrono::milliseconds> model_delay_{};
  std::atomic<std::chrono::milliseconds> reading_delay_{};
  std::minstd_rand random_{1};
  /// By command, such as "VSET1" or "BEEP".
  std::map<QString, double> settings_;
  test::SerialPeer peer_;
};

}  // namespace qelora::psucontrol
