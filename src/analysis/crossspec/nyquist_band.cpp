#include "analysis/crossspec/nyquist_band.h"

#include <algorithm>
#include <cmath>

#include "platform/numbers.h"

namespace qelora::crossspec {
namespace {

/// Half the rate may be shown rounded up, and what the window itself proposes must pass.
bool Exceeds(double hz, double half_rate_hz) {
  return hz > std::max(half_rate_hz, FrequencyText(half_rate_hz).toDouble());
}

}  // namespace

std::span<const float> NyquistBand::Cut(std::span<const float> curve) const {
  const std::span<const float> rest = curve.subspan(std::min<std::size_t>(first_line, curve.size()));
  return rest.first(std::min<std::size_t>(line_count, rest.size()));
}

std::optional<QString> BandScale::FaultOfStart(double from_hz) const {
  if (Exceeds(from_hz, half_rate_hz)) {
    return platform::FormatNumber(u"Начальная частота не может превышать 1/2 частоты дискретизации! (%.2lf)",
                                  half_rate_hz);
  }
  if (from_hz < 0) return "Начальная частота не может быть меньше 0!";
  return std::nullopt;
}

std::optional<QString> BandScale::FaultOfEnd(double to_hz) const {
  if (Exceeds(to_hz, half_rate_hz)) {
    return platform::FormatNumber(u"Конечная частота не может превышать 1/2 частоты дискретизации! (%.2lf)",
                                  half_rate_hz);
  }
  if (to_hz < 0) return "Конечная частота не может быть меньше 0!";
  return std::nullopt;
}

std::optional<QString> BandScale::FaultOfEnd(double to_hz, double from_hz) const {
  if (const std::optional<QString> fault = FaultOfEnd(to_hz)) return fault;
  if (std::min(to_hz, half_rate_hz) <= from_hz) return "Конечная частота не может быть меньше начальной!";
  return std::nullopt;
}

NyquistBand BandScale::Band(double from_hz, double to_hz) const {
  to_hz = std::min(to_hz, half_rate_hz);
  const auto lines_in = [this](double hz) { return block_length * hz / (2 * half_rate_hz); };
  return {
      .from_hz = from_hz,
      .to_hz = to_hz,
      .first_line = 1 + static_cast<int>(lines_in(from_hz)),
      .line_count = std::max(static_cast<int>(std::lround(lines_in(to_hz - from_hz))), 1),
      .line_hz = 2 * half_rate_hz / block_length,
  };
}

QString FrequencyText(double hz) {
  return platform::FormatNumber(u"%.2f", hz);
}

}  // namespace qelora::crossspec
