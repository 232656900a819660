#include "server/acqserver/data_server.h"

#include <QCoreApplication>
#include <QDateTime>
#include <QDeadlineTimer>
#include <QFileInfo>
#include <QLocale>

#include "platform/single_instance.h"
#include "platform/thread_priority.h"
#include "qxadc/device_change.h"
#include "server/acqserver/acquisition.h"
#include "server/acqserver/journal.h"

namespace qelora::acqserver {
namespace {

using namespace std::chrono_literals;

/// The name of the instance mutex, and of the message that a running server answers with its number.
constexpr char kInstanceName[] = "ACQSERVER.EXE";
constexpr auto kLongestHandOver = 30s;
constexpr auto kHandOverPoll = 20ms;

void JournalBuildDate() {
  const QDate date = QFileInfo(QCoreApplication::applicationFilePath()).lastModified().toUTC().date();
  JournalSuccess("acqserver Build date: " + date.toString("d-M-yyyy"));
}

}  // namespace

std::optional<platform::NamedMutex> BecomeOnlyServer() {
  const QDeadlineTimer deadline(kLongestHandOver);
  const std::uint32_t message = platform::RegisterWindowMessage(kInstanceName);
  while (true) {
    if (auto instance = platform::NamedMutex::TryLock(kInstanceName)) return instance;
    if (platform::ActivateRunningInstance(message) != platform::kNoWindow || deadline.hasExpired()) return std::nullopt;
    std::this_thread::sleep_for(kHandOverPoll);
  }
}

DataServer::DataServer(platform::NamedMutex instance)
    : window_("acqserver", [this](const platform::Message& message) { return Handle(message); }),
      instance_(std::move(instance)) {}

DataServer::~DataServer() {
  if (!worker_.joinable()) return;
  worker_.request_stop();
  worker_.join();
  state_->info().ServerAlive.Change(ServerState::kRunning, ServerState::kAbsent);
}

bool DataServer::Start() {
  JournalBuildDate();
  state_ = SharedState::Open();
  rings_ =
      platform::NamedMapping::Open(kRingMappingName, kRingMappingBytes, {}, platform::NamedMapping::Room::kOnRequest);
  if (!state_ || !rings_) {
    JournalError(errno == ENOMEM ? "acqserver: Open FILE_MAP_ALL_ACCESS FALSE" : "acqserver: Open Data Thread FALSE");
    return false;
  }
  lock_watch_.emplace(*state_, window_.Id());
  AnnounceServer(*state_, window_.Id());
  ResetServerBlock(*state_);
  worker_ = std::jthread([this](const std::stop_token& stop) { AcquisitionThread(stop); });
  return true;
}

void DataServer::Close() {
  if (std::exchange(closing_, true)) return;
  RequestServerClose(*state_);  // Whoever asked, new clients must now wait for the next server.
  JournalSuccess("acqserver: OnClose - " +
                 QLocale::c().toString(QDateTime::currentDateTime(), "dddd, MMMM dd, yyyy, HH:mm:ss"));
  QCoreApplication::quit();
}

std::int64_t DataServer::Handle(const platform::Message& message) {
  if (message.id == platform::WM_CLOSE) Close();
  if (message.id == qxadc::kDeviceChangeMessage) watcher_.LookForNewDevices();
  return !closing_ && message.id == platform::RegisterWindowMessage(kInstanceName) ? message.id : 0;
}

void DataServer::AcquisitionThread(const std::stop_token& stop) {
  platform::RaiseThreadPriority();
  Acquisition acquisition(*state_, *rings_, watcher_);
  while (!stop.stop_requested()) acquisition.Cycle();
}

}  // namespace qelora::acqserver
