#include "gateways/opcgate/ua/message.h"

namespace qelora::ua {

Decoder& operator>>(Decoder& in, RequestHeader& header) {
  const auto encoding = in.Read<NodeId>();
  header.service = Service{encoding.space == 0 ? encoding.number : 0};
  in >> header.session_token;
  in.Skip<DateTime>();
  in >> header.handle;
  in.Skip<std::uint32_t, QString>();  // the diagnostics wanted, and an entry for an audit
  in >> header.timeout_ms;
  in.Skip<ExtensionObject>();
  return in;
}

Encoder BeginResponse(const RequestHeader& request, DateTime now, Status status) {
  constexpr std::uint32_t kServiceFault = 397;
  constexpr std::uint8_t kNoDiagnostics = 0;
  Encoder out;
  out << NodeId::Standard(IsBad(status) ? kServiceFault : static_cast<std::uint32_t>(request.service) + 3);
  out << now << request.handle << status << kNoDiagnostics << kEmpty << ExtensionObject{};
  return out;
}

}  // namespace qelora::ua
