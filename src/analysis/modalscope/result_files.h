#pragma once

#include <QString>

#include "analysis/modalscope/resonances.h"
#include "frame/result_file.h"

/// The texts of the six result files. See docs/formats/modal-files.md.
namespace qelora::modalscope {

/// Where signals come from. It stays with a capture when the settings move on.
struct Source {
  Pair<frame::ChannelInfo> channels = {};
  QString comment = {};
  double interval_s = 1;
};

/// The save dialog that proposes a name with this prefix.
frame::ResultDialog DialogFor(const QString& prefix, const QString& title = "Запись результатов в файл");
[[nodiscard]] bool WriteResultFile(const QString& path, const QString& text);

// A list is given as its `SavedList::Dump`.
QString ResultsTableText(const Source& source, const QString& list);
QString JournalText(const Source& source, const QString& list);
QString ResonancesText(const Source& source, const Pair<QString>& lists);

QString WaveformText(const Source& source, const Signals& capture);
QString SpectraText(const Source& source, const Analysis& analysis, bool in_decibels);
QString ResponseText(const Source& source, double rate_hz, const FrequencyResponse& response);

}  // namespace qelora::modalscope
