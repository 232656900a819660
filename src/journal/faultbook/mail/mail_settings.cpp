#include "journal/faultbook/mail/mail_settings.h"

#include "platform/files.h"
#include "platform/folders.h"
#include "platform/key_value_file.h"

namespace qelora::faultbook {
namespace {

constexpr char kBlankForm[] =
    "# Настройки почты. Значение пишется после имени, через пробел.\n"
    "# tls 1: шифрование с первого байта (обычно порт 465). Без него пароль в сеть не передаётся.\n"
    "# Пустой login: сервер без авторизации. Пустой sender: тот же адрес, что и login.\n"
    "host\nport 25\ntls 0\nlogin\npassword\nsender\nrecipient\n";

void PreparePrivateFile(const QString& path) {
  constexpr QFile::Permissions kPrivate = QFile::ReadOwner | QFile::WriteOwner;
  QFile file(path);
  // Private from the start: whoever opened it meanwhile could read the password later.
  if (file.open(QIODevice::WriteOnly | QIODevice::NewOnly, kPrivate)) file.write(kBlankForm);
  file.setPermissions(kPrivate);
}

}  // namespace

QString MailSettingsPath() {
  return platform::ConfigFolder() + "mail.conf";
}

std::optional<MailSettings> LoadMailSettings() {
  const QString path = MailSettingsPath();
  PreparePrivateFile(path);
  const platform::KeyValueFile file(
      platform::ReadTextLines(path, platform::TextEncoding::kUtf8).value_or(QStringList()));
  const auto value = [&file](const char* key, const QString& fallback = {}) {
    const QString text = file.Value(key).value_or(QString());
    return text.isEmpty() ? fallback : text;
  };

  MailSettings mail{.host = value("host"),
                    .tls = value("tls", "0") != "0",
                    .login = value("login").toUtf8(),
                    .password = value("password").toUtf8(),
                    .sender = value("sender", value("login")).toUtf8(),
                    .recipient = value("recipient").toUtf8()};
  mail.port = value("port", QString::number(mail.port)).toUShort();
  if (mail.host.isEmpty() || mail.port == 0 || mail.sender.isEmpty() || mail.recipient.isEmpty()) return std::nullopt;
  return mail;
}

}  // namespace qelora::faultbook
