#include "ramps.h"

#include <QDir>
#include <QRegularExpression>
#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <span>
#include <vector>

#include "formats/signal_header.h"
#include "platform/bytes.h"
#include "platform/event_log.h"
#include "server/pathctl/pathctl.h"
#include "stand.h"
#include "support/home.h"

namespace qelora::drill {
namespace {

using Journal = std::vector<platform::EventRecord>;

constexpr int kRampCounts = 32768;
constexpr double kMillivoltsPerCount = 10'000.0 / kRampCounts;
/// Three samples, each rounded to a count.
constexpr double kToneToleranceMv = 3 * kMillivoltsPerCount;
/// A header names the second of its first sample, or the next one.
constexpr int kStartToleranceS = 2;
/// Two pauses may have a single sample between them.
constexpr std::size_t kMostZerosOfAPause = 2;

struct Gaps {
  int pauses = 0;
  int losses = 0;
  QString other;  ///< The first break that is neither.
};

bool IsRamp(const QString& header_path) {
  static const QRegularExpression kEvenInput(R"(^Sig_\d_\d?[02468]\r)");
  return kEvenInput.match(QString::fromLatin1(test::ReadFile(header_path))).hasMatch();
}

bool IsFirstTone(const QString& header_path) {
  static const QRegularExpression kFirstInput(R"(^Sig_\d_1\r)");
  return kFirstInput.match(QString::fromLatin1(test::ReadFile(header_path))).hasMatch();
}

QFileInfo SampleFile(const QFileInfo& header) {
  return QFileInfo(header.path() + '/' + header.baseName() + ".ana");
}

std::vector<float> SamplesOf(const QFileInfo& header) {
  return platform::VectorFromBytes<float>(test::ReadFile(SampleFile(header).filePath()));
}

/// After a pause the ramp begins again at 0. After a loss, which is NaN or a run of zeros, it may go on anywhere.
Gaps FindGaps(std::span<const float> millivolts) {
  const auto count = [&](std::size_t index) { return std::lround(millivolts[index] / kMillivoltsPerCount); };
  Gaps gaps;
  // A module may begin a moment later than the record.
  const auto begin = std::ranges::find_if_not(millivolts, [](float mv) { return std::isnan(mv); });
  for (std::size_t index = begin - millivolts.begin() + 1; index < millivolts.size(); ++index) {
    const std::size_t last = index - 1;
    while (index < millivolts.size() && std::isnan(millivolts[index])) ++index;
    if (index == millivolts.size()) break;
    if (count(index) == (count(last) + 1) % kRampCounts) continue;
    if (count(index) != 0) {
      if (index > last + 1) {
        ++gaps.losses;
        continue;
      }
      gaps.other = QString("count %1 follows %2 at sample %3").arg(count(index)).arg(count(last)).arg(index);
      break;
    }
    const std::size_t first_zero = index;
    while (index + 1 < millivolts.size() && count(index + 1) == 0) ++index;
    if (index - first_zero < kMostZerosOfAPause) {
      ++gaps.pauses;
    } else {
      ++gaps.losses;
      ++index;
    }
  }
  return gaps;
}

/// Whole laps of the module's buffer are whole periods of a ramp, so only a tone shows their loss. Every gap that the
/// ramps do show begins and ends at a zero.
void JudgeTone(const QFileInfo& header, RampFindings& findings) {
  const double twice_cosine = 2 * std::cos(2 * std::numbers::pi * kFirstToneHz / kRateHz);
  const std::vector<float> tone = SamplesOf(header);
  findings.tone_samples += std::ssize(tone);
  for (std::size_t index = 2; index < tone.size(); ++index) {
    if (tone[index] == 0 || tone[index - 1] == 0 || tone[index - 2] == 0) continue;
    const double leap = std::abs(tone[index] - twice_cosine * tone[index - 1] + tone[index - 2]);
    if (leap < kToneToleranceMv || std::isnan(leap)) continue;
    findings.faults << QString("%1: the tone leaps at sample %2").arg(SampleFile(header).filePath()).arg(index);
    return;
  }
}

QString ModuleOf(const QString& header_path) {
  static const QRegularExpression kSerial(R"(\tSerial (\d+)\t)");
  return kSerial.match(QString::fromLatin1(test::ReadFile(header_path))).captured(1);
}

void JudgeRamp(const QFileInfo& header, const Journal& journal, RampFindings& findings) {
  const QFileInfo file = SampleFile(header);
  const std::vector<float> samples = SamplesOf(header);
  const Gaps gaps = FindGaps(samples);
  findings.samples += std::ssize(samples);
  findings.pauses += gaps.pauses;
  findings.losses += gaps.losses;

  const QDateTime begin = formats::SignalHeader::Read(header.filePath()).value().Start().value();
  const auto is_of_this_time = [&](const platform::EventRecord& entry) {
    return entry.time >= begin.addSecs(-kStartToleranceS) && entry.time <= file.lastModified().addSecs(1);
  };
  const auto tells_of_pause = [&](const platform::EventRecord& entry) {
    return entry.text.contains("acqserver: сбор данных прерван") && is_of_this_time(entry);
  };
  const QString lost_by_module = QString("qxhost: потеряны данные модуля №%1,").arg(ModuleOf(header.filePath()));
  const auto tells_of_loss = [&](const platform::EventRecord& entry) {
    return (entry.text.contains(header.path() + '/') && entry.text.contains("стерта")) ||
           (entry.text.contains(lost_by_module) && is_of_this_time(entry));
  };
  const auto complain = [&](const QString& text) { findings.faults << file.filePath() + ": " + text; };
  if (!gaps.other.isEmpty()) complain(gaps.other);
  if (gaps.pauses > 0 && gaps.pauses > std::ranges::count_if(journal, tells_of_pause))
    complain("a pause is not in the journal");
  if (gaps.losses > 0 && std::ranges::none_of(journal, tells_of_loss)) complain("a loss is not in the journal");
}

}  // namespace

void RecordJudge::Judge(int records_left) {
  const QDir all_records(QDir::cleanPath(pathctl::CPathctlCtrl::Pathctl(pathctl::kDirSignal) + ".."));
  const QFileInfoList folders = all_records.entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot, QDir::Name);
  if (folders.size() <= records_left) return;
  const Journal journal = platform::ReadEvents(std::numeric_limits<int>::max());
  for (const QFileInfo& folder : folders.first(folders.size() - records_left)) {
    const std::int64_t samples_before = findings_.samples;
    for (const QFileInfo& header : QDir(folder.filePath()).entryInfoList({"*.anp"})) {
      if (IsRamp(header.filePath())) JudgeRamp(header, journal, findings_);
      if (IsFirstTone(header.filePath())) JudgeTone(header, findings_);
    }
    findings_.records += findings_.samples > samples_before;
    QDir(folder.filePath()).removeRecursively();
  }
}

}  // namespace qelora::drill
