#pragma once

#include <stop_token>

#include "registration/autolog/card/card.h"
#include "registration/autolog/card/progress.h"

namespace qelora::autolog {

struct UploadEvents {
  Report report;
  ProgressMeter::Show progress;
  /// Lists the card anew. Returns the names on it; empty when it did not answer.
  std::function<std::optional<QStringList>()> list_card;
};

/// Copies files from the computer to the card, under names that are free there. A stop leaves nothing of the file in
/// hand.
void UploadFiles(Card& card, const QStringList& paths, const UploadEvents& events, const std::stop_token& stop = {});

}  // namespace qelora::autolog
