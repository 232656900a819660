// The calls that make and end the links to modules on the network and on Bluetooth.

#include <algorithm>
#include <cstring>

#include "qxadc/client.h"
#include "qxadc/qxadc.h"

namespace qelora::qxadc {
namespace {

int CallEthernet(Address slot, const LinkRequest& link) {
  return HasEthernetSlots(slot.type) ? client::CallLink(slot, link).result : kNotSupported;
}

LinkReply CallBluetooth(Address slot, const LinkRequest& link, const DeviceInfoBlock& block = {}) {
  return HasBluetoothSlots(slot.type) ? client::CallLink(slot, link, block) : LinkReply{.result = kNotSupported};
}

LinkRecord RecordOf(int type, int dsp) {
  if (!IsNetworkType(type) || dsp < 0 || dsp > kLastEthernetSlot) return {.state = kLinkNoSuchSlot};
  return client::EthernetLink({type, dsp});
}

}  // namespace

int QxnetOpen(int type, int dsp, int open_timeout, int command_timeout, const char* address, int port) {
  LinkRequest link{
      .operation = LinkOperation::kOpen, .open_timeout_ms = open_timeout, .timeout_ms = command_timeout, .port = port};
  if (address) std::copy_n(address, ::strnlen(address, sizeof link.address), link.address);
  return CallEthernet({type, dsp}, link);
}

int QxnetClose(int type, int dsp, int timeout) {
  return CallEthernet({type, dsp}, {.operation = LinkOperation::kClose, .timeout_ms = timeout});
}

int QxnetGetReady(int type, int dsp) {
  return RecordOf(type, dsp).state;
}

int QxnetGetReadyExt(int type, int dsp, char* address, int* port) {
  const LinkRecord record = RecordOf(type, dsp);
  std::ranges::copy(record.address, address);
  if (record.port != 0) *port = record.port;
  return record.state;
}

int QxbthCountRadios(int* count) {
  const LinkReply reply = CallBluetooth({kTypeOltra, 0}, {.operation = LinkOperation::kCountRadios});
  if (reply.result == kOk) *count = reply.radios;
  return reply.result;
}

int QxbthOpen(int type, int slot, int open_timeout, int command_timeout, int mode) {
  const LinkRequest link{
      .operation = LinkOperation::kOpen, .open_timeout_ms = open_timeout, .timeout_ms = command_timeout, .mode = mode};
  return CallBluetooth({type, slot}, link).result;
}

int QxbthClose(int type, int slot, int timeout) {
  return CallBluetooth({type, slot}, {.operation = LinkOperation::kClose, .timeout_ms = timeout}).result;
}

int QxbthGetReady(int type, int slot) {
  return HasBluetoothSlots(type) ? client::BluetoothLink({type, slot}) : kLinkNoSuchSlot;
}

int QxbthGetInfo(int type, int slot, int timeout, DeviceInfoBlock* block) {
  const LinkReply reply = CallBluetooth({type, slot}, {.operation = LinkOperation::kGetInfo, .timeout_ms = timeout});
  if (reply.result == kOk) *block = reply.block;
  return reply.result;
}

int QxbthStop(int type, int slot, int timeout, const DeviceInfoBlock* block) {
  return CallBluetooth({type, slot}, {.operation = LinkOperation::kStop, .timeout_ms = timeout}, *block).result;
}

}  // namespace qelora::qxadc
