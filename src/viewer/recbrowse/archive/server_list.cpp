#include "viewer/recbrowse/archive/server_list.h"

#include <QRegularExpression>
#include <algorithm>

#include "platform/network.h"
#include "platform/registry.h"

namespace qelora::recbrowse {
namespace {

/// What follows the fourth number is ignored.
std::optional<in_addr> ParseIPv4Text(const QString& text) {
  static const QRegularExpression kDotted(R"(^\s*(\d++)\.(\d++)\.(\d++)\.(\d++))");
  const auto match = kDotted.match(text);
  std::uint32_t address = 0;
  for (int place = 1; place <= 4; ++place) {
    bool is_number = false;
    const uint octet = match.captured(place).toUInt(&is_number);
    if (!is_number || octet > 0xFF) return std::nullopt;
    address = address << 8 | octet;
  }
  return address == INADDR_NONE ? std::nullopt : std::optional(in_addr{htonl(address)});
}

platform::RegistryKey ServerListKey() {
  return platform::RegistryKey(platform::Hive::kCurrentUser, kProfileKey + QString("DataSources\\Network"));
}

}  // namespace

std::optional<ArchiveServer> ParseServer(const QString& text) {
  const qsizetype separator = text.indexOf(text.contains('<') ? '<' : '>');
  const std::optional<in_addr> address = ParseIPv4Text(text);
  const std::optional<in_addr> proxy = separator < 0 ? in_addr{} : ParseIPv4Text(text.sliced(separator + 1));
  if (!address || !proxy) return std::nullopt;
  return ArchiveServer{text, *address, *proxy};
}

std::vector<ArchiveServer> LoadServerList() {
  const platform::RegistryKey key = ServerListKey();
  const auto read = [&](const QString& name) { return key.Read(name).value_or(QString()); };
  const qsizetype count = std::min<qsizetype>(read("Count").toInt(), key.Names().size());
  std::vector<ArchiveServer> servers;
  for (int entry = 1; entry <= count; ++entry) {
    const QString number = QString::number(entry);
    const QString name = read("Name" + number);
    if (name.isEmpty()) continue;
    servers.push_back({name, ParseIPv4Text(read("IP" + number)).value_or(in_addr{INADDR_NONE}),
                       ParseIPv4Text(read("Proxy" + number)).value_or(in_addr{})});
  }
  return servers;
}

void SaveServerList(const std::vector<ArchiveServer>& servers) {
  constexpr std::size_t kMostUnproven = 10;
  const platform::RegistryKey key = ServerListKey();
  int count = 0;
  for (const ArchiveServer& server : servers) {
    if (servers.size() > kMostUnproven && server.was_asked && server.channels.empty()) continue;
    const QString number = QString::number(++count);
    key.Write("Name" + number, server.name);
    key.Write("IP" + number, platform::ToString(server.address));
    key.Write("Proxy" + number, platform::ToString(server.proxy));
  }
  key.Write("Count", QString::number(count));
}

}  // namespace qelora::recbrowse
