#include "simulator/wire/wire_keys.h"

#include <arpa/inet.h>

#include <QDir>
#include <algorithm>

#include "qxadc/link_table.h"
#include "simulator/term_reader.h"

namespace qelora::simulator {
namespace {

QStringList KeysOn(Bus bus) {
  QStringList keys{"bus", "kind", "count_word", "lose", "silent", "replies", "trace"};
  if (bus == Bus::kUsb)
    return keys << "speed"
                << "deaf";
  if (bus == Bus::kEthernet)
    keys << "address"
         << "port";
  return keys << "open"
              << "down";
}

void ReadEndpoint(const JsonNode& node, const Model& model, Wire& wire) {
  constexpr int kLowestPort = 1024;
  constexpr int kHighestPort = 65'530;
  wire.port = node["port"].Integer(kLowestPort, std::min(kHighestPort, UINT16_MAX - model.dac_port_offset));
  wire.address = node["address"].Text("127.0.0.1");
  if (in_addr unused; ::inet_pton(AF_INET, wire.address.toLatin1(), &unused) != 1) {
    node["address"].Refuse("ожидается адрес вида 127.0.0.1");
  }
}

}  // namespace

std::optional<Wire> ReadWire(const JsonNode& module, int type) {
  const JsonNode node = module["wire"];
  if (!node.Exists()) return std::nullopt;
  const auto bus = static_cast<Bus>(node["bus"].Choice({"usb", "ethernet", "bluetooth"}));
  if (!node.CheckKeys(KeysOn(bus)).contains("bus")) node["bus"].Refuse("нет обязательного ключа");
  const int usual_kind = type == qxadc::kTypeOltra ? 7 : type == qxadc::kTypeMossa ? qxadc::kTypeMossa : 3;
  Wire wire{.bus = bus,
            .is_high_speed = node["speed"].Choice({"high", "full"}) == 0,
            .kind = static_cast<std::uint32_t>(node["kind"].Integer(0, kLargestInteger, usual_kind)),
            .count_word = static_cast<std::uint16_t>(node["count_word"].Integer(1, 1000, 3)),
            .trace_path = node["trace"].Text(""),
            .is_opened = !node["open"].Exists() || node["open"].Flag()};
  const std::optional<Model> model = ModelOf(type, wire, 0);
  if (!model)
    module["type"].Refuse(bus == Bus::kUsb ? "у этого типа нет драйвера USB" : "у этого типа нет такой связи");
  if (bus == Bus::kEthernet) ReadEndpoint(node, *model, wire);
  if (bus == Bus::kUsb && type >= qxadc::kTypeRinna &&
      (wire.kind == qxadc::kTypeMossa) != (type == qxadc::kTypeMossa)) {
    node["kind"].Refuse("у типа 19 он равен 19, а у типа 18 нет");
  }
  if (node["trace"].Exists() && !QDir::isAbsolutePath(wire.trace_path)) node["trace"].Refuse("ожидается полный путь");
  return wire;
}

WireFaults ReadWireFaults(const JsonNode& module) {
  const JsonNode wire = module["wire"];
  QStringList replies{"prompt", "late"};
  if (wire["bus"].Choice({"usb", "ethernet", "bluetooth"}) == 0)
    replies << "twice"
            << "after part"
            << "after other";
  WireFaults faults{.replies = static_cast<Replies>(wire["replies"].Choice(replies)),
                    .is_deaf = wire["deaf"].Flag(),
                    .is_silent = wire["silent"].Flag(),
                    .is_down = wire["down"].Flag()};
  if (const JsonNode lose = wire["lose"]; lose.Exists()) {
    lose.CheckKeys({"after", "count"});
    faults.lose_after = lose["after"].Integer(0, kLargestInteger);
    faults.lose_count = lose["count"].Integer(0, kLargestInteger);
  }
  return faults;
}

void CheckLink(const JsonNode& module, const Hardware& hardware, const Rig& earlier) {
  const Wire& wire = *hardware.wire;
  if (wire.bus == Bus::kEthernet && hardware.number > qxadc::kLastEthernetSlot)
    module["number"].Refuse("этот номер недоступен");
  for (const auto& [other, _] : earlier) {
    if (!other.wire || other.wire->bus != wire.bus) continue;
    if (wire.bus == Bus::kEthernet && other.wire->address == wire.address && other.wire->port == wire.port) {
      module["wire"]["port"].Refuse("этот порт уже занят другим модулем");
    }
    if (wire.bus == Bus::kBluetooth && other.type == hardware.type && other.wire->is_opened && wire.is_opened) {
      module["wire"]["open"].Refuse("открытым может быть только один модуль Bluetooth каждого типа");
    }
  }
}

void CheckAgainstModel(const JsonNode& module, const Hardware& hardware, const Model& model) {
  const auto refuse_if = [&](bool is_wrong, const char* key) {
    if (is_wrong) module[key].Refuse("у модуля этого семейства такого не бывает");
  };
  refuse_if(hardware.digital_mode, "digital_mode");
  refuse_if(hardware.network, "network");
  refuse_if(hardware.has_gps && !model.has_serial_port, "gps");
  const bool has_clock_fields = model.switches != drivers::SwitchForm::kSeparateWords;
  refuse_if(hardware.has_ptp && !has_clock_fields, "ptp");
  refuse_if(hardware.clock == ClockAccess::kBlock && !has_clock_fields, "clock");
  if (hardware.adc.channels < 1 || hardware.adc.channels > model.most_inputs) {
    module["inputs"].Refuse(QString("у модуля этого семейства от 1 до %1 входов").arg(model.most_inputs));
  }
}

}  // namespace qelora::simulator
