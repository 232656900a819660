#include "support/remote/remote_window.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <stdexcept>

#include "platform/folders.h"

namespace qelora::test {
namespace {

/// So seldom that the asking is no load on the program.
constexpr std::chrono::milliseconds kAskingPeriod{50};

std::unique_ptr<Process> StartWithPlugin(const QString& program, const QStringList& arguments) {
  const RemoteWindow::Reach reach;
  return std::make_unique<Process>(program, arguments);
}

bool KeepAsking(const std::function<bool()>& is_done, std::chrono::milliseconds timeout) {
  const auto deadline = std::chrono::steady_clock::now() + timeout;
  while (!is_done()) {
    if (std::chrono::steady_clock::now() > deadline) return false;
    RunEventsFor(kAskingPeriod);
  }
  return true;
}

}  // namespace

RemoteWindow::Reach::Reach() {
  qputenv("QT_PLUGIN_PATH", QELORA_TEST_PLUGINS);
  qputenv("QT_QPA_GENERIC_PLUGINS", "qeloraremote");
}

RemoteWindow::Reach::~Reach() {
  for (const char* const plugins : {"QT_PLUGIN_PATH", "QT_QPA_GENERIC_PLUGINS"}) qputenv(plugins, "");
}

RemoteWindow::RemoteWindow(const QString& program, const QStringList& arguments)
    : process_(StartWithPlugin(program, arguments)), id_(process_->Id()) {}

bool RemoteWindow::WaitForText(const QString& name, const QString& part, int times, std::chrono::milliseconds timeout) {
  std::optional<QString> text;
  const auto holds_part = [&] {
    text = Text(name);
    return text && text->count(part) >= times;
  };
  if (KeepAsking(holds_part, timeout)) return true;
  qWarning().noquote() << name << "shows:" << text.value_or("nothing");
  return false;
}

QPoint RemoteWindow::PlaceOf(const QString& name) {
  const QStringList place = Insist({"place", name}).split(' ');
  return {place[0].toInt(), place[1].toInt()};
}

std::optional<QString> RemoteWindow::Ask(const QStringList& request) {
  const auto is_connected = [&] { return socket_.state() == QLocalSocket::ConnectedState; };
  if (!is_connected()) socket_.connectToServer(platform::RuntimePath("remote-" + QString::number(id_)));
  if (!is_connected()) return std::nullopt;
  socket_.write(QJsonDocument(QJsonArray::fromStringList(request)).toJson(QJsonDocument::Compact) + '\n');
  if (!WaitFor([&] { return socket_.canReadLine() || !is_connected(); })) {
    throw std::runtime_error("the program does not answer");
  }
  const QJsonArray answer = socket_.canReadLine() ? QJsonDocument::fromJson(socket_.readLine()).array() : QJsonArray();
  return answer.isEmpty() ? std::nullopt : std::optional(answer.first().toString());
}

QString RemoteWindow::Insist(const QStringList& request) {
  std::optional<QString> answer;
  if (!KeepAsking([&] { return (answer = Ask(request)).has_value(); }, kPatience)) {
    throw std::runtime_error("out of reach: " + request.join(' ').toStdString());
  }
  return *answer;
}

}  // namespace qelora::test
