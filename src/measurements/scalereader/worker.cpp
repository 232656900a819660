#include "measurements/scalereader/worker.h"

#include <QDeadlineTimer>

#include "measurements/scalereader/frame_decoder.h"
#include "platform/serial/serial_line.h"
#include "platform/waiting.h"

namespace qelora::scalereader {
namespace {

constexpr int kBaud = 9600;
constexpr std::chrono::milliseconds kProbeTime{820};
constexpr std::chrono::milliseconds kReadingPause{300};
/// Longer than any pause within a frame.
constexpr std::chrono::milliseconds kSilence{50};

std::optional<float> AwaitWeight(platform::SerialLine& line, FrameDecoder& decoder) {
  const QDeadlineTimer deadline(kProbeTime);
  std::optional<float> grams;
  while (!decoder.IsSure() && !deadline.hasExpired()) {
    const QByteArray bytes = line.Read(std::chrono::milliseconds(deadline.remainingTime()));
    if (bytes.isEmpty()) break;
    // Slow scales may send a single frame in that time.
    for (const QByteArray& each : {bytes, line.Read(kSilence)}) {
      if (const std::optional<float> newer = decoder.Feed(each)) grams = newer;
    }
  }
  return grams;
}

}  // namespace

void ReadScales(const std::stop_token& stop, const ScaleHandlers& handlers) {
  FrameDecoder decoder;
  float newest = 0;
  const auto probe = [&](platform::SerialLine& line) {
    decoder = {};
    const std::optional<float> grams = AwaitWeight(line, decoder);
    newest = grams.value_or(newest);
    return grams.has_value();
  };
  const auto line = platform::FindSerialLine(kBaud, probe, stop);
  if (!line) return handlers.on_found(std::nullopt);

  QString port_name;
  do {
    newest = decoder.Feed(line->Read()).value_or(newest);
    handlers.on_weight(newest);
    if (line->Name() != port_name) handlers.on_found(port_name = line->Name());
  } while (platform::SleepUnlessStopped(kReadingPause, stop));
}

}  // namespace qelora::scalereader
