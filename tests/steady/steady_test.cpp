#include <gmock/gmock.h>

#include <QDir>
#include <algorithm>
#include <cmath>
#include <deque>

#include "platform/numbers.h"
#include "rows.h"
#include "server/pathctl/pathctl.h"
#include "signals.h"
#include "support/client/live_publisher.h"
#include "support/home.h"
#include "support/rig.h"
#include "support/trace.h"
#include "support/watch/watch.h"

namespace qelora::test {
namespace {

/// What is published in place of an input.
constexpr char kPublished[] = "published ";

/// A copy of the program on the inputs, or on the channels that are published in their place, with all that it gives.
class Copy {
 public:
  Copy(const Row& row, Client& client, const QString& prefix = {}) : row_(row), window_(Start(row.program)) {
    const auto channel = [&](const char* signal) { return client.WaitForChannel(prefix + signal); };
    const int listed = client.QuanChan() + static_cast<int>(std::ssize(row.published)) + row.nameless;
    host_.ShowUnit(true);
    for (const auto& [code, value] : row.parameters) host_.SetParam(code, value);
    // Its own channels shift the others, so these are chosen when it has published all and shows its window.
    const auto is_ready = [&] { return client.QuanChan() == listed && window_.Text(""); };
    if (!WaitFor(is_ready)) throw std::runtime_error("the program does not publish its channels");
    if (row.choose) {
      QStringList channels;
      for (const auto& [code, signal] : row.inputs) channels << prefix + signal;
      row.choose(window_, channels);
    } else {
      for (const auto& [code, signal] : row.inputs) {
        host_.SetParam(code, row.by_identity ? client.ChannelId(channel(signal)).value() : channel(signal));
      }
    }
    if (row.last) host_.SetParam(*row.last);
    const QString measured = prefix + row.inputs.front().second;
    if (row.has_title) watch_.AddTitle(window_, measured);
    if (row.name_code) host_.SetText(*row.name_code, row.published.front().name + measured);
    for (const auto& [name, expected] : row.readouts) watch_.AddReadout(window_, name, expected);
    for (const auto& [kind, figure, expected] : row.results) watch_.AddResult(host_, kind, figure, expected);
    for (const auto& [name, expected] : row.published) watch_.AddChannel(client, name + measured, expected);
    if (row.alarm) watch_.AddAlarm(host_, *row.alarm);
  }

  void Look() {
    if (row_.question) host_.SetParam(row_.question->first, row_.question->second);
    watch_.Look();
  }
  Watch& watch() { return watch_; }

  /// What a result file holds that is saved now.
  double Save() {
    const QString path = ScratchPath("saved");
    QFile::remove(path);
    host_.SetText(row_.saved->code, path);
    std::optional<double> value;
    std::ignore = WaitFor([&] {
      for (const QByteArray& line : ReadFile(path).split('\n')) {
        const QByteArrayList cells = line.split('\t');
        if (cells.size() <= row_.saved->column || cells.front().toDouble() != row_.saved->key) continue;
        value = platform::ParseNumber(QString(cells[row_.saved->column]));
      }
      return value.has_value();
    });
    return value.value_or(0);
  }

 private:
  qint64 Start(const char* program) {
    const RemoteWindow::Reach reach;
    if (!host_.Start(program)) throw std::runtime_error("the program does not start");
    return host_.ProcessId();
  }

  const Row& row_;
  unit::UnitHost host_;
  RemoteWindow window_;
  Watch watch_;
};

/// The lines of the channel's logs whose number is not `expected`. An earlier channel of the program has logs too.
QStringList WrongInLogs(const QString& channel, const Range& expected) {
  QDir logs(pathctl::CPathctlCtrl::Pathctl(pathctl::kDirResult));
  logs.cdUp();
  int right = 0;
  QStringList wrong;
  for (const QString& name : logs.entryList({"*.dtu"})) {
    const QString text = ReadFile(logs.filePath(name));
    if (!text.contains("Время\t" + channel)) continue;
    for (const QString& line : text.split("\r\n")) {
      const double value = line.startsWith("20") ? line.section('\t', 1).toDouble() : std::nan("");
      if (std::isfinite(value)) expected.Holds(value) ? void(++right) : wrong.push_back(line);
    }
  }
  EXPECT_GT(right, 50) << qPrintable(channel);
  return wrong;
}

class EachProgram : public testing::TestWithParam<Row> {
 protected:
  bool LookUntil(const std::function<bool()>& condition) {
    const auto deadline = std::chrono::steady_clock::now() + kPatience;
    while (true) {
      for (Copy* copy : copies_) copy->Look();
      if (condition()) return true;
      if (std::chrono::steady_clock::now() > deadline) return false;
      RunEventsFor(std::chrono::milliseconds(50));
    }
  }
  void LookFor(double seconds) {
    const double end_s = client_.WorkingTime() + seconds;
    EXPECT_TRUE(LookUntil([&] { return client_.WorkingTime() >= end_s; }));
  }
  /// Whatever happened last, all values must go on.
  void ExpectToGoOn() {
    LookFor(2);
    for (Copy* copy : copies_) copy->watch().Forget();
    const auto is_right = [](Copy* copy) { return copy->watch().IsRight(); };
    EXPECT_TRUE(LookUntil([&] { return std::ranges::all_of(copies_, is_right); }))
        << qPrintable(copies_[0]->watch().Summary() + '\n' + copies_[1]->watch().Summary());
  }

