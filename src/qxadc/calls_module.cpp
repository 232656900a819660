// The calls that open a module, name it, exchange its block, run its streams and carry raw commands.

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "platform/folders.h"
#include "qxadc/client.h"
#include "qxadc/field_text.h"
#include "qxadc/file_blocks.h"
#include "qxadc/qxadc.h"
#include "qxadc/shared_memory.h"

namespace qelora::qxadc {
namespace {

using Block = DeviceInfoBlock;

Status Perform(Operation operation, Address address, Side side = Side::kAdc) {
  return client::Call({.operation = operation, .address = address, .side = side}).status;
}

bool HoldsCommand(int size) {
  return size >= static_cast<int>(sizeof(CardCommand));
}

}  // namespace

int QxOpen(int type, int dsp) {
  return client::Open({type, dsp});
}

int QxClose(int type, int dsp) {
  return client::Close({type, dsp}, client::Closing::kOneOpen);
}

int AdcClose(int type, int dsp) {
  return client::Close({type, dsp}, client::Closing::kAllOpens);
}

int QxExclusive1Open(int type, int dsp) {
  return Perform(Operation::kTakeExclusive, {type, dsp});
}

int QxExclusive1Close(int type, int dsp) {
  return Perform(Operation::kReleaseExclusive, {type, dsp});
}

int AdcGetVersion(int type, int dsp, std::string* dsp_version, std::string* driver_version,
                  std::string* library_version) {
  const auto state = client::State({type, dsp});
  if (!state) return kNotReady;
  *dsp_version = TextOf(state->block.name);
  *driver_version = TextOf(state->block.driver_version);
  *library_version = "QxADC " + platform::SuiteVersion().toStdString();
  return kOk;
}

int QxGetNameDevice(int type, int dsp, char* name, int capacity) {
  const auto state = client::State({type, dsp});
  if (!state) return kNotReady;
  if (capacity < 1) return kBadArgument;
  std::snprintf(name, capacity, "%s", TextOf(state->block.name).c_str());
  return kOk;
}

int QxGetSerialNumberDSP(int type, int dsp, int* serial) {
  const auto state = client::State({type, dsp});
  if (!state) return kNotReady;
  *serial = state->serial;
  return kOk;
}

int QxGetInstance(int type, int dsp, std::uint32_t* instance) {
  const auto state = client::State({type, dsp});
  if (!state) return kNotReady;
  *instance = static_cast<std::uint32_t>(state->instance);
  return kOk;
}

int AdcGetEnableAdc(int type, int dsp, int* present) {
  return client::GetField({type, dsp}, present, &Block::adc_present);
}

int AdcGetEnableDac(int type, int dsp, int* present) {
  return client::GetField({type, dsp}, present, &Block::dac_present);
}

int QxGetEnableDAC(int type, int dsp, int* present) {
  return AdcGetEnableDac(type, dsp, present);
}

int QxGetTypeConnection(int type, int dsp, int* kind) {
  return client::GetField({type, dsp}, kind, &Block::connection_kind);
}

int QxGetDigitalMode(int type, int dsp, int* mode) {
  return client::GetField({type, dsp}, mode, &Block::digital_mode);
}

int QxGetDataExt(int type, int dsp, DeviceInfoBlock* block) {
  const auto state = client::State({type, dsp});
  if (!state || client::HoldsOutdatedOpen(*state)) return kNotReady;
  *block = state->block;
  return kOk;
}

int QxGetData(int type, int dsp, DeviceInfoBlock* block) {
  return QxGetDataExt(type, dsp, block);
}

int QxGetInfo(int type, int dsp, DeviceInfoBlock* block) {
  const Status status = Perform(Operation::kGetInfo, {type, dsp});
  return status == kOk ? AdcGetInfo(type, dsp, block) : status;
}

int AdcGetInfo(int type, int dsp, DeviceInfoBlock* block) {
  return client::Get({type, dsp}, block, std::identity());
}

int AdcPutInfo(int type, int dsp, const DeviceInfoBlock* block) {
  return client::Call({.operation = Operation::kPutInfo, .address = {type, dsp}, .block = *block}).status;
}

int AdcEditInfo(int type, int dsp, const std::function<void(DeviceInfoBlock&)>& edit) {
  bool is_needed = true;
  const Status status = client::Edit({type, dsp}, Operation::kPutInfo, [&](Block& block) {
    const Block before = block;
    edit(block);
    is_needed = std::memcmp(&block, &before, kSettingsBytes) != 0;
    return is_needed ? kOk : kBadArgument;
  });
  return is_needed ? status : kOk;
}

int AdcGetModify(int type, int dsp, int* counter) {
  return client::GetField({type, dsp}, counter, &Block::change_counter);
}

int QxGetBufferADC(int type, int dsp, std::int16_t** ring, int* size_words) {
  return client::MapRing({type, dsp}, Side::kAdc, ring, size_words);
}

int QxGetBufferDAC(int type, int dsp, std::int16_t** ring, int* size_words) {
  return client::MapRing({type, dsp}, Side::kDac, ring, size_words);
}

int AdcRemBuffer(int, int, const std::int16_t* ring) {
  return client::UnmapRing(ring);
}

int AdcRemBufferDac(int, int, const std::int16_t* ring) {
  return client::UnmapRing(ring);
}

int QxRemBufferDAC(int, int, std::int16_t** ring) {
  return client::UnmapRing(std::exchange(*ring, nullptr));
}

int AdcStart(int type, int dsp) {
  return Perform(Operation::kStart, {type, dsp}, Side::kAdc);
}

int AdcStop(int type, int dsp) {
  return Perform(Operation::kStop, {type, dsp}, Side::kAdc);
}

int QxStartADC(int type, int dsp) {
  return AdcStart(type, dsp);
}

int QxStopADC(int type, int dsp) {
  return AdcStop(type, dsp);
}

int AdcStartDac(int type, int dsp) {
  return Perform(Operation::kStart, {type, dsp}, Side::kDac);
}

int AdcStopDac(int type, int dsp) {
  return Perform(Operation::kStop, {type, dsp}, Side::kDac);
}

int AdcGetStart(int type, int dsp, int* running) {
  return client::GetField({type, dsp}, running, &Block::adc_running);
}

int AdcGetStartDac(int type, int dsp, int* running) {
  return client::GetField({type, dsp}, running, &Block::dac_running);
}

int QxKeepAliveDAC(int type, int dsp) {
  return client::GiveSignOfLife({type, dsp});
}

int QxSetStartTime(int type, int dsp, std::uint32_t low, std::uint32_t high) {
  return client::Edit({type, dsp}, Operation::kPutData, [=](Block& block) {
    block.start_time = std::uint64_t{high} << 32 | low;
    return kOk;
  });
}

int QxGetSensorADC(int type, int dsp, int channel, SensorChannel* sensor) {
  const Reply reply = client::Call({.operation = Operation::kDescribeSensor, .address = {type, dsp}, .input = channel});
  if (reply.status == kOk) *sensor = ReadDescribeChannelReply(reply.command);
  return reply.status;
}

int QxSendCommand(int type, int dsp, const CardCommand* command, int* size) {
  if (!HoldsCommand(*size)) return kBadArgument;
  const Reply reply = client::Call({.operation = Operation::kSend, .address = {type, dsp}, .command = *command});
  if (reply.status == kOk) *size = sizeof(CardCommand);
  return reply.status;
}

int QxReceiveCommand(int type, int dsp, CardCommand* reply, int* size) {
  if (!HoldsCommand(*size)) return kBadArgument;
  const Reply received = client::Call({.operation = Operation::kReceive, .address = {type, dsp}});
  if (received.status != kOk) return received.status;
  *reply = received.command;
  *size = sizeof(CardCommand);
  return kOk;
}

int QxReceiveFileBlocks(int type, int dsp, std::deque<CardCommand>* replies) {
  platform::FileDescriptor file;
  const Status status =
      client::Call({.operation = Operation::kReceiveFileBlocks, .address = {type, dsp}}, &file).status;
  // After a time-out the descriptor may be that of an earlier call's late reply.
  if (status == kTimeOut) return status;
  const auto memory = SharedMemory::Map(std::move(file), sizeof(ReplyRun));
  if (!memory) return status != kOk ? status : kNoMapping;
  const ReplyRun& run = *memory->As<ReplyRun>();
  replies->insert(replies->end(), run.replies, run.replies + std::clamp(run.count, 0, kMostRepliesInRun));
  return status;
}

}  // namespace qelora::qxadc
