#include "support/steady/hosted_copy.h"

#include <QFile>
#include <stdexcept>

#include "platform/numbers.h"
#include "support/home.h"

namespace qelora::test {

HostedCopy::HostedCopy(const Row& row, Client& client, const QString& prefix)
    : row_(row), window_(row.has_host ? RemoteWindow(Start(row.program)) : RemoteWindow(row.program)) {
  const auto channel = [&](const char* signal) { return client.WaitForChannel(prefix + signal); };
  const int listed = client.QuanChan() + static_cast<int>(std::ssize(row.published)) + row.nameless;
  host_.ShowUnit(true);
  for (const auto& [code, value] : row.parameters) host_.SetParam(code, value);
  // Its own channels shift the others, so these are chosen when it has published all and shows its window.
  const auto is_ready = [&] { return client.QuanChan() == listed && window_.Text(""); };
  if (!WaitFor(is_ready)) throw std::runtime_error("the program does not publish its channels");
  if (row.choose) {
    QStringList channels;
    for (const auto& [code, signal] : row.inputs) channels << prefix + signal;
    row.choose(window_, channels);
  } else {
    for (const auto& [code, signal] : row.inputs) {
      host_.SetParam(code, row.by_identity ? client.ChannelId(channel(signal)).value() : channel(signal));
    }
  }
  if (row.last) host_.SetParam(*row.last);
  const QString measured = prefix + row.inputs.front().second;
  if (row.name_code) host_.SetText(*row.name_code, row.published.front().name + measured);
  WatchWindow(watch_, window_, row, measured);
  for (const auto& [kind, figure, expected] : row.results) watch_.AddResult(host_, kind, figure, expected);
  WatchPublished(watch_, client, row, measured);
  if (row.alarm) watch_.AddAlarm(host_, *row.alarm);
}

void HostedCopy::Look() {
  if (row_.question) host_.SetParam(row_.question->first, row_.question->second);
  watch_.Look();
}

double HostedCopy::Save() {
  const QString path = ScratchPath("saved");
  QFile::remove(path);
  host_.SetText(row_.saved->code, path);
  std::optional<double> value;
  std::ignore = WaitFor([&] {
    for (const QByteArray& line : ReadFile(path).split('\n')) {
      const QByteArrayList cells = line.split('\t');
      if (cells.size() <= row_.saved->column || cells.front().toDouble() != row_.saved->key) continue;
      value = platform::ParseNumber(QString(cells[row_.saved->column]));
    }
    return value.has_value();
  });
  return value.value_or(0);
}

qint64 HostedCopy::Start(const char* program) {
  const RemoteWindow::Reach reach;
  if (!host_.Start(program)) throw std::runtime_error("the program does not start");
  return host_.ProcessId();
}

}  // namespace qelora::test