  /// Also takes the inputs of absent modules out of the list, so that the others move.
  void Plug(const std::vector<RigModule>& modules) {
    qsizetype inputs = 0;
    for (const RigModule& module : modules) inputs += module.inputs.size();
    client_.SetChannelStatus(-1, 0);
    rig_.Rewrite(modules);
    EXPECT_TRUE(LookUntil([&] {
      return client_.Kind(inputs - 1) == dataport::ChannelKind::kAdc &&
             client_.Kind(inputs) != dataport::ChannelKind::kAdc;
    }));
    client_.SetChannelStatus(-1, 1);
  }

  void Publish(const Signal& signal) {
    const auto sample = [&signal](std::int64_t n) { return signal.Sample(n); };
    publishers_.emplace_back(kPublished + QString(signal.name), kRateHz, sample, signal.unit);
    publishers_.back().SetID(0, static_cast<int>(publishers_.size()));
  }

  /// Another signal under the identity of a channel, as of one that is fetched back from another computer.
  void AddTwin(const QString& name) {
    const auto signal = [](std::int64_t n) { return n % 100 < 50 ? 300.0f : -200.0f; };
    twins_.emplace_back("twin of " + name, kRateHz, signal);
    if (const std::optional<int> channel = client_.FindChannelByName(name)) {
      twins_.back().SetID(0, client_.ChannelId(*channel).value());
    }
  }

  const RigModule first_ = FirstModule();
  const RigModule second_ = SecondModule();
  const Rig rig_{{first_, second_}};
  Client client_;
  std::deque<LivePublisher> twins_;
  std::deque<LivePublisher> publishers_;
  std::vector<Copy*> copies_;
};

TEST_P(EachProgram, KeepsItsValuesWhateverHappensBesideIt) {
  const Row& row = GetParam();
  const QString input = row.inputs.front().second;
  // The list has a program's channels in the order of its connections. This leaves the first place free for a twin.
  AddTwin(kPublished + input);
  for (const auto& [code, name] : row.inputs) Publish(FindSignal(name));
  twins_.clear();
  client_.WaitForNoChannel("twin of " + (kPublished + input));

  Copy live(row, client_);
  Copy published(row, client_, kPublished);
  copies_ = {&live, &published};
  ExpectToGoOn();
  for (Copy* copy : copies_) copy->watch().Judge();

  // Another program takes an output and gives it back, for which all modules pause twice.
  Process generator("client_peer");
  generator.WriteLine("dac 0");
  LookFor(2);
  EXPECT_EQ(generator.ReadLine(), "0");
  generator.WriteLine("quit");
  ExpectToGoOn();

  // The publisher is started again, and a twin of its channel stays meanwhile.
  AddTwin(kPublished + input);
  LookFor(0.5);
  publishers_.clear();
  EXPECT_TRUE(LookUntil([&] { return published.watch().IsMissing(); })) << qPrintable(published.watch().Summary());
  for (const auto& [code, name] : row.inputs) Publish(FindSignal(name));
  ExpectToGoOn();

  // All these channels are listed before those that are measured, as that twin is.
  AddTwin(input);
  const RigModule third{.type = 12, .inputs = {Dc(0.1), Dc(0.2)}};
  Plug({first_, second_, third});
  ExpectToGoOn();

  rig_.Rewrite({second_, third});
  EXPECT_TRUE(LookUntil([&] { return live.watch().IsMissing(); })) << qPrintable(live.watch().Summary());
  rig_.Rewrite({first_, second_, third});
  ExpectToGoOn();

  twins_.clear();
  Plug({first_, second_});
  ExpectToGoOn();

  for (Copy* copy : copies_) {
    SCOPED_TRACE(copy == &live ? "on the modules" : "on published channels");
    EXPECT_THAT(copy->watch().Faults(), testing::IsEmpty());
    EXPECT_TRUE(!row.saved || row.saved->expected.Holds(copy->Save()));
  }
  for (const QString& measured : {input, kPublished + input}) {
    EXPECT_EQ(row.logged ? WrongInLogs(measured, *row.logged) : QStringList(), QStringList());
  }
  for (const PortChange& change : Trace(second_).PortChanges()) EXPECT_EQ(change.lines, 0u) << "an alarm, or a heater";
}

INSTANTIATE_TEST_SUITE_P(, EachProgram, testing::ValuesIn(Rows()), [](const auto& info) { return info.param.program; });

}  // namespace
}  // namespace qelora::test
