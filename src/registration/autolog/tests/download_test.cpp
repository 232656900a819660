#include "registration/autolog/card/download.h"

#include <sys/resource.h>

#include <QScopeGuard>
#include <bit>
#include <csignal>

#include "formats/signal_header.h"
#include "formats/time_code.h"
#include "platform/text.h"
#include "registration/autolog/tests/fixtures.h"
#include "simulator/wire/recorder.h"

namespace qelora::autolog {
namespace {

using qxadc::CardCommand;
using qxadc::CommandCode;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::IsSupersetOf;
using testing::SizeIs;

/// The emulated firmware without a bus, behind a line that can spoil its replies.
class Download : public CardFixture, public CommandPort {
 protected:
  int Type() const override { return type_; }
  int SendCommand(const CardCommand& command) override {
    if (!recorder_) {
      simulator::Hardware hardware;
      hardware.type = type_;
      hardware.card = {card_, 64};
      recorder_.emplace(hardware);
    }
    if (command.code == lost_command_ && ++lost_commands_ > 0) return qxadc_failure_;
    recorder_->Take(command);
    return 0;
  }
  int ReceiveCommand(CardCommand& reply) override {
    const auto next = recorder_->NextReply();
    if (!next) return qxadc_failure_;
    reply = *next;
    if (spoil_) spoil_(reply);
    return 0;
  }

  /// All the files whose names hold that text.
  void Copy(int type, const QString& name_part = "REC") {
    type_ = type;
    std::vector<CardFileEntry> files = card_link_.ListCard().value().files;
    std::erase_if(files, [&](const CardFileEntry& file) { return !file.name.contains(name_part); });
    ConvertCardRecordings(
        card_link_, {files, output_ + "chosen/", "A/B №7", {type, 1, 14.88e6, 7}, test::ScratchPath("list")},
        {report_, [](const QString&) { return false; }, [](const QString&) {}, [](const auto&) {}}, stop_.get_token());
  }

