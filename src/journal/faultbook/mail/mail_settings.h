#pragma once

#include <QByteArray>
#include <QString>
#include <optional>

namespace qelora::faultbook {

/// One mail and the way it goes.
struct MailSettings {
  QString host = {};
  bool tls = false;  ///< TLS from the first byte.
  quint16 port = 25;
  QByteArray login = {};  ///< Empty for a server that asks for none.
  QByteArray password = {};
  QByteArray sender = {};
  QByteArray recipient = {};
  QByteArray body = {};  ///< What stands inside the HTML body element, in windows-1251.
  QByteArray subject = "Empty subject";
};

/// The user's own file with the server, the account and the addresses.
QString MailSettingsPath();

/// Empty while the file lacks the host, a valid port or an address. A missing file is created as a blank form, and the
/// file is closed to other users.
std::optional<MailSettings> LoadMailSettings();

}  // namespace qelora::faultbook
