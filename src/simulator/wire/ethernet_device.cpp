#include "simulator/wire/ethernet_device.h"

#include <sys/socket.h>

#include "qxadc/host_journal.h"

namespace qelora::simulator {
namespace {

namespace ethlink = drivers::ethlink;

constexpr QByteArrayView kGreeting = "Qelora emulated module";
/// A module has little memory behind its network port: where nothing is acknowledged, that paces the DAC.
constexpr int kReceiveBufferBytes = 16 * 1024;

}  // namespace

EthernetDevice::EthernetDevice(const ModuleSpec& spec)
    : SocketDevice(spec, {ethlink::kMostAdcFrameWords, ethlink::kMostDacFrameWords}),
      address_(spec.hardware.wire->address),
      commands_{spec.hardware.wire->port},
      adc_{commands_.number + firmware_.GetModel().adc_port_offset},
      dac_{commands_.number + firmware_.GetModel().dac_port_offset} {
  for (Port* const port : ports_) Listen(*port);
  thread_ = StartThread();
}

void EthernetDevice::Serve(std::vector<pollfd>& watched) {
  for (Port* const port : ports_) {
    Listen(*port);
    Accept(*port);
  }
  ServeCommands();
  ServeDac();
  ServeAdc();
  for (Port* const port : ports_) {
    port->connection.Flush();
    watched.push_back(port->connection.Watch());
    if (port->listener && port->listener->Error() == 0) watched.push_back({port->listener->Descriptor(), POLLIN, 0});
  }
}

void EthernetDevice::Listen(Port& port) {
  if (is_down_) {
    port.listener.reset();
    port.connection.Close();
  } else if (!port.listener) {
    const platform::TcpListener& listener = port.listener.emplace(port.number, 4, *platform::ResolveHost(address_));
    ::setsockopt(listener.Descriptor(), SOL_SOCKET, SO_RCVBUF, &kReceiveBufferBytes, sizeof kReceiveBufferBytes);
    if (listener.Error() == 0) return;
    qxadc::ReportError(QString("модуль стенда не может занять %1:%2: %3")
                           .arg(address_, QString::number(port.number), qt_error_string(listener.Error())));
  }
}

void EthernetDevice::Accept(Port& port) {
  if (!port.listener || !HasNews(port.listener->Descriptor())) return;
  std::optional<platform::TcpSocket> socket = port.listener->Accept();
  if (!socket) return;
  port.connection.Open(std::move(*socket));
  if (&port == &commands_) DropReplies();
  if (firmware_.IsSilent()) return;
  port.connection.Write(platform::BytesOf(static_cast<std::uint32_t>(kGreeting.size())));
  port.connection.Write(kGreeting);
}

void EthernetDevice::ServeCommands() {
  FramePort& port = commands_.connection;
  // While the computer does not take the replies, the module does not take commands.
  while (port.IsOpen() && port.HasRoom()) {
    if (const auto reply = NextReply()) {
      port.Write(platform::BytesOf(ethlink::CommandFrame{*reply}));
    } else if (const auto request = port.Peek<ethlink::CommandFrame>()) {
      port.Consume();
      firmware_.TakeCommand(request->command);
      if (StopsAdc(request->command)) adc_.connection.Write(platform::BytesOf(ethlink::AdcFrame{}));
    } else {
      return;
    }
  }
}

void EthernetDevice::ServeAdc() {
  FramePort& port = adc_.connection;
  if (port.Peek<ethlink::AdcFrame>()) port.Consume();  // Nothing is to come this way but the connection's end.
  for (ethlink::AdcFrame frame{}; port.HasRoom();) {
    const std::optional<std::uint64_t> number = firmware_.NextAdcBlock(frame.words);
    if (!number) return;
    frame.number = *number;
    port.Write(platform::BytesOf(frame));
  }
}

void EthernetDevice::ServeDac() {
  FramePort& port = dac_.connection;
  while (const auto frame = port.Peek<ethlink::DacFrame>()) {
    if (!firmware_.OfferDacBlock(frame->words)) return;
    port.Consume();
    if (firmware_.GetModel().acknowledges_dac_frames) port.Write("\x06");
  }
}

}  // namespace qelora::simulator
