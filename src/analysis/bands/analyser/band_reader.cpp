#include "analysis/bands/analyser/band_reader.h"

#include <utility>

namespace qelora::analysis {

using dataport::CDataportCtrl;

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
                    if (!blocks[i].Read(port_, step.channels[i], step.end_s)) return;
                  }
                  handler(blocks);
                });
}

void BandReader::SyncTime() {
  if (started_) reader_.SyncTime();
}

}  // namespace qelora::analysis
