#include "drivers/common/stream_sizes.h"

#include "drivers/common/settings_layout.h"

namespace qelora::drivers {

void SetSizes(const StreamSizes& adc, const StreamSizes& dac, qxadc::DeviceInfoBlock& block) {
  block.adc_ring_words = adc.ring_words;
  block.adc_block_words = adc.block_words.start;
  block.adc_block_words_most = adc.block_words.most;
  block.adc_transfer_blocks = adc.transfer_blocks.start;
  block.adc_transfer_blocks_most = adc.transfer_blocks.most;
  block.adc_transfer_words_most = adc.transfer_blocks.most * adc.block_words.most;
  block.dac_ring_words = dac.ring_words;
  block.dac_block_words = dac.block_words.start;
  block.dac_block_words_most = dac.block_words.most;
  block.dac_transfer_blocks = dac.transfer_blocks.start;
  block.dac_transfer_blocks_most = dac.transfer_blocks.most;
  block.dac_transfer_words_most = dac.transfer_blocks.most * dac.block_words.most;
  CountTransferWords(block);
}

}  // namespace qelora::drivers
