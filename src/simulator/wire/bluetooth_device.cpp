#include "simulator/wire/bluetooth_device.h"

#include <sys/socket.h>

#include "qxadc/device_type.h"

namespace qelora::simulator {

namespace btlink = drivers::btlink;

BluetoothDevice::BluetoothDevice(const ModuleSpec& spec)
    : SocketDevice(spec, {btlink::kFrameWords, btlink::kFrameWords}),
      device_class_(spec.hardware.type == qxadc::kTypeOltra ? btlink::kTomuClass : btlink::kOscClass),
      thread_(StartThread()) {}

bool BluetoothDevice::IsInReach() {
  const std::scoped_lock lock(mutex_);
  return !is_down_;
}

platform::FileDescriptor BluetoothDevice::Connect() {
  const std::scoped_lock lock(mutex_);
  int ends[2];
  if (is_down_ || ::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return {};
  DropReplies();
  port_.Open(platform::StreamSocket(platform::FileDescriptor(ends[0])));
  Wake();
  return platform::FileDescriptor(ends[1]);
}

void BluetoothDevice::Serve(std::vector<pollfd>& watched) {
  if (is_down_) port_.Close();
  SendSamples();
  TakeFrames();
  port_.Flush();
  watched.push_back(port_.Watch());
}

void BluetoothDevice::TakeFrames() {
  while (port_.IsOpen() && port_.HasRoom()) {
    if (const auto reply = NextReply()) {
      Answer(*reply);
      continue;
    }
    const auto frame = port_.Peek<qxadc::CardCommand>();
    if (!frame) return;
    const bool is_dac_frame = btlink::IsDacFrame(*frame);
    if (is_dac_frame && !firmware_.OfferDacBlock(std::bit_cast<btlink::DacFrame>(*frame).words)) return;
    port_.Consume();
    if (is_dac_frame) continue;
    firmware_.TakeCommand(*frame);
    if (!StopsAdc(*frame)) continue;
    if (const auto reply = NextReply()) Answer(*reply);
    port_.Write(platform::BytesOf(btlink::BthFrame{}));
  }
}

void BluetoothDevice::Answer(const qxadc::CardCommand& reply) {
  auto answer = std::bit_cast<btlink::BthFrame>(reply);
  answer.words[0] = answer.words[1] = 0;
  answer.number = btlink::kAnswerMark;
  port_.Write(platform::BytesOf(answer));
}

void BluetoothDevice::SendSamples() {
  for (btlink::BthFrame frame{}; port_.HasRoom();) {
    const std::optional<std::uint64_t> number = firmware_.NextAdcBlock(frame.words);
    if (!number) return;
    frame.number = *number;
    port_.Write(platform::BytesOf(frame));
  }
}

}  // namespace qelora::simulator
