#include "server/dataport/dataport.h"

#include "server/dataport/dac_requests.h"
#include "server/dataport/parts.h"
#include "server/dataport/published_records.h"
#include "server/dataport/server_starter.h"
#include "server/logviewctl/logviewctl.h"
#include "server/shared/clients.h"

namespace qelora::dataport {

using namespace std::chrono_literals;
using server::ConnectKind;
using server::Notice;

namespace {

constexpr auto kConnectDacTimeout = 2020ms;
constexpr auto kDisconnectDacTimeout = 620ms;

/// The server reads a marked channel for this many blocks of playback. The first of a program's calls already lets the
/// next block come: one that is held up amid the calls for its channels must not lose those that it marked before.
constexpr int kUseMarkBlocks = 10;

}  // namespace

CDataportCtrl::Parts::Parts(CDataportCtrl& control, const Options& options)
    : control(control),
      window(
          "DATAPORT",
          [this](const platform::Message& message) {
            if (message.id == server::WM_SERVER_NOTIFY) Emit(message.wparam, message.lparam);
            return 0;
          },
          options.host_window),
      connection(window.Id(), options.polled_events, options.starts_server),
      dac_buffers(connection),
      keeps_identities(options.keeps_identities) {}

int CDataportCtrl::Parts::Attach(ConnectKind kind) {
  const int code = connection.Attach(kind);
  if (code == ConnectCode::kServerNotStarted) {
    const QString text = "Не найден файл или путь до acqserver.exe";
    const QString path = ServerProgramPath();
    logviewctl::CLogviewctlCtrl::AddMessage(logviewctl::EventType::kError, logviewctl::kErrorEventId,
                                            text + " (" + path + ')');
    emit control.Alert(path, text);
  }
  return code;
}

bool CDataportCtrl::Parts::Release() {
  const bool released = connection.Release();
  dac_buffers.ReleaseAll();
  return released;
}

void CDataportCtrl::Parts::Emit(std::int64_t notice, std::int64_t value) const {
  const auto number = static_cast<int>(value);
  switch (static_cast<Notice>(notice)) {
    case Notice::kModify:
      return emit control.Modify(number);
    case Notice::kFileMode:
      return emit control.FileMode(number);
    case Notice::kStartFile:
      return emit control.StartFile(number);
    case Notice::kSetTime:
      return emit control.SetTime(static_cast<float>(number / 1000.0));
  }
}

void CDataportCtrl::Parts::EmitPending() const {
  server::ClientSlotS* slot = connection.Slot();
  if (!slot || !connection.polled_events()) return;
  const std::int32_t pending = slot->pending_notice.Exchange(0);
  if (pending != 0) Emit(pending >> server::kPendingValueBits, pending & server::kPendingValueMask);
}

CDataportCtrl::CDataportCtrl(QObject* parent, const Options& options)
    : QObject(parent), parts_(std::make_unique<Parts>(*this, options)) {}

CDataportCtrl::~CDataportCtrl() {
  Disconnect();
}

void CDataportCtrl::SetHostWindow(std::uint32_t window) {
  parts_->window.SetParentWindow(window);
}

int CDataportCtrl::Connect() {
  const std::scoped_lock lock(parts_->connecting);
  if (parts_->connection.IsEstablished()) return Code::kOk;
  const int code = parts_->Attach(ConnectKind::kReader);
  if (code == Code::kOk) parts_->connection.Establish(ConnectKind::kReader);
  return code;
}

int CDataportCtrl::ConnectDac(int dac_channel) {
  const std::scoped_lock lock(parts_->connecting);
  if (const int code = parts_->Attach(ConnectKind::kDac); code != Code::kOk) return code;
  parts_->dac_buffers.FetchAll();
  if (dac_channel >= 0) {
    TakeDacChannel(parts_->connection, std::min(dac_channel, server::kMaxDacChannels - 1), kConnectDacTimeout);
  }
  parts_->connection.Establish(ConnectKind::kDac);
  return Code::kOk;
}

int CDataportCtrl::ConnectVrtCh(int count) {
  const std::scoped_lock lock(parts_->connecting);
  Connection& connection = parts_->connection;
  if (connection.IsEstablished()) return Code::kOk;
  if (const int code = parts_->Attach(ConnectKind::kPublisher); code != Code::kOk) return code;
  if (count > 0) {
    const auto tables = connection.state().AwaitTables();
    if (!tables) return ConnectCode::kServerTimedOut;
    PublishedRecords records(connection);
    if (!records) return ConnectCode::kServerTimedOut;
    if (records.CountFree() < count) return ConnectCode::kNoRoomForChannels;
    records.Insert(0, count, DescriptionOfChannel(*this, 0));
  }
  connection.Establish(ConnectKind::kPublisher);
  return AwaitListing(connection) ? int{Code::kOk} : ConnectCode::kChannelsNotListed;
}

int CDataportCtrl::Disconnect() {
  const std::scoped_lock lock(parts_->connecting);
  const Connection& connection = parts_->connection;
  if (!connection.Slot()) return Code::kNotConnected;
  if (!parts_->Release()) return DisconnectCode::kSlotLost;
  const auto tables = connection.state().AwaitTables();
  if (!connection.HasServer()) return DisconnectCode::kNoServer;
  if (tables && server::CountLiveClients(connection.state()) == 0) server::RequestServerClose(connection.state());
  return Code::kOk;
}

int CDataportCtrl::DisconnectDac(int /*dac_channel*/) {
  Disconnect();
  parts_->connection.AwaitServer(PointAllInfo().dac_requests_changed, kDisconnectDacTimeout);
  return Code::kOk;
}

int CDataportCtrl::DisconnectVrtCh() {
  const std::scoped_lock lock(parts_->connecting);
  if (!parts_->connection.Slot()) return Code::kNotConnected;
  if (parts_->Release()) AwaitListing(parts_->connection);
  return Code::kOk;
}

int CDataportCtrl::OrderConnected() const {
  const int code = parts_->connection.Check();
  return code == Code::kOk ? parts_->connection.CountSameProgram() : code;
}

int CDataportCtrl::InstanceNumber() const {
  const server::ClientSlotS* slot = parts_->connection.Slot();
  return slot ? slot->instance : 0;
}

server::ServerInfoS& CDataportCtrl::PointAllInfo() const {
  return parts_->connection.info();
}

int CDataportCtrl::NumFileUsed(int channel) {
  const Connection& connection = parts_->connection;
  server::ServerInfoS& info = connection.info();
  if (!connection.ProbeServer()) return UseCode::kServerLost;
  server::ClientSlotS* slot = connection.Slot();
  if (!slot) return UseCode::kNotConnected;
  if (info.ServerAlive != server::ServerState::kRunning) return UseCode::kServerNotRunning;
  if (info.playback_busy != 0) return UseCode::kPlaybackBusy;
  parts_->EmitPending();
  if (channel < 0) return UseCode::kIndexNegative;
  // Whoever waits for a channel that has left the list is no hung program.
  connection.NoteActivity();
  if (channel >= connection.ChannelCount()) return UseCode::kIndexTooLarge;
  info.use_marks[channel] = kUseMarkBlocks;
  slot->reading = 1;
  return Code::kOk;
}

int CDataportCtrl::TalkAbout(int kind, int value) {
  server::NotifyClients(parts_->connection.state(), static_cast<Notice>(kind), value);
  return Code::kOk;
}

}  // namespace qelora::dataport