  const int qxadc_failure_ = 2048;
  int type_ = 14;
  std::optional<simulator::Recorder> recorder_;
  std::function<void(CardCommand&)> spoil_;
  std::optional<CommandCode> lost_command_;
  int lost_commands_ = 0;
  std::stop_source stop_;
  QStringList reports_;
  const Report report_ = [this](const QString& text) { reports_ << text; };
  Card card_link_{*this, report_};
};

std::uint32_t TimeAt(const std::vector<float>& samples, int frame) {
  const auto words = platform::VectorFromBytes<std::int32_t>(platform::BytesOf(samples));
  const formats::TimeTelegram telegram = formats::DecodeTimeTelegram(std::span(words).subspan(frame, 100));
  return telegram.result == formats::TelegramResult::kFound && telegram.index == 0 ? telegram.time_s : 0;
}

TEST_F(Download, PartsJoinOnWholeSecondsAndCarryTheirTimeCodes) {
  MakeFiles(R"(
configure(1, 1)
words = timed(5800)
put('REC1.DAT', header(1, divider=100, step=2.0**-8), words[:3800])
put('REC1.001', header(1, divider=100, step=2.0**-8, start=1700000777), words[3800:], time=1700000004)
put('REC2.DAT', header(1, divider=100, start=1700003600), timed(1500), time=1700003600)
)");
  Copy(17);
  EXPECT_THAT(reports_, IsEmpty());
  const QString first = "A_B 7_231115_011320/A_B 7_231115_011320/sig0001";
  const QString second = "A_B 7_231115_011320/A_B 7_231115_011324/sig0001";
  const QString other = "A_B 7_231115_021320/sig0001";
  ASSERT_THAT(Outputs("*.ana"), ElementsAre(first + ".ana", second + ".ana", other + ".ana"));
  EXPECT_THAT(Lines(first + ".anp"), IsSupersetOf({"FRQ 1000.00", "FRH  500.00", "START  1:13:21"}));
  EXPECT_THAT(Lines(second + ".anp"), testing::Contains("START  1:13:23"));
  EXPECT_THAT(Lines(other + ".anp"), testing::Contains("START  2:13:21"));
  EXPECT_THAT(Samples(other + ".ana"), SizeIs(200));

  std::vector<float> joined = Samples(first + ".ana");
  ASSERT_THAT(joined, SizeIs(2000));
  std::ranges::copy(Samples(second + ".ana"), std::back_inserter(joined));
  ASSERT_THAT(joined, SizeIs(4500));
  for (int frame = 0; frame < 4500; ++frame) {
    ASSERT_NEAR(joined[frame], 1300 + frame, 1e-3);
    if (frame % 1000 == 0) {
      EXPECT_EQ(TimeAt(joined, frame), 1'700'000'001u + frame / 1000);
    }
    if (frame % 1000 >= 50) {
      ASSERT_EQ(std::bit_cast<int>(joined[frame]) & 1, 0);
    }
  }
}

TEST_F(Download, APartAfterAWholeSecondIsShiftedOverMidnightAndALostPartTakesNoSamplesWithIt) {
  MakeFiles(R"(
configure(1, 1)
for part, words in (('DAT', timed(3300)), ('001', np.zeros(1500, '<i4')), ('002', np.full(126, 0x7A7A7A00, '<i4'))):
    put('REC1.' + part, header(1, divider=1, start=1704056397, us=250999), words, time=1700000000 + len(words))
)");
  spoil_ = [](CardCommand& reply) {
    if (reply.code == CommandCode::kFileDataReply && reply.payload[9] == 0x7A && reply.payload[10] == 0x7A)
      reply.length = 505;
  };
  Copy(19);
  EXPECT_THAT(reports_, ElementsAre("Файл REC1.002 не скопирован: недопустимая длина блока"));
  const QStringList headers = Outputs("*.anp");
  ASSERT_THAT(headers, SizeIs(2));
  EXPECT_THAT(Lines(headers[1]), IsSupersetOf({"START 23:59:58.000   ", "DATE 31-12-2023"}));
  EXPECT_THAT(Lines(headers[0]), IsSupersetOf({"START  0:00:00.000   ", "DATE 01-01-2024"}));
  EXPECT_THAT(Samples(Outputs("*.ana")[0]), SizeIs(1500));
}

TEST_F(Download, WithoutTimeCodesTheSecondPartStartsEarlierByTheFirstOnesLengthAndTheThirdFollowsIt) {
  MakeFiles(R"(
configure(1, 1)
for part, start in (('DAT', 0), ('001', 5), ('002', 7)):
    put('REC1.' + part, header(1, divider=100, start=1700000000 + start), np.zeros(3600, '<i4'), time=1700000000 + start)
)");
  Copy(17);
  QStringList starts;
  for (const QString& path : Outputs("*.anp")) starts << Lines(path).filter("START");
  starts.sort();
  EXPECT_THAT(starts, ElementsAre("START  1:13:20", "START  1:13:22", "START  1:13:26"));
}

TEST_F(Download, AMarkReachesEveryChannelAlsoAcrossTheReadBuffers) {
  MakeFiles(R"(
configure(3, 1)
words = np.zeros(3 * 17000 + 2, '<i4')
for frame in (0, 10, 16390): words[3 * frame + 1:][:20] = timed(30, 0, frame)[:20] & 0xFF
put('REC1.DAT', header(3, divider=100), words)
)");
  Copy(17);
  ASSERT_THAT(Outputs("*.ana"), SizeIs(3));
  for (const QString& path : Outputs("*.ana")) {
    ASSERT_THAT(Samples(path), SizeIs(16'990));
    EXPECT_EQ(TimeAt(Samples(path), 0), 10u);
    EXPECT_EQ(TimeAt(Samples(path), 16'380), 16'390u);
  }
}

TEST_F(Download, NervaFilesDescribeThemselves) {
  MakeFiles(R"(
put('info.adc')
signed = bytearray(header(1, code=2, step=0.5, gain=1)); signed[222:232] = struct.pack('<5H', 0, 0x1234, 0x5678, 0x9ABC, 0xDEF0)
put('REC1.DAT', b'\3\0', bytes(signed), sensor(b'SENSOR', 'Микрофон', 'Па', 0.05, 1.5, 2e-5), bytes(72),
    struct.pack('<8x16s4x', b'CHREC1'), np.array([0, 2, -4], '<i2'), b'\1')
put('REC2.DAT', header(1, code=0x35, step=0.5, gain=1), sensor(b'CAL', 'Шум', 'Па', reference=0.5),
    struct.pack('<i16s20xHH37x', 81, b'PARAM', 1, 1), struct.pack('<i16s3H', 26, b'CHREC', 2, 1, 2),
    np.array([1, 10, 0.1, 100, 7], '<f4'), time=1700000058)
put('REC3.DAT', header(1, code=0x35, step=0.5, gain=1), sensor(b'CAL', 'Шум', 'В'),
    struct.pack('<i16s20xHH37x', 81, b'PARAM', 0, 1), struct.pack('<i16s2H', 26, b'CHREC', 1, 1), bytes(2),
    np.array([0.00246912, 2.5e-6], '<f4'), time=1700000060)
)");
  Copy(12);
  EXPECT_THAT(reports_, IsEmpty());
  const QString signal = "A_B 7_231115_011320/sig0001";
  const QString table = "A_B 7_231115_011418/REC2.dtn";
  const QString weak_table = "A_B 7_231115_011420/REC3.dtn";
  ASSERT_THAT(Outputs(), ElementsAre("A_B 7_231115_011320/A_B 7_231115_011320.DAT", signal + ".ana", signal + ".anp",
                                     table, weak_table));
  EXPECT_EQ(test::ReadFile(output_ + signal + ".anp"),
            platform::EncodeTextFile(
                "Микрофон\nCOMMENT\nGAIN 10.000000\nABSVOLT 0.5\nFRQ 25000.\nTMI 0\nFRL 0.00 \nFRH 100 \n"
                "FORMAT f2\nSTART  1:13:20\nDATE 15-11-2023\nCHANNEL 1\tTypeAdc 12\tNumberAdc 0\tSerial 7\n"
                "CONVERT Па\nSENSE 0.05\nAMPL 1.000000\nMAXLEVEL 2621440.000000\nDC 1.500000\n"
                "REFER 0.000020\nAFCH 0\n",
                platform::TextEncoding::kAnsi));
  EXPECT_EQ(formats::SignalHeader::Read(output_ + signal + ".anp")->Start()->toSecsSinceEpoch(), 1'700'000'000);
  EXPECT_THAT(Samples(signal + ".ana"), testing::Pointwise(testing::FloatNear(1e-6), {1.5f, 3.5f, -2.5f}));
  EXPECT_EQ(QFileInfo(output_ + signal + ".ana").lastModified().toSecsSinceEpoch(), 1'700'000'000);
  EXPECT_EQ(
      platform::FromAnsi(test::ReadFile(output_ + table)),
      "Шум\r\nЧастота дискретизации 50000.000000 Гц\r\r\nИнтервал между отсчетами 1.000000 с\r\r\n"
      "Дата  : 15-11-2023\r\r\nВремя:  01:14:18\r\r\nДата  ==Время\tсреднеквадратичное значение\tпиковое значение\r\r\n"
      "\tдБ(0.500000Па)\tдБ(0.500000Па)\r\r\n2023/11/15  01:14:18\t20.000000\t40.000000\r\r\n"
      "2023/11/15  01:14:19\t0.000000\t60.000000\r\r\n");
  EXPECT_TRUE(
      test::ReadFile(output_ + weak_table).endsWith("01:14:20\t0.012346\r\r\n2023/11/15  01:14:21\t0.0000125\r\r\n"));
}

TEST_F(Download, AFileThatFailsIsReportedOnceAndLeavesNoSignals) {
  MakeFiles(
      "configure(1, 1); put('REC1.DAT', header(1, code=2), np.ones(5000, '<i2')); put('NORATE.DAT', header(1), b'12')");
  const auto expect_failure = [&](const QString& reason, int raw_files, const QString& name = "REC") {
    Copy(14, name);
    EXPECT_THAT(reports_, ElementsAre(testing::Truly([&](const QString& text) { return text.contains(reason); })));
    EXPECT_EQ(Outputs().size(), raw_files) << qPrintable(reason);
    EXPECT_THAT(Outputs("sig*"), IsEmpty());
    reports_.clear();
    QDir(output_).removeRecursively();
  };
  expect_failure("неизвестна частота", 1, "NORATE");

  int blocks = 0;
  spoil_ = [&](CardCommand& reply) {
    if (reply.code == CommandCode::kFileDataReply && ++blocks == 5) reply = *recorder_->NextReply();
  };
  expect_failure("передача прервана", 0);

  spoil_ = [](CardCommand& reply) {
    if (reply.code == CommandCode::kListCard && reply.length == 0)
      std::strcpy(reinterpret_cast<char*>(reply.payload), "../X.DAT");
  };
  expect_failure("недопустимое имя", 0, "X.DAT");

  spoil_ = {};
  rlimit usual{};
  ::getrlimit(RLIMIT_FSIZE, &usual);
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  const auto restore = qScopeGuard([&] {
    ::setrlimit(RLIMIT_FSIZE, &usual);
    std::signal(SIGXFSZ, handler);
  });
  for (const rlim_t room : {15'000, 5'000}) {
    const rlimit full{room, usual.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &full);
    room > 10'512 ? expect_failure("не преобразован", 1) : expect_failure("не скопирован", 0);
  }
}

TEST_F(Download, AnImpossibleDirectoryAndALostUploadBlockFail) {
  spoil_ = [](CardCommand& reply) { reply.length = 239'905; };
  EXPECT_FALSE(card_link_.ListCard());
  spoil_ = {};
  lost_command_ = CommandCode::kFileData;
  EXPECT_FALSE(card_link_.UploadCardFile(QByteArray(2000, 'x'), "A.BIN"));
  EXPECT_EQ(lost_commands_, 1);
  EXPECT_THAT(reports_, ElementsAre(testing::_, "Function QxSendCommand(). Error = 2048"));
}

}  // namespace
}  // namespace qelora::autolog
