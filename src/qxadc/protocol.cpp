#include "qxadc/protocol.h"

#include <sys/socket.h>

#include <QFile>
#include <cerrno>
#include <cstring>

#include "platform/folders.h"
#include "platform/open_folder.h"

namespace qelora::qxadc {
namespace {

using platform::FileDescriptor;

constexpr char kSocketName[] = "QxHost.socket";

/// Binds or connects a new socket.
FileDescriptor OpenSocket(int (*attach)(int, const sockaddr*, socklen_t)) {
  const platform::OpenFolder folder(platform::RuntimeFolder());
  FileDescriptor socket(::socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  if (folder.Descriptor() < 0 || !socket) return {};
  const sockaddr_un address = folder.SocketAddress(kSocketName);
  if (attach(socket.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) return {};
  return socket;
}

/// One packet with room for one descriptor.
struct Envelope {
  Envelope(void* packet, std::size_t bytes) : data{packet, bytes} {
    header.msg_iov = &data;
    header.msg_iovlen = 1;
  }

  void MakeRoomForDescriptor() {
    header.msg_control = control;
    header.msg_controllen = sizeof control;
  }

  iovec data;
  msghdr header{};
  alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))]{};
};

}  // namespace

FileDescriptor ListenAsHost() {
  RemoveHostSocket();
  FileDescriptor socket = OpenSocket(::bind);
  if (!socket || ::listen(socket.Get(), SOMAXCONN) != 0) return {};
  return socket;
}

void RemoveHostSocket() {
  QFile::remove(platform::RuntimePath(kSocketName));
}

FileDescriptor ConnectToHost() {
  return OpenSocket(::connect);
}

bool SendPacket(int socket, const void* packet, std::size_t bytes, int descriptor) {
  Envelope envelope(const_cast<void*>(packet), bytes);
  if (descriptor >= 0) {
    envelope.MakeRoomForDescriptor();
    cmsghdr* const control = CMSG_FIRSTHDR(&envelope.header);
    control->cmsg_level = SOL_SOCKET;
    control->cmsg_type = SCM_RIGHTS;
    control->cmsg_len = CMSG_LEN(sizeof descriptor);
    std::memcpy(CMSG_DATA(control), &descriptor, sizeof descriptor);
  }
  return ::sendmsg(socket, &envelope.header, MSG_NOSIGNAL | MSG_DONTWAIT) == static_cast<ssize_t>(bytes);
}

bool ReceivePacket(int socket, void* packet, std::size_t bytes, FileDescriptor* descriptor) {
  Envelope envelope(packet, bytes);
  if (descriptor) envelope.MakeRoomForDescriptor();
  ssize_t received = 0;
  do {
    received = ::recvmsg(socket, &envelope.header, MSG_CMSG_CLOEXEC | MSG_TRUNC);
  } while (received < 0 && errno == EINTR);
  if (descriptor && received > 0) {
    int passed = -1;
    const cmsghdr* const control = CMSG_FIRSTHDR(&envelope.header);
    if (control && control->cmsg_type == SCM_RIGHTS) std::memcpy(&passed, CMSG_DATA(control), sizeof passed);
    *descriptor = FileDescriptor(passed);
  }
  return received == static_cast<ssize_t>(bytes);
}

}  // namespace qelora::qxadc
