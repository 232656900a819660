#include "support/trace.h"

#include <QFile>
#include <QFileInfo>
#include <QJsonArray>
#include <QJsonDocument>
#include <algorithm>
#include <chrono>
#include <cmath>
#include <stdexcept>

#include "platform/bytes.h"
#include "support/home.h"
#include "support/wait.h"

namespace qelora::test {
namespace {

/// The lines that are whole.
std::vector<QJsonDocument> JsonLines(const QString& path) {
  QByteArrayList lines = ReadFile(path).split('\n');
  lines.removeLast();
  std::vector<QJsonDocument> documents;
  for (const QByteArray& line : lines) documents.push_back(QJsonDocument::fromJson(line));
  return documents;
}

}  // namespace

double TraceClock() {
  return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

float TracedSignal::Peak() const {
  float peak = 0;
  for (const float value : volts) peak = std::max(peak, std::abs(value));
  return peak;
}

Trace::Trace(const RigModule& module)
    : path_(module.trace),
      inputs_{path_ + ".in", static_cast<int>(module.inputs.size()), &TraceRun::in, &TraceRun::rate_hz},
      outputs_{path_ + ".out", module.dac_outputs, &TraceRun::out, &TraceRun::dac_rate_hz} {
  if (path_.isEmpty()) throw std::runtime_error("the module has no trace");
}

std::vector<TraceRun> Trace::Runs() const {
  std::vector<TraceRun> runs;
  for (const QJsonDocument& line : JsonLines(path_)) {
    runs.push_back({line["in"].toInteger(), line["out"].toInteger(), line["rate"].toDouble(),
                    line["dac_rate"].toDouble(), line["clock"].toDouble()});
  }
  return runs;
}

std::vector<PortChange> Trace::PortChanges() const {
  std::vector<PortChange> changes;
  for (const QJsonDocument& line : JsonLines(path_ + ".port")) {
    const QJsonArray pwm = line["pwm"].toArray();
    changes.push_back({line["clock"].toDouble(),
                       static_cast<std::uint32_t>(line["lines"].toInteger()),
                       {pwm[0].toDouble(), pwm[1].toDouble(), pwm[2].toDouble()}});
  }
  return changes;
}

std::int64_t Trace::Side::Frames() const {
  if (width == 0) throw std::runtime_error("the module has nothing for " + path.toStdString());
  return QFileInfo(path).size() / (width * std::int64_t{sizeof(float)});
}

std::vector<float> Trace::Side::Column(int column, std::int64_t first, std::int64_t end) const {
  const std::int64_t frame_bytes = width * std::int64_t{sizeof(float)};
  QFile file(path);
  if (column < 0 || column >= width || !file.open(QIODevice::ReadOnly) || !file.seek(first * frame_bytes)) {
    throw std::runtime_error(QString("cannot read column %1 of %2").arg(column).arg(path).toStdString());
  }
  const std::vector<float> frames = platform::VectorFromBytes<float>(file.read((end - first) * frame_bytes));
  std::vector<float> volts(frames.size() / width);
  for (std::size_t frame = 0; frame < volts.size(); ++frame) volts[frame] = frames[frame * width + column];
  return volts;
}

std::vector<Trace::Extent> Trace::Extents(const Side& side) const {
  // The frames are counted first, so that those of a run that begins meanwhile are not taken for the last one's.
  const std::int64_t frames = side.Frames();
  std::vector<Extent> extents;
  for (const TraceRun& run : Runs()) {
    const std::int64_t first = std::min(run.*side.first_frame, frames);
    if (!extents.empty()) extents.back().end = first;
    extents.push_back({first, frames, run.clock_s, run.*side.rate_hz});
  }
  return extents;
}

TracedSignal Trace::Read(const Side& side, int column, int run) const {
  const std::vector<Extent> extents = Extents(side);
  const Extent& extent = extents.at(run == kLastRun ? extents.size() - 1 : run);
  return {extent.clock_s, extent.rate_hz, side.Column(column, extent.first, extent.end)};
}

TracedSignal Trace::Between(const Side& side, int column, double from_s, double to_s) const {
  std::vector<Extent> extents;
  const auto has_reached = [&] {
    extents = Extents(side);
    return std::ranges::any_of(
        extents, [&](const Extent& extent) { return extent.end > extent.first && extent.EndClock() >= to_s; });
  };
  const auto due_in = std::chrono::milliseconds(std::llround(std::max(0.0, to_s - TraceClock()) * 1000));
  if (!WaitFor(has_reached, kPatience + due_in)) throw std::runtime_error("the trace does not go on");
  std::erase_if(extents, [&](const Extent& extent) { return extent.EndClock() < from_s; });

  // The samples keep their true moments in the first run; those of later ones move by less than half a sample.
  const double rate_hz = extents.front().rate_hz;
  const auto sample_from = [&](double clock_s) { return std::ceil((clock_s - extents.front().clock_s) * rate_hz); };
  TracedSignal signal{extents.front().clock_s + sample_from(from_s) / rate_hz, rate_hz};
  signal.volts.resize(static_cast<std::size_t>(std::max(0.0, sample_from(to_s) - sample_from(from_s))));
  for (const Extent& extent : extents) {
    if (extent.clock_s >= to_s) break;
    if (extent.rate_hz != rate_hz) throw std::runtime_error("the trace changes its rate");
    const std::int64_t frame_at_begin = extent.first - std::llround((extent.clock_s - signal.clock_s) * rate_hz);
    const std::int64_t first = std::max(extent.first, frame_at_begin);
    const std::int64_t end = std::min(extent.end, frame_at_begin + std::ssize(signal.volts));
    if (first < end) std::ranges::copy(side.Column(column, first, end), signal.volts.begin() + first - frame_at_begin);
  }
  return signal;
}

}  // namespace qelora::test
