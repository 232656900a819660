// The calls for a module's Ethernet and PTP settings.

#include "qxadc/client.h"
#include "qxadc/qxadc.h"

namespace qelora::qxadc {

int QxReadSettingsEthernet(int type, int dsp, EthernetSettings* settings) {
  const Reply reply = client::Call({.operation = Operation::kReadEthernet, .address = {type, dsp}});
  if (reply.status == kOk) *settings = reply.ethernet;
  return reply.status;
}

int QxSaveSettingsEthernet(int type, int dsp, const EthernetSettings* settings) {
  return client::Call({.operation = Operation::kSaveEthernet, .address = {type, dsp}, .ethernet = *settings}).status;
}

int QxReadSettingsPTP(int type, int dsp, PtpSettings* settings) {
  const Reply reply = client::Call({.operation = Operation::kReadPtp, .address = {type, dsp}});
  if (reply.status == kOk) *settings = reply.ptp;
  return reply.status;
}

int QxSaveSettingsPTP(int type, int dsp, const PtpSettings* settings) {
  return client::Call({.operation = Operation::kSavePtp, .address = {type, dsp}, .ptp = *settings}).status;
}

}  // namespace qelora::qxadc
