#pragma once

#include <QByteArray>
#include <optional>

#include "measurements/psucontrol/psu_state.h"
#include "platform/serial/serial_line.h"

namespace qelora::psucontrol {

inline constexpr int kBaud = 2400;

/// The supply's commands. Each is one exchange, which takes 3.1 s when the supply is silent.
/// Queries are empty, and setters false, when the supply did not answer "OK".
class PsuLink {
 public:
  explicit PsuLink(platform::SerialLine& line) : line_(line) {}

  /// The supply's model designation; empty when the port has something else, or nothing.
  std::optional<QString> CheckModel();
  std::optional<float> QueryReading(Quantity quantity);
  std::optional<unsigned> QueryStatus();

  bool SetOutputs(bool on);
  bool SetBeep(bool on);
  bool SetTracking(int mode);
  bool SetDigitalSupply(DigitalSupply kind);
  bool SetLimit(Quantity quantity, float value);

 private:
  /// The answer, if it holds "OK".
  std::optional<QString> Exchange(const QString& command);
  QByteArray ReadAnswer();

  platform::SerialLine& line_;
};

}  // namespace qelora::psucontrol
