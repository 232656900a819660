#include "server/dataport/server_starter.h"

#include "platform/program.h"
#include "server/pathctl/suite_files.h"
#include "server/shared/clients.h"

namespace qelora::dataport {

using server::ServerState;

namespace {

// A server that ends before it is ready is launched again, each time after twice the pause.
constexpr int kMostLaunches = 5;
constexpr std::chrono::milliseconds kFirstRelaunchPause{100};

}  // namespace

QString ServerProgramPath() {
  return pathctl::InstalledProgram("acqserver.exe");
}

ServerStarter::ServerStarter(const server::SharedState& state, platform::WindowId client)
    : state_(state), client_(client) {}

ServerStarter::~ServerStarter() {
  const auto lock = state_.LockTables();
  if (state_.ledger().starting_client != client_) return;
  state_.ledger().starting_client = platform::kNoWindow;
  state_.info().ServerAlive.Change(ServerState::kStarting, ServerState::kAbsent);
}

bool ServerStarter::IsServerReady() const {
  return server::CurrentServerState(state_.info()) == ServerState::kRunning &&
         state_.info().ServerWnd != state_.ledger().closing_server;
}

bool ServerStarter::StartIfNobodyDoes() {
  if (std::chrono::steady_clock::now() < next_launch_) return true;
  if (launched_process_ && platform::IsProcessRunning(*launched_process_)) return true;
  return !ClaimStart() || Launch();
}

bool ServerStarter::ClaimStart() const {
  const auto lock = state_.LockTables();
  if (platform::IsWindow(state_.info().ServerWnd)) return false;  // It is on its way up, or down.
  platform::WindowId& starter = state_.ledger().starting_client;
  if (starter != client_ && platform::IsWindow(starter)) return false;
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
    platform::StartDetached(pathctl::InstalledProgram("netpublish.exe"), {"/q"});
  }
  next_launch_ = std::chrono::steady_clock::now() + kFirstRelaunchPause * (1 << launches_++);
  return true;
}

}  // namespace qelora::dataport
