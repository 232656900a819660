#include "graphs/stripchart/recording.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "graphs/stripchart/row_meter.h"
#include "platform/ole_date.h"
#include "platform/text.h"

namespace qelora::stripchart {
namespace {

/// While the log cannot be written. At 240 rows they take 10 MB.
constexpr std::ptrdiff_t kMostWaitingLines = 10'000;
constexpr double kSecondsADay = 86'400;

/// Without one, the server's demonstration stands in for the rows' channels, which nobody wants to keep.
bool HasChosenChannel(const Rows& rows) {
  return std::any_of(rows.channel_ids.begin(), rows.channel_ids.begin() + rows.count,
                     [](std::int32_t id) { return id != frame::kUnknownChannelId; });
}

QDateTime LocalTime(const platform::Clock& clock, double age_s = 0) {
  const auto since_epoch = std::chrono::floor<std::chrono::milliseconds>(clock.WallNow().time_since_epoch());
  return QDateTime::fromMSecsSinceEpoch(since_epoch.count() - std::llround(1000 * age_s));
}

}  // namespace

double LocalDate(const platform::Clock& clock, double age_s) {
  return platform::ToOleDate(LocalTime(clock, age_s));
}

double PointDates::Next(double age_s) {
  const bool was_set_back = LocalDate(clock_) < latest_;
  const double date = LocalDate(clock_, age_s);
  return latest_ = was_set_back ? date : std::max(date, latest_);
}

void Recording::Configure(const Settings& settings, const frame::ChannelList& channels) {
  header_ = std::make_shared<TableHeader>(DescribeTable(settings, channels));
  unit_days_ = settings.IntervalSeconds() / settings.interval / kSecondsADay;
  std::vector<RowKey> rows;
  for (int row = 0; row < settings.rows.count; ++row) {
    const frame::ChannelInfo& channel = channels[settings.rows.channels[row]];
    const Kind kind = settings.rows.kinds[row];
    rows.push_back({channel.Ref(), kind, kind == Kind::kPhase ? settings.reference_hz : 0,
                    channel.from_record ? channel.name : QString(), channel.unit});
  }
  const bool is_record = channels.IsRecord();
  const bool changes_curves = is_record != std::exchange(is_record_, is_record);
  if (changes_curves) {
    // The live ones may be all that is left of a long measurement, and go on when the record has been played.
    std::swap(curves_, live_curves_);
    (is_record ? curves_ : live_curves_) = {};
    History& history = curves_.history;
    if (history.Filled() > 0) history.Append({LocalDate(clock_), std::vector(history.RowCount(), kGap)});
  }
  const bool has_new =
      curves_.history.Shape(rows, settings.Points(), LocalDate(clock_), settings.IntervalSeconds() / kSecondsADay);
  if (has_new) curves_.logged_time = 0;
  if (has_new || changes_curves) {
    appended_before_shape_ = appended_;
    log_thread_.Add([this, length = has_new ? curves_.history.Length() : 0] { lines_to_restore_ = length; });
  }

  const LogName name{platform::ReadField(settings.file_base), settings.file_mode,
                     platform::ReadField(settings.date_suffix)};
  // The log may have just begun another week, and an unchanged setting must not undo that. Without a name there is no
  // log, but lines may still wait for the last one.
  if (name != std::exchange(log_name_, name) && !name.base.isEmpty())
    log_thread_.Add([this, name] { log_.SetName(name); });
  curves_.elapsed = Elapsed();
  is_logging_ = settings.write_file && !name.base.isEmpty() && HasChosenChannel(settings.rows);
}

void Recording::Append(const Point& point) {
  curves_.history.Append(point);
  if (!is_logging_) curves_.elapsed += header_->interval;
  AppendToLogOnly(point);
  emit HistoryChanged();
}

void Recording::AppendToLogOnly(const Point& point) {
  ++appended_;
  if (!is_logging_) return;
  curves_.logged_time += header_->interval;
  log_thread_.Add([this, line = Line{header_, point, appended_}] {
    waiting_lines_.push_back(line);
    if (std::ssize(waiting_lines_) > kMostWaitingLines) waiting_lines_.pop_front();
    WriteWaitingLines();
  });
}

void Recording::Reset() {
  curves_.history.Clear();
  curves_.elapsed = 0;
  emit HistoryChanged();
}

void Recording::SaveSnapshot(const QString& path, bool has_dates) {
  snapshot_thread_.Add([this, path, has_dates, header = header_, history = curves_.history, time = LocalTime(clock_)] {
    if (!WriteSnapshot(path, *header, history, has_dates, time))
      replies_.Post([this, path] { emit WriteFailed(path); });
  });
}

void Recording::Finish() {
  log_thread_.Add([this] { WriteWaitingLines(); });
  log_thread_.WaitUntilDone();
  snapshot_thread_.WaitUntilDone();
  replies_.Flush();
}

void Recording::WriteWaitingLines() {
  while (!waiting_lines_.empty() && Write(waiting_lines_.front())) waiting_lines_.pop_front();
}

bool Recording::Write(const Line& line) {
  const LogName name_before = log_.name();
  LogFile::Outcome outcome = log_.Append(*line.header, line.point, lines_to_restore_);
  if (log_.name() != name_before) {
    replies_.Post([this, name_before, name = log_.name()] {
      if (log_name_ == name_before) emit LogRenamed(log_name_ = name);
    });
  }
  if (!outcome.is_written && !has_log_failed_) replies_.Post([this, path = outcome.path] { emit WriteFailed(path); });
  has_log_failed_ = !outcome.is_written;

  const bool has_earlier = !outcome.earlier.newest.empty();
  if (outcome.is_written || has_earlier) lines_to_restore_ = 0;
  if (has_earlier) {
    replies_.Post([this, lines = std::move(outcome.earlier), date = line.point.date, number = line.number] {
      Restore(lines, date, number);
    });
  }
  return outcome.is_written;
}

void Recording::Restore(const EarlierLines& lines, double first_new_date, std::int64_t first_new_number) {
  if (first_new_number <= appended_before_shape_) return;
  curves_.history.PutBefore(lines.newest);
  curves_.logged_time += std::max((first_new_date - lines.first_date) / unit_days_, 0.0);
  emit HistoryChanged();
}

}  // namespace qelora::stripchart
