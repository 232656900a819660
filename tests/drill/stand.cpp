#include "stand.h"

#include <QDeadlineTimer>
#include <QFileInfo>
#include <algorithm>
#include <csignal>
#include <map>

#include "platform/text.h"
#include "platform/window.h"
#include "require.h"
#include "server/pathctl/pathctl.h"
#include "server/shared/clients.h"
#include "support/home.h"
#include "support/journal.h"
#include "support/process.h"
#include "support/remote/remote_window.h"
#include "support/wait.h"

namespace qelora::drill {
namespace {

using namespace std::chrono_literals;
using pathctl::CPathctlCtrl;

/// A message that every window takes and none acts on.
constexpr std::uint32_t kNullMessage = 0;

/// How soon an output is silent: after its program was killed; after the program was stopped or asked to close, when
/// what it has queued may still be heard; and without the server, for which the host waits 2 s.
constexpr auto kKilledSilence = 200ms;
constexpr auto kQueuedSilence = 2000ms;
constexpr auto kServerSilence = 2200ms;
/// After 5 s and a control cycle without its program, only the user switches an output on again. That is a little less
/// than the drill counts, as a busy machine stops a program late.
constexpr auto kLongestBreak = 6500ms;
/// For a program that has been told to drive its output.
constexpr auto kPressPause = 2s;

const bool kHasOwnNetwork = test::EnterOwnNetwork();

/// Waits until `fault` has nothing to tell.
void AwaitNo(const std::function<QString()>& fault) {
  QString last;
  const bool is_gone = test::WaitFor([&] { return (last = fault()).isEmpty(); });
  Require(is_gone, last);
}

bool Answers(qint64 process) {
  return std::ranges::any_of(platform::EnumWindows(), [&](const platform::WindowInfo& window) {
    return window.process == process && platform::SendMessage(window.id, {kNullMessage});
  });
}

QString ChannelName(const server::ServerInfoS& info, int channel) {
  const auto* record = std::ranges::find(info.VirtChan, channel, &server::VirtChanS::list_index);
  const QString published = record == std::end(info.VirtChan) ? QString() : ": " + platform::ReadField(record->name);
  return QString("channel %1").arg(channel) + published;
}

/// Whether the running record gets more samples within that time.
bool RecordGrows(std::chrono::milliseconds timeout) {
  const auto size = [] { return QFileInfo(CPathctlCtrl::Pathctl(pathctl::kDirSignal) + "sig0001.ana").size(); };
  qint64 before = size();
  const auto has_grown = [&] {
    const qint64 now = size();
    return std::exchange(before, now) < now;
  };
  return test::WaitFor(has_grown, timeout);
}

}  // namespace

Stand::Output::Output(const DrivenOutput& output, const TraceKeeper::Judge& judge_too)
    : row(output),
      trace(output.module),
      guard(output.settled_v, output.crest_factor),
      traces(output.module, [=, this](const test::Trace& kept) {
        guard.Judge(kept);
        if (judge_too) judge_too(kept);
      }) {}

Stand::Stand() : rig_(Modules()), state_(server::SharedState::Open()) {
  rig_.RewriteText(StandRig());
  WriteSettings(kHasOwnNetwork);
  if (kHasOwnNetwork) {
    // With two addresses the sender also listens on loopback, where the receiver does not take it for its own.
    for (const char* address : {"10.9.0.1", "10.9.0.2"}) addresses_.emplace_back(address);
  }
  for (const Program& program : Programs(kHasOwnNetwork)) clients_.push_back({program});
  for (const DrivenOutput& output : DrivenOutputs()) {
    const bool is_stamped = output.program == kDacHolder;
    outputs_.emplace_back(output, is_stamped ? std::bind_front(&Drive::Judge, &drive_) : TraceKeeper::Judge());
  }
  Recover();
  Judge();
}

std::map<QString, GuardFindings> Stand::Outputs() const {
  std::map<QString, GuardFindings> findings;
  for (const Output& output : outputs_) findings[output.row.program] = output.guard.Findings();
  return findings;
}

QStringList Stand::ClientPrograms() const {
  QStringList programs;
  for (const Client& client : clients_) programs << client.name;
  return programs;
}

bool Stand::DrivesOutput(const QString& program) {
  return FindOutput(program);
}

void Stand::Kill(const QString& program) {
  End(program, SIGKILL);
}

void Stand::Close(const QString& program) {
  End(program, SIGTERM);
}

void Stand::HoldUp(const QString& program, std::chrono::milliseconds duration) {
  Stop(program);
  test::RunEventsFor(duration);
  GoOn(program);
}

void Stand::HoldUpAmongVisitors(const QString& program, std::chrono::milliseconds duration) {
  constexpr auto kLongestVisitStep = 10s;
  const auto locks_named_before = test::CountInJournal(program + ".exe держит блокировку");
  Stop(program);
  const QDeadlineTimer end(duration);
  do {
    test::Process visitor("client_peer");
    visitor.WriteLine("instance");
    Require(!visitor.ReadLine().isEmpty(), "a program cannot start beside the stopped " + program);
    visitor.WriteLine("connect");
    const QString code = visitor.ReadLine(kLongestVisitStep);
    Require(
        code == "0" || (code == "-3" && test::CountInJournal(program + ".exe держит блокировку") > locks_named_before),
        QString("connecting beside the stopped %1 gives \"%2\"").arg(program, code));
    visitor.WriteLine("quit");
    Require(visitor.WaitForExit(kLongestVisitStep) == 0, "a program cannot end beside the stopped " + program);
  } while (!end.hasExpired());
  GoOn(program);
}

void Stand::Start(const QString& program) {
  Client& client = *FindClient(program);
  if (client.process) return;
  if (client.comes_with_server) {
    if (server::CurrentServerState(state_->info()) != server::ServerState::kRunning) return;
    const QList<qint64> running = test::ProcessesInHome(program);
    if (!running.isEmpty()) return void(client.process = std::make_unique<Child>(running.front()));
  }
  std::optional<test::RemoteWindow::Reach> reach;
  if (DrivesOutput(program)) reach.emplace();
  client.process = std::make_unique<Child>(program);
  if (program != kDacHolder) return;
  FindOutput(program)->guard.Permit();
  client.process->WriteLine("dac 0\n" + Drive::PlayCommand());
}

void Stand::Recover() {
  AwaitWork();
  CheckServicesLive();
  AwaitRecording();
  for (Output& output : outputs_) AwaitDrive(output);
}

void Stand::Judge() {
  for (Output& output : outputs_) output.traces.FollowHost();
  records_.JudgeFinished();
}

void Stand::ShutDown() {
  // The holder cannot disconnect, so it must not be the last.
  for (const Client& client : clients_) Close(client.name);
  state_.reset();
  RequireCleanEnd();
  for (Output& output : outputs_) output.traces.Finish();
  records_.Finish();
}

Stand::Client* Stand::FindClient(const QString& program) {
  const auto found = std::ranges::find(clients_, program, &Client::name);
  return found == clients_.end() ? nullptr : &*found;
}

Stand::Output* Stand::FindOutput(const QString& program) {
  const auto found = std::ranges::find(outputs_, program, [](const Output& output) { return output.row.program; });
  return found == outputs_.end() ? nullptr : &*found;
}

void Stand::End(const QString& program, int signal) {
  Signal(program, signal);
  if (Client* client = FindClient(program)) {
    const Child& child = *client->process;
    Require(test::WaitFor([&] { return !child.IsRunning(); }), program + " does not end");
    GuardOutputs(program, "end", signal == SIGKILL ? kKilledSilence : kQueuedSilence);
    Require(child.HasEndedWell() || signal == SIGKILL || program == kDacHolder,
            program + " fails as it closes, with " + child.Ending());
    client->process.reset();
    return;
  }
  const qint64 process = program == kServer ? *server_ : *device_host_;
  Require(test::WaitFor([&] { return !test::ProcessesInHome(program).contains(process); }), program + " does not end");
  GuardOutputs(program, "end", kKilledSilence);
  FindOutput(kDacHolder)->guard.Permit();  // It plays on as soon as there is another server.
  device_host_.reset();                    // It ends with its last user.
  if (program == kServer) server_.reset();
}

void Stand::Signal(const QString& program, int signal) {
  if (const Client* client = FindClient(program)) return client->process->Signal(signal);
  CheckServicesLive();
  ::kill(static_cast<pid_t>(program == kServer ? *server_ : *device_host_), signal);
}

void Stand::Stop(const QString& program) {
  Signal(program, SIGSTOP);
  GuardOutputs(program, "stop", kQueuedSilence);
}

void Stand::GoOn(const QString& program) {
  for (Output& output : outputs_) {
    const bool waits_for_user = !output.row.buttons.isEmpty() && output.guard.SinceBan() > kLongestBreak;
    if ((program == kServer || program == output.row.program) && !waits_for_user) output.guard.Permit();
  }
  Signal(program, SIGCONT);
}

void Stand::GuardOutputs(const QString& program, const QString& fault, std::chrono::milliseconds limit) {
  for (Output& output : outputs_) {
    if (program == output.row.program) output.guard.Forbid(fault, limit);
    // A stopped host plays nothing, and a new one begins in silence.
    if (program == kServer) output.guard.Forbid(fault + " of the server", kServerSilence);
  }
}

void Stand::CheckClientsLive() {
  for (Client& client : clients_) {
    if (!client.process || client.process->IsRunning()) continue;
    // A program that finds its server gone closes in good order.
    Require(!server_ && client.process->HasEndedWell(),
            client.name + " has ended unasked with " + client.process->Ending());
    client.process.reset();
  }
}

void Stand::CheckServicesLive() {
  for (const auto& [program, known] : {std::pair{kServer, &server_}, {kDeviceHost, &device_host_}}) {
    QList<qint64> running;
    // A second copy ends by itself.
    const bool is_alone =
        test::WaitFor([&, name = program] { return (running = test::ProcessesInHome(name)).size() == 1; });
    Require(is_alone, QString("%1 runs %2 times").arg(program).arg(running.size()));
    Require(known->value_or(running.front()) == running.front(),
            QString("%1 has crashed or ended unasked").arg(program));
    *known = running.front();
  }
}

void Stand::AwaitWork() {
  const server::ServerInfoS& info = state_->info();
  // What each counter showed when the tables were first seen right; it has to move on from there.
  std::map<QString, std::int64_t> marks;
  const auto stands_still = [&](const QString& name, std::int64_t count) {
    return marks.try_emplace(name, count).first->second == count;
  };
  AwaitNo([&]() -> QString {
    CheckClientsLive();
    for (const Client& client : clients_) Start(client.name);
    if (const QString fault = TableFault(); !fault.isEmpty()) {
      marks.clear();
      return fault;
    }
    QStringList idle;
    for (int channel = 0; channel < info.QuanChan; ++channel) {
      const QString name = ChannelName(info, channel);
      if (stands_still(name, info.PhysChan[channel].WrittenCount)) idle << name;
    }
    for (const Client& client : clients_) {
      const server::ClientSlotS* slot = SlotOf(client);
      if (client.name != kDacHolder && (!slot || stands_still(client.name, slot->activity))) idle << client.name;
    }
    if (!idle.isEmpty()) return "no progress: " + idle.join(", ");
    for (const Client& client : clients_) {
      if (client.name != kDacHolder && !Answers(client.process->Id())) return client.name + " does not answer";
    }
    return TableFault();
  });
}

void Stand::AwaitDrive(Output& output) {
  std::optional<QDeadlineTimer> next_press;
  QString journal;
  AwaitNo([&]() -> QString {
    CheckClientsLive();
    if (output.guard.IsSettled(output.trace)) return {};
    if (!output.row.buttons.isEmpty() && (!next_press || next_press->hasExpired())) {
      next_press = QDeadlineTimer(kPressPause);
      output.guard.Permit();
      test::RemoteWindow window(FindClient(output.row.program)->process->Id());
      journal = window.Text("journal").value_or("out of reach");
      std::ranges::any_of(output.row.buttons, [&](const QString& button) { return window.TryPress(button); });
    }
    return output.row.program + " does not drive its output. Its journal:\n" + journal;
  });
}

void Stand::AwaitRecording() {
  // After a change of the channels `writer` rests for 10 s, and the next faults would meet no record.
  if (RecordGrows(300ms)) return;
  Close(kWriter);
  AwaitWork();
  Require(RecordGrows(test::kPatience), "writer does not record");
}

QString Stand::TableFault() const {
  const server::ServerInfoS& info = state_->info();
  if (server::CurrentServerState(info) != server::ServerState::kRunning) return "no server runs";
  int published = 0;
  int slots_taken = 0;
  int outputs_taken = 0;
  for (const Client& client : clients_) {
    if (!client.process || !SlotOf(client)) return client.name + " is not connected";
    published += client.published_channels;
    slots_taken += client.slots_taken;
    outputs_taken += client.outputs_taken;
  }
  const auto in_use = [](const server::ClientSlotS& slot) { return slot.state != server::SlotState::kFree; };
  const auto is_owned = [](const server::VirtChanS& record) { return record.owner != platform::kNoWindow; };
  int dac_requests = 0;
  for (const server::DacReqS& request : info.DacReq) dac_requests += request.ReqCount;
  const struct {
    const char* what;
    std::int64_t found;
    std::int64_t expected;
  } counts[] = {{"slots", std::ranges::count_if(info.ClientSlot, in_use), slots_taken},
                {"published channels", std::ranges::count_if(info.VirtChan, is_owned), published},
                {"DAC requests", dac_requests, outputs_taken},
                {"listed channels", info.QuanChan, OwnChannels() + published},
                {"open changes",
                 (info.virtual_channels_changed != server::ChangeFlag::kDone) +
                     (info.dac_requests_changed != server::ChangeFlag::kDone),
                 0}};
  for (const auto& [what, found, expected] : counts) {
    if (found != expected) return QString("%1: %2 in place of %3").arg(what).arg(found).arg(expected);
  }
  return {};
}

const server::ClientSlotS* Stand::SlotOf(const Client& client) const {
  for (int index = server::kFirstClientSlot; index < server::kClientSlots; ++index) {
    const server::ClientSlotS& slot = state_->info().ClientSlot[index];
    if (slot.state != server::SlotState::kConnected) continue;
    const auto window = platform::DescribeWindow(state_->ledger().holdings[index].window);
    if (window && window->process == client.process->Id()) return &slot;
  }
  return nullptr;
}

}  // namespace qelora::drill
