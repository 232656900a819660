#pragma once

#include <gmock/gmock.h>

#include "gateways/opcgate/tag_model.h"
#include "platform/registry.h"
#include "support/modbus_slave/modbus_slave.h"
#include "support/ua_client/ua_client.h"
#include "support/wait.h"

namespace qelora::opcgate {

inline const NodeSettings kSlaveOnCom3{Protocol::kRtu, "COM3", 9600, 1};

/// Slave 1 on "COM3", with 0x1234, 7 and 65535 in its holding registers 10 to 12.
class Slave : public test::ModbusSlave {
 public:
  Slave() : ModbusSlave(1) {
    platform::RegistryKey(platform::Hive::kLocalMachine, platform::kSerialPortsKey).Write("COM3", Device());
    Edit([](modbus_mapping_t& tables) { std::ranges::copy(std::array{0x1234, 7, 65535}, tables.tab_registers + 10); });
  }

  void SetRegister(int address, int value) {
    Edit([=](modbus_mapping_t& tables) { tables.tab_registers[address] = value; });
  }
};

inline TagSettings HoldingRegister(int address, TagType type = TagType::kLong) {
  return {type, ObjectType::kHoldingRegister, address};
}

inline testing::AssertionResult Shows(const TagModel& model, const QString& path, const QString& text) {
  if (test::WaitFor([&] { return model.ValueOrQualityText(path) == text; })) return testing::AssertionSuccess();
  return testing::AssertionFailure() << qPrintable(path + " shows " + model.ValueOrQualityText(path));
}

}  // namespace qelora::opcgate
