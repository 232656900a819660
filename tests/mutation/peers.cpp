// What comes from the network and from serial lines.

#include <sys/socket.h>

#include "formats/compressor.h"
#include "journal/faultbook/mail/smtp.h"
#include "journal/faultbook/tests/scripted_stream.h"
#include "measurements/psucontrol/psu_link.h"
#include "measurements/scalereader/frame_decoder.h"
#include "mutation/reader.h"
#include "platform/bytes.h"
#include "platform/serial/ports.h"
#include "recording/sigsweep/dispatcher.h"
#include "recording/sigsweep/payloads.h"
#include "support/serial/serial_peer.h"
#include "support/wait.h"

namespace qelora::test {
namespace {

constexpr char kSecret[] = "not to be served";

/// Both ends of a connection over loopback.
std::pair<platform::TcpSocket, platform::TcpSocket> Connection() {
  const platform::TcpListener listener(0, 1);
  sockaddr_in address{};
  socklen_t size = sizeof address;
  ::getsockname(listener.Descriptor(), reinterpret_cast<sockaddr*>(&address), &size);
  const platform::Deadline deadline = platform::DeadlineIn(kPatience);
  auto caller = platform::TcpSocket::Connect({htonl(INADDR_LOOPBACK)}, ntohs(address.sin_port), deadline, {});
  EXPECT_TRUE(platform::WaitForEvents(listener.Descriptor(), POLLIN, deadline, {}));
  return {std::move(caller).value(), listener.Accept().value()};
}

/// A block as it stands on the wire.
QByteArray FarReply() {
  const QByteArray packed = sigsweep::PackBytes(QByteArray("/far/run/\r\n").repeated(10)).packed;
  return platform::BytesOf(static_cast<std::int32_t>(packed.size())).toByteArray() + packed;
}

/// Carries out the commands, one to a line, and tells whether any was answered with a block. The only other computer
/// is "far", which gives `far_reply` to everything; no name is looked up.
bool Scan(const QString& commands, const QByteArray& far_reply = FarReply()) {
  std::vector<platform::TcpSocket> far_ends;
  const auto call = [&](const QString& host, const std::stop_token&) -> sigsweep::ScannerCall {
    if (host != "far") return sigsweep::Status::kUnreachable;
    auto [near_end, far_end] = Connection();
    far_end.Send(far_reply, {});
    ::shutdown(far_end.Descriptor(), SHUT_WR);
    far_ends.push_back(std::move(far_end));
    return std::move(near_end);
  };

  auto [socket, served_end] = Connection();
  sigsweep::ServerEvents events;
  sigsweep::Forwarder forwarder(events, {}, call);
  sigsweep::Dispatcher dispatcher(ScratchPath("list"), forwarder, events);
  const auto client = std::make_shared<sigsweep::Client>(std::move(served_end), events);
  for (const QString& command : commands.split('\n')) {
    dispatcher.DispatchScannerCommand(client, command);
    forwarder.AwaitReply({});
  }
  client->Socket().Shutdown();

  QByteArray replies;
  const platform::Deadline deadline = platform::DeadlineIn(kPatience);
  char buffer[4096];
  while (const std::size_t received = socket.Receive(buffer, deadline, {}).size) replies.append(buffer, received);
  EXPECT_FALSE(replies.contains(sigsweep::PackBytes(kSecret).packed));
  return replies.size() > qsizetype{sizeof(sigsweep::Status)} * commands.split('\n').size();
}

/// Lists a folder with one channel, and returns the channel's header.
QByteArray ServeRecord() {
  const QByteArray header =
      "a\r\nCOMMENT \r\nGAIN 1\r\nABSVOLT 0.001\r\nFRQ 1000.0\r\nFORMAT i\r\nSENSE 2\r\nDC 0.5\r\n";
  AsFile(ScratchPath("run/").toUtf8() + "\r\n", "list");
  AsFile(kSecret, "a.anp");
  AsFile(QByteArray(500, 'x'), "run/a.ana");
  AsFile(header, "run/a.anp");
  return header;
}

/// "*" stands for the scratch folder, whose name differs from run to run.
constexpr char kCommands[] = "GetFolderPreview_[n]*run/\nGetNextFile\nGetFile_*run/a.ana\n*run/../run/a.anp";

QByteArray ScannerCommands() {
  ServeRecord();
  return kCommands;
}

bool SendCommands(const QByteArray& commands) {
  const QString text = QString::fromUtf8(commands).replace('*', ScratchPath(""));
  // With half a character at the end.
  const QByteArray wire = platform::BytesOf(text).toByteArray() + 'x';
  return Scan(sigsweep::DecodeCommand(wire));
}

bool PreviewHeader(const QByteArray& header) {
  AsFile(header, "run/a.anp");
  return SendCommands("GetFolderPreview_*run/\nGetFile_*run/a.ana");
}

QByteArray ProxyCommands() {
  ServeRecord();
  return "Proxy:far_GetFile_*run/a.ana\nGetScannerFileProxy:far";
}

bool Relay(const QByteArray& far_reply) {
  return Scan("Proxy:far_GetScannerFile", far_reply);
}

QByteArray ScannerReply() {
  return sigsweep::PackBytes(QByteArray(kCommands).repeated(3)).packed;
}

bool Unpack(const QByteArray& packed) {
  std::vector<char> payload(3 * sizeof kCommands);
  int size = std::ssize(payload);
  return formats::ZipCompressor().uncompress(payload.data(), &size, packed.data(), packed.size()) == 0;
}

QByteArray MailReplies() {
  return "220 hi\r\n250-a\r\n250 b\r\n235 ok\r\n250 ok\r\n250 ok\r\n354 go\r\n250 ok\r\n221 bye\r\n";
}

bool SendMail(const QByteArray& replies) try {
  faultbook::ScriptedStream server;
  server.replies = replies;
  faultbook::LSmtp(server).Deliver({.login = "lab"});
  return true;
} catch (faultbook::MailError) {
  return false;
}

QByteArray ScalesFrames() {
  return (QByteArray("\xCD\1\2\3\4\5") + QByteArray(13, '\0') + '\x09').repeated(2);
}

bool Weigh(const QByteArray& stream) {
  constexpr int kPiece = 7;
  scalereader::FrameDecoder decoder;
  bool has_weight = false;
  for (qsizetype at = 0; at < stream.size(); at += kPiece) {
    const std::optional<float> grams = decoder.Feed(stream.mid(at, kPiece));
    EXPECT_LE(std::abs(grams.value_or(0)), 99'999);
    has_weight |= grams.has_value();
  }
  return has_weight;
}

QByteArray SupplyAnswer() {
  return "00584\r\n";
}

bool AskSupply(const QByteArray& answer) {
  // The right ending spares the wait for more.
  const SerialPeer supply("COM1", [&](const QByteArray& received) {
    if (!received.endsWith('\n')) return QByteArray();
    return (received.endsWith("MODEL\r\n") ? "LPS-305\r\n" : QByteArray()) + answer + "OK\r\n";
  });
  const auto line = platform::SerialLine::Open(platform::ListSerialPorts().at(0), psucontrol::kBaud);
  psucontrol::PsuLink link(*line);
  link.CheckModel();
  EXPECT_TRUE(std::isfinite(link.QueryReading(psucontrol::kVoltage1).value_or(0)));
  return link.QueryStatus().has_value();
}

constexpr Reader kPeerReaders[] = {
    {"ScannerCommands", ScannerCommands, SendCommands, 100},
    {"ProxyCommands", ProxyCommands, SendCommands, 100},
    {"RelayedReply", FarReply, Relay},
    {"ScannerHeader", ServeRecord, PreviewHeader, 100},
    {"ScannerReply", ScannerReply, Unpack},
    {"MailReplies", MailReplies, SendMail},
    {"Scales", ScalesFrames, Weigh},
    {"Supply", SupplyAnswer, AskSupply, 30},
};
INSTANTIATE_TEST_SUITE_P(Peers, Mutants, testing::ValuesIn(kPeerReaders), testing::PrintToStringParamName());

}  // namespace
}  // namespace qelora::test
