#pragma once

#include <gtest/gtest.h>

#include <deque>
#include <vector>

#include "activex/unit/unit_host.h"

namespace qelora::test {

/// A program of the suite, run by a unit host that keeps its results. Commands are those of `UnitHost`.
class HostedProgram : public unit::UnitHost {
 public:
  /// Throws when the program does not start.
  explicit HostedProgram(const QString& program);

  /// Waits for the oldest result of this kind that has not been taken yet; empty when none comes.
  std::vector<float> NextResult(int kind = 0);
  /// Takes results of this kind until one has `expected` at `position`.
  testing::AssertionResult WaitForValue(double expected, double tolerance, int kind = 0, std::size_t position = 0);
  /// Forgets the results that have come so far.
  void DropResults() { results_.clear(); }

 private:
  std::optional<std::vector<float>> Take(int kind);

  std::deque<unit::UnitResult> results_;
};

}  // namespace qelora::test
