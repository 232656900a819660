#include "analysis/modalscope/remote.h"

#include "frame/remote_fields.h"

namespace qelora::modalscope {

bool ChangeSettings(const unit::UnitCommand& command, Settings& settings) {
  using unit::UnitCommand;
  static const frame::RemoteFields<Settings> kFields{
      {0, [](const UnitCommand& c, Settings& s) { s.ChooseChannel(kReference, c.Integer()); }},
      {1, [](const UnitCommand& c, Settings& s) { s.ChooseChannel(kMeasured, c.Integer()); }},
      {2, &Settings::decade},
      {3, &Settings::interval_s},
      {4, [](const UnitCommand& c, Settings& s) { s.invert[kReference] = c.Integer(); }},
      {5, [](const UnitCommand& c, Settings& s) { s.invert[kMeasured] = c.Integer(); }},
      {6, &Settings::normalise},
      {7, &Settings::absolute_threshold},
      {8, &Settings::noise_factor},
      {9, [](const UnitCommand& c, Settings& s) { s.levels[kReference] = c.value; }},
      {10, [](const UnitCommand& c, Settings& s) { s.levels[kMeasured] = c.value; }},
      {11, &Settings::positive_only},
      {12, &Settings::q_window_percent},
      {13, &Settings::auto_start},
      {14, &Settings::auto_delay_s},
  };
  return kFields.Write(command, settings);
}

}  // namespace qelora::modalscope
