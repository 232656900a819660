#include "analysis/bands/analyser/band_reader.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace qelora::analysis {

using dataport::CDataportCtrl;

namespace {

/// Reads the blocks that end at `end_s`. False when the server refused one. Skipped samples count as silence: one NaN
/// would otherwise blank the slow bands for many minutes.
bool ReadDecades(CDataportCtrl& port, int channel, double end_s, DecadeBlocks& blocks) {
  const auto is_skipped = [](float sample) { return std::isnan(sample); };
  for (int decade = 0; decade < DecadeBlocks::kCount; ++decade) {
    const int result = port.GetData(channel, decade, end_s, blocks[decade]);
    if (result < 0) return false;
    if (result == dataport::ReadCode::kHasNan) std::ranges::replace_if(blocks[decade], is_skipped, 0.0f);
  }
  return true;
}

}  // namespace

BandReader::BandReader(frame::CThreadDataport& reader, CDataportCtrl& port) : reader_(reader), port_(port) {
  connect(&port, &CDataportCtrl::FileMode, this, &BandReader::SyncTime);
  connect(&port, &CDataportCtrl::StartFile, this, &BandReader::SyncTime);
  connect(&port, &CDataportCtrl::Modify, this, [this](int reason) {
    if (reason == dataport::ModifyReason::kListRebuilt) SyncTime();
  });
}

void BandReader::Read(const std::vector<int>& channels, const BandBank& bank, Handler handler) {
  started_ = true;
  // The reader only keeps the time.
  const frame::ReadPlan plan{.channels = channels,
                             .step_s = kBandStepSeconds,
                             .length = 1,
                             .start = frame::StartRule::kPastSecond,
                             .follow = frame::Follow::kLastMatch,
                             .other_rates = frame::OtherRates::kKeep,
                             .accept = frame::Accept::kAll};
  std::vector blocks(channels.size(), bank.NewBlocks());
  reader_.Start(plan,
                [this, blocks = std::move(blocks), handler = std::move(handler)](const frame::Block& step) mutable {
                  if (!processing_) return;
                  for (std::size_t i = 0; i < blocks.size(); ++i) {
                    if (!ReadDecades(port_, step.channels[i], step.end_s, blocks[i])) return;
                  }
                  handler(blocks);
                });
}

void BandReader::SyncTime() {
  if (started_) reader_.SyncTime();
}

}  // namespace qelora::analysis
