#include <algorithm>
#include <cmath>
#include <utility>

#include "generators/sweepshake/sweep_law.h"

namespace qelora::sweepshake {
namespace {

using shaker::JournalEntry;

constexpr shaker::Color kSafeColor = 0xC8FFC8;
constexpr shaker::Color kPermissibleColor = 0xC8E1E1;
constexpr shaker::Color kFairColor = 0x28FFFF;

/// g/V. A sensor that answers with less has come off.
constexpr double kLooseSensorTransfer = 0.05;
/// A weak drive cannot tell that. At level, so little of the control value at the drive's frequency says that it comes
/// from elsewhere: from hum, or from the other sensors of a mean.
constexpr double kDeafShare = 0.03;
/// So little of what it lately answered, beside the others, says so too, whatever hum it picks up.
constexpr double kLostShare = 0.25;
constexpr double kForgettingS = 5;
/// One sensor of several may pass through a node, or another through a resonance. With these two numbers a sweep of
/// half an octave to eight octaves a minute does so in under 1 s.
constexpr double kLongestNodeS = 3;
/// In an approach a sensor has also come off when it only hums at the drive's frequency: it then never leaves what it
/// gave for a weak drive by such a share, while that rises so many times, and to so many V for each g of the hum. With
/// these two numbers the answer of 0.5 g/V shows in hum of any phase.
constexpr double kWeakDriveMv = 10;
constexpr double kSteadyShare = 0.15;
constexpr double kLeastRise = 3;
constexpr double kLeastVoltsPerG = 2;
constexpr double kAudibleDriveMv = 40;

std::optional<JournalEntry> ExcessOf(const Reading& reading, const shaker::SHAKERINFO& shaker, const QString& name) {
  const auto entry = [&](const QString& text, int clause) {
    return JournalEntry{text + name, shaker::kFaultColor, clause};
  };
  if (reading.level_g > shaker.acceleration_g) {
    return entry(QString::asprintf("Ускорение вибростенда (%.3f g)  превысило максимальное значение (%.3f g) ",
                                   reading.level_g, shaker.acceleration_g),
                 33);
  }
  if (reading.velocity_mm_s > shaker.VelocityMmS()) {
    return entry(QString::asprintf("Скорость вибростенда (%.2f мм/с)  превысила максимальное значение (%.2f мм/с) ",
                                   reading.velocity_mm_s, shaker.VelocityMmS()),
                 34);
  }
  if (reading.displacement_mm > shaker.SmallerDisplacementMm()) {
    return entry(QString::asprintf("Перемещение вибростенда (%.3f мм)  превысило максимальное значение (%.3f мм) ",
                                   reading.displacement_mm, shaker.SmallerDisplacementMm()),
                 35);
  }
  return std::nullopt;
}

}  // namespace

std::optional<JournalEntry> SweepLaw::CheckShakerLimits() const {
  for (std::size_t index = 0; index < setup_.rows.size(); ++index) {
    const shaker::CHANNELINFO& row = setup_.rows[index];
    if (!row.GuardsShaker()) continue;
    if (std::optional<JournalEntry> excess = ExcessOf(readings_[index], setup_.shaker, row.name)) return excess;
  }
  return std::nullopt;
}

std::optional<JournalEntry> SweepLaw::CheckSensors(double cycle_s) {
  bool is_any_deaf = false;
  for (std::size_t index = 0; index < setup_.rows.size(); ++index) {
    const shaker::CHANNELINFO& row = setup_.rows[index];
    if (row.role != shaker::Role::kControl) continue;
    const double transfer_g_v = 1000 * readings_[index].selective_g / progress_.status.drive_mv;
    const bool is_deaf = IsDeaf(index, cycle_s);
    const double longest_s = setup_.strategy == shaker::Strategy::kSingle ? 0 : kLongestNodeS;
    if (transfer_g_v < kLooseSensorTransfer || OnlyHums(readings_[index].selective_g) ||
        (is_deaf && deaf_s_ + cycle_s > longest_s)) {
      return JournalEntry{"Проверьте крепление датчика " + row.name, shaker::kRefusalColor, 29};
    }
    is_any_deaf |= is_deaf;
  }
  deaf_s_ = is_any_deaf ? deaf_s_ + cycle_s : 0;
  if (!is_any_deaf) heard_attenuation_ = attenuation_;
  return std::nullopt;
}

bool SweepLaw::OnlyHums(double heard_g) {
  // Another sensor may be in a node.
  if (is_sweeping_ || setup_.strategy != shaker::Strategy::kSingle) return false;
  const double drive_mv = progress_.status.drive_mv;
  if (!first_answer_ || drive_mv < kWeakDriveMv) first_answer_ = {drive_mv, heard_g};
  first_answer_->is_steady &= std::abs(heard_g / first_answer_->heard_g - 1) < kSteadyShare;
  return first_answer_->is_steady && drive_mv > std::max({kLeastRise * first_answer_->drive_mv, kAudibleDriveMv,
                                                          1000 * kLeastVoltsPerG * first_answer_->heard_g});
}

bool SweepLaw::IsDeaf(std::size_t row, double cycle_s) {
  if (!is_sweeping_) return false;
  const Reading& reading = readings_[row];
  const double control_g = progress_.status.control_g;
  const double share = reading.selective_g / control_g;
  double& usual_share = usual_shares_[row];
  usual_share = std::max(share, usual_share * std::exp(-cycle_s / kForgettingS));
  if (setup_.strategy != shaker::Strategy::kSingle && share < kLostShare * usual_share) return true;
  // When the largest counts, the others move no drive.
  const bool counts = setup_.strategy != shaker::Strategy::kMaximum || reading.level_g == control_g;
  return counts && !reading.is_answer && share < kDeafShare;
}

std::optional<JournalEntry> SweepLaw::CheckCorridor() {
  const double level_g = progress_.status.control_g;
  const auto is_within = [&](double lower_db, double upper_db) {
    return level_g >= FactorOfDecibels(lower_db) * target_.level_g &&
           level_g <= FactorOfDecibels(upper_db) * target_.level_g;
  };
  const Limits& limits = target_.limits;
  if (!is_within(limits.lower_critical, limits.upper_critical)) {
    return JournalEntry{
        QString::asprintf("Контрольный параметр вышел за допустимые пределы. Ускорение %.4f g, профиль %.4f g", level_g,
                          target_.level_g),
        shaker::kWarningColor, 28};
  }
  const bool is_normal = is_within(limits.lower_normal, limits.upper_normal);
  if (std::exchange(is_in_normal_corridor_, is_normal) == is_normal) return std::nullopt;
  if (is_normal) {
    Notify(Notice::kSafe, {"Контрольный параметр в безопасных пределах", kSafeColor});
  } else {
    Notify(Notice::kPermissible, {"Контрольный параметр в допустимых пределах", kPermissibleColor});
  }
  return std::nullopt;
}

std::optional<JournalEntry> SweepLaw::CheckTransfer() const {
  return setup_.transfer.Check(progress_.status.transfer_g_v, 30, 31);
}

void SweepLaw::NoteNoise(double noise_g) const {
  const double level_g = target_.level_g;
  const QString text = QString::asprintf("Начальное значение по профилю %.4f g, уровень шума %.4f g", level_g, noise_g);
  if (2 * noise_g < level_g) return Note({text, kSafeColor});
  if (noise_g / 2 < level_g) return Note({text, kFairColor});
  Note({text, shaker::kWarningColor, 40});
}

}  // namespace qelora::sweepshake
