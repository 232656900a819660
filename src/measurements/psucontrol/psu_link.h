#pragma once

#include <QByteArray>
#include <functional>
#include <optional>

#include "measurements/psucontrol/psu_state.h"
#include "platform/serial/serial_line.h"

namespace qelora::psucontrol {

inline constexpr int kBaud = 2400;

/// The supply's commands. Each is one exchange, which takes 3.1 s when the supply is silent.
/// Queries are empty, and setters false, when the supply did not answer "OK".
///
/// An answer does not say to which command it belongs. So after one that was late, lost or damaged the supply is first
/// asked for its model, which no other answer holds, and all that comes before that is passed over.
class PsuLink {
 public:
  /// `on_answer` is called after each answer that counts.
  explicit PsuLink(platform::SerialLine& line, std::function<void()> on_answer = {})
      : line_(line), on_answer_(std::move(on_answer)) {}

  /// The supply's model designation; empty when the port has something else, or nothing.
  std::optional<QString> CheckModel();
  std::optional<float> QueryReading(Quantity quantity);
  std::optional<unsigned> QueryStatus();

  /// "Off" is also sent to a supply that can hear, but not be heard.
  bool SetOutputs(bool on);
  bool SetBeep(bool on);
  bool SetTracking(int mode);
  bool SetDigitalSupply(DigitalSupply kind);
  bool SetLimit(Quantity quantity, float value);

  /// Else each command has to wait for the model first.
  bool IsInStep() const { return in_step_; }
  /// For a caller who has seen that answers and commands no longer belong together.
  void FallOutOfStep() { in_step_ = false; }

 private:
  /// The answer, if it holds "OK".
  std::optional<QString> Exchange(const QString& command);
  bool Send(const QString& command);
  QByteArray ReadAnswer(std::chrono::milliseconds timeout);

  platform::SerialLine& line_;
  const std::function<void()> on_answer_;
  bool in_step_ = false;
};

}  // namespace qelora::psucontrol
