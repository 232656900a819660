#include "gateways/mbbridge/interface_entry.h"

#include <algorithm>
#include <atomic>

#include "platform/bytes.h"
#include "platform/text.h"

namespace qelora::mbbridge {
namespace {

constexpr int kHeaderRegisters = sizeof(formats::StructureHeader) / 2;
constexpr int kRs485Registers = 32;
constexpr int kFastLineRegisters = 120;
constexpr int kSpiBlockRegisters = 500;

}  // namespace

SensorTransfer StructureRead(int node, int base_register, int register_count) {
  return {{node, formats::ModbusFunction::kReadHoldingRegisters, base_register, register_count}, base_register};
}

SensorTransfer HeaderRead(int node, int base_register) {
  return StructureRead(node, base_register, kHeaderRegisters);
}

bool IsHeaderRead(const formats::ModbusTransfer& transfer) {
  return transfer.function == formats::ModbusFunction::kReadHoldingRegisters &&
         transfer.register_count == kHeaderRegisters;
}

formats::ChannelStructure ChannelIn(QByteArrayView data) {
  // Behind a short structure stand the bytes of the next.
  const auto header = platform::FromBytes<formats::StructureHeader>(data);
  return platform::FromBytes<formats::ChannelStructure>(data.first(std::min<qsizetype>(header.size, data.size())));
}

int InterfaceEntry::BlockRegisters() const {
  return kind == InterfaceKind::kSpi ? kSpiBlockRegisters : ChunkRegisters();
}

int InterfaceEntry::ChunkRegisters() const {
  return kind == InterfaceKind::kRs485 ? kRs485Registers : kFastLineRegisters;
}

bool InterfaceEntry::EnqueueRequest(const SensorTransfer& request) {
  if (!IsWorking() || requests.size() >= kMostRequests) return false;
  requests.push_back(request);
  return true;
}

void InterfaceEntry::Disconnect() {
  link.reset();
  requests.clear();
  nodes_to_probe.clear();
}

void ShowInRow(const InterfaceEntry& entry, std::uint32_t serial_high, formats::BoardRow& row) {
  // A row counts while it has a serial number.
  std::atomic_ref(row.serial) = 0;
  platform::WriteField(row.description, entry.description);
  row.serial_high = serial_high;
  std::atomic_ref(row.serial) = entry.serial;
}

}  // namespace qelora::mbbridge
