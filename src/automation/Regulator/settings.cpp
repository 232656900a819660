#include "automation/Regulator/settings.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "platform/files.h"
#include "platform/text.h"

namespace qelora::regulator {

void Validate(Settings& settings, const frame::AwaitedChannel& input, const frame::ChannelList& channels) {
  using S = Settings;
  input.Find(settings.input_channel, settings.input_channel_id, channels);
  platform::WriteField(settings.profile_name, platform::BareName(platform::ReadField(settings.profile_name)));
  for (const auto on : {&S::output_digital, &S::invert, &S::pid_mode, &S::use_p, &S::use_i, &S::use_d,
                        &S::amplitude_modulation, &S::pwm, &S::three_phase_pwm, &S::hold_level}) {
    settings.*on = settings.*on != 0;
  }
  const int outputs = !settings.output_digital ? std::numeric_limits<int>::max()
                      : settings.pwm           ? kPwmChannels
                                               : kDigitalLines;
  frame::Limit(settings.output_channel, 0, outputs - 1);

  // With this bound the law's products stay finite. What is no number becomes 0, which drives least.
  constexpr double kLargest = 1e12;
  const auto limit = [](PackedDouble& field, double lowest, double highest) {
    field = std::clamp(std::isfinite(field) ? double{field} : 0, lowest, highest);
  };
  for (const auto field : {&S::kp, &S::ki, &S::kd, &S::set_value, &S::out_max, &S::out_min, &S::tolerance}) {
    limit(settings.*field, -kLargest, kLargest);
  }
  limit(settings.tk, 0.1, kLargest);
  limit(settings.history_length_s, 1, kLongestHistoryS);
  limit(settings.pwm_frequency, 0, kLargest);
  if (settings.pwm_frequency == 0) settings.pwm_frequency = 1;
  limit(settings.duty_max, 0, 100);
  limit(settings.duty_min, 0, 100);
}

}  // namespace qelora::regulator
