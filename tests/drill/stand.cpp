#include "stand.h"

#include <QDeadlineTimer>
#include <QDir>
#include <algorithm>
#include <csignal>
#include <map>
#include <stdexcept>

#include "platform/event_log.h"
#include "platform/folders.h"
#include "platform/window.h"
#include "server/pathctl/pathctl.h"
#include "server/shared/clients.h"
#include "support/home.h"
#include "support/journal.h"
#include "support/process.h"
#include "support/wait.h"

namespace qelora::drill {
namespace {

using namespace std::chrono_literals;
using pathctl::CPathctlCtrl;

constexpr int kInputs = 32;
/// With the accelerometer and the echo of the DAC.
constexpr int kOwnChannels = kInputs + 2;
constexpr char kWriterSettings[] =
    "<Writer><Duration>10</Duration><Preamble>2</Preamble><Continuously>1</Continuously>"
    "<StartRecording>1</StartRecording></Writer>";
/// A message that every window takes and none acts on.
constexpr std::uint32_t kNullMessage = 0;

const bool kHasOwnNetwork = test::EnterOwnNetwork();

/// The first channel goes over the link. By the sender's description `writer` takes it for a program's, and leaves it
/// out.
void WriteLinkSettings() {
  const QString description = "Программа";
  QByteArray sender = QByteArray("netpublish.exe").leftJustified(732, '\0');
  sender[299] = static_cast<char>(description.size());
  sender.replace(308, 2 * description.size(), reinterpret_cast<const char*>(description.utf16()),
                 2 * description.size());
  sender[532] = 1;
  const QString folder = CPathctlCtrl::Pathctl(pathctl::kDirConfig);
  test::WriteFile(folder + "netpublish00.cfg", sender);
  test::WriteFile(folder + "netfetch00.cfg", QByteArray("netfetch.exe").leftJustified(304, '\0') + "127.0.0.1" + '\0');
}

std::vector<test::RigModule> Modules() {
  test::RigModule module{.rate_hz = kRateHz};
  for (int pair = 0; pair < kInputs / 2; ++pair)
    module.inputs << test::Sine(kFirstToneHz + 100 * pair, 1) << test::Ramp();
  return {module,
          Drive::WithOutput(
              {.type = 12, .serial = 7, .inputs = {test::Sine(80, 1)}, .more_keys = R"("sensor": {"unit": "g"})"})};
}

void Require(bool condition, const QString& failure) {
  if (condition) return;
  constexpr std::size_t kShownEntries = 20;
  QString text = failure + "\nStandard error:" + ErrorOutputOfChildren() + "\nThe journal, newest first:";
  for (const platform::EventRecord& entry : platform::ReadEvents(kShownEntries)) text += '\n' + entry.text;
  throw std::runtime_error(text.toStdString());
}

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

Stand::Stand() : rig_(Modules()), drive_(Modules().back()), state_(server::SharedState::Open()) {
  test::WriteFile(CPathctlCtrl::Pathctl(pathctl::kDirConfig) + "writer.cfg", kWriterSettings);
  for (const char* program : {kDacHolder, kWriter, "narrowspec", "octavespec", "dcgauge"}) {
    clients_.push_back({program});
  }
  for (const char* program : {"freqgauge", "phasegauge"}) clients_.push_back({program, 1});
  if (kHasOwnNetwork) {
    // With two addresses the sender also listens on loopback, where the receiver does not take it for its own.
    for (const char* address : {"10.9.0.1", "10.9.0.2"}) addresses_.emplace_back(address);
    WriteLinkSettings();
    clients_.push_back({"netpublish"});
    clients_.push_back({"netfetch", 1, 2});
  }
  clients_.push_back({"vibgauge", 3});
  Recover();
}

QStringList Stand::ClientPrograms() const {
  QStringList programs;
  for (const Client& client : clients_) programs << client.program;
  return programs;
}

void Stand::Kill(const QString& program) {
  End(program, SIGKILL);
}

void Stand::Close(const QString& program) {
  End(program, SIGTERM);
}

void Stand::HoldUp(const QString& program, std::chrono::milliseconds duration) {
  Signal(program, SIGSTOP);
  test::RunEventsFor(duration);
  Signal(program, SIGCONT);
}

void Stand::HoldUpAmongVisitors(const QString& program, std::chrono::milliseconds duration) {
  constexpr auto kLongestVisitStep = 10s;
  const auto locks_named_before = test::CountInJournal(program + ".exe has kept a lock");
  Signal(program, SIGSTOP);
  const QDeadlineTimer end(duration);
  do {
    test::Process visitor("client_peer");
    visitor.WriteLine("instance");
    Require(!visitor.ReadLine().isEmpty(), "a program cannot start beside the stopped " + program);
    visitor.WriteLine("connect");
    const QString code = visitor.ReadLine(kLongestVisitStep);
    Require(
        code == "0" || (code == "-3" && test::CountInJournal(program + ".exe has kept a lock") > locks_named_before),
        QString("connecting beside the stopped %1 gives \"%2\"").arg(program, code));
    visitor.WriteLine("quit");
    Require(visitor.WaitForExit(kLongestVisitStep) == 0, "a program cannot end beside the stopped " + program);
  } while (!end.hasExpired());
  Signal(program, SIGCONT);
}

void Stand::Start(const QString& program) {
  std::unique_ptr<Child>& process = FindClient(program)->process;
  if (process) return;
  process = std::make_unique<Child>(program);
  if (program == kDacHolder) process->WriteLine("dac 0\n" + Drive::PlayCommand());
}

void Stand::Recover() {
  AwaitWork();
  CheckServicesLive();
  drive_.FollowHost();
  AwaitRecording();
}

void Stand::ShutDown() {
  // The holder cannot disconnect, so it must not be the last.
  for (const Client& client : clients_) Close(client.program);
  Require(test::WaitFor([] { return test::ProcessesInHome().isEmpty(); }), "a process outlives the last client");
  state_.reset();
  QStringList files =
      QDir(platform::RuntimeFolder()).entryList(QDir::AllEntries | QDir::System | QDir::Hidden | QDir::NoDotAndDotDot);
  files.removeOne("windows");  // This process is still its user.
  Require(files.isEmpty(), "left in the runtime folder: " + files.join(", "));
}

Stand::Client* Stand::FindClient(const QString& program) {
  const auto found = std::ranges::find(clients_, program, &Client::program);
  return found == clients_.end() ? nullptr : &*found;
}

void Stand::End(const QString& program, int signal) {
  Signal(program, signal);
  if (Client* client = FindClient(program)) {
    const Child& child = *client->process;
    Require(test::WaitFor([&] { return !child.IsRunning(); }), program + " does not end");
    Require(child.HasEndedWell() || signal == SIGKILL || program == kDacHolder,
            program + " fails as it closes, with " + child.Ending());
    client->process.reset();
    return;
  }
  const qint64 process = program == kServer ? *server_ : *device_host_;
  Require(test::WaitFor([&] { return !test::ProcessesInHome(program).contains(process); }), program + " does not end");
  device_host_.reset();  // It ends with its last user.
  if (program == kServer) server_.reset();
}

void Stand::Signal(const QString& program, int signal) {
  if (const Client* client = FindClient(program)) return client->process->Signal(signal);
  CheckServicesLive();
  ::kill(static_cast<pid_t>(program == kServer ? *server_ : *device_host_), signal);
}

void Stand::CheckClientsLive() {
  for (Client& client : clients_) {
    if (!client.process || client.process->IsRunning()) continue;
    // A program that finds its server gone closes in good order.
    Require(!server_ && client.process->HasEndedWell(),
            client.program + " has ended unasked with " + client.process->Ending());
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
    for (const Client& client : clients_) Start(client.program);
    if (const QString fault = TableFault(); !fault.isEmpty()) {
      marks.clear();
      return fault;
    }
    QStringList idle;
    for (int channel = 0; channel < info.QuanChan; ++channel) {
      const QString name = QString("channel %1").arg(channel);
      if (stands_still(name, info.PhysChan[channel].WrittenCount)) idle << name;
    }
    for (const Client& client : clients_) {
      const server::ClientSlotS* slot = SlotOf(client);
      if (client.program != kDacHolder && (!slot || stands_still(client.program, slot->activity)))
        idle << client.program;
    }
    if (!idle.isEmpty()) return "no progress: " + idle.join(", ");
    for (const Client& client : clients_) {
      if (client.program != kDacHolder && !Answers(client.process->Id())) return client.program + " does not answer";
    }
    return TableFault();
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
  for (const Client& client : clients_) {
    if (!SlotOf(client)) return client.program + " is not connected";
    published += client.published_channels;
    slots_taken += client.slots_taken;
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
                {"DAC requests", dac_requests, 1},
                {"listed channels", info.QuanChan, kOwnChannels + published},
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
