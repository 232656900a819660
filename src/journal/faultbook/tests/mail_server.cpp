#include "journal/faultbook/tests/mail_server.h"

#include <stdexcept>

#include "support/home.h"

namespace qelora::faultbook {
namespace {

constexpr char kServer[] = R"(
import asyncio, logging, os, ssl, subprocess, sys, warnings
from aiosmtpd.smtp import SMTP, AuthResult
logging.disable(); warnings.simplefilter('ignore')
os.chdir(os.path.dirname(sys.argv[1]))

def certify(name, *more):
    subprocess.run(['openssl', 'req', '-x509', '-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:P-256', '-nodes',
                    '-subj', '/CN=' + name, '-keyout', name + '.key', '-out', name + '.pem', *more],
                   check=True, capture_output=True)

context = None
if sys.argv[2] == 'tls':
    certify('authority')
    certify('localhost', '-CA', 'authority.pem', '-CAkey', 'authority.key', '-addext', 'subjectAltName=DNS:localhost',
            '-addext', 'basicConstraints=CA:FALSE')
    context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
    context.load_cert_chain('localhost.pem', 'localhost.key')

class Handler:
    async def handle_DATA(self, server, session, envelope):
        if envelope.rcpt_tos == ['stall@example.org']:
            print('stalled', flush=True)
            await asyncio.Event().wait()
        if envelope.rcpt_tos == ['drop@example.org']:
            server.transport.close()
        if envelope.rcpt_tos == ['hurry@example.org']:
            server.transport.write(b'250 OK\r\n')
            server.transport.close()
        with open(sys.argv[1], 'wb') as file: file.write(envelope.original_content)
        print('mail', flush=True)
        return '250 OK'

def check(server, session, envelope, mechanism, data):
    return AuthResult(success=(data.login, data.password) == (b'lab@example.org', b'open sesame' * 8), handled=False)

async def main():
    server = await asyncio.get_running_loop().create_server(
        lambda: SMTP(Handler(), hostname='localhost', authenticator=check, auth_required=bool(context),
                     auth_require_tls=False), '127.0.0.1', 0, ssl=context)
    print(server.sockets[0].getsockname()[1], flush=True)
    await server.serve_forever()
asyncio.run(main())
)";

}  // namespace

MailServer::MailServer(Kind kind)
    : kind_(kind),
      process_(test::kPython, {"-c", kServer, MailPath(), kind == Kind::kTls ? "tls" : "plain"}),
      port_(process_.ReadLine().toUShort()) {
  if (port_ == 0) throw std::runtime_error("the mail server did not start");
  QSslConfiguration configuration = outer_configuration_;
  configuration.addCaCertificates(QSslCertificate::fromData(test::ReadFile(test::ScratchPath("authority.pem"))));
  QSslConfiguration::setDefaultConfiguration(configuration);
}

MailServer::~MailServer() {
  DistrustAuthority();
}

MailSettings MailServer::Settings() const {
  return {.host = "localhost",
          .tls = kind_ == Kind::kTls,
          .port = port_,
          .login = "lab@example.org",
          .password = QByteArray("open sesame").repeated(8),
          .sender = "lab@example.org",
          .recipient = "support@example.org"};
}

void MailServer::DistrustAuthority() const {
  QSslConfiguration::setDefaultConfiguration(outer_configuration_);
}

QString MailServer::MailPath() {
  return test::ScratchPath("mail.eml");
}

}  // namespace qelora::faultbook
