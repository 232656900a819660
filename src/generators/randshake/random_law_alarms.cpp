#include <algorithm>
#include <cmath>
#include <utility>

#include "generators/randshake/random_law.h"

namespace qelora::randshake {
namespace {

using shaker::kRefusalColor;

/// In the approach a sensor has come off when it gives less than so many g/V after that time, or only noise under that
/// drive, or nothing that follows it where so many g/V would show. One that gives so many times what it did at rest is
/// no such: the clocks of two computers may be too far apart to tell.
constexpr double kLooseSensorTransfer = 0.5;
constexpr std::chrono::seconds kLongestBlindApproach{10};
constexpr double kAudibleDriveMv = 40;
constexpr double kClearlyOverRest = 2;
/// Or when it gives no more than for the first, weak drive, although this one is near to what the level took before,
/// and less than such a share of what is due to it.
constexpr double kNearUsual = 0.5;
constexpr double kLeastRise = 3;
constexpr double kLeastAnswerRise = 1.4;
constexpr double kLeastOfDue = 0.7;
/// At level it has also come off when it gives less than twice its own noise, and should give more than eight times it.
constexpr double kDeadOverOwnNoise = 2;
constexpr double kAudibleOverOwnNoise = 8;
/// Or, line by line, less than such a share of the power that this drive used to give.
constexpr double kDeafShare = 1.0 / 16;
/// No line is expected to give more than so many times what is due, as one would from which a resonance has moved away.
/// So a sensor that gives what is due is never suspect.
constexpr double kMostExpected = 1 / kDeafShare;
/// Only a line that gives so many times its power at rest tells what the drive gives.
constexpr float kAnswerOverRest = 4;
/// The noise of fine lines scatters so much that some seem to answer. Less than such a share of them tells nothing.
constexpr double kLeastAnswering = 0.25;
/// The peaks of the drive over its RMS.
constexpr double kCrestFactor = 4.5;
/// Noise that is clipped at less than twice its RMS no longer has the profile's spectrum.
constexpr double kDistortedShare = 0.05;
constexpr int kMostDistortedSeconds = 5;
/// A drive that touches the voltage in most seconds must not fill the log.
constexpr std::chrono::minutes kFullDriveNotePeriod{1};

/// Of the first control channel whose row is suspect.
template <typename Predicate>
std::optional<shaker::JournalEntry> FindLooseSensor(const std::vector<shaker::CHANNELINFO>& rows,
                                                    Predicate is_suspect) {
  for (std::size_t index = 0; index < rows.size(); ++index) {
    if (rows[index].role == shaker::Role::kControl && is_suspect(index)) {
      return shaker::JournalEntry{"Проверьте крепление датчика " + rows[index].name, kRefusalColor, 32};
    }
  }
  return std::nullopt;
}

}  // namespace

std::optional<shaker::JournalEntry> RandomLaw::CheckSensorsInApproach(const Measurement& measured) const {
  if (!IsAfterJump(measured)) return std::nullopt;
  const bool is_blind =
      measured.transfer_g_v < kLooseSensorTransfer && clock().Now() - first_drive_ > kLongestBlindApproach;
  const bool is_audible = measured.drive_rms_mv > kAudibleDriveMv;
  return FindLooseSensor(setup_.rows, [&](std::size_t row) {
    const double heard_g = measured.rows[row].band_rms;
    return is_blind || (is_audible &&
                        (heard_g < rest_->noise_reference || (heard_g < kClearlyOverRest * rest_->rows[row].band_rms &&
                                                              meter_.LacksAnswer(row, kLooseSensorTransfer))));
  });
}

bool RandomLaw::KnowsAnswers() const {
  return !line_gains_.empty() &&
         !FindLooseSensor(setup_.rows, [this](std::size_t row) { return line_gains_[row].empty(); });
}

std::optional<shaker::JournalEntry> RandomLaw::CheckRise(const Measurement& measured, const RandomDrive::Heard& heard) {
  const double drive_mv = heard.NoiseMv();
  if (!first_answer_) {
    first_answer_ = {drive_mv, {}};
    for (const Reading& reading : measured.rows) first_answer_->rows_g.push_back(reading.band_rms);
  }
  if (usual_mv_ == 0 || drive_mv < std::max(kNearUsual * usual_mv_, kLeastRise * first_answer_->drive_mv)) {
    return std::nullopt;
  }
  const double due_g = drive_mv / usual_mv_ * std::sqrt(heard.level) * target_.preview.rms_g;
  return FindLooseSensor(setup_.rows, [&](std::size_t row) {
    return measured.rows[row].band_rms < std::min(kLeastAnswerRise * first_answer_->rows_g[row], kLeastOfDue * due_g);
  });
}

std::optional<shaker::JournalEntry> RandomLaw::CheckSensorsAtLevel(const Measurement& measured, double level) const {
  const double required_g = std::sqrt(level) * target_.preview.rms_g;
  return FindLooseSensor(setup_.rows, [&](std::size_t row) {
    const double heard_g = measured.rows[row].newest_rms;
    const double own_noise_g = rest_->rows[row].rms;
    return heard_g < rest_->noise_reference ||
           (heard_g < kDeadOverOwnNoise * own_noise_g && required_g > kAudibleOverOwnNoise * own_noise_g);
  });
}

std::optional<shaker::JournalEntry> RandomLaw::CheckAnswers(const Measurement& measured, double level) {
  const std::vector<float>& drive = measured.drive->density;
  line_gains_.resize(measured.rows.size());
  for (std::size_t row = 0; row < line_gains_.size(); ++row) {
    if (line_gains_[row].empty()) line_gains_[row] = LineGains(measured.rows[row], rest_->rows[row], drive);
  }
  return FindLooseSensor(setup_.rows, [&](std::size_t row) {
    if (line_gains_[row].empty()) return false;
    double expected = 0;
    double heard = 0;
    for (int line = target_.first_line; line <= target_.last_line; ++line) {
      const double most = kMostExpected * level * target_.curves.density[line];
      const double answer = std::min<double>(line_gains_[row][line] * drive[line], most);
      expected += answer;
      // Hum on one line makes up for no other.
      heard += std::min<double>(measured.rows[row].density[line], answer);
    }
    return heard < kDeafShare * expected;
  });
}

std::vector<float> RandomLaw::LineGains(const Reading& reading, const Reading& rest,
                                        std::span<const float> drive) const {
  std::vector<float> gains(reading.density.size());
  for (std::size_t line = 0; line < gains.size(); ++line) {
    const bool answers = drive[line] > 0 && reading.density[line] > kAnswerOverRest * rest.density[line];
    if (answers) gains[line] = reading.density[line] / drive[line];
  }
  const auto answering = std::ranges::count_if(target_.Band(gains), [](float gain) { return gain > 0; });
  return answering < kLeastAnswering * target_.BandLines() ? std::vector<float>() : gains;
}

std::optional<shaker::JournalEntry> RandomLaw::CheckTransfer(const Measurement& measured) const {
  return setup_.live.transfer.Check(measured.transfer_g_v, 33, 34);
}

std::optional<shaker::JournalEntry> RandomLaw::CountOverload(const Measurement& measured) {
  const bool is_overload = setup_.peak_limit_g > 0 && (measured.has_cut_peaks || measured.peak_g > setup_.peak_limit_g);
  if (!is_overload || peaks_left_ == 0 || --peaks_left_ > 0) return std::nullopt;
  return shaker::JournalEntry{"Превышено максимальное число пиковых значений", kRefusalColor, 36};
}

void RandomLaw::WarnOfPower(const Measurement& measured) {
  // The newest samples are younger than the spectra, and the drive is rising.
  const double drive_mv = target_.RmsOf(measured.drive->density);
  const double full_drive_mv = drive_mv / measured.control.band_rms * target_.preview.rms_g;
  if (has_warned_of_power_ || kCrestFactor * full_drive_mv <= setup_.shaker.VoltageMv()) return;
  has_warned_of_power_ = true;
  Note({"Возможна нехватка мощности генератора для выведения испытаний на 100% уровень", kRefusalColor});
  Note({"Необходимо увеличить усиление или изменить параметры испытаний", shaker::kWarningColor, 30});
}

void RandomLaw::WatchVoltage() {
  const double share = drive_.ClippedShare();
  const platform::Clock::SteadyTime now = clock().Now();
  if (share > 0 && (!full_drive_noted_ || now - *full_drive_noted_ >= kFullDriveNotePeriod)) {
    full_drive_noted_ = now;
    Note({"Достигнуто максимальное напряжение генератора"});
  }
  distorted_seconds_ = share > kDistortedShare ? distorted_seconds_ + 1 : 0;
  // Who goes on all the same is not asked again.
  if (distorted_seconds_ >= kMostDistortedSeconds && !std::exchange(has_asked_for_voltage_, true)) {
    Alarm({"Необходимо увеличить максимальное напряжение или увеличить коэффициент усиления", kRefusalColor, 29});
  }
}

}  // namespace qelora::randshake
