#include "viewer/recbrowse/data/signal_file.h"

#include <QRegularExpression>
#include <algorithm>
#include <array>
#include <cmath>
#include <future>

#include "formats/signal_header.h"
#include "platform/huge_pages.h"
#include "viewer/recbrowse/data/signal_table.h"

namespace qelora::recbrowse {
namespace {

/// The numbers of a text, in place of as many of `fields` as it has.
std::array<int, 3> ReadFieldsOver(std::array<int, 3> fields, const QString& text) {
  static const QRegularExpression kNoDigits("\\D+");
  const QStringList numbers = text.split(kNoDigits, Qt::SkipEmptyParts).mid(0, fields.size());
  std::ranges::transform(numbers, fields.begin(), [](const QString& number) { return number.toInt(); });
  return fields;
}

/// For a header without a whole start. The present fills in what it lacks; with neither date nor time it is of 2000.
QDateTime MakeStartTime(const formats::SignalHeader& header) {
  constexpr int kDateLength = 10;
  constexpr int kTimeLength = 8;
  const QDateTime unknown({2000, 2, 2}, {1, 1, 1});
  const QString date = header.Text("DATE").value_or(QString());
  const QString time = header.Text("START").value_or(QString());
  if (date.size() < kDateLength && time.size() < kTimeLength) return unknown;
  const QDate today = QDate::currentDate();
  const QTime now = QTime::currentTime();
  const auto [day, month, year] = ReadFieldsOver({today.day(), today.month(), today.year()}, date);
  const auto [hour, minute, second] = ReadFieldsOver({now.hour(), now.minute(), now.second()}, time);
  const bool is_valid = year <= 9999 && QDate::isValid(year, month, day) && QTime::isValid(hour, minute, second);
  return is_valid ? QDateTime({year, month, day}, {hour, minute, second}) : unknown;
}

SignalDescriptor DescribeSignal(const formats::SignalHeader& header, std::int64_t count) {
  const auto number = [&](const char* key, double fallback) { return float(header.Number(key).value_or(fallback)); };
  const auto factor = [&](const char* key) { return float(header.NonZero(key, 1)); };
  const auto flag = [&](const char* key, Averaging bit) { return number(key, 0) != 0 ? unsigned(bit) : 0; };
  const std::optional<QDateTime> start = header.Start();
  const double frq_hz = header.NonZero("FRQ", 1);
  return {
      .channel_name = header.Name().trimmed(),
      .convert = header.Text("CONVERT").value_or(QString()),
      .format = header.Text("FORMAT").value_or(QString()),
      .start_time = (start && start->isValid() ? *start : MakeStartTime(header)).toSecsSinceEpoch(),
      .start_microseconds = header.StartMicroseconds(),
      .duration_s = static_cast<double>(count) / frq_hz,
      .frq_hz = frq_hz,
      .scale = header.UnitsPerCount(),
      .dc = header.NonZero("DC", 0),
      .gain = factor("GAIN"),
      .abs_volt = factor("ABSVOLT"),
      .frh = number("FRH", 0),
      .max_level = number("MAXLEVEL", 1),
      .sense = factor("SENSE"),
      .ampl = factor("AMPL"),
      .refer = number("REFER", 0),
      .correction = header.Correction(),
      .averaging = flag("AVERMEAN", Averaging::kMean) | flag("AVERMSR", Averaging::kMsr) |
                   flag("AVERMAX", Averaging::kMax) | flag("AVERMIN", Averaging::kMin),
      .aver_time_s = header.NonZero("AVERTIME", 0),
  };
}

/// False after a short read. A file in the system's cache is read as fast as it is copied, so several threads share it.
bool ReadAnaSamples(const QString& path, formats::SampleCoding coding, std::span<float> samples) {
  constexpr std::size_t kMostShares = 4;
  constexpr std::size_t kSmallestShare = 1 << 20;
  const std::size_t share = std::max(samples.size() / kMostShares + 1, kSmallestShare);
  std::vector<std::future<bool>> reads;
  for (std::size_t first = 0; first < samples.size(); first += share) {
    reads.push_back(std::async(std::launch::async, [=] {
      const std::span<float> wanted = samples.subspan(first, std::min(share, samples.size() - first));
      auto file = formats::SampleFile::Open(path, coding);
      return file && file->Read(static_cast<std::int64_t>(first), wanted).size() == wanted.size();
    }));
  }
  return std::ranges::all_of(reads, &std::future<bool>::get);
}

}  // namespace

std::optional<ResultData> ImportSignalFile(const QString& header_path, const Progress& progress) {
  const auto header = formats::SignalHeader::Read(header_path);
  const auto coding = header ? header->Coding() : std::nullopt;
  const QString samples_path = SiblingFile(header_path, "ana");
  auto file = coding ? formats::SampleFile::Open(samples_path, *coding) : std::nullopt;
  if (!file || file->Count() > kMostRows) return std::nullopt;
  const SignalDescriptor signal = DescribeSignal(*header, file->Count());
  if (signal.frq_hz < 0 || !std::isfinite(signal.duration_s)) return std::nullopt;

  ResultData data = PrepareSignalTable(signal, "файл: " + samples_path);
  progress(10);
  std::vector<float>& samples = data.ObtainColumn(kSignalColumn).values.Edit();
  const std::jthread clearing = platform::ReserveInHugePages(samples, file->Count());
  samples.resize(file->Count());
  progress(50);
  if (!ReadAnaSamples(samples_path, *coding, samples)) return std::nullopt;
  progress(90);
  FillSignalAxis(data, signal, data.Length(kSignalColumn));
  return data;
}

}  // namespace qelora::recbrowse
