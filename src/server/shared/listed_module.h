#pragma once

#include "qxadc/client.h"
#include "qxadc/device_type.h"
#include "qxadc/qxadc.h"

namespace qelora::server {

/// A converter module as the server lists it.
struct ListedModule {
  int type;
  int dsp;
  int serial;

  bool operator==(const ListedModule&) const = default;
};

/// Calls QxADC for the module, unless another one has its number by now: that of an unplugged module passes to the next
/// of its type, and the server's list tells of it only later. Returns a `qxadc::Status`.
template <typename Function, typename... Arguments>
int CallModule(const ListedModule& module, Function function, Arguments... arguments) {
  const auto [type, dsp, listed_serial] = module;
  int serial = listed_serial;
  if (type >= qxadc::kFirstUsbType && qxadc::QxGetSerialNumberDSP(type, dsp, &serial) != qxadc::kOk) {
    return qxadc::kNotReady;
  }
  return serial == listed_serial ? function(type, dsp, arguments...) : int{qxadc::kNotReady};
}

/// Makes those lines of `mask` that `flags` has outputs of a digital port, and the others of `mask` inputs, for
/// `CallModule`. Another program may be doing so with another line, which a word that was read before would undo.
inline int SetLineOutputs(int type, int dsp, std::uint32_t flags, std::uint32_t mask) {
  return qxadc::client::Edit({type, dsp}, qxadc::Operation::kWriteDigitalPort, [=](qxadc::DeviceInfoBlock& block) {
    block.digital_output_enable = (block.digital_output_enable & ~mask) | (flags & mask);
    return qxadc::kOk;
  });
}

inline int MakeLineOutput(int type, int dsp, int line) {
  return SetLineOutputs(type, dsp, 1u << line, 1u << line);
}

}  // namespace qelora::server
