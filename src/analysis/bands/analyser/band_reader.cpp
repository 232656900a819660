#include "analysis/bands/analyser/band_reader.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "frame/aligned_read.h"

namespace qelora::analysis {

using dataport::CDataportCtrl;

namespace {

/// How long before the end of a step its blocks must end, so that every decade of a channel with another rate than the
/// first one's is there.
double DelayOf(const CDataportCtrl& port, const std::vector<int>& channels) {
  double delay_s = 0;
  for (const int channel : channels) {
    for (int decade = 0; decade < DecadeBlocks::kCount; ++decade) {
      delay_s = std::max(delay_s, frame::ReadAheadTime(port.Frequency(channel), port.Frequency(channels[0]), decade));
    }
  }
  return delay_s;
}

/// Reads the blocks that end at `end_s`, at the moments of those of `lead`. False when the server refused one. Skipped
/// samples count as silence: one NaN would otherwise blank the slow bands for many minutes.
bool ReadDecades(CDataportCtrl& port, int channel, int lead, double end_s, DecadeBlocks& blocks) {
  const auto is_skipped = [](float sample) { return std::isnan(sample); };
  for (int decade = 0; decade < DecadeBlocks::kCount; ++decade) {
    const int result = frame::ReadAligned(port, channel, lead, decade, end_s, blocks[decade]);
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
                  const double end_s = step.end_s - DelayOf(port_, step.channels);
                  for (std::size_t i = 0; i < blocks.size(); ++i) {
                    if (!ReadDecades(port_, step.channels[i], step.channels[0], end_s, blocks[i])) return;
                  }
                  handler(blocks);
                });
}

void BandReader::SyncTime() {
  if (started_) reader_.SyncTime();
}

}  // namespace qelora::analysis
