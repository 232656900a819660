#include "journal/faultbook/mail/mailer.h"
#include "journal/faultbook/mail/message.h"
#include "journal/faultbook/mail/smtp.h"
#include "journal/faultbook/tests/mail_server.h"
#include "journal/faultbook/tests/scripted_stream.h"
#include "support/home.h"

namespace qelora::faultbook {
namespace {

using namespace std::chrono_literals;

QByteArray Outcome(std::optional<MailError> error) {
  return error ? QByteArray(ErrorText(*error)).first(3) : "sent";
}

TEST(Smtp, SucceedsExactlyWhenTheTextWasAccepted) {
  const QByteArray hello = "220 hi\r\n250-a\r\n250-b\r\n250 c\r\n";
  const QByteArray envelope = hello + "250 ok\r\n250 ok\r\n";
  const struct {
    QByteArray replies, outcome, commands;
  } cases[] = {
      {envelope + "354 go\r\n250 ok\r\n221 bye\r\n", "sent", "EHLO MAIL RCPT DATA from QUIT "},
      {envelope + "354 go\r\n250 ok\r\n", "sent", "EHLO MAIL RCPT DATA from QUIT "},
      {envelope + "354 go\r\n554 no\r\n", "0x5", "EHLO MAIL RCPT DATA from QUIT "},
      {envelope + "354 go\r\n", "0x7", "EHLO MAIL RCPT DATA from "},
      {envelope + "250 ok\r\n221 bye\r\n", "0x5", "EHLO MAIL RCPT DATA QUIT "},
      {hello + "250 ok\r\n550 no\r\n221 bye\r\n", "0x5", "EHLO MAIL RCPT QUIT "},
      {hello + "550 no\r\n221 bye\r\n", "0x5", "EHLO MAIL QUIT "},
      {"220\r\n", "0x6", ""},
      {"220-hi\r\n220+hi\r\n", "0x6", ""},
      {"220 " + QByteArray(600, 'x') + "\r\n", "0x6", ""},
  };
  for (const auto& [replies, outcome, commands] : cases) {
    ScriptedStream stream;
    stream.replies = replies;
    std::optional<MailError> error;
    try {
      LSmtp(stream).Deliver({});
    } catch (MailError thrown) {
      error = thrown;
    }
    EXPECT_EQ(Outcome(error), outcome) << replies.data();
    EXPECT_EQ(stream.commands, commands) << replies.data();
  }
}

TEST(Message, HasItsHeadersAndProtectsLeadingDots) {
  EXPECT_EQ(ComposeMessage({.sender = "a@b", .recipient = "c@d", .body = "x\n.\r..y\r\nz"}),
            "from: a@b\r\nto:c@d\r\nsubject: Empty subject\r\nContent-type: text/html; charset=windows-1251\r\n\r\n"
            "<html><body>x\r\n..\r\n...y\r\nz</body></html>\r\n.\r\n");
}

TEST(Mailer, LongLinesArriveAndReadTheSame) {
  MailServer server(MailServer::Kind::kTls);  // It refuses a line of more than 1000 bytes.
  MailSettings mail = server.Settings();
  mail.body = QByteArray("<TD ALIGN=LEFT>cell</TD>").repeated(9000) + "<p>" + QByteArray(".word ").repeated(500) +
              QByteArray("&lt;.").repeated(700) + "</p>";
  ASSERT_EQ(Outcome(SendMail(mail)), "sent");
  const QString words = test::RunPython(R"(
import sys, html.parser
parser = html.parser.HTMLParser()
parser.handle_data = lambda text: print(text, end='')
parser.handle_starttag = lambda tag, attributes: print(end=' ')
parser.feed(open(sys.argv[1]).read().split('\n\n', 1)[1]))",
                                        {MailServer::MailPath()});
  EXPECT_TRUE(words.simplified() ==
              QString("cell ").repeated(9000) + QString(".word ").repeated(500) + QString("<.").repeated(700));
}

TEST(Mailer, ChecksTheCertificateAndReportsEachFailure) {
  MailServer server(MailServer::Kind::kTls);
  const struct {
    const char* name;
    void (*change)(MailSettings&);
    QByteArray outcome;
  } cases[] = {
      {"other name", [](MailSettings& mail) { mail.host = "127.0.0.1"; }, "0x8"},
      {"wrong password", [](MailSettings& mail) { mail.password = "guess"; }, "0x5"},
      {"no login", [](MailSettings& mail) { mail.login.clear(); }, "0x5"},
      {"broadcast", [](MailSettings& mail) { mail.host = "255.255.255.255"; }, "0x2"},
      {"nobody listens", [](MailSettings& mail) { mail.host = "127.0.0.2"; }, "0x4"},
      {"hang-up", [](MailSettings& mail) { mail.recipient = "drop@example.org"; }, "0x7"},
      {"accepted, hang-up", [](MailSettings& mail) { mail.recipient = "hurry@example.org"; }, "sent"},
  };
  for (const auto& [name, change, outcome] : cases) {
    MailSettings mail = server.Settings();
    change(mail);
    EXPECT_EQ(Outcome(SendMail(mail)), outcome) << name;
  }
  server.DistrustAuthority();
  EXPECT_EQ(Outcome(SendMail(server.Settings())), "0x8");
}

TEST(Mailer, WithoutTlsALoginGoesOnlyToLoopback) {
  MailServer server(MailServer::Kind::kPlain);
  MailSettings mail = server.Settings();
  EXPECT_EQ(Outcome(SendMail(mail)), "sent");
  mail.host = "0.0.0.0";  // Reaches the server, but is no loopback address.
  EXPECT_EQ(Outcome(SendMail(mail)), "0x8");
  mail.login.clear();
  EXPECT_EQ(Outcome(SendMail(mail)), "sent");
  mail.tls = true;
  EXPECT_EQ(Outcome(SendMail(mail)), "0x8");
}

TEST(Mailer, RefusesALineEndInAnAddressAndGivesUpOnASilentServer) {
  MailServer server(MailServer::Kind::kPlain);
  MailSettings mail = server.Settings();
  mail.host = "127.0.0.1";
  mail.recipient = "a@example.org>\r\nRCPT TO:<b@example.org";
  mail.port = 1;  // Were it tried, the error would be another.
  EXPECT_EQ(Outcome(SendMail(mail)), "0x5");
  mail.port = server.Settings().port;
  mail.recipient = MailServer::kStallingRecipient;
  EXPECT_EQ(Outcome(SendMail(mail, {}, 300ms)), "0x9");
}

TEST(MailSettings, LieInAPrivateFileThatStartsAsABlankForm) {
  const auto is_private = [] { return !(QFile::permissions(MailSettingsPath()) & QFile::Permissions(0x77)); };
  EXPECT_FALSE(LoadMailSettings());
  EXPECT_TRUE(test::ReadFile(MailSettingsPath()).contains("\nrecipient\n"));
  EXPECT_TRUE(is_private());

  const QByteArray filled =
      "host mail.example.org\nlogin me@example.org\npassword a b\nsender\nrecipient you@example.org\n";
  test::WriteFile(MailSettingsPath(), filled);
  QFile::setPermissions(MailSettingsPath(), QFile::ReadOwner | QFile::WriteOwner | QFile::ReadOther);
  const MailSettings mail = LoadMailSettings().value();
  EXPECT_TRUE(is_private());
  EXPECT_EQ(mail.port, 25);
  EXPECT_FALSE(mail.tls);
  EXPECT_EQ(mail.password, "a b");
  EXPECT_EQ(mail.sender, "me@example.org");

  test::WriteFile(MailSettingsPath(), filled + "port 70000\n");
  EXPECT_FALSE(LoadMailSettings());
}

}  // namespace
}  // namespace qelora::faultbook
