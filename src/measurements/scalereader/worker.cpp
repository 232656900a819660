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

std::optional<float> AwaitWeight(platform::SerialLine& line, FrameDecoder& decoder) {
  const QDeadlineTimer deadline(kProbeTime);
  do {
    const QByteArray bytes = line.Read(std::chrono::milliseconds(deadline.remainingTime()));
    if (bytes.isEmpty()) break;
    if (const std::optional<float> grams = decoder.Feed(bytes)) return grams;
  } while (!deadline.hasExpired());
  return std::nullopt;
}

}  // namespace

void ReadScales(const std::stop_token& stop, const ScaleHandlers& handlers) {
  FrameDecoder decoder;
  std::optional<float> grams;
  const auto probe = [&](platform::SerialLine& line) {
    decoder = {};
    grams = AwaitWeight(line, decoder);
    return grams.has_value();
  };
  const auto line = platform::FindSerialLine(kBaud, probe, stop);
  if (!line) return handlers.on_found(std::nullopt);

  handlers.on_weight(*grams);
  handlers.on_found(line->Name());
  while (platform::SleepUnlessStopped(kReadingPause, stop)) {
    grams = decoder.Feed(line->Read()).value_or(*grams);
    handlers.on_weight(*grams);
  }
}

}  // namespace qelora::scalereader
