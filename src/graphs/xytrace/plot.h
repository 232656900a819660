#pragma once

#include <QDateTime>
#include <array>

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

  /// The axis's captions and read-out, and how far it can be zoomed and scrolled. A curve keeps the captions that it
  /// began with. `second` is for instruments that measure two channels.
  void SetSource(Axis axis, const SourceInstrument& instrument, const frame::ChannelInfo& first,
                 const frame::ChannelInfo& second);
  /// Whether the instrument's values on that channel go on with the curve, if there is one: they are in its unit, and
  /// live or of a record as they were.
  bool GoesOn(Axis axis, const SourceInstrument& instrument, const frame::ChannelInfo& channel) const;
  /// Clears the curve, and gives it the settings' time, of which each point counts `step_s`.
  void PrepareRun(const Settings& settings, double step_s);

  /// False when the file could not be written.
  [[nodiscard]] bool Save(const QString& path);

 private:
  struct Captions {
    QString instrument;
    QString name;
    QString unit;
    QString played;  ///< The record's channel; empty when the values are live.
  };

  /// Lines of text that stand above the curve's points in its file and its copy.
  void SetComments(const QStringList& comments);

  std::array<Captions, 2> captions_;
};

}  // namespace qelora::xytrace
