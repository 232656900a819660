#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/file_descriptor.h"
#include "qxadc/file_blocks.h"
#include "qxadc/module.h"
#include "qxadc/module_table.h"
#include "qxadc/start_moment.h"

/// What the library and its host say to each other, over a packet socket in the runtime folder. The host greets a new
/// connection with a `Reply` that carries the descriptor of the `ModuleTable`, and then answers each `Request` once its
/// effect is in the table.
namespace qelora::qxadc {

enum class Operation : std::int32_t {
  kGetInfo,
  kPutInfo,
  kPutData,
  kGetBuffer,  ///< The reply carries the ring's descriptor.
  kStart,
  kStop,
  kSend,
  kReceive,
  kReadDigitalPort,
  kWriteDigitalPort,
  kTakeExclusive,
  kReleaseExclusive,
  kDescribeSensor,  ///< The reply's command is like that to `CommandCode::kDescribeChannel`.
  kReadEthernet,
  kSaveEthernet,
  kReadPtp,
  kSavePtp,
  kConfigureUart,
  kStartUart,
  kStopUart,
  kLink,      ///< The reply comes at once, and carries a socket on which the `LinkReply` follows.
  kReadUart,  ///< The request's command has the most bytes as its length, and the reply's has them as its payload.
  kReceiveFileBlocks,  ///< The reply carries the descriptor of a `ReplyRun`, and the status of the last receive.
  kFarewell,           ///< The process ends in order. No reply comes.
};

enum class LinkOperation : std::int32_t { kOpen, kClose, kGetInfo, kStop, kCountRadios };

/// What is asked of an Ethernet or Bluetooth slot. The request's address names that.
struct LinkRequest {
  LinkOperation operation{};
  std::int32_t open_timeout_ms = 0;
  std::int32_t timeout_ms = 0;
  std::int32_t mode = 0;
  std::int32_t port = 0;
  char address[20]{};  ///< One that is too long is cut, and still too long.
};

struct LinkReply {
  std::int32_t result = kOk;
  std::int32_t radios = 0;
  DeviceInfoBlock block{};
};

struct Request {
  Operation operation{};
  Address address{};
  Side side = Side::kAdc;
  std::int32_t input = 0;
  bool leaves_nothing_on = false;  ///< As `client::LeaveNothingOn` has it. It counts for the digital port.
  std::uint64_t sequence = 0;
  std::uint64_t revision = 0;  ///< When not 0: act only if the module is still at this revision.
  DeviceInfoBlock block{};
  CardCommand command{};
  UartConfig uart{};
  EthernetSettings ethernet{};
  PtpSettings ptp{};
  LinkRequest link{};
};

struct Reply {
  std::uint64_t sequence = 0;
  Status status = kOk;
  std::int32_t stale = 0;  ///< The request's revision was not the module's, and nothing was done.
  CardCommand command{};
  EthernetSettings ethernet{};
  PtpSettings ptp{};
  StartMoment start{};  ///< Of a start; the clock's epoch when the module ran already.
};

struct ReplyRun {
  std::int32_t count;
  CardCommand replies[kMostRepliesInRun];
};

/// The host's listening socket, in place of any that a dead host left. Invalid when it cannot be made.
platform::FileDescriptor ListenAsHost();
void RemoveHostSocket();
/// Invalid when no host listens.
platform::FileDescriptor ConnectToHost();

/// Sends one packet, and a descriptor with it unless that is negative. Never waits: false when the peer is gone or has
/// long ceased to read.
bool SendPacket(int socket, const void* packet, std::size_t bytes, int descriptor = -1);
/// Waits for one packet. False at the connection's end and for a packet of another size.
bool ReceivePacket(int socket, void* packet, std::size_t bytes, platform::FileDescriptor* descriptor = nullptr);

}  // namespace qelora::qxadc
