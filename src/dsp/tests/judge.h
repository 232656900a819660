#pragma once

#include <gtest/gtest.h>

#include <QString>
#include <cmath>
#include <cstring>
#include <vector>

#include "platform/bytes.h"
#include "support/home.h"
#include "support/process.h"

namespace qelora::dsp {

/// What numpy and scipy make of `input`: `script` finds it in x and appends arrays to `results`. They come back in
/// one row, complex values as their two parts.
inline std::vector<double> Judge(const std::vector<float>& input, const QString& script) {
  const QByteArray bytes = platform::BytesOf(input).toByteArray();
  const QString path = test::WriteFile(test::ScratchPath("judge"), bytes);
  test::RunPython("import sys, numpy as np\nx = np.fromfile(sys.argv[1], np.float32).astype(float)\nresults = []\n" +
                      script + "\nnp.concatenate([r.view(float) for r in results]).tofile(sys.argv[1])",
                  {path});
  const QByteArray answer = test::ReadFile(path);
  std::vector<double> results(answer.size() / sizeof(double));
  std::memcpy(results.data(), answer.data(), answer.size());
  return results;
}

template <typename Actual, typename Expected>
testing::AssertionResult AllNear(const Actual& actual, const Expected& expected, double tolerance) {
  if (actual.size() != expected.size()) {
    return testing::AssertionFailure() << actual.size() << " values instead of " << expected.size();
  }
  for (std::size_t i = 0; i < actual.size(); ++i) {
    if (!(std::abs(actual[i] - expected[i]) <= tolerance)) {
      return testing::AssertionFailure() << "value " << i << " is " << actual[i] << " instead of " << expected[i];
    }
  }
  return testing::AssertionSuccess();
}

}  // namespace qelora::dsp
