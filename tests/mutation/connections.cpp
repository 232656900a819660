// The files of the connection tools.

#include "devices/common/list_files.h"
#include "mutation/reader.h"

namespace qelora::test {
namespace {

QByteArray TwoModuleLines() {
  return "19 67 60000 10000 10.77.0.2 1808\r\n14 67 60000 10000 0.0.0.0 1808\r\n";
}

bool NumberModules(std::vector<devices::NetDeviceEntry> entries) {
  devices::AssignDspNumbers(entries);
  for (const devices::NetDeviceEntry& entry : entries) EXPECT_TRUE(devices::ParseAddress(entry.address));
  return !entries.empty() && entries[0].CanBeOpened();
}

bool ReadModuleList(const QByteArray& bytes) {
  return NumberModules(devices::ReadBrokerList(AsFile(bytes)).value());
}

QByteArray EthernetWizardFile() {
  return "count:\r\n2\r\nflag:\r\n1\r\nrecords:\r\n" + TwoModuleLines();
}

bool ReadEthernetWizardFile(const QByteArray& bytes) {
  devices::WizardSettings settings = devices::ReadWizardSettings(AsFile(bytes));
  EXPECT_TRUE(settings.count >= 0 && settings.count <= std::ssize(settings.entries));
  return NumberModules(settings.entries);
}

QByteArray SlotTimeoutLines() {
  return "time-outs\r\n3000 1000 \r\n4000 500 \r\n";
}

bool ReadSlotTimeouts(const QByteArray& bytes) {
  return devices::ReadBtSettings(AsFile(bytes)) != devices::BtSettings();
}

constexpr Reader kConnectionReaders[] = {{"BrokerList", TwoModuleLines, ReadModuleList},
                                         {"EthernetWizard", EthernetWizardFile, ReadEthernetWizardFile, 100},
                                         {"BluetoothTimeouts", SlotTimeoutLines, ReadSlotTimeouts}};
INSTANTIATE_TEST_SUITE_P(ConnectionTools, Mutants, testing::ValuesIn(kConnectionReaders),
                         testing::PrintToStringParamName());

}  // namespace
}  // namespace qelora::test
