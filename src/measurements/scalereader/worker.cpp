#include "measurements/scalereader/worker.h"

#include <QDeadlineTimer>
#include <cmath>

#include "measurements/scalereader/frame_decoder.h"
#include "platform/serial/serial_line.h"
#include "platform/waiting.h"

namespace qelora::scalereader {
namespace {

constexpr int kBaud = 9600;
constexpr std::chrono::milliseconds kProbeTime{820};
constexpr std::chrono::milliseconds kReadingPause{300};
constexpr std::chrono::seconds kWeightLasts{3};
/// Longer than any pause within a frame.
constexpr std::chrono::milliseconds kSilence{100};

std::optional<float> AwaitWeight(platform::SerialLine& line, FrameDecoder& decoder) {
  // Slow scales may send a single frame in that time, and then only the silence behind it shows that it is whole.
  const QDeadlineTimer deadline(kProbeTime + kSilence);
  std::optional<float> grams;
  bool is_silent = false;
  while (!decoder.IsSure() && !deadline.hasExpired()) {
    const bool was_silent = is_silent;
    const QByteArray bytes = line.Read(was_silent ? std::chrono::milliseconds(deadline.remainingTime()) : kSilence);
    is_silent = bytes.isEmpty();
    if (was_silent && is_silent) break;
    if (const std::optional<float> newer = decoder.Feed(bytes)) grams = newer;
  }
  return grams;
}

}  // namespace

void ReadScales(const std::stop_token& stop, const ScaleHandlers& handlers) {
  FrameDecoder decoder;
  float newest = 0;
  QDeadlineTimer end_of_newest;
  const auto take = [&](std::optional<float> grams) {
    if (!grams) return false;
    newest = *grams;
    end_of_newest.setRemainingTime(kWeightLasts);
    return true;
  };
  const auto probe = [&](platform::SerialLine& line) {
    decoder = {};
    return take(AwaitWeight(line, decoder));
  };
  const auto line = platform::FindSerialLine(kBaud, probe, stop);
  if (!line) return handlers.on_found(std::nullopt);

  QString port_name;
  do {
    take(decoder.Feed(line->Read()));
    if (!std::isnan(newest) && end_of_newest.hasExpired()) {
      newest = NAN;
      decoder = {};  // It compares a weight with the last ones.
    }
    handlers.on_weight(newest);
    if (line->Name() != port_name) handlers.on_found(port_name = line->Name());
  } while (platform::SleepUnlessStopped(kReadingPause, stop));
}

}  // namespace qelora::scalereader
