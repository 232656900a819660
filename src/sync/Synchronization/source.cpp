#include "sync/Synchronization/source.h"

#include <optional>

#include "platform/serial/ports.h"
#include "platform/text.h"
#include "qxadc/device_type.h"
#include "qxadc/qxadc.h"

namespace qelora::synchronization {
namespace {

constexpr int kScannedTypes = 20;
constexpr int kScannedNumbers = 134;

std::optional<SyncSourceRow> DescribeOpenModule(int type, int number) {
  qxadc::DeviceInfoBlock block;
  if (qxadc::QxGetData(type, number, &block) != qxadc::kOk) return std::nullopt;
  SyncSourceRow row{.name = platform::ReadField(block.name),
                    .type = type,
                    .number = number,
                    .has_gps = (block.device_code & qxadc::kHasGps) != 0,
                    .has_ptp = (block.device_code & qxadc::kHasPtp) != 0,
                    .on_network = block.connection_kind == qxadc::ConnectionKind::kNetwork};
  if (!row.has_gps && !row.has_ptp) return std::nullopt;
  qxadc::QxGetSerialNumberDSP(type, number, &row.serial);
  return row;
}

}  // namespace

bool SyncSourceRow::ReadsModuleClock() const {
  return has_ptp && (on_network || type == qxadc::kTypeKalda || type == qxadc::kTypeLirra);
}

QString SyncSourceRow::Title() const {
  return is_serial_port ? name : name + " №" + QString::number(serial);
}

QString SyncSourceRow::LogName() const {
  // The name is the module's own word, and must not lead out of the folder.
  return "GPSData_" + QString(name).replace('/', '_').replace('\\', '_') + QString("_%1.log").arg(serial);
}

std::vector<SyncSourceRow> DiscoverSources() {
  std::vector<SyncSourceRow> rows;
  for (int type = 0; type < kScannedTypes; ++type) {
    for (int number = 0; number < kScannedNumbers; ++number) {
      if (qxadc::QxOpen(type, number) != qxadc::kOk) continue;
      if (auto row = DescribeOpenModule(type, number)) rows.push_back(std::move(*row));
      qxadc::QxClose(type, number);
    }
  }
  for (const platform::SerialPort& port : platform::ListSerialPorts()) {
    const int number = port.name.mid(qstrlen("COM")).toInt();
    rows.push_back({.name = port.name, .is_serial_port = true, .port_number = number, .device = port.device});
  }
  if (rows.size() > kMostRows) rows.resize(kMostRows);
  return rows;
}

}  // namespace qelora::synchronization
