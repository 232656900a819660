#include <cmath>

#include "dsp/statistics.h"
#include "generators/common/control/templates.h"
#include "generators/common/window_settings.h"
#include "generators/randshake/drive.h"
#include "generators/randshake/project_file.h"
#include "generators/sweepshake/band_table.h"
#include "generators/sweepshake/frequency_curves.h"
#include "generators/sweepshake/project_file.h"
#include "generators/sweepshake/schedule.h"
#include "mutation/reader.h"

namespace qelora::test {
namespace {

bool ReadShakerLimits(const QByteArray& bytes) {
  const QString path = AsFile(bytes);
  EXPECT_LE(shaker::ReadCurrentShaker(path).voltage_v, 10);
  const std::optional<shaker::SHAKERINFO> limits = shaker::ReadShakerFile(path);
  EXPECT_TRUE(!limits || (std::isfinite(limits->voltage_v) && limits->voltage_v > 0));
  return limits.has_value();
}

QByteArray ShakerWindowSettings() {
  const QString path = ScratchPath("window.cfg");
  EXPECT_TRUE(shaker::WriteWindowSettings(path, "/профиль.kwp", true));
  return ReadFile(path);
}

bool RunSweepProject(const QByteArray& bytes) {
  using namespace sweepshake;
  const auto read = ReadProject(AsFile(bytes));
  const auto* project = std::get_if<Project>(&read);
  if (!project) return false;
  const SweepProfile profile{project->bands, project->passes.value_or(1), project->direction.value_or(Direction())};
  BandRows(profile.bands);
  const ProfileCurves preview(profile, Quantity::kDisplacement);
  if (profile.bands.size() < 2 || CheckForStart(profile, {12.5, 12.5, 1.5, 100, 5, 5000, 5}, 25'000)) return false;
  const Schedule schedule(profile);
  for (const double share : {0.0, 0.3, 0.7, 1.0}) {
    const Target target = schedule.At(share * schedule.TotalDuration());
    EXPECT_TRUE(target.frequency_hz > 4.99 && target.frequency_hz < 5001 && target.level_g > 0);
  }
  return true;
}

bool RunRandomProject(const QByteArray& bytes) {
  using namespace randshake;
  const auto read = ReadProject(AsFile(bytes));
  const auto* project = std::get_if<Project>(&read);
  if (!project) return false;
  RandomProfile profile = project->profile;
  FitToRate(profile, 25'000);
  const Target target(profile, 25'000);
  if (CheckForStart(profile, {12.5, 12.5, 1.5, 100, 5, 5000, 5}, 25'000)) return false;
  RandomDrive drive(target, profile.tones, 100'000, 5000, 1);
  drive.BeginTones();
  drive.MakeSecond(0, 1);
  drive.FollowTones([](auto...) { return 0.5; }, 1);
  drive.Equalise(target.curves.density, drive.HeardBetween(0, 1));
  EXPECT_TRUE(dsp::AllFinite(drive.MakeSecond(1, 1)));
  return true;
}

constexpr Reader kShakerReaders[] = {
    {"ShakerFile", [] { return ReadFile(shaker::TemplatePath(shaker::kShakerFile)); }, ReadShakerLimits},
    {"ShakerCatalogue", [] { return ReadFile(shaker::TemplatePath(shaker::kCatalogueFile)); },
     [](const QByteArray& bytes) { return !shaker::ReadShakerCatalogue(AsFile(bytes)).empty(); }},
    {"ShakerWindowSettings", ShakerWindowSettings,
     [](const QByteArray& bytes) { return !shaker::ReadRememberedProfile(AsFile(bytes))->isEmpty(); }},
    {"SweepProject", [] { return ReadFile(shaker::TemplatePath("example_SWP_2.kwp")); }, RunSweepProject},
    {"RandomProject", [] { return ReadFile(shaker::TemplatePath("example_RSX_3.rsx")); }, RunRandomProject},
};
INSTANTIATE_TEST_SUITE_P(Shaker, Mutants, testing::ValuesIn(kShakerReaders), testing::PrintToStringParamName());

}  // namespace
}  // namespace qelora::test
