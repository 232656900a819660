#include "meter_stand.h"

#include <algorithm>
#include <csignal>
#include <thread>

#include "platform/mutex_probe.h"
#include "require.h"
#include "set_up.h"
#include "support/home.h"
#include "support/steady/signals.h"
#include "support/wait.h"

namespace qelora::drill {
namespace {

using namespace std::chrono_literals;

/// They take the first free output. `kDacHolder` is told to.
const QStringList kGenerators{kDacHolder, "sweepshake", "randshake", "Shock"};

const std::vector<test::RigModule>& MeterModules() {
  static const std::vector<test::RigModule> modules = [] {
    std::vector<test::RigModule> all{test::FirstModule(), test::SecondModule(), test::StandardShaker()};
    for (test::RigModule& module : all) module.trace.clear();
    return all;
  }();
  return modules;
}

/// What the program gives of another one's result, which is constant.
test::Row OnResult(const QString& program, test::Range expected) {
  test::Row row = test::FindRow(program);
  row.inputs.front().second = "tone";
  row.readouts.front().expected = row.results.front().expected = expected;
  if (!row.published.empty()) row.published.front().expected = expected;
  return row;
}

/// Four programs, each of which measures the result of the one before, and some others. None is there twice, as copies
/// would trade their settings when they are started in another order.
std::deque<Meter> ChooseMeters(QRandomGenerator& random) {
  constexpr int kOthers = 3;
  constexpr test::Range kFrequency = test::Near(1000, 0.05);
  std::deque<Meter> meters;
  meters.emplace_back(test::FindRow("Filtration"));
  meters.emplace_back(test::FindRow("freqgauge"), "High ");
  meters.emplace_back(OnResult("straingauge", kFrequency), "Частота High ");
  meters.emplace_back(OnResult("dcgauge", kFrequency), "Тенз. Частота High ");
  QStringList others{"selgauge", "phasegauge", "tempgauge",  "rpmgauge", "Encoder",  "torsionscope",
                     "vibgauge", "thdgauge",   "mainsnotch", "chanmath", "Regulator"};
  for (int count = 0; count < kOthers; ++count) {
    meters.emplace_back(test::FindRow(others.takeAt(random.bounded(others.size()))));
  }
  return meters;
}

}  // namespace

MeterStand::MeterStand(QRandomGenerator& random)
    : random_(random), rig_(MeterModules()), is_plugged_(MeterModules().size(), true), meters_(ChooseMeters(random)) {
  test::PutModulesInLine();
  client_.emplace();
  for (Meter& meter : meters_) {
    meter.SetUp(*client_);
    meter.Start();
    meter.UseServer(*client_);
    Require(LookUntil([&] { return meter.IsRight(); }, test::kPatience), meter.Summary());
  }
}

QString MeterStand::Harm() {
  const int kind = random_.bounded(100);
  if (kind < 35) return HarmMeter();
  if (kind < 70) return HarmGenerator();
  if (kind < 95) return HarmModule();
  return HarmService();
}

void MeterStand::GoOnFor(std::chrono::milliseconds duration) {
  LookFor(duration / 2);
  StartMeters();
  LookFor(duration / 2);
}

void MeterStand::Recover() {
  is_plugged_.assign(is_plugged_.size(), true);
  PlugModules();
  for (Meter& meter : meters_) meter.Forget();
  const auto is_right = [](const Meter& meter) { return meter.IsRight(); };
  const auto all_are_right = [&] {
    StartMeters();
    return std::ranges::all_of(meters_, is_right);
  };
  // Each meter of the chain waits for the one before.
  if (LookUntil(all_are_right, 3 * test::kPatience)) return;
  QStringList values;
  for (const Meter& meter : meters_) values << meter.Summary();
  Require(false, "not all is right again:\n" + values.join('\n'));
}

void MeterStand::ShutDown() {
  generators_.erase(kDacHolder);
  CloseAll();
  // The last one may have been killed. The next one takes over the mutex, and with it the file that was left.
  const Child generator("Shock");
  Require(test::WaitFor([] { return platform::IsMutexHeld("QelPanel_GENERATOR"); }), "no generator starts any more");
  End("Shock", generator, SIGTERM);
  client_.reset();
  RequireCleanEnd();
}

QStringList MeterStand::TakeFalseValues() {
  QStringList values;
  for (Meter& meter : meters_) {
    for (const QString& fault : meter.TakeFaults()) values << meter.Program() + ": " + fault;
  }
  return values;
}

QString MeterStand::HarmMeter() {
  std::vector<Meter*> running;
  for (Meter& meter : meters_) {
    if (meter.IsStarted()) running.push_back(&meter);
  }
  if (running.empty()) return HarmModule();
  Meter& meter = *running[random_.bounded(static_cast<int>(running.size()))];
  const int kind = random_.bounded(3);
  if (kind == 0) meter.End(SIGKILL);
  if (kind == 1) meter.End(SIGTERM);
  if (kind == 2) meter.StopFor(std::chrono::milliseconds(random_.bounded(3000)));
  constexpr const char* kNames[] = {"kill ", "close ", "stop "};
  return kNames[kind] + meter.Program();
}

QString MeterStand::HarmGenerator() {
  const QString program = kGenerators[random_.bounded(kGenerators.size())];
  const auto running = generators_.find(program);
  if (running == generators_.end()) {
    Child& process = *(generators_[program] = std::make_unique<Child>(program));
    if (program == kDacHolder) process.WriteLine("dac 0");
    return "start " + program;
  }
  const std::unique_ptr<Child> process = std::move(running->second);
  generators_.erase(running);
  const bool is_killed = program == kDacHolder || random_.bounded(2) == 0;
  End(program, *process, is_killed ? SIGKILL : SIGTERM);
  return (is_killed ? "kill " : "close ") + program;
}

QString MeterStand::HarmModule() {
  const std::size_t changed = random_.bounded(static_cast<int>(is_plugged_.size()));
  is_plugged_[changed] = !is_plugged_[changed];
  // Without any module the server would show signals of its own.
  if (std::ranges::count(is_plugged_, true) == 0) is_plugged_[(changed + 1) % is_plugged_.size()] = true;
  PlugModules();
  return (is_plugged_[changed] ? "plug in module " : "unplug module ") + QString::number(changed + 1);
}

QString MeterStand::HarmService() {
  const QString program = random_.bounded(2) == 0 ? kServer : kDeviceHost;
  const QList<qint64> running = test::ProcessesInHome(program);
  if (running.isEmpty()) return HarmModule();
  const qint64 process = running.front();
  if (random_.bounded(2) == 0) {
    const std::chrono::milliseconds duration(random_.bounded(3000));
    ::kill(static_cast<pid_t>(process), SIGSTOP);
    // By itself: a meter whose window is looked at may wait for this program before it answers.
    const std::jthread end_of_stop([=] {
      std::this_thread::sleep_for(duration);
      ::kill(static_cast<pid_t>(process), SIGCONT);
    });
    LookFor(duration);
    return "stop " + program;
  }
  ::kill(static_cast<pid_t>(process), SIGKILL);
  Require(test::WaitFor([&] { return !test::ProcessesInHome().contains(process); }), program + " does not die");
  if (program == kServer) ReplaceServer();
  return "kill " + program;
}

void MeterStand::PlugModules() {
  std::vector<test::RigModule> modules;
  for (std::size_t index = 0; index < is_plugged_.size(); ++index) {
    if (is_plugged_[index]) modules.push_back(MeterModules()[index]);
  }
  rig_.Rewrite(modules);
}

void MeterStand::ReplaceServer() {
  generators_.erase(kDacHolder);
  for (Meter& meter : meters_) meter.ForgetServer();
  client_.reset();
  // All end by themselves, but for one that was just connecting: that starts the next server.
  const auto has_successor = [] { return !test::ProcessesInHome(kServer).isEmpty(); };
  std::ignore = test::WaitFor([&] { return has_successor() || test::ProcessesInHome().isEmpty(); });
  if (!has_successor()) AwaitAllEnds();
  CloseAll();
  AwaitAllEnds();
  client_.emplace();
  for (Meter& meter : meters_) meter.UseServer(*client_);
}

void MeterStand::CloseAll() {
  for (Meter& meter : meters_) {
    if (meter.IsStarted()) meter.End(SIGTERM);
  }
  for (const auto& [program, process] : generators_) End(program, *process, SIGTERM);
  generators_.clear();
}

void MeterStand::StartMeters() {
  for (Meter& meter : meters_) {
    meter.CheckLives();
    if (!meter.IsStarted() && meter.HasSignal(*client_)) meter.Start();
  }
}

void MeterStand::LookFor(std::chrono::milliseconds duration) {
  std::ignore = LookUntil([] { return false; }, duration);
}

bool MeterStand::LookUntil(const std::function<bool()>& condition, std::chrono::milliseconds timeout) {
  const QDeadlineTimer deadline(timeout);
  while (!deadline.hasExpired()) {
    for (Meter& meter : meters_) meter.Look();
    if (condition()) return true;
    test::RunEventsFor(20ms);
  }
  return false;
}

}  // namespace qelora::drill
