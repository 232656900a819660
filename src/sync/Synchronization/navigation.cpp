#include "sync/Synchronization/navigation.h"

#include <algorithm>
#include <cmath>
#include <ctime>
#include <optional>
#include <span>
#include <utility>

#include "sync/Synchronization/nmea_text.h"

namespace qelora::synchronization {
namespace {

constexpr int kSatellitesPerSentence = 4;

std::tm CalendarOf(const UtcTime& utc) {
  std::tm calendar{};
  calendar.tm_year = utc.year;
  calendar.tm_mon = utc.month;
  calendar.tm_mday = utc.day;
  calendar.tm_hour = utc.hour;
  calendar.tm_min = utc.minute;
  calendar.tm_sec = utc.second;
  return calendar;
}

int SecondOfDay(const UtcTime& utc) {
  return (utc.hour * 60 + utc.minute) * 60 + utc.second;
}

void AdvanceDate(UtcTime& utc) {
  std::tm calendar = CalendarOf({.year = utc.year, .month = utc.month, .day = utc.day + 1});
  ::timegm(&calendar);
  utc.year = calendar.tm_year;
  utc.month = calendar.tm_mon;
  utc.day = calendar.tm_mday;
}

/// `utc` with the time of a field "hhmmss", which may have one to three decimals.
std::optional<UtcTime> WithTimeOfDay(UtcTime utc, std::string_view text) {
  const Fields fields("%2d%2d%2d.%d", text);
  const bool has_decimals = text.size() >= 8 && text.size() <= 10 && fields.Count() == 4;
  if (text.size() != 6 && !has_decimals) return std::nullopt;
  utc.hour = fields.Integer(0);
  utc.minute = fields.Integer(1);
  utc.second = fields.Integer(2);
  utc.hundredths = fields.Integer(3);
  return utc;
}

/// From a field "dddmm.mmmm" and the hemisphere's letter after it.
double AngleAt(const Fields& fields, int index, char positive) {
  const double value = fields.Number(index);
  const double degrees = std::trunc(value / 100);
  return (degrees + (value - 100 * degrees) / 60) * (fields.Letter(index + 1) == positive ? 1 : -1);
}

void TakePosition(const Fields& fields, int first, Position& position) {
  position.latitude_deg = AngleAt(fields, first, 'N');
  position.longitude_deg = AngleAt(fields, first + 2, 'E');
}

std::span<Satellite> InView(NavigationState& state) {
  return std::span(state.satellites).first(state.sat_in_view);
}

bool MergeGga(const Fields& fields, NavigationState& state) {
  enum { kTime = 1, kPosition, kQuality = 6, kHdop = 8, kAltitude, kCount = 15 };
  constexpr int kHalfDayS = 12 * 3600;
  std::optional<UtcTime> utc = WithTimeOfDay(state.utc, fields.Text(kTime));
  if (fields.Count() != kCount || !utc) return false;
  // The sentence has no date, and the first one after midnight comes before the next that has.
  if ((state.present & kRmc) && SecondOfDay(state.utc) - SecondOfDay(*utc) > kHalfDayS) AdvanceDate(*utc);
  state.utc = *utc;
  state.quality = fields.Integer(kQuality);
  state.hdop = fields.Number(kHdop);
  TakePosition(fields, kPosition, state.position);
  state.position.height_m = fields.Number(kAltitude);
  return true;
}

bool MergeGsa(const Fields& fields, NavigationState& state) {
  enum { kFixType = 2, kFirstPrn, kPdop = 15, kHdop, kVdop, kCount };
  if (fields.Count() != kCount) return false;
  state.fix_type = fields.Integer(kFixType);
  state.pdop = fields.Number(kPdop);
  state.hdop = fields.Number(kHdop);
  state.vdop = fields.Number(kVdop);
  for (int index = kFirstPrn; index < kPdop; ++index) {
    const int prn = fields.Integer(index);
    for (Satellite& satellite : InView(state)) satellite.in_use |= prn != 0 && satellite.prn == prn;
  }
  if (++state.gsa_come < state.gsa_awaited) return true;
  state.sat_in_use = static_cast<int>(std::ranges::count_if(InView(state), &Satellite::in_use));
  return true;
}

int SentencesFor(int satellites) {
  return (satellites + kSatellitesPerSentence - 1) / kSatellitesPerSentence;
}

/// How many satellites the sentence with this index, from 1, carries; negative beyond the last one.
int SatellitesIn(int index, int in_view) {
  return std::min(in_view - kSatellitesPerSentence * (index - 1), kSatellitesPerSentence);
}

bool MergeGsv(const Fields& fields, NavigationState& state) {
  enum { kTalker, kSentences, kIndex, kInView, kFirstSatellite };
  enum { kPrn, kElevation, kAzimuth, kSnr, kFieldsPerSatellite };
  const int sentences = fields.Integer(kSentences);
  const int in_view = std::max(fields.Integer(kInView), 0);
  int index = fields.Integer(kIndex);
  const bool is_whole = fields.Count() >= kFirstSatellite + kFieldsPerSatellite * SatellitesIn(index, in_view);
  if (!is_whole || in_view > kListedSatellites || sentences > SentencesFor(kListedSatellites) || index > sentences) {
    return false;
  }
  index = std::max(index, 1);

  int first = 0;
  if (fields.Letter(kTalker) == 'P') state.gps_in_view = in_view;
  if (fields.Letter(kTalker) == 'L') {
    first = state.gps_in_view;
    state.glonass_in_view = in_view;
    // Some receivers number these sentences on from those of GPS.
    const int before = SentencesFor(state.gps_in_view);
    if (sentences > SentencesFor(in_view) && index > before) index -= before;
  }
  first += kSatellitesPerSentence * (index - 1);

  const int listed = std::min(state.gps_in_view + state.glonass_in_view, kListedSatellites);
  for (int gone = listed; gone < state.sat_in_view; ++gone) state.satellites[gone] = {};
  state.sat_in_view = listed;
  for (int place = 0; place < std::min(SatellitesIn(index, in_view), kListedSatellites - first); ++place) {
    const auto field = [&](int at) { return fields.Integer(kFirstSatellite + kFieldsPerSatellite * place + at); };
    state.satellites[first + place] = {field(kPrn), field(kAzimuth), field(kElevation), field(kSnr)};
  }
  for (Satellite& satellite : InView(state)) satellite.in_use = false;
  if (state.gsa_come > 0) state.gsa_awaited = std::exchange(state.gsa_come, 0);
  return true;
}

bool MergeRmc(const Fields& fields, NavigationState& state) {
  enum { kTime = 1, kStatus, kPosition, kKnots = 7, kCourse, kDay, kMonth, kYear, kLeastCount = 14 };
  constexpr int kFirstYear = 90;
  constexpr double kKmhPerKnot = 1.852;
  const int year = fields.Integer(kYear);
  const UtcTime date{year < kFirstYear ? year + 100 : year, fields.Integer(kMonth) - 1, fields.Integer(kDay)};
  const std::optional<UtcTime> utc = WithTimeOfDay(date, fields.Text(kTime));
  if (fields.Count() < kLeastCount || !utc) return false;
  if (fields.Letter(kStatus) == 'A') {
    if (state.quality == 0) state.quality = 2;
    if (state.fix_type == 1) state.fix_type = 2;
  } else if (fields.Letter(kStatus) == 'V') {
    state.quality = 0;
    state.fix_type = 1;
  }
  state.utc = *utc;
  TakePosition(fields, kPosition, state.position);
  state.speed_kmh = fields.Number(kKnots) * kKmhPerKnot;
  state.course_deg = fields.Number(kCourse);
  return true;
}

bool MergeVtg(const Fields& fields, NavigationState& state) {
  enum { kTrueCourse = 1, kMagneticCourse = 3, kKnots = 5, kKmh = 7 };
  const auto unit_after = [&](int index) { return fields.Letter(index + 1); };
  if (unit_after(kTrueCourse) != 'T' || unit_after(kMagneticCourse) != 'M' || unit_after(kKnots) != 'N' ||
      unit_after(kKmh) != 'K') {
    return false;
  }
  state.course_deg = fields.Number(kTrueCourse);
  state.declination_deg = fields.Number(kMagneticCourse);
  state.speed_kmh = fields.Number(kKmh);
  return true;
}

constexpr struct {
  SentenceKind kind;
  std::string_view pattern;
  bool (*merge)(const Fields&, NavigationState&);
} kSentenceForms[] = {
    {kGga, "$G%CGGA,%s,%f,%C,%f,%C,%d,%d,%f,%f,%C,%f,%C,%f,%d*", MergeGga},
    {kGsa, "$G%CGSA,%C,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%f,%f,%f*", MergeGsa},
    {kGsv, "$G%CGSV,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d*", MergeGsv},
    {kRmc, "$G%CRMC,%s,%C,%f,%C,%f,%C,%f,%f,%2d%2d%2d,%f,%C,%C*", MergeRmc},
    {kVtg, "$G%CVTG,%f,%C,%f,%C,%f,%C,%f,%C*", MergeVtg},
};

}  // namespace

std::int64_t NavigationState::Time() const {
  std::tm calendar = CalendarOf(utc);
  return std::max<std::int64_t>(::timegm(&calendar), 0);
}

SentenceKind MergeSentence(std::string_view sentence, NavigationState& state) {
  if (!sentence.starts_with("$GP") && !sentence.starts_with("$GL") && !sentence.starts_with("$GN")) {
    return kOtherSentence;
  }
  for (const auto& [kind, pattern, merge] : kSentenceForms) {
    if (sentence.substr(3, 3) != pattern.substr(4, 3) || !merge(Fields(pattern, sentence), state)) continue;
    state.present |= kind;
    return kind;
  }
  return kOtherSentence;
}

}  // namespace qelora::synchronization
