#include <cmath>

#include "analysis/bands/band_bank.h"
#include "analysis/bands/kernels/filter_file.h"
#include "analysis/common/frequency_curve.h"
#include "automation/Regulator/profile.h"
#include "formats/devices_config.h"
#include "formats/folder_list.h"
#include "formats/signal_header.h"
#include "journal/faultbook/journal_page.h"
#include "journal/faultbook/report.h"
#include "measurements/straingauge/calibration.h"
#include "mutation/reader.h"
#include "platform/bytes.h"
#include "recording/common/notes.h"
#include "recording/common/wave_file.h"
#include "recording/reader/levels.h"
#include "recording/reader/notes_box.h"
#include "recording/sigsweep/options_dialog.h"
#include "recording/writer/settings.h"
#include "server/logviewctl/journal_export.h"
#include "server/pathctl/suite_files.h"
#include "simulator/json_node.h"
#include "simulator/rig_file.h"
#include "support/rig.h"

namespace qelora::test {
namespace {

const QDateTime kTime({2024, 2, 29}, {12, 30, 15});
constexpr double kFrequenciesHz[] = {0, 1, 15, 100, 999, 1e5};

QByteArray SignalHeader() {
  AsFile(QByteArray(400, 'x'), "sig0001.ana");
  return formats::FormatSignalHeader({.name = "Вход", .unit = "м/с2", .rate_hz = 25, .start = kTime, .group_name = "g"})
      .replace("f2", "i2");
}

bool PlayRecord(const QByteArray& header) {
  const QString folder = reader::FolderOf(AsFile(header, "sig0001.anp"));
  reader::RecordStartTime(folder);
  const reader::Record record = reader::ListRecord(folder);
  for (const reader::RecordedChannel& channel : record) reader::MeasureLevels(channel);
  const double duration_s = reader::DurationS(record);
  EXPECT_TRUE(std::isfinite(duration_s) && duration_s >= 0);
  return duration_s > 0;
}

QByteArray FilterFile() {
  return analysis::EncodeFilterFile(std::vector(10, analysis::BuildBandKernel(5000, 4)));
}

bool MeasureBands(const QByteArray& filters) {
  AsFile(filters, analysis::kOctaveFile);
  const auto bank =
      analysis::BandBank::Build(analysis::BandFraction::kOctave, 2500, analysis::BandUse::kSpectrum, ScratchPath(""));
  if (!bank) return false;
  analysis::CrossBands powers(bank->Count());
  bank->Measure(bank->NewBlocks(), powers.first);
  bank->Measure(bank->NewBlocks(), bank->NewBlocks(), powers);
  return true;
}

QByteArray Pairs() {
  return "10 1.5\r\n100 -3\r\n1000 20.25\r\n";
}

bool SampleNorm(const QByteArray& bytes) {
  const auto norm = analysis::ReadNormFile(AsFile(bytes));
  if (norm) analysis::SampleCurve(*norm, kFrequenciesHz, analysis::FrequencyAxis::kLogarithmic);
  return norm.has_value();
}

QByteArray CorrectionFile() {
  return "Файл поправки\r\nГц\tдБ\r\n" + Pairs();
}

bool SampleCorrection(const QByteArray& bytes) {
  const analysis::Correction correction = analysis::ReadCorrectionFile(AsFile(bytes));
  correction.PowerFactors(kFrequenciesHz, analysis::Correction::Straight::kFactor);
  correction.PowerFactors(kFrequenciesHz, analysis::Correction::Straight::kDecibels);
  return !correction.points.empty();
}

bool Calibrate(const QByteArray& bytes) {
  const auto points = straingauge::ReadCalibrationFile(AsFile(bytes));
  straingauge::CalibrationTable(points).ValueAt(50);
  return !points.empty();
}

bool FollowProfile(const QByteArray& bytes) {
  const auto points = formats::ReadNumberPairs(AsFile(bytes));
  EXPECT_TRUE(std::isfinite(regulator::Profile(points).ValueAt(50).value_or(0)));
  return !points.empty();
}

bool MergeDevice(const QString& path) {
  formats::DeviceConfig device;
  device.type = 15;
  device.serial = 4242;
  device.settings.KodAmplify = {1, 2, 3};
  device.channels = {{.id = 0, .name = "Вход 1", .units = "В"}, {.id = 1, .name = "Вход 2", .units = "g"}};
  return formats::MergeIntoDevicesConfig(path, {&device, 1});
}

QByteArray DevicesConfig() {
  const QString path = ScratchPath("sample");
  EXPECT_TRUE(MergeDevice(path));
  return ReadFile(path);
}

bool ReadAndMergeDevices(const QByteArray& bytes) {
  const QString path = AsFile(bytes);
  if (formats::ReadDevicesConfig(path).empty()) return false;
  EXPECT_TRUE(MergeDevice(path));
  return true;
}

QByteArray JournalExport() {
  return logviewctl::ExportJournal(std::vector(2, platform::EventRecord{.text = "writer: <запись>", .time = kTime}));
}

bool ReadJournal(const QByteArray& bytes) {
  return faultbook::ReadJournalPage(AsFile(bytes), 0, 100).has_value();
}

QByteArray VoiceNote() {
  return recording::WaveHeader({.rate_hz = 8000}, 16) + QByteArray(16, 'x');
}

bool ReadVoiceNote(const QByteArray& bytes) {
  return recording::ParseWave(bytes).has_value();
}

QByteArray TextNote() {
  const QString path = ScratchPath("notes/inf1.txt");
  EXPECT_TRUE(recording::WriteTextNote(path, "[29.02.2024 12:30:15] запись\n"));
  return ReadFile(path);
}

bool ShowTextNote(const QByteArray& bytes) {
  reader::NotesBox notes;
  notes.ShowFolder(reader::FolderOf(AsFile(bytes, "notes/inf1.txt")));
  return notes.findChild<QPlainTextEdit*>("note")->toPlainText().contains("запись");
}

const writer::Settings kWriterSettings{.duration = "7", .ignored_channels = {{"Вход 1"}, {"Вход 2", 7}}};

QByteArray WriterFile() {
  const QString path = ScratchPath("sample");
  EXPECT_TRUE(writer::SaveSettings(path, kWriterSettings));
  return ReadFile(path);
}

bool ReadWriterFile(const QByteArray& bytes) {
  const writer::Settings settings = writer::LoadSettings(AsFile(bytes));
  writer::ToPanelBlock(settings);
  return settings != writer::Settings();
}

QByteArray WriterBlock() {
  return writer::ToPanelBlock(kWriterSettings);
}

bool ReadWriterBlock(const QByteArray& bytes) {
  return writer::FromPanelBlock(bytes, {}).has_value();
}

QByteArray ScannerFile() {
  return platform::BytesOf(sigsweep::ScanSettings{.folder = u"/data/"}).toByteArray();
}

bool ReadScannerFile(const QByteArray& bytes) {
  const sigsweep::ScanSettings settings = sigsweep::LoadScanSettings(AsFile(bytes));
  const sigsweep::CScanProperty options(settings, nullptr);
  return sigsweep::ChosenFolder(settings) == "/data/";
}

QByteArray FolderList() {
  return "\xEF\xBB\xBF[n]/запись/s240229_123015/\r\n";
}

bool ReadFolderList(const QByteArray& bytes) {
  const auto list = formats::ReadFolderList(AsFile(bytes));
  return list && !list->empty();
}

QByteArray ContactFile() {
  faultbook::WriteContactFile({"Завод", "Анна", "a@b", "12"});
  return ReadFile(pathctl::ConfigPath("messenger.cfg"));
}

bool ReadContact(const QByteArray& bytes) {
  Replace(pathctl::ConfigPath("messenger.cfg"), bytes);
  const faultbook::Contact contact = faultbook::ReadContactFile();
  faultbook::BuildReport({}, {}, contact);
  return contact != faultbook::Contact();
}

QByteArray RigFile() {
  return RigText({{.inputs = {Sum({Decaying(Gated(Sine(1000, 1), 1, 0.4, 2), 0.1), Noise(0.1, 7, 0.01)}),
                              Sum({Loop(0, 1, 0.002, {Resonance(500)}), LineLoop(1, 2, 0, {Lag(5)})})},
                   .dac_outputs = 1,
                   .channels = {{"Стол", "g", 0.1}},
                   .trace = "trace"}});
}

bool ReadRig(const QByteArray& bytes) try {
  simulator::ParseRig(bytes);
  return true;
} catch (const simulator::RigError&) {
  return false;
}

constexpr Reader kFileReaders[] = {
    {"SignalHeader", SignalHeader, PlayRecord, 100},
    {"Filters", FilterFile, MeasureBands},
    {"Norm", Pairs, SampleNorm},
    {"Correction", CorrectionFile, SampleCorrection},
    {"Calibration", Pairs, Calibrate},
    {"Profile", Pairs, FollowProfile},
    {"DevicesConfig", DevicesConfig, ReadAndMergeDevices},
    {"JournalExport", JournalExport, ReadJournal},
    {"VoiceNote", VoiceNote, ReadVoiceNote},
    {"TextNote", TextNote, ShowTextNote},
    {"WriterFile", WriterFile, ReadWriterFile},
    {"WriterBlock", WriterBlock, ReadWriterBlock},
    {"ScannerFile", ScannerFile, ReadScannerFile, 100},
    {"FolderList", FolderList, ReadFolderList},
    {"ContactFile", ContactFile, ReadContact},
    {"Rig", RigFile, ReadRig},
};
INSTANTIATE_TEST_SUITE_P(Files, Mutants, testing::ValuesIn(kFileReaders), testing::PrintToStringParamName());

}  // namespace
}  // namespace qelora::test
