#include "net/netfetch/settings.h"

#include "frame/settings_block.h"
#include "net/common/link_dialog.h"
#include "platform/program.h"
#include "platform/text.h"

namespace qelora::netfetch {

QByteArray WriteBlock(const std::vector<Address>& senders) {
  frame::AnsiHeader header;
  platform::WriteField(header.identity, platform::ProgramName());
  QByteArray block = frame::ToBytes(header);
  for (const Address address : senders) block += Dotted(address).toLatin1() + '\0';
  return block;
}

std::vector<ListedSender> ReadBlock(const QByteArray& block) {
  const QByteArray entries = block.mid(sizeof(frame::AnsiHeader));
  if (!net::HasOwnIdentity(block) || entries.size() <= 1) return {};
  std::vector<ListedSender> senders;
  for (const QByteArray& entry : entries.split('\0')) {
    const bool connects = !entry.startsWith('-');
    const QByteArray text = entry.mid(connects ? 0 : 1);
    if (!text.isEmpty()) senders.push_back({ParseAddress(text), connects});
  }
  return senders;
}

}  // namespace qelora::netfetch
