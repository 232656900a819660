#include "sync/Synchronization/datum.h"

#include <gmock/gmock.h>

#include "support/process.h"
#include "sync/Synchronization/texts.h"
#include "sync/Synchronization/wander.h"

namespace qelora::synchronization {
namespace {

/// By PROJ, through geocentric coordinates. Each step is that of the standard's table, taken backwards.
std::vector<double> ByCct(const Position& wgs84, const QStringList& helmert_steps, const QString& ellipsoid) {
  QString pipeline = "+proj=pipeline +step +proj=cart +ellps=WGS84";
  for (const QString& step : helmert_steps)
    pipeline += " +step +inv +proj=helmert +convention=coordinate_frame " + step;
  pipeline += " +step +inv +proj=cart " + ellipsoid;
  test::Process cct("/usr/bin/cct", QStringList{"-d", "9"} + pipeline.split(' '));
  const auto& [latitude, longitude, height] = wgs84;
  // It answers only once its output buffer is full.
  cct.WriteLine(QString("%1 %2 %3 0\n").arg(longitude).arg(latitude).arg(height).repeated(200));
  const QStringList words = cct.ReadLine().split(' ', Qt::SkipEmptyParts);
  return {words.value(1).toDouble(), words.value(0).toDouble(), words.value(2).toDouble()};
}

TEST(Datum, AgreesWithProjInBothHemispheres) {
  const QString pz90 = "+x=-1.1 +y=-0.3 +z=-0.9 +rz=-0.2";
  const QString pz90_ellipsoid = "+a=6378136 +rf=298.25784";
  const struct {
    CoordSystem system;
    QStringList steps;
    QString ellipsoid;
  } systems[] = {{CoordSystem::kSk42, {pz90, "+x=25 +y=-141 +z=-80 +ry=-0.35 +rz=-0.66"}, "+ellps=krass"},
                 {CoordSystem::kSk95, {pz90, "+x=25.9 +y=-130.94 +z=-81.76"}, "+ellps=krass"},
                 {CoordSystem::kPz90, {pz90}, pz90_ellipsoid},
                 {CoordSystem::kPz9002, {"+x=-0.36 +y=0.08 +z=0.18"}, pz90_ellipsoid}};
  for (const auto& [system, steps, ellipsoid] : systems) {
    for (const Position wgs84 : {Position{55, 37, 200}, {-33.9, 151.2, 10}, {-54.8, -68.3, 900}}) {
      SCOPED_TRACE(testing::Message() << static_cast<int>(system) << " at " << wgs84.latitude_deg);
      const Position ours = FromWgs84(wgs84, system);
      const std::vector<double> judged = ByCct(wgs84, steps, ellipsoid);
      EXPECT_NEAR(ours.latitude_deg, judged[0], 1e-6);
      EXPECT_NEAR(ours.longitude_deg, judged[1], 1e-6);
      EXPECT_NEAR(ours.height_m, judged[2], 0.01);
    }
  }
  EXPECT_EQ(PositionText(FromWgs84({55, 37, 200}, CoordSystem::kSk42)), "Коорд. 55°00.00', 37°00.11'");
}

TEST(Wander, PlotsAMoveThatLastsAndNoOutlier) {
  const Position home{55, 37, 200}, north{55 + 0.01 / 60, 37, 200};
  Wander wander;
  for (const Position& fix : {home, north, home, home, north, north}) wander.Add(fix, CoordSystem::kWgs84);
  EXPECT_THAT(std::vector(wander.x().begin(), wander.x().end()),
              testing::ElementsAre(0, 0, 0, 0, 0, testing::FloatNear(12.14f, 0.02f)));
  EXPECT_NEAR(wander.y().back(), 9.15, 0.02);
}

TEST(Wander, KeepsADayOfPointsAndTheScatterOfAll) {
  constexpr double kTwoMetresDeg = 2 / 111'320.0;
  Wander wander;
  for (int fix = 0; fix < 86'500; ++fix) {
    wander.Add({55 + (fix / 4 % 2 ? kTwoMetresDeg : -kTwoMetresDeg), 37, 200}, CoordSystem::kWgs84);
    if (fix == 99) {
      EXPECT_NEAR(wander.latitude().Deviation(), kTwoMetresDeg, 0.01 * kTwoMetresDeg);
    }
  }
  EXPECT_EQ(wander.x().size(), 86'400u);
  EXPECT_NEAR(wander.latitude().Deviation(), kTwoMetresDeg, 1e-4 * kTwoMetresDeg);
  EXPECT_NEAR(wander.latitude().Mean(), 55, 1e-8);
}

}  // namespace
}  // namespace qelora::synchronization
