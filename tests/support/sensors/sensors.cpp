#include "support/sensors/sensors.h"

#include <QCoreApplication>
#include <QFile>
#include <QFileInfo>
#include <algorithm>
#include <stdexcept>

#include "formats/sensor_pages.h"
#include "platform/folders.h"
#include "support/home.h"
#include "support/network.h"
#include "support/wait.h"

namespace qelora::test {
namespace {

const RigModule kQuietModule{.rate_hz = 1000, .inputs = {Dc(1)}};

QString JsonObject(const QString& members, const QString& more_keys) {
  return '{' + members + (more_keys.isEmpty() ? "" : ", ") + more_keys + '}';
}

void Await(const char* what, const std::function<bool()>& condition) {
  if (!WaitFor(condition)) throw std::runtime_error(std::string("waited in vain for ") + what);
}

}  // namespace

QString SensorChannel(const QString& name, double rate_hz, const QString& data, const QString& signal,
                      const QString& more_keys) {
  return JsonObject(QString(R"("name": "%1", "rate": %2, "data": "%3", "signal": [%4])")
                        .arg(name, QString::number(rate_hz), data, signal),
                    more_keys);
}

QString SmartSensor(int node, const QStringList& channels, const QString& more_keys) {
  return JsonObject(QString(R"("node": %1, "channels": [%2])").arg(node).arg(channels.join(", ")), more_keys);
}

QString SensorBoard(const QString& kind, const QString& serial, const QStringList& sensors, const QString& more_keys) {
  return JsonObject(QString(R"("kind": "%1", "description": "Board", "serial": "%2", "sensors": [%3])")
                        .arg(kind, serial, sensors.join(", ")),
                    more_keys);
}

SensorRig::SensorRig(const QStringList& boards, const QString& more_keys) : rig_(kQuietModule), more_keys_(more_keys) {
  Rewrite(boards);
}

void SensorRig::Rewrite(const QStringList& boards) const {
  const QString modules = QString::fromUtf8(RigText({kQuietModule})).trimmed().sliced(1).chopped(1);
  rig_.RewriteText(JsonObject(modules + R"(, "boards": [)" + boards.join(", ") + ']', more_keys_).toUtf8());
}

SensorMapClient::SensorMapClient() {
  Await("the mapping",
        [&] { return (mapping_ = platform::NamedMapping::OpenExisting(formats::kSensorMapName)).has_value(); });
}

int SensorMapClient::WaitForRow(std::uint32_t serial) const {
  const auto& rows = (*this)->boards;
  auto row = rows.end();
  Await("a row", [&] { return (row = std::ranges::find(rows, serial, &formats::BoardRow::serial)) != rows.end(); });
  return static_cast<int>(row - rows.begin());
}

void SensorMapClient::WaitForIdentity(int interface, int node) const {
  Await("an identity", [&] {
    return std::ranges::any_of((*this)->identities, [&](const formats::IdentityEntry& entry) {
      return entry.interface == interface && entry.node == node;
    });
  });
}

bool SensorMapClient::Read(int channel, int interface, int node) const {
  return Ask(formats::MapState::kReadRequested, channel, interface, node);
}

bool SensorMapClient::Write(int channel, int interface, int node) const {
  return Ask(formats::MapState::kWriteRequested, channel, interface, node);
}

bool SensorMapClient::Ask(formats::MapState state, int channel, int interface, int node) const {
  formats::SensorMap& map = *operator->();
  map.channel = channel;
  map.interface = interface;
  map.node = node;
  map.done = 0;
  map.State() = state;
  Await("the idle state", [&] { return map.State() == formats::MapState::kIdle; });
  return map.done == 1;
}

char* SensorMapClient::Field(const QString& caption) const {
  for (const formats::SensorPage& page : formats::ReadSensorPages((*this)->Values(), (*this)->Descriptions())) {
    const auto field = std::ranges::find(page.fields, caption, &formats::SensorField::caption);
    if (field != page.fields.end()) return (*this)->values.data() + field->offset;
  }
  throw std::runtime_error("no field " + caption.toStdString());
}

SensorLine::SensorLine(const QStringList& sensors) : process_(kPython, QStringList{QELORA_SENSOR_LINE} + sensors) {
  const QStringList answer = process_.ReadLine().split(' ');
  if (answer.size() != 2) throw std::runtime_error("the serial line did not start");
  // By the terminal's own name, mbbridge would go on with the next one of any process that gets its number.
  device_ = ScratchPath(QFileInfo(answer[0]).fileName() + ".sensors");
  if (!QFile::link(answer[0], device_)) throw std::runtime_error("the serial line has no name");
  start_uptime_s_ = answer[1].toDouble();
}

SensorLine::~SensorLine() {
  QFile::remove(device_);
}

QString SensorLine::Board() const {
  return QString(R"({"description": "Line", "serial": "A1", "device": "%1"})").arg(device_);
}

QString SensorLine::Ask(const QString& command) {
  process_.WriteLine(command);
  return process_.ReadLine();
}

GatewayPeer::GatewayPeer(Role role, int sensors, int rate_hz)
    : rig_({}, R"("gateway_adapter": "127.0.0.1")"),
      process_("/usr/bin/unshare",
               InOwnNetwork({kPython, QELORA_GATEWAY_PEER, platform::InstallFolder() + "client_peer",
                             role == Role::kCalls ? "calls" : "listens", QString::number(sensors),
                             QString::number(rate_hz)})) {
  if (process_.ReadLine() != "ready") throw std::runtime_error("the gateway did not start");
}

QString GatewayPeer::Ask(const QString& command) {
  process_.WriteLine(command);
  return process_.ReadLine();
}

void GatewayPeer::RestartProbes() {
  rig_.Rewrite({SensorBoard("rs485", QString::number(++restarts_), {})});
}

}  // namespace qelora::test
