#pragma once

#include <stop_token>

#include "registration/autolog/card/card.h"
#include "registration/autolog/card/progress.h"

namespace qelora::autolog {

struct DownloadOrder {
  std::vector<CardFileEntry> files;
  /// Each recording gets a folder beside this one, which ends in "/".
  QString folder;
  QString device_caption;
  RecorderValues recorder = {};
  QString scanner_list_path = {};
};

/// What a download tells and asks its user, on its own thread.
struct DownloadEvents {
  Report report;
  std::function<bool(const QString& question)> ask;
  std::function<void(const QString& folder)> folder_changed;
  ProgressMeter::Show progress;
};

/// Copies files from the card and converts the recordings among them. A stop leaves nothing of the file in hand.
void ConvertCardRecordings(Card& card, DownloadOrder order, const DownloadEvents& events,
                           const std::stop_token& stop = {});

}  // namespace qelora::autolog
