#include "registration/autolog/card/recorder_device.h"

#include <utility>

#include "qxadc/card_records.h"
#include "qxadc/file_blocks.h"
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
  DropReplies();
  if (!std::exchange(is_opened_, false)) return 0;
  qxadc::QxExclusive1Close(type_, number_);
  return qxadc::QxClose(type_, number_);
}

int CRecorderDevice::SendCommand(const qxadc::CardCommand& command) {
  DropReplies();
  int size = sizeof command;
  return qxadc::QxSendCommand(type_, number_, &command, &size);
}

int CRecorderDevice::ReceiveCommand(qxadc::CardCommand& reply) {
  if (fetched_.empty() && fetch_code_ == 0) fetch_code_ = qxadc::QxReceiveFileBlocks(type_, number_, &fetched_);
  if (fetched_.empty()) return std::exchange(fetch_code_, 0);
  reply = fetched_.front();
  fetched_.pop_front();
  return 0;
}

void CRecorderDevice::DropReplies() {
  fetched_.clear();
  fetch_code_ = 0;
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

bool IsStopped(int type, int number) {
  qxadc::DeviceInfoBlock block;
  return qxadc::QxGetData(type, number, &block) == 0 && block.adc_running == 0 && block.adc_channel_mask != 0;
}

}  // namespace qelora::autolog
