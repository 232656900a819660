#pragma once

#include <cstdint>

namespace qelora::ua {

enum class Status : std::uint32_t {
  kGood = 0,
  kUncertainInitialValue = 0x40920000,
  kBadDecodingError = 0x80070000,
  kBadEncodingLimitsExceeded = 0x80080000,
  kBadTimeout = 0x800A0000,
  kBadServiceUnsupported = 0x800B0000,
  kBadNothingToDo = 0x800F0000,
  kBadTooManyOperations = 0x80100000,
  kBadIdentityTokenInvalid = 0x80200000,
  kBadSecureChannelIdInvalid = 0x80220000,
  kBadSessionIdInvalid = 0x80250000,
  kBadSessionClosed = 0x80260000,
  kBadSessionNotActivated = 0x80270000,
  kBadSubscriptionIdInvalid = 0x80280000,
  kBadTimestampsToReturnInvalid = 0x802B0000,
  kBadNoCommunication = 0x80310000,
  kBadNodeIdUnknown = 0x80340000,
  kBadAttributeIdInvalid = 0x80350000,
  kBadIndexRangeNoData = 0x80370000,
  kBadDataEncodingUnsupported = 0x80390000,
  kBadNotWritable = 0x803B0000,
  kBadOutOfRange = 0x803C0000,
  kBadMonitoringModeInvalid = 0x80410000,
  kBadMonitoredItemIdInvalid = 0x80420000,
  kBadMonitoredItemFilterInvalid = 0x80430000,
  kBadMonitoredItemFilterUnsupported = 0x80440000,
  kBadContinuationPointInvalid = 0x804A0000,
  kBadNoContinuationPoints = 0x804B0000,
  kBadReferenceTypeIdInvalid = 0x804C0000,
  kBadBrowseDirectionInvalid = 0x804D0000,
  kBadRequestTypeInvalid = 0x80530000,
  kBadSecurityModeRejected = 0x80540000,
  kBadSecurityPolicyRejected = 0x80550000,
  kBadTooManySessions = 0x80560000,
  kBadBrowseNameInvalid = 0x80600000,
  kBadViewIdUnknown = 0x806B0000,
  kBadNoMatch = 0x806F0000,
  kBadMaxAgeInvalid = 0x80700000,
  kBadWriteNotSupported = 0x80730000,
  kBadTypeMismatch = 0x80740000,
  kBadTooManySubscriptions = 0x80770000,
  kBadTooManyPublishRequests = 0x80780000,
  kBadNoSubscription = 0x80790000,
  kBadSequenceNumberUnknown = 0x807A0000,
  kBadMessageNotAvailable = 0x807B0000,
  kBadTcpServerTooBusy = 0x807D0000,
  kBadTcpMessageTypeInvalid = 0x807E0000,
  kBadTcpSecureChannelUnknown = 0x807F0000,
  kBadTcpMessageTooLarge = 0x80800000,
  kBadTcpNotEnoughResources = 0x80810000,
  kBadSecureChannelTokenUnknown = 0x80870000,
  kBadSequenceNumberInvalid = 0x80880000,
  kBadResponseTooLarge = 0x80B90000,
  kBadTooManyMonitoredItems = 0x80DB0000,
};

constexpr bool IsBad(Status status) {
  return static_cast<std::uint32_t>(status) >> 31 != 0;
}

/// Thrown for bytes that break the protocol. The peer gets an Error message, and its connection ends.
struct ProtocolError {
  Status status = Status::kBadDecodingError;
};

/// Thrown for a well-formed request that fails as a whole. The session goes on.
struct ServiceFault {
  Status status;
};

}  // namespace qelora::ua
