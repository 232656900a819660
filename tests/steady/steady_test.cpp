#include <gmock/gmock.h>

#include <QDir>
#include <algorithm>
#include <cmath>
#include <deque>

#include "server/pathctl/pathctl.h"
#include "support/client/live_publisher.h"
#include "support/home.h"
#include "support/rig.h"
#include "support/steady/hosted_copy.h"
#include "support/steady/signals.h"
#include "support/trace.h"

namespace qelora::test {
namespace {

/// What is published in place of an input.
constexpr char kPublished[] = "published ";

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
      for (HostedCopy* copy : copies_) copy->Look();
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
    for (HostedCopy* copy : copies_) copy->watch().Forget();
    const auto is_right = [](HostedCopy* copy) { return copy->watch().IsRight(); };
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
  Client client_ = [] {
    PutModulesInLine();
    return Client();
  }();
  std::deque<LivePublisher> twins_;
  std::deque<LivePublisher> publishers_;
  std::vector<HostedCopy*> copies_;
};

TEST_P(EachProgram, KeepsItsValuesWhateverHappensBesideIt) {
  const Row& row = GetParam();
  const QString input = row.inputs.front().second;
  // The list has a program's channels in the order of its connections. This leaves the first place free for a twin.
  AddTwin(kPublished + input);
  for (const auto& [code, name] : row.inputs) Publish(FindSignal(name));
  twins_.clear();
  client_.WaitForNoChannel("twin of " + (kPublished + input));

  HostedCopy live(row, client_);
  HostedCopy published(row, client_, kPublished);
  copies_ = {&live, &published};
  ExpectToGoOn();
  for (HostedCopy* copy : copies_) copy->watch().Judge();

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

  for (HostedCopy* copy : copies_) {
    SCOPED_TRACE(copy == &live ? "on the modules" : "on published channels");
    EXPECT_THAT(copy->watch().Faults(), testing::IsEmpty());
    EXPECT_TRUE(!row.saved || row.saved->expected.Holds(copy->Save()));
  }
  for (const QString& measured : {input, kPublished + input}) {
    EXPECT_EQ(row.logged ? WrongInLogs(measured, *row.logged) : QStringList(), QStringList());
  }
  for (const PortChange& change : Trace(second_).PortChanges()) EXPECT_EQ(change.lines, 0u) << "an alarm, or a heater";
}

const auto kNameOf = [](const auto& info) { return info.param.program; };
INSTANTIATE_TEST_SUITE_P(, EachProgram, testing::ValuesIn(Rows()), kNameOf);
INSTANTIATE_TEST_SUITE_P(WithoutHost, EachProgram, testing::ValuesIn(RowsWithoutHost()), kNameOf);

}  // namespace
}  // namespace qelora::test
