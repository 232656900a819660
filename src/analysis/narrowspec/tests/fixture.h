#pragma once

#include <gmock/gmock.h>

#include <numbers>

#include "platform/files.h"
#include "platform/numbers.h"
#include "support/home.h"
#include "support/rig.h"

namespace qelora::narrowspec {

/// The channels of `OnTheRig`, in mV with a reference of 0.001. Each tone has an RMS of 1, that is 60 dB.
/// The server's filter before the second range ripples by 0.065 dB; at 300 Hz it takes only 0.002 dB.
enum Input { kTone1000Hz, kTone10000Hz, kTone300Hz, kNoiseWithEcho };

class OnTheRig : public testing::Test {
  static constexpr double kPeakVolts = std::numbers::sqrt2 / 1000;
  test::Rig rig_{test::RigModule{
      .bits = 32,
      .inputs = {test::Sine(1000, kPeakVolts), test::Sine(10'000, kPeakVolts), test::Sine(300, kPeakVolts),
                 test::Sum({test::Noise(0.1, 7), test::Noise(0.05, 7, 0.004)})},
      .more_keys = R"("range": 1)"}};
};

/// A saved table: the lines before its first row, and the rows.
struct SavedTable {
  explicit SavedTable(const QString& path) {
    for (const QString& line : platform::ReadTextLines(path).value_or(QStringList())) {
      std::vector<double> numbers = platform::LeadingNumbers(line);
      numbers.size() < 2 ? head.push_back(line) : rows.push_back(std::move(numbers));
    }
  }

  QStringList head;
  std::vector<std::vector<double>> rows;
};

/// Matches numbers to within half of a level's second decimal.
inline auto Reads(const std::vector<double>& expected) {
  return testing::Pointwise(testing::DoubleNear(0.005), expected);
}

}  // namespace qelora::narrowspec
