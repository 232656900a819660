#include "support/instrument/hosted_program.h"

#include <stdexcept>

#include "support/wait.h"

namespace qelora::test {

HostedProgram::HostedProgram(const QString& program) {
  connect(this, &UnitHost::ResultReceived, this, [this](const unit::UnitResult& r) { results_.push_back(r); });
  if (!Start(program)) throw std::runtime_error("the unit host cannot start " + program.toStdString());
}

std::vector<float> HostedProgram::NextResult(int kind) {
  std::optional<std::vector<float>> values;
  std::ignore = WaitFor([&] { return values || (values = Take(kind)) || !IsRunning(); });
  return values.value_or(std::vector<float>());
}

testing::AssertionResult HostedProgram::WaitForValue(double expected, double tolerance, int kind,
                                                     std::size_t position) {
  std::optional<float> last;
  const auto matches = [&] { return last && std::abs(*last - expected) <= tolerance; };
  std::ignore = WaitFor([&] {
    while (!matches()) {
      const std::optional<std::vector<float>> values = Take(kind);
      if (!values) return !IsRunning();
      if (position < values->size()) last = (*values)[position];
    }
    return true;
  });
  if (matches()) return testing::AssertionSuccess();
  return testing::AssertionFailure() << "expected " << expected << ", the last result was "
                                     << testing::PrintToString(last) << (IsRunning() ? "" : "; the program has ended");
}

std::optional<std::vector<float>> HostedProgram::Take(int kind) {
  const auto result = std::ranges::find(results_, kind, &unit::UnitResult::kind);
  if (result == results_.end()) return std::nullopt;
  std::vector<float> values = std::move(result->values);
  results_.erase(result);
  return values;
}

}  // namespace qelora::test
