// The calls of a module's serial port.

#include <algorithm>

#include "qxadc/client.h"
#include "qxadc/qxadc.h"

namespace qelora::qxadc {

int QxSetConfigUART(int type, int dsp, int baud, int stop_bits, int parity) {
  if (baud <= 0 || stop_bits < 1 || stop_bits > 2 || parity < 0 || parity > 2) return kBadArgument;
  return client::Call(
             {.operation = Operation::kConfigureUart, .address = {type, dsp}, .uart = {baud, stop_bits, parity}})
      .status;
}

int QxStartBufReadingUART(int type, int dsp) {
  return client::Call({.operation = Operation::kStartUart, .address = {type, dsp}}).status;
}

int QxStopBufReadingUART(int type, int dsp) {
  return client::Call({.operation = Operation::kStopUart, .address = {type, dsp}}).status;
}

int QxReadBufUART(int type, int dsp, std::uint8_t* bytes, int* count) {
  if (*count < 0) return kBadArgument;
  Request request{.operation = Operation::kReadUart, .address = {type, dsp}};
  int delivered = 0;
  for (bool more = true; more;) {
    request.command.length = std::min<int>(*count - delivered, sizeof request.command.payload);
    const Reply reply = client::Call(request);
    if (reply.status != kOk && delivered == 0) return reply.status;
    const int length = reply.status == kOk ? std::clamp(reply.command.length, 0, request.command.length) : 0;
    std::copy_n(reply.command.payload, length, bytes + delivered);
    delivered += length;
    more = length == request.command.length && delivered < *count;
  }
  *count = delivered;
  return kOk;
}

}  // namespace qelora::qxadc
