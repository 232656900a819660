// What the autonomous recorder's program takes from a memory card.

#include <QBuffer>
#include <QDir>

#include "formats/time_code.h"
#include "mutation/reader.h"
#include "platform/bytes.h"
#include "qxadc/device_type.h"
#include "qxadc/status.h"
#include "registration/autolog/card/card.h"
#include "registration/autolog/conversion/converter.h"
#include "registration/autolog/setup/recording_plan.h"
#include "support/fake_clock.h"

namespace qelora::test {
namespace {

QByteArray CardFileHead() {
  autolog::CardFileHeader header{};
  header.unused_0[0] = 0x55;
  header.channels = 2;
  header.divider = 1000;
  return platform::BytesOf(header).toByteArray();
}

QByteArray CardRecording() {
  std::vector<std::int32_t> words(600);
  for (const int at : {10, 210, 410}) formats::EncodeTimeCodePacket({at}, std::span(words).subspan(at).first<20>());
  return CardFileHead().append(platform::BytesOf(qxadc::SensorRecord())).append(72, 0).append(platform::BytesOf(words));
}

QByteArray CardParameterFile() {
  const QByteArray param = QByteArray("\x51\0\0\0PARAM", 9).leftJustified(42, 0).append(1).leftJustified(81, 0);
  const QByteArray channel = QByteArray("\x18\0\0\0CHREC", 9).leftJustified(24, 0);
  return CardFileHead().append(platform::BytesOf(qxadc::SensorRecord{.tag = "CALIBR"})) + param + channel + "12345678";
}

/// As two parts of one recording, with samples of both widths.
bool ConvertCardFile(const QByteArray& bytes) {
  using autolog::Conversion;
  const QString folder = ScratchPath("signals") + '/';
  QDir(folder).removeRecursively();
  QDir().mkpath(folder);
  const QString path = AsFile(bytes, "signals/A.DAT");
  Conversion::Outcome outcome{};
  for (const int type : {12, 17}) {
    autolog::Converter converter({type, 1, 8e6});
    for (const int part : {0, 1}) {
      const autolog::DataFile file{.path = path,
                                   .recording = "A.DAT",
                                   .part = part,
                                   .is_continued = true,
                                   .signal_folder = folder,
                                   .table_path = folder + "A.dtn"};
      outcome = converter.ConvertDataFile(file).outcome;
    }
    EXPECT_EQ(converter.EndRecording(), "");
  }
  return outcome == Conversion::kSignals || outcome == Conversion::kTable;
}

QByteArray CardParameters() {
  return platform::BytesOf(autolog::RecordingParameters{.starts_by_event = 1, .watches_level = 1, .generates = 1})
      .toByteArray();
}

bool RewriteCardParameters(const QByteArray& bytes) {
  using namespace autolog;
  const RecorderSetup setup{
      16, {{.max_level = 1}}, 1000, 1000, 8, 1, {true, 1e5, 16, 1e-4}, ParseRecordingParameters(16, bytes)};
  const RecordingPlan plan = PlanOf(setup);
  EXPECT_LE(GeneratorSignal(plan.sine, setup.dac).size(), 12'000);
  EXPECT_LE(+ParametersFor(plan, setup).duration_s, 249u);
  return bytes.size() == sizeof(RecordingParameters);
}

QByteArray CardCalibration() {
  return autolog::FormatCalibration(std::vector(2, autolog::ChannelCalibration{"Ось", "g", 0.1f, 0, 1}));
}

bool ReadCardCalibration(const QByteArray& bytes) {
  const auto channels = autolog::ParseCalibration(bytes);
  return channels.size() == 2 && channels[1].sense != 0;
}

QByteArray CardDirectory() {
  return platform::BytesOf(qxadc::CardDirectoryEntry{"A.DAT", 5, {0, 0x21}}).toByteArray().repeated(3);
}

bool ListCardDirectory(const QByteArray& bytes) {
  const autolog::CardListing listing{.capacity_kb = 5, .files = autolog::ParseDirectory(14, bytes)};
  EXPECT_LE(listing.UsedPercent(), 100);
  return !listing.files.empty() && std::ranges::none_of(listing.files, &autolog::CardFileEntry::has_bad_date);
}

/// A recorder that answers every command with the next of these replies.
class RepeatedReplies : public autolog::CommandPort {
 public:
  explicit RepeatedReplies(const QByteArray& bytes) : replies_(platform::VectorFromBytes<qxadc::CardCommand>(bytes)) {}

  int Type() const override { return qxadc::kTypeNerva; }
  int SendCommand(const qxadc::CardCommand&) override { return 0; }
  int ReceiveCommand(qxadc::CardCommand& reply) override {
    if (next_ == replies_.size()) return qxadc::kNotReady;
    reply = replies_[next_++];
    return 0;
  }

 private:
  const std::vector<qxadc::CardCommand> replies_;
  std::size_t next_ = 0;
};

/// Its waits are over at once.
class HastyClock : public FakeClock {
  bool SleepUntil(SteadyTime, const std::stop_token&) const override { return true; }
};

QByteArray CardReplies() {
  using enum qxadc::CommandCode;
  const qxadc::CardDirectoryEntry file{"A.DAT", 4, {0, 0x21}};
  const qxadc::CardCommand replies[] = {qxadc::Pack(kListCard, sizeof file, 2'000'000),
                                        qxadc::Pack(kListCard, 0, file),
                                        {kReadFile},
                                        qxadc::Pack(kFileDataReply, 4, 1234),
                                        {kFileDataReply},
                                        {kCloseFile},
                                        qxadc::Pack(kDescribeDevice, 0, qxadc::ConfigBlock{}),
                                        qxadc::Pack(kDescribeChannel, 0, qxadc::SensorRecord()),
                                        qxadc::MakeGetClockReply(qxadc::FromFatTime(file.modified))};
  return platform::BytesOf(replies).toByteArray();
}

bool UseCardReplies(const QByteArray& bytes) {
  using namespace autolog;
  const HastyClock clock;
  RepeatedReplies port(bytes);
  Card card(
      port, [](const QString&) {}, clock);
  const auto listing = card.ListCard();
  if (!listing || listing->files.empty()) return false;
  QBuffer copy;
  copy.open(QIODevice::WriteOnly);
  const bool is_copied =
      card.OpenCardFile("A.DAT") == Card::Answer::kDone && card.ReceiveCardFile(listing->files[0], copy);
  EXPECT_LE(copy.size(), bytes.size());
  RecorderSetup setup{.type = port.Type(), .channels = {{.max_level = 1}}, .rate_hz = 1000, .free_kb = 1000};
  setup.block = card.ReadConfigBlock();
  EXPECT_LE(+BlockFor(PlanOf(setup), setup, {}).duration_s, 499u);
  const auto sensor = card.ReadSensorRecord({});
  return is_copied && setup.block && sensor && card.ReadRecorderClock().isValid();
}

constexpr Reader kAutologReaders[] = {{"Recording", CardRecording, ConvertCardFile, 100},
                                      {"ParameterFile", CardParameterFile, ConvertCardFile, 60},
                                      {"RecordingParameters", CardParameters, RewriteCardParameters},
                                      {"Calibration", CardCalibration, ReadCardCalibration},
                                      {"Directory", CardDirectory, ListCardDirectory},
                                      {"Replies", CardReplies, UseCardReplies}};
INSTANTIATE_TEST_SUITE_P(Recorder, Mutants, testing::ValuesIn(kAutologReaders), testing::PrintToStringParamName());

}  // namespace
}  // namespace qelora::test
