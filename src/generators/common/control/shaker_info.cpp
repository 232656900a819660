#include "generators/common/control/shaker_info.h"

#include <QFile>
#include <cmath>
#include <limits>
#include <span>

#include "generators/common/control/templates.h"
#include "platform/files.h"
#include "platform/numbers.h"
#include "server/pathctl/suite_files.h"

namespace qelora::shaker {
namespace {

/// A value that was entered as the limit itself must not fail by its rounding.
constexpr double kLimitSlack = 1 + 1e-5;

constexpr qsizetype kShakerFields = kShakerNumbers.size() + 2;

QStringList ShakerFileLines(const QString& path) {
  return platform::ReadTextLines(path, platform::TextEncoding::kUtf8).value_or(QStringList());
}

/// Stores the numbers that the words begin with. False unless all are there.
bool TakeNumbers(const QStringList& words, SHAKERINFO& shaker) {
  for (std::size_t i = 0; i < kShakerNumbers.size(); ++i) {
    const std::optional<double> number = platform::ParseNumber(words.value(i));
    if (!number || !std::isfinite(static_cast<float>(*number))) return false;
    shaker.*kShakerNumbers[i] = static_cast<float>(*number);
  }
  return true;
}

/// Stores what the file has. False unless it is whole; its texts may be empty lines.
bool TakeShakerFile(const QString& path, SHAKERINFO& shaker) {
  const QStringList lines = ShakerFileLines(path);
  const QStringList words = lines.join(' ').simplified().split(' ');
  if (!TakeNumbers(words, shaker)) return false;
  const bool has_lines = lines.size() >= kShakerFields;
  const auto take_text = [&](qsizetype field, QString& text) {
    const QString word = has_lines ? lines[field].simplified().section(' ', 0, 0) : words.value(field);
    if (!word.isEmpty()) text = word.left(kLongestShakerText);
  };
  take_text(kShakerFields - 2, shaker.orientation);
  take_text(kShakerFields - 1, shaker.name);
  return has_lines || words.size() >= kShakerFields;
}

/// The voltage is not asked about.
bool HasNegativeLimit(const SHAKERINFO& shaker) {
  return std::ranges::any_of(std::span(kShakerNumbers).first<6>(), [&](auto number) { return shaker.*number < 0; });
}

QStringList NumberTexts(const SHAKERINFO& shaker) {
  QStringList texts;
  for (const auto number : kShakerNumbers) texts << ShakerNumberText(shaker.*number);
  return texts;
}

/// For a sentence.
QStringList TrimmedNumbers(const SHAKERINFO& shaker) {
  return NumberTexts(shaker).replaceInStrings(" ", "");
}

}  // namespace

QString ShakerNumberText(float value) {
  const QString text = platform::FormatNumber(u"%7.1f", value);
  return text.toFloat() == value ? text : platform::FormatNumber(u"%7g", value);
}

std::optional<SHAKERINFO> ReadShakerFile(const QString& path) {
  SHAKERINFO s;
  const bool is_valid = TakeShakerFile(path, s) && s.SmallerDisplacementMm() > 0 && s.velocity_m_s > 0 &&
                        s.acceleration_g > 0 && s.voltage_v > 0 && s.min_frequency_hz >= 0 && s.max_frequency_hz > 0 &&
                        s.min_frequency_hz <= s.max_frequency_hz;
  return is_valid ? std::optional(s) : std::nullopt;
}

std::optional<SHAKERINFO> ReadShakerInUse() {
  const QString own = pathctl::ConfigPath(kShakerFile);
  return ReadShakerFile(IsExampleRun() && !QFile::exists(own) ? TemplatePath(kShakerFile) : own);
}

SHAKERINFO EntryLimits(const SHAKERINFO& shaker) {
  if (shaker.voltage_v > 0) return shaker;
  SHAKERINFO limits;
  for (const auto number : kShakerNumbers) limits.*number = std::numeric_limits<float>::max();
  limits.min_frequency_hz = 0;
  return limits;
}

QString MinFrequencyMessage(const SHAKERINFO& shaker) {
  return QString::asprintf("Ограничение вибросенда по минимальной частоте %f Гц", shaker.min_frequency_hz);
}

QString MaxFrequencyMessage(const SHAKERINFO& shaker) {
  return QString::asprintf("Ограничение вибростенда по максимальной частоте %f Гц", shaker.max_frequency_hz);
}

std::optional<QString> CheckFrequency(double frequency_hz, const SHAKERINFO& shaker) {
  if (static_cast<float>(frequency_hz) < shaker.min_frequency_hz) return MinFrequencyMessage(shaker);
  if (static_cast<float>(frequency_hz) > shaker.max_frequency_hz) return MaxFrequencyMessage(shaker);
  return std::nullopt;
}

QString AccelerationMessage(const SHAKERINFO& shaker) {
  return QString::asprintf("Ограничение вибростенда по виброускорению %f g", shaker.acceleration_g);
}

QString VelocityMessage(const SHAKERINFO& shaker) {
  return QString::asprintf("Ограничение вибростенда по виброскорости %f мм/с", shaker.VelocityMmS());
}

QString DisplacementMessage(double limit_mm) {
  return QString::asprintf("Ограничение вибростенда по виброперемещению %f мм", limit_mm);
}

std::optional<QString> CheckMotion(const Motion& motion, const SHAKERINFO& shaker) {
  if (motion.acceleration_g > kLimitSlack * shaker.acceleration_g) return AccelerationMessage(shaker);
  if (motion.velocity_m_s > kLimitSlack * shaker.velocity_m_s) return VelocityMessage(shaker);
  for (const double limit_mm : {shaker.displacement_up_mm, shaker.displacement_down_mm}) {
    if (motion.displacement_mm > kLimitSlack * limit_mm) return DisplacementMessage(limit_mm);
  }
  return std::nullopt;
}

QString UnmeasurableMessage(double frequency_hz) {
  return QString::asprintf("Частоту %g Гц невозможно измерить!", frequency_hz);
}

QString ShakerJournalText(const SHAKERINFO& s) {
  const QStringList n = TrimmedNumbers(s);
  return QString("Вибростенд %1 : %2-%3 мм; %4 м/с; %5 g; %6-%7 Гц; %8 В")
      .arg(s.name, n[0], n[1], n[2], n[3], n[4], n[5], n[6]);
}

QString ShakerLogLine(const SHAKERINFO& s) {
  const QStringList n = TrimmedNumbers(s);
  return QString("d1=%1\td2=-%2\tv=%3\ta=%4\tf1=%5\tf2=%6\tV=%7\t%8\t%9")
      .arg(n[0], n[1], n[2], n[3], n[4], n[5], n[6], s.orientation, s.name);
}

void SetDefaultShaker(SHAKERINFO& shaker) {
  shaker = {.orientation = "Верти", .name = "новый стенд"};
}

void ClampShaker(SHAKERINFO& s) {
  const auto clamp = [](float& value, float most) { value = std::clamp(value, 0.0f, most); };
  for (float* limit : {&s.displacement_up_mm, &s.displacement_down_mm, &s.velocity_m_s, &s.acceleration_g}) {
    clamp(*limit, 1000);
  }
  clamp(s.max_frequency_hz, 20'000);
  clamp(s.min_frequency_hz, 10'000);
  // A new shaker's highest frequency is entered after its lowest.
  if (s.max_frequency_hz > 0) clamp(s.min_frequency_hz, s.max_frequency_hz);
  clamp(s.voltage_v, 10);
  for (QString* text : {&s.orientation, &s.name}) *text = text->simplified().left(kLongestShakerText);
}

SHAKERINFO ReadCurrentShaker(const QString& path) {
  SHAKERINFO shaker;
  SetDefaultShaker(shaker);
  TakeShakerFile(path, shaker);
  if (HasNegativeLimit(shaker)) SetDefaultShaker(shaker);
  ClampShaker(shaker);
  return shaker;
}

bool WriteCurrentShaker(const QString& path, const SHAKERINFO& shaker) {
  const QStringList lines = NumberTexts(shaker) << shaker.orientation << shaker.name;
  return platform::WriteTextFile(path, lines.join('\n') + '\n', platform::TextEncoding::kUtf8);
}

std::vector<SHAKERINFO> ReadShakerCatalogue(const QString& path) {
  std::vector<SHAKERINFO> shakers;
  for (const QString& line : ShakerFileLines(path)) {
    const QStringList fields = line.contains('\t') ? line.split('\t') : line.simplified().split(' ');
    SHAKERINFO shaker{.orientation = fields.back().trimmed().left(kLongestShakerText),
                      .name = fields.front().trimmed().left(kLongestShakerText)};
    if (fields.size() != kShakerFields || !TakeNumbers(fields.mid(1), shaker) || HasNegativeLimit(shaker)) continue;
    shakers.push_back(shaker);
    if (shakers.size() == kMostShakers) break;
  }
  return shakers;
}

bool WriteShakerCatalogue(const QString& path, const std::vector<SHAKERINFO>& shakers) {
  QStringList rows;
  for (const SHAKERINFO& s : shakers) rows << (QStringList{s.name} << NumberTexts(s) << s.orientation).join('\t');
  return platform::WriteTextFile(path, rows.join('\n'), platform::TextEncoding::kUtf8);
}

}  // namespace qelora::shaker
