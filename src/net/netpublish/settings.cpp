#include "net/netpublish/settings.h"

#include "net/common/link_dialog.h"
#include "platform/bytes.h"
#include "platform/text.h"

namespace qelora::netpublish {

QString NetSenderSettings::Description() const {
  return platform::ReadField(description).left(std::min<int>(description_length, kLongestDescription));
}

void NetSenderSettings::SetDescription(const QString& text) {
  platform::WriteField(description, text);
  description_length = static_cast<std::uint8_t>(platform::ReadField(description).size());
}

std::optional<NetSenderSettings> ParseSettings(const QByteArray& block) {
  constexpr qsizetype kShortestBlock = 512;
  if (block.size() < kShortestBlock || !net::HasOwnIdentity(block)) return std::nullopt;
  auto settings = platform::FromBytes<NetSenderSettings>(block);
  settings.SetDescription(settings.Description());
  return settings;
}

}  // namespace qelora::netpublish
