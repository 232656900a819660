#include "drivers/btlink/bluetooth_socket.h"

#include "platform/registry.h"

namespace qelora::drivers::btlink {
namespace {

/// A request waits behind the DAC frames that the system holds.
constexpr int kSendBufferBytes = 2048;

QString Passkey() {
  return platform::RegistryKey(platform::Hive::kCurrentUser).Read("BluetoothPasskey").value_or(kFactoryPasskey);
}

}  // namespace

bool CBthSocket::Connect(const std::stop_token& closing) {
  const std::stop_token aborted = BeginAttempt(closing);
  radio_.Pair(device_, Passkey(), aborted);
  platform::FileDescriptor socket = radio_.Connect(device_, aborted);
  if (!socket || !Adopt(platform::StreamSocket(std::move(socket)))) return false;
  LimitSendBuffer(kSendBufferBytes);
  return true;
}

}  // namespace qelora::drivers::btlink
