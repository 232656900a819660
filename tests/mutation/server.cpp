// What the data server reads.

#include "formats/signal_folder.h"
#include "formats/signal_header.h"
#include "mutation/reader.h"
#include "recording/reader/record.h"
#include "server/acqserver/played_record.h"

namespace qelora::test {
namespace {

QByteArray PlayedHeader() {
  AsFile(QByteArray(4000, 'x'), "played/sig0001.ana");
  AsFile("$GPGGA,1", QString("played/") + formats::kGpsLogName);
  const QDateTime start({2024, 2, 29}, {12, 30, 15});
  return formats::FormatSignalHeader({.name = "Вход", .unit = "g", .rate_hz = 1000, .start = start, .group_name = "g"});
}

/// From the start, after a seek and over the end.
bool PlayHeader(const QByteArray& header) {
  using namespace acqserver;
  const auto info = std::make_unique<ServerInfoS>();
  PlayedRecord record(reader::FolderOf(AsFile(header, "played/sig0001.anp")), *info);
  Channel channel = record.Channels().front();
  const auto memory =
      platform::NamedMapping::Open(kRingMappingName, kRingMappingBytes, {}, platform::NamedMapping::Room::kOnRequest);
  ChannelRings rings(memory.value(), 0);
  const auto descriptor = std::make_unique<PhysChanS>();
  rings.Attach(channel.entry, *descriptor);
  for (const double start_s : {0.0, 0.5, record.DurationS()}) {
    record.Play(0, start_s, start_s + 0.1, rings);
    record.PlayGpsText(start_s, start_s + 0.1);
    rings.Commit();
  }
  return rings.Count() > 0;
}

bool ReadCalibrationFile(const QByteArray& bytes) {
  const auto info = std::make_unique<acqserver::ServerInfoS>();
  for (const char* name : {"ADC.dat", "prus.dat"}) AsFile(bytes, name);
  acqserver::ReadCalibration(ScratchPath(""), *info);
  return info->preamplifier_factor[1] != 1;
}

constexpr Reader kServerReaders[] = {
    {"PlayedHeader", PlayedHeader, PlayHeader, 100},
    {"Calibration", [] { return QByteArray("1 1.01 0.5\r\n2 1.02 -0.5\r\n"); }, ReadCalibrationFile, 100}};
INSTANTIATE_TEST_SUITE_P(Server, Mutants, testing::ValuesIn(kServerReaders), testing::PrintToStringParamName());

}  // namespace
}  // namespace qelora::test
