#include "activex/unit/unit_host.h"

#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <QDir>
#include <QTimer>
#include <csignal>
#include <utility>

#include "activex/unit/link.h"
#include "platform/bytes.h"
#include "platform/folders.h"

namespace qelora::unit {
namespace {

constexpr int kSilenceLimitMs = 3000;
constexpr int kTimeToCloseMs = 5000;

/// The key is only compared with the folder's entries, so no key leads out of the folder.
QString FindProgram(QString key) {
  if (key.endsWith(".exe", Qt::CaseInsensitive)) key.chop(4);
  const QDir folder(platform::InstallFolder());
  for (const QString& name : folder.entryList(QDir::Files | QDir::Executable)) {
    if (name.compare(key, Qt::CaseInsensitive) == 0) return folder.filePath(name);
  }
  return {};
}

}  // namespace

UnitHost::UnitHost(QObject* parent) : QObject(parent) {
  process_.setProcessChannelMode(QProcess::ForwardedChannels);
  // Queued behind the program's last results.
  connect(&process_, &QProcess::finished, this, [this](int, QProcess::ExitStatus status) {
    if (link_) QTimer::singleShot(0, link_, [this, status] { emit Ended(status == QProcess::CrashExit); });
  });
}

UnitHost::~UnitHost() {
  Stop();
}

bool UnitHost::Start(const QString& key) {
  Stop();
  const QString program = FindProgram(key);
  int ends[2];
  if (program.isEmpty() || socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return false;
  const int program_end = ends[1];

  link_ = new Link(ends[0], this);
  connect(link_, &Link::Received, this, &UnitHost::OnMessage);
  process_.setChildProcessModifier([program_end] {
    fcntl(program_end, F_SETFD, 0);
    prctl(PR_SET_PDEATHSIG, SIGTERM);
  });
  process_.start(program, {kLinkArgument + QString::number(program_end)});
  const bool started = process_.waitForStarted();
  close(program_end);
  return started;
}

void UnitHost::Stop() {
  Link* const link = std::exchange(link_, nullptr);
  if (!link) return;
  // The end of the link is the request to close. A receiver of its signal may be the caller.
  link->Close();
  link->disconnect(this);
  link->deleteLater();
  since_last_message_.invalidate();
  if (IsRunning() && !process_.waitForFinished(kTimeToCloseMs)) {
    process_.kill();
    process_.waitForFinished();
  }
}

bool UnitHost::IsRunning() const {
  return process_.state() != QProcess::NotRunning;
}

bool UnitHost::IsResponding() const {
  return IsRunning() && since_last_message_.isValid() && !since_last_message_.hasExpired(kSilenceLimitMs);
}

bool UnitHost::ShowUnit(bool shown) {
  return Send({MessageType::kShow, shown});
}

bool UnitHost::SetParam(int code, double value) {
  return Send({MessageType::kValue, code, value});
}

bool UnitHost::SetText(int code, const QString& text, double value) {
  return Send({MessageType::kText, code, value}, text.toUtf8());
}

bool UnitHost::SetArray(int code, std::span<const float> values) {
  return Send({MessageType::kArray, code}, platform::BytesOf(values));
}

bool UnitHost::Send(const MessageHeader& header, QByteArrayView payload) {
  return link_ && IsRunning() && link_->Send(header, payload);
}

void UnitHost::OnMessage(const Message& message) {
  since_last_message_.start();
  if (message.header.type == MessageType::kResult) emit ResultReceived({message.header.code, message.Floats()});
}

}  // namespace qelora::unit
