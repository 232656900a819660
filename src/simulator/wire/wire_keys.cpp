#include "simulator/wire/wire_keys.h"

#include <QDir>

#include "qxadc/device_type.h"
#include "simulator/term_reader.h"

namespace qelora::simulator {

std::optional<Wire> ReadWire(const JsonNode& module, int type) {
  const JsonNode node = module["wire"];
  if (!node.Exists()) return std::nullopt;
  if (!node.CheckKeys({"bus", "speed", "kind", "count_word", "lose", "silent", "trace"}).contains("bus")) {
    node["bus"].Refuse("нет обязательного ключа");
  }
  const int usual_kind = type == qxadc::kTypeOltra ? 7 : type == qxadc::kTypeMossa ? qxadc::kTypeMossa : 3;
  const Wire wire{.bus = static_cast<Bus>(node["bus"].Choice({"usb"})),
                  .is_high_speed = node["speed"].Choice({"high", "full"}) == 0,
                  .kind = static_cast<std::uint32_t>(node["kind"].Integer(0, kLargestInteger, usual_kind)),
                  .count_word = static_cast<std::uint16_t>(node["count_word"].Integer(1, 1000, 3)),
                  .trace_path = node["trace"].Text("")};
  if (!ModelOf(type, wire, 0)) module["type"].Refuse("у этого типа нет драйвера USB");
  if (type >= qxadc::kTypeRinna && (wire.kind == qxadc::kTypeMossa) != (type == qxadc::kTypeMossa)) {
    node["kind"].Refuse("у типа 19 он равен 19, а у типа 18 нет");
  }
  if (node["trace"].Exists() && !QDir::isAbsolutePath(wire.trace_path)) node["trace"].Refuse("ожидается полный путь");
  return wire;
}

WireFaults ReadWireFaults(const JsonNode& module) {
  WireFaults faults{.is_silent = module["wire"]["silent"].Flag()};
  if (const JsonNode lose = module["wire"]["lose"]; lose.Exists()) {
    lose.CheckKeys({"after", "count"});
    faults.lose_after = lose["after"].Integer(0, kLargestInteger);
    faults.lose_count = lose["count"].Integer(0, kLargestInteger);
  }
  return faults;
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
