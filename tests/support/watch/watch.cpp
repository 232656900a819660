#include "support/watch/watch.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "server/dataport/channel_cursor.h"
#include "support/first_number.h"

namespace qelora::test {
namespace {

constexpr double kNoNumber = std::numeric_limits<double>::quiet_NaN();

/// Takes the new samples of a channel, also when its publisher starts it again.
class SampleTaker {
 public:
  SampleTaker(Client& client, const QString& name) : client_(client), name_(name) {}

  std::vector<double> operator()() {
    if (!cursor_.ref() || !cursor_.FollowItself()) {
      const std::optional<int> channel = client_.FindChannelByName(name_);
      if (!channel) return {kNoNumber};
      cursor_ = dataport::ChannelCursor(client_, *channel);
      next_ = client_.CurrentSample(*channel);
    }
    const std::int64_t end = client_.CurrentSample(cursor_.index());
    next_ = std::max(next_, end - kMostSamples);
    if (end <= next_) {
      next_ = std::min(next_, std::max<std::int64_t>(end, 0));
      return {};
    }
    std::vector<float> samples(end - next_);
    if (cursor_.Read(0, end, samples) < 0) return {};
    next_ = end;
    return {samples.begin(), samples.end()};
  }

 private:
  static constexpr std::int64_t kMostSamples = 100'000;

  Client& client_;
  QString name_;
  dataport::ChannelCursor cursor_;
  std::int64_t next_ = 0;
};

}  // namespace

void Watch::AddReadout(RemoteWindow& window, const QString& name, Range expected) {
  values_.push_back({name, expected, [&window, name] {
                       return std::vector{FirstNumberIn(window.Text(name).value_or(QString())).value_or(kNoNumber)};
                     }});
}

void Watch::AddTitle(RemoteWindow& window, const QString& channel) {
  constexpr double kNamesIt = 1;
  values_.push_back({"title", {kNamesIt, kNamesIt}, [&window, channel] {
                       const QString title = window.Text("").value_or(QString());
                       // A publisher names its channels a moment after it has connected.
                       const bool is_missing = title.contains("отключен") || title.contains("Виртуальный канал");
                       if (title.isEmpty() || is_missing) return std::vector{kNoNumber};
                       // Another channel's name may end like this one's.
                       const auto has = [&](const char* before) { return title.contains(before + channel); };
                       return std::vector{has("- ") || has("( ") || has("(") ? kNamesIt : 0};
                     }});
}

void Watch::AddResult(unit::UnitHost& host, int kind, Figure figure, Range expected) {
  const auto results = std::make_shared<std::vector<double>>();
  QObject::connect(&host, &unit::UnitHost::ResultReceived, &context_, [=](const unit::UnitResult& result) {
    if (result.kind == kind) results->push_back(result.values.empty() ? kNoNumber : figure(result.values));
  });
  values_.push_back({QString("result %1").arg(kind), expected, [results] { return std::exchange(*results, {}); }});
}

void Watch::AddAlarm(unit::UnitHost& host, int kind) {
  constexpr Range kNever{1, 0};
  AddResult(
      host, kind, [](std::span<const float> values) { return values.front(); }, kNever);
  values_.back().is_alarm = true;
}

void Watch::AddChannel(Client& client, const QString& name, Range expected) {
  values_.push_back({name, expected, SampleTaker(client, name)});
}

void Watch::Look() {
  for (Value& value : values_) {
    for (const double taken : value.take()) Take(value, taken);
  }
}

void Watch::Take(Value& value, double taken) {
  value.latest = taken;
  value.since_latest.start();
  if (!since_judging_.isValid() || !std::isfinite(taken) || value.expected.Holds(taken)) return;
  if (value.count++ == 0) {
    value.first_s = static_cast<double>(since_judging_.elapsed()) / 1000;
    value.lowest = value.highest = taken;
  }
  value.lowest = std::min(value.lowest, taken);
  value.highest = std::max(value.highest, taken);
}

bool Watch::IsRight() const {
  return std::ranges::all_of(values_,
                             [](const Value& value) { return value.is_alarm || value.expected.Holds(value.latest); });
}

bool Watch::IsMissing() const {
  return std::ranges::all_of(
      values_, [](const Value& value) { return !std::isfinite(value.latest) || value.since_latest.hasExpired(1000); });
}

void Watch::Forget() {
  for (Value& value : values_) value.latest = kMissing;
}

void Watch::Judge() {
  since_judging_.start();
  for (Value& value : values_) value.count = 0;
}

QStringList Watch::Faults() const {
  QStringList faults;
  for (const Value& value : values_) {
    if (value.count == 0) continue;
    faults << QString("%1 must be %2 to %3; %4 values were %5 to %6, the first after %7 s")
                  .arg(value.name)
                  .arg(value.expected.low)
                  .arg(value.expected.high)
                  .arg(value.count)
                  .arg(value.lowest)
                  .arg(value.highest)
                  .arg(value.first_s);
  }
  return faults;
}

QString Watch::Summary() const {
  QStringList latest;
  for (const Value& value : values_) latest << QString("%1: %2").arg(value.name).arg(value.latest);
  return latest.join(", ");
}

}  // namespace qelora::test
