#pragma once

// What every request and response begins with.

#include <vector>

#include "gateways/opcgate/ua/encoding.h"
#include "gateways/opcgate/ua/limits.h"

namespace qelora::ua {

/// The numbers of the requests' encodings. That of a response is three more.
enum class Service : std::uint32_t {
  kFindServers = 422,
  kGetEndpoints = 428,
  kOpenSecureChannel = 446,
  kCreateSession = 461,
  kActivateSession = 467,
  kCloseSession = 473,
  kBrowse = 527,
  kBrowseNext = 533,
  kTranslateBrowsePathsToNodeIds = 554,
  kRegisterNodes = 560,
  kUnregisterNodes = 566,
  kRead = 631,
  kWrite = 673,
  kCreateMonitoredItems = 751,
  kModifyMonitoredItems = 763,
  kSetMonitoringMode = 769,
  kDeleteMonitoredItems = 781,
  kCreateSubscription = 787,
  kModifySubscription = 793,
  kSetPublishingMode = 799,
  kPublish = 826,
  kRepublish = 832,
  kDeleteSubscriptions = 847,
};

struct RequestHeader {
  Service service = {};
  NodeId session_token;
  std::uint32_t handle = 0;
  std::uint32_t timeout_ms = 0;  ///< 0 for none.
};

Decoder& operator>>(Decoder& in, RequestHeader& header);

/// The start of the response to a request; with a bad status, the whole of a ServiceFault.
Encoder BeginResponse(const RequestHeader& request, DateTime now, Status status = Status::kGood);

/// Writes the array of results that answers an array of operations, and the diagnostics, which are always left empty.
/// `perform` writes one result.
template <typename Operation, typename Perform>
void AnswerEach(const std::vector<Operation>& operations, Encoder& out, Perform perform) {
  out.Count(operations.size());
  for (const Operation& operation : operations) {
    perform(operation);
    if (out.bytes().size() > kMostMessageBytes) throw ServiceFault{Status::kBadResponseTooLarge};
  }
  out << kEmpty;
}

}  // namespace qelora::ua
