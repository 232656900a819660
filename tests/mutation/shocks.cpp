#include "dsp/statistics.h"
#include "generators/Shock/project_file.h"
#include "generators/Shock/pulse.h"
#include "generators/common/control/templates.h"
#include "generators/shockburst/burst.h"
#include "generators/shockburst/project_file.h"
#include "mutation/reader.h"

namespace qelora::test {
namespace {

bool BuildShockOfProject(const QByteArray& bytes) {
  auto read = shock::ReadProject(AsFile(bytes));
  auto* project = std::get_if<shock::Project>(&read);
  if (!project) return false;
  shock::LimitProfile(project->profile);
  const std::vector<float> pulse = shock::BuildShockPulse(project->profile, 25'000);
  EXPECT_TRUE(pulse.size() <= 30'000 && dsp::AllFinite(pulse) &&
              dsp::MinMax(pulse).Peak() <= shaker::kAmplitudeRange.max);
  return true;
}

bool BuildBurstOfProject(const QByteArray& bytes) {
  using namespace shockburst;
  auto read = ReadProject(AsFile(bytes));
  auto* project = std::get_if<Project>(&read);
  if (!project) return false;
  BURSTPROFILE& profile = project->profile;
  DeriveDispersion(profile, "g");
  LimitProfile(profile);
  const std::vector<float> envelope = BuildTrapezoidPeriod(profile, 25'000, profile.amplitude);
  EXPECT_TRUE(envelope.size() <= 100'000 && dsp::AllFinite(envelope) &&
              dsp::MinMax(envelope).Peak() <= shaker::kAmplitudeRange.max);
  EXPECT_TRUE(dsp::AllFinite(LineWeights(profile, 25'000)));
  EXPECT_GT(SrsTarget(UsablePoints(profile), 300), 0);
  return true;
}

constexpr Reader kShockReaders[] = {
    {"ShockProject", [] { return ReadFile(shaker::TemplatePath("example_SHK_1.shk")); }, BuildShockOfProject},
    {"BurstProjectBySpectrum", [] { return ReadFile(shaker::TemplatePath("Example_QBZ_3.qbz")); }, BuildBurstOfProject},
    {"BurstProjectByDensity", [] { return ReadFile(shaker::TemplatePath("Example_QBZ_4.qbz")); }, BuildBurstOfProject},
};
INSTANTIATE_TEST_SUITE_P(Shocks, Mutants, testing::ValuesIn(kShockReaders), testing::PrintToStringParamName());

}  // namespace
}  // namespace qelora::test
