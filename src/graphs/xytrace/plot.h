#pragma once

#include <QDateTime>

#include "activex/xychart/xychart_ctrl.h"
#include "graphs/xytrace/meter_slot.h"
#include "graphs/xytrace/settings.h"

namespace qelora::xytrace {

/// The chart, as the settings shape it.
class Plot : public xychart::CXychartCtrl {
 public:
  Plot();

  /// The view's planes, the colours and whether the curve grows.
  void ApplyLook(const Settings& settings);
  void ShowRanges(const Settings& settings);
  void CollectRanges(Settings& settings) const;

  /// The axis's read-out, and how far it can be zoomed and scrolled.
  void SetSource(Axis axis, const SourceInstrument& instrument, const frame::ChannelInfo& channel);
  /// Clears the curve, and gives it the settings' time.
  void PrepareRun(const Settings& settings);

  /// False when the file could not be written.
  [[nodiscard]] bool Save(const QString& path, const Settings& settings, const frame::ChannelList& channels,
                          const std::array<ChosenChannels, 2>& chosen);
};

}  // namespace qelora::xytrace
