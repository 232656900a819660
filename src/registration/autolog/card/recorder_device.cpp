#include "registration/autolog/card/recorder_device.h"

#include <utility>

#include "qxadc/card_records.h"
#include "qxadc/qxadc.h"

namespace qelora::autolog {

template <typename Value>
Value CRecorderDevice::Get(int (*getter)(int, int, Value*)) const {
  Value value = 0;
  getter(type_, number_, &value);
  return value;
}

int CRecorderDevice::Open(int type, int number) {
  Close();
  if (const int code = qxadc::QxOpen(type, number); code != 0) return code;
  if (const int code = qxadc::QxExclusive1Open(type, number); code != 0) {
    qxadc::QxClose(type, number);
    return code;
  }
  type_ = type;
  number_ = number;
  is_opened_ = true;
  return 0;
}

int CRecorderDevice::Close() {
  if (!std::exchange(is_opened_, false)) return 0;
  qxadc::QxExclusive1Close(type_, number_);
  return qxadc::QxClose(type_, number_);
}

int CRecorderDevice::SendCommand(const qxadc::CardCommand& command) {
  int size = sizeof command;
  return qxadc::QxSendCommand(type_, number_, &command, &size);
}

int CRecorderDevice::ReceiveCommand(qxadc::CardCommand& reply) {
  int size = sizeof reply;
  return qxadc::QxReceiveCommand(type_, number_, &reply, &size);
}

int CRecorderDevice::GetSerialNumber() const {
  return Get(qxadc::QxGetSerialNumberDSP);
}

double CRecorderDevice::GetAdcFrequency() const {
  return Get(qxadc::QxGetFreqADC);
}

int CRecorderDevice::GetDigitalLines() const {
  return Get(qxadc::QxGetQuantityChannelDigPort);
}

RecorderValues CRecorderDevice::GetValues() const {
  return {type_, Get(qxadc::QxGetDigitalResolutionADC), Get(qxadc::QxGetExtFreqADC), GetSerialNumber()};
}

DacFacts CRecorderDevice::GetDac() const {
  if (Get(qxadc::QxGetEnableDAC) == 0) return {};
  DacFacts dac{true, Get(qxadc::QxGetFreqDAC), Get(qxadc::QxGetBitsDAC), Get(qxadc::QxGetDigitalResolutionDAC)};
  qxadc::QxGetDigitalResolChanDAC(type_, number_, 0, &dac.first_output_volts_per_step);
  return dac;
}

int CRecorderDevice::SetDacAttenuator(int output, double factor) {
  // Exclusive access does not bar the attenuator, so it need not be given up for this.
  return qxadc::QxSetAttenDAC(type_, number_, output, factor, &factor);
}

bool IsRecorder(int type, int number) {
  qxadc::DeviceInfoBlock block;
  return qxadc::QxGetData(type, number, &block) == 0 && (block.device_code & qxadc::kHasRecorder) != 0;
}

}  // namespace qelora::autolog
