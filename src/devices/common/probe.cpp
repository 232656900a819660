#include "devices/common/probe.h"

#include <net/if_arp.h>

#include <QFile>
#include <cerrno>
#include <mutex>

#include "devices/common/module_access.h"
#include "platform/icmp_echo.h"
#include "platform/network.h"
#include "platform/waiting.h"
#include "server/logviewctl/logviewctl.h"

namespace qelora::devices {
namespace {

void JournalOnceThatEchoesAreForbidden() {
  static std::once_flag told;
  std::call_once(told, [] {
    logviewctl::CLogviewctlCtrl::AddMessage(
        logviewctl::EventType::kInformation, logviewctl::kInformationEventId,
        "нет права на эхо-запросы (net.ipv4.ping_group_range); адреса проверяются подключением к порту устройства");
  });
}

}  // namespace

bool CPing::Ping(const NetDeviceEntry& entry, std::chrono::milliseconds timeout, const std::stop_token& stop) {
  const std::optional<in_addr> address = ParseAddress(entry.address);
  if (!address) return false;
  const platform::EchoStatus status = platform::IcmpEcho(*address, {QByteArray(32, 0x45), timeout}, stop).status;
  if (status != platform::EchoStatus::kNotPermitted) return status == platform::EchoStatus::kAnswered;

  JournalOnceThatEchoesAreForbidden();
  // A second connection could take a module away from its link, which knows the answer anyway.
  const int state = LinkFinder(0).Find(entry).state;
  if (state != qxadc::kLinkNotOpen && !IsTypeCode(state)) {
    return state != qxadc::kLinkConnecting && state != qxadc::kLinkCommandLost;
  }
  const auto port = static_cast<std::uint16_t>(entry.port);
  return platform::TcpSocket::Connect(*address, port, platform::DeadlineIn(timeout), stop) || errno == ECONNREFUSED;
}

int CArpTable::DeviceTypeOf(const QString& address) const {
  enum Column { kAddress, kHardwareType, kFlags, kHardwareAddress };
  const QByteArray prefix = QByteArray::fromHex("00bd67");
  QFile table(path_);
  if (!table.open(QIODevice::ReadOnly)) return 0;
  for (const QByteArray& line : table.readAll().split('\n')) {
    const QByteArrayList cells = line.simplified().split(' ');
    if (cells[kAddress] != address.toLatin1() || !(cells.value(kFlags).toInt(nullptr, 16) & ATF_COM)) continue;
    const QByteArray hardware = QByteArray::fromHex(cells.value(kHardwareAddress));
    const bool is_ours = hardware.size() > prefix.size() && hardware.startsWith(prefix);
    return is_ours ? static_cast<std::uint8_t>(hardware[prefix.size()]) : 0;
  }
  return 0;
}

std::optional<int> ProbeModule(const NetDeviceEntry& entry, int tries, const std::stop_token& stop) {
  constexpr std::chrono::milliseconds kStep{500};
  for (int attempt = 1; attempt <= tries; ++attempt) {
    if (CPing::Ping(entry, attempt * kStep, stop)) return CArpTable().DeviceTypeOf(entry.address);
    if (!platform::SleepUnlessStopped(kStep, stop)) break;
  }
  return std::nullopt;
}

}  // namespace qelora::devices
