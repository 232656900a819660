#include "simulator/sensors/sensor_rig.h"

#include <arpa/inet.h>

#include <QJsonDocument>
#include <algorithm>

#include "formats/sensor_map.h"
#include "simulator/term_reader.h"

namespace qelora::simulator {
namespace {

constexpr int kLastSensorNode = 63;
constexpr int kMostSensorChannels = 16;
constexpr int kMostEventChannels = 22;
constexpr int kMostAnswersBetweenDamages = 1'000'000;
constexpr double kHighestSensorRateHz = 1e6;
constexpr double kHighestEventRateHz = 1000;

class SensorRigReader {
 public:
  explicit SensorRigReader(const QString& folder) : folder_(folder) {}

  BoardSpec ReadBoard(const JsonNode& node) {
    node.CheckKeys({"kind", "description", "serial", "line", "device", "card", "damage_every", "sensors"});
    BoardSpec board;
    board.info = {static_cast<drivers::BoardKind>(node["kind"].Choice({"rs485", "spi"})),
                  node["description"].Text("Simulated board"), node["serial"].Text("1")};
    board.line_word = node["line"].Integer(0, kLargestInteger, 0);
    for (const char* key : {"card", "damage_every"}) {
      if (node[key].Exists() && board.info.kind != drivers::BoardKind::kSpi)
        node[key].Refuse("бывает только у платы spi");
    }
    if (node["card"].Exists()) board.card = folder_.ReadPath(node["card"]);
    board.damage_every = node["damage_every"].Integer(0, kMostAnswersBetweenDamages, 0);
    if (node["device"].Exists()) {
      if (node["sensors"].Exists() || board.info.kind != drivers::BoardKind::kRs485) {
        node["device"].Refuse("бывает только у платы rs485 без ключа sensors");
      }
      board.device = folder_.ReadPath(node["device"]);
      return board;
    }
    for (const JsonNode& item : node["sensors"].Items(kLastSensorNode)) {
      SmartSensorSpec sensor = ReadSensor(item);
      if (std::ranges::count(board.sensors, sensor.node, &SmartSensorSpec::node) > 0)
        item["node"].Refuse("адрес занят");
      board.sensors.push_back(std::move(sensor));
    }
    return board;
  }

 private:
  SmartSensorSpec ReadSensor(const JsonNode& node) {
    node.CheckKeys({"node", "serial", "clock_offset", "channels", "events"});
    SmartSensorSpec sensor;
    sensor.node = node["node"].Integer(1, kLastSensorNode);
    sensor.serial = node["serial"].Integer(0, kLargestInteger, sensor.node);
    sensor.clock_offset_s = ReadValue(node["clock_offset"], 0);
    for (const JsonNode& channel : node["channels"].Items(kMostSensorChannels)) {
      sensor.channels.push_back(ReadChannel(channel));
    }
    if (const JsonNode events = node["events"]; events.Exists()) {
      events.CheckKeys({"channels", "rate"});
      sensor.event_channels = events["channels"].Integer(1, kMostEventChannels, 1);
      sensor.event_rate_hz = events["rate"].Number(0, kHighestEventRateHz, 1);
    }
    return sensor;
  }

  SensorChannelSpec ReadChannel(const JsonNode& node) {
    node.CheckKeys({"name", "unit", "rate", "range", "data", "time", "signal"});
    SensorChannelSpec channel;
    channel.name = node["name"].Text("Sensor");
    channel.unit = node["unit"].Text("mV");
    channel.rate_hz = static_cast<float>(node["rate"].Number(0, kHighestSensorRateHz, channel.rate_hz));
    channel.max_level = static_cast<float>(node["range"].Number(0, kLargestValue, channel.max_level));
    channel.data = static_cast<SensorData>(node["data"].Choice({"single", "float", "int16"}));
    channel.tells_time = node["time"].Flag();
    if (channel.tells_time && channel.data == SensorData::kSingleValues) node["time"].Refuse("бывает только у блоков");
    channel.signal = ReadInput(node["signal"], {folder_}, own_seed_ += kSeedStep);
    return channel;
  }

  static constexpr std::uint64_t kSeedStep = 1 << 16;

  RigFolder folder_;
  /// Above those of the modules' inputs.
  std::uint64_t own_seed_ = std::uint64_t{1} << 56;
};

std::optional<in_addr> ReadAdapter(const JsonNode& node) {
  if (!node.Exists()) return std::nullopt;
  in_addr address{};
  if (::inet_pton(AF_INET, qPrintable(node.Text({})), &address) != 1) node.Refuse("ожидается адрес IPv4");
  return address;
}

}  // namespace

SensorRig ParseSensorRig(const QByteArray& json, const QString& folder) {
  const JsonNode root = JsonNode::Parse(json);
  SensorRig rig{.boards = {}, .gateway_adapter = ReadAdapter(root["gateway_adapter"])};
  if (!root["boards"].Exists()) return rig;
  const QJsonValue texts = QJsonDocument::fromJson(json)["boards"];
  SensorRigReader reader(folder);
  for (const JsonNode& board : root["boards"].Items(formats::kMostInterfaces)) {
    const QJsonValue text = texts[std::ssize(rig.boards)];
    rig.boards.emplace_back(reader.ReadBoard(board)).text = text;
  }
  return rig;
}

}  // namespace qelora::simulator
