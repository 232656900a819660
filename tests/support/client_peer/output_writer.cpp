#include "output_writer.h"

#include <QFile>
#include <cmath>
#include <thread>
#include <utility>
#include <vector>

#include "platform/waiting.h"

namespace qelora::test {

using namespace std::chrono_literals;

std::optional<double> QueueSignal(dataport::CDataportCtrl& port, int dac_channel, std::span<const float> millivolts,
                                  double lead_s) {
  double start_s = 0;
  const auto is_queued = [&] {
    const int echo = port.IdChanDac(dac_channel);
    if (echo < 0) return false;
    const double echo_rate_hz = port.Frequency(echo);
    start_s = (static_cast<double>(port.CurrentSample(echo)) + std::round(lead_s * echo_rate_hz)) / echo_rate_hz;
    const double end_s = start_s + static_cast<double>(millivolts.size()) / port.FrequencyDac(dac_channel);
    return port.PutData(dac_channel, end_s, millivolts) == 0;
  };
  return platform::PollUntil(is_queued, 20s, 10ms) ? std::optional(start_s) : std::nullopt;
}

void RepeatSignal(dataport::CDataportCtrl& port, int dac_channel, std::span<const float> millivolts,
                  const QString& origins_path) {
  constexpr double kLeastLeadS = 0.3;
  constexpr double kMostLeadS = 1;
  QFile origins(origins_path);
  origins.open(QIODevice::Append | QIODevice::Unbuffered);
  std::optional<std::int64_t> origin;
  std::int64_t written_to = 0;
  for (std::vector<float> block;; std::this_thread::sleep_for(20ms)) {
    const int echo = port.IdChanDac(dac_channel);
    const double rate_hz = port.FrequencyDac(dac_channel);
    if (echo < 0 || rate_hz <= 0) continue;
    const auto frame_at = [&](double time_s) -> std::int64_t { return std::llround(time_s * rate_hz); };
    if (const std::int64_t now = frame_at(port.OriginTime(echo)); std::exchange(origin, now) != now) {
      origins.write(QByteArray::number(qint64{now}) + '\n');
      written_to = 0;
    }
    const double now_s = port.CurrentTime(echo);
    const std::int64_t end = frame_at(now_s + kMostLeadS);
    block.clear();
    for (std::int64_t frame = std::max(written_to, frame_at(now_s + kLeastLeadS)); now_s >= 0 && frame < end; ++frame) {
      block.push_back(millivolts[frame % millivolts.size()]);
    }
    if (port.PutData(dac_channel, static_cast<double>(end) / rate_hz, block) == 0) written_to = end;
  }
}

}  // namespace qelora::test
