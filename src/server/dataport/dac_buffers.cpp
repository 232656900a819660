#include "server/dataport/dac_buffers.h"

#include "qxadc/qxadc.h"
#include "server/shared/listed_module.h"

namespace qelora::dataport {

DacBuffers::Access DacBuffers::Open(int module_index, bool refetch) {
  Access access{std::unique_lock(mutex_)};
  if (refetch || !IsCurrent(module_index, access.info)) Fetch(module_index, access.info);
  access.words = buffers_[module_index].words;
  return access;
}

void DacBuffers::FetchAll() {
  const int count = std::min(connection_.info().dac_module_count.Load(), server::kMaxModules);
  for (int module_index = 0; module_index < count; ++module_index) Open(module_index, false);
}

void DacBuffers::ReleaseModule(int module_index) {
  const std::scoped_lock lock(mutex_);
  if (module_index >= 0 && module_index < server::kMaxModules) Release(module_index);
}

void DacBuffers::ReleaseAll() {
  for (int module_index = 0; module_index < server::kMaxModules; ++module_index) ReleaseModule(module_index);
}

bool DacBuffers::IsCurrent(int module_index, qxadc::DeviceInfoBlock& info) const {
  const Buffer& buffer = buffers_[module_index];
  const server::ModuleS& module = connection_.info().ModuleDac[module_index];
  std::uint32_t instance = 0;
  return !buffer.words.empty() && buffer.type == module.Type && buffer.dsp == module.Dsp &&
         qxadc::QxGetInstance(buffer.type, buffer.dsp, &instance) == qxadc::kOk && instance == buffer.instance &&
         qxadc::QxGetDataExt(buffer.type, buffer.dsp, &info) == qxadc::kOk &&
         info.change_counter == buffer.change_counter;
}

void DacBuffers::Fetch(int module_index, qxadc::DeviceInfoBlock& info) {
  Release(module_index);
  server::ClientSlotS* slot = connection_.Slot();
  const server::ModuleS& module = connection_.info().ModuleDac[module_index];
  const int type = module.Type;
  const int dsp = module.Dsp;
  if (!slot || qxadc::QxOpen(type, dsp) != qxadc::kOk) return;
  std::int16_t* words = nullptr;
  int size = 0;
  std::uint32_t instance = 0;
  if (qxadc::QxGetInstance(type, dsp, &instance) != qxadc::kOk ||
      server::CallModule({type, dsp, module.Serial}, qxadc::QxGetDataExt, &info) != qxadc::kOk ||
      qxadc::QxGetBufferDAC(type, dsp, &words, &size) != qxadc::kOk) {
    qxadc::QxClose(type, dsp);
    return;
  }
  buffers_[module_index] = {type, dsp, instance, std::span(words, size), info.change_counter};
  slot->dac_buffer[module_index] = 1;
  slot->dac_type[module_index] = type;
  slot->dac_dsp[module_index] = dsp;
  slot->dac_key[module_index] = server::AdcChannelId(type, module.Serial, 0);
}

void DacBuffers::Release(int module_index) {
  const Buffer buffer = std::exchange(buffers_[module_index], {});
  if (buffer.words.empty()) return;
  std::int16_t* words = buffer.words.data();
  qxadc::QxRemBufferDAC(buffer.type, buffer.dsp, &words);
  qxadc::QxClose(buffer.type, buffer.dsp);
  if (server::ClientSlotS* slot = connection_.Slot()) slot->dac_buffer[module_index] = 0;
}

}  // namespace qelora::dataport
