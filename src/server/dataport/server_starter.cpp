#include "server/dataport/server_starter.h"

#include "platform/program.h"
#include "server/pathctl/suite_files.h"
#include "server/shared/clients.h"

namespace qelora::dataport {

using server::ServerState;

namespace {

constexpr char kNetworkSender[] = "netpublish.exe";

// A server that ends before it is ready is launched again, each time after twice the pause.
constexpr int kMostLaunches = 5;
constexpr std::chrono::milliseconds kFirstRelaunchPause{100};

/// The client whose turn it is may have been stopped. A second server does no harm: it ends by itself.
constexpr std::chrono::seconds kStarterPatience{4};

}  // namespace

QString ServerProgramPath() {
  return pathctl::InstalledProgram("acqserver.exe");
}

ServerStarter::ServerStarter(const server::SharedState& state, platform::WindowId client)
    : state_(state), client_(client) {}

ServerStarter::~ServerStarter() {
  if (state_.ledger().starting_client != client_) return;
  const auto lock = state_.AwaitTables();
  if (!lock || state_.ledger().starting_client != client_) return;
  state_.ledger().starting_client = platform::kNoWindow;
  state_.info().ServerAlive.Change(ServerState::kStarting, ServerState::kAbsent);
}

bool ServerStarter::IsServerReady() const {
  return server::CurrentServerState(state_.info()) == ServerState::kRunning &&
         state_.info().ServerWnd != state_.ledger().closing_server;
}

bool ServerStarter::IsServerHeldUp() const {
  const platform::WindowId server = state_.info().ServerWnd;
  return state_.ledger().held_up_server == server && platform::IsWindow(server);
}

bool ServerStarter::StartIfNobodyDoes() {
  if (std::chrono::steady_clock::now() < next_launch_) return true;
  if (launched_process_ && platform::IsProcessRunning(*launched_process_)) return true;
  return !ClaimStart() || Launch();
}

bool ServerStarter::ClaimStart() {
  const auto lock = state_.AwaitTables();
  const auto now = std::chrono::steady_clock::now();
  if (!lock || platform::IsWindow(state_.info().ServerWnd)) {  // It is on its way up, or down.
    serverless_since_ = now;
    return false;
  }
  platform::WindowId& starter = state_.ledger().starting_client;
  if (starter != client_ && platform::IsWindow(starter) && now < serverless_since_ + kStarterPatience) return false;
  starter = client_;
  state_.info().ServerAlive = ServerState::kStarting;
  return true;
}

bool ServerStarter::Launch() {
  if (launches_ == kMostLaunches) return false;
  launched_process_ = platform::StartDetached(ServerProgramPath());
  if (!launched_process_) return false;
  if (launches_ == 0) {
    // An installation may lack these two.
    platform::StartDetached(pathctl::InstalledProgram("mbbridge.exe"));
    // A second start would hide the first, and reset its options.
    if (platform::ProgramName() != kNetworkSender) {
      platform::StartDetached(pathctl::InstalledProgram(kNetworkSender), {"/q"});
    }
  }
  next_launch_ = std::chrono::steady_clock::now() + kFirstRelaunchPause * (1 << launches_++);
  return true;
}

}  // namespace qelora::dataport
