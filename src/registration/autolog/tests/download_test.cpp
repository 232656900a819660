#include <bit>
#include <cstring>

#include "formats/signal_header.h"
#include "formats/time_code.h"
#include "platform/text.h"
#include "registration/autolog/tests/emulated_card.h"
#include "support/full_disk.h"
#include "support/journal.h"

namespace qelora::autolog {
namespace {

using qxadc::CardCommand;
using qxadc::CommandCode;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::IsSupersetOf;
using testing::SizeIs;

using Download = EmulatedCard;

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
put('REC2.DAT', header(1, divider=100, start=1700003600), timed(1500, time=1700003600), time=1700003600)
)");
  Copy(17);
  EXPECT_THAT(reports_, IsEmpty());
  const QString first = "A_B 7_231115_011320/A_B 7_231115_011320/sig0001";
  const QString second = "A_B 7_231115_011320/A_B 7_231115_011324/sig0001";
  const QString other = "A_B 7_231115_021320/sig0001";
  ASSERT_THAT(Outputs("*.ana"), ElementsAre(first + ".ana", second + ".ana", other + ".ana"));
  EXPECT_THAT(Lines(first + ".anp"), IsSupersetOf({"FRQ 1000.00", "FRH  500.00", "START  1:13:19.700000"}));
  EXPECT_THAT(Lines(second + ".anp"), testing::Contains("START  1:13:23"));
  EXPECT_THAT(Lines(other + ".anp"), testing::Contains("START  2:13:19.700000"));
  EXPECT_THAT(Samples(other + ".ana"), SizeIs(1500));

  std::vector<float> joined = Samples(first + ".ana");
  ASSERT_THAT(joined, SizeIs(3300));
  std::ranges::copy(Samples(second + ".ana"), std::back_inserter(joined));
  ASSERT_THAT(joined, SizeIs(5800));
  for (int frame = 0; frame < 5800; ++frame) {
    ASSERT_NEAR(joined[frame], frame, 1e-3);
    if (frame % 1000 == 300 && frame < 5780) {
      EXPECT_EQ(TimeAt(joined, frame), 1'700'000'000u + frame / 1000);
    }
    if (frame % 1000 < 300 || frame % 1000 >= 350) {
      ASSERT_EQ(std::bit_cast<int>(joined[frame]) & 1, 0);
    }
  }
}

TEST_F(Download, AJointTearsNoTimeCode) {
  MakeFiles(R"(
configure(1, 1)
words = timed(19000, rate=999)
for name, end, time in (('REC1', 9500, 1700000000), ('REC2', 9320, 1700001000)):
    put(name + '.DAT', header(1, divider=100), words[:end], time=time)
    put(name + '.001', header(1, divider=100), words[end:], time=time + 10)
)");
  Copy(17);
  const QStringList parts = Outputs("*.ana");
  ASSERT_THAT(parts, SizeIs(4));
  for (const int second_part : {1, 3}) EXPECT_EQ(TimeAt(Samples(parts[second_part]), 0), 1'700'000'009u);
}

TEST_F(Download, APartFollowsOverMidnightAndALostPartTakesNoSamplesWithIt) {
  MakeFiles(R"(
configure(1, 1)
for part, words in (('DAT', timed(3300, time=1704056398)), ('001', np.zeros(1500, '<i4')), ('002', np.full(126, 0x7A7A7A00, '<i4'))):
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
  EXPECT_THAT(Lines(headers[1]), IsSupersetOf({"START 23:59:57.700000", "DATE 31-12-2023"}));
  EXPECT_THAT(Lines(headers[0]), IsSupersetOf({"START  0:00:01.000000", "DATE 01-01-2024"}));
  EXPECT_THAT(Samples(Outputs("*.ana")[0]), SizeIs(1500));
}

TEST_F(Download, WithoutTimeCodesEachPartFollowsTheOneBefore) {
  MakeFiles(R"(
configure(1, 1)
for part, start in (('DAT', 0), ('001', 5), ('002', 7)):
    put('REC1.' + part, header(1, divider=100, start=1700000000 + start), np.zeros(3600, '<i4'), time=1700000000 + start)
)");
  Copy(17);
  QStringList starts;
  for (const QString& path : Outputs("*.anp")) starts << Lines(path).filter("START");
  starts.sort();
  EXPECT_THAT(starts, ElementsAre("START  1:13:20", "START  1:13:23", "START  1:13:27"));
}

TEST_F(Download, AMarkReachesEveryChannelAlsoAcrossTheReadBuffersIfTheOneBeforeItIsOver) {
  MakeFiles(R"(
configure(3, 1)
words = np.zeros(3 * 17000 + 2, '<i4')
for frame in (0, 10, 16374): words[3 * frame + 1:][:20] = timed(30, 0, 5 + frame)[:20] & 0xFF
put('REC1.DAT', header(3, divider=100), words)
)");
  Copy(17);
  ASSERT_THAT(Outputs("*.ana"), SizeIs(3));
  for (const QString& path : Outputs("*.ana")) {
    ASSERT_THAT(Samples(path), SizeIs(17'000));
    EXPECT_EQ(TimeAt(Samples(path), 0), 5u);
    EXPECT_EQ(TimeAt(Samples(path), 16'374), 16'379u);
  }
}

TEST_F(Download, AtALowRateEveryTimeCodeThatHasRoomIsKept) {
  MakeFiles("configure(1, 1); put('REC1.DAT', header(1, divider=5), timed(500, 0, rate=50))");
  Copy(19);
  for (int second = 0; second < 8; second += 2) {
    EXPECT_EQ(TimeAt(Samples(Outputs("*.ana").value(0)), 50 * second), 1'700'000'000u + second);
  }
}

TEST_F(Download, OneCardTimeForAllFilesMixesNothing) {
  MakeFiles(R"(
configure(1, 1)
for name, samples in (('REC1.DAT', 1), ('REC1.001', 2), ('REC2.DAT', 3), ('REC3.001', 4)): put(name, header(1, code=2), np.ones(samples, '<i2'))
)");
  for (int time = 0; time < 2; ++time) Copy(14);
  const auto recording = [](const QString& folder, const QString& part) {
    return folder + '/' + part + "/sig0001.ana";
  };
  const QString title = "A_B 7_231115_011320";
  const QStringList records = {recording(title, title),        recording(title, title + "_2"),
                               title + "_2/sig0001.ana",       recording(title + "_3", title),
                               recording(title + "_4", title), recording(title + "_4", title + "_2"),
                               title + "_5/sig0001.ana",       recording(title + "_6", title)};
  QStringList expected = records;
  expected.sort();
  ASSERT_EQ(Outputs("*.ana"), expected);
  for (int record = 0; record < 8; ++record) EXPECT_THAT(Samples(records[record]), SizeIs(record % 4 + 1));
  EXPECT_THAT(Outputs("*.DAT"), SizeIs(8));
}

TEST_F(Download, NervaFilesDescribeThemselves) {
  MakeFiles(R"(
put('info.adc')
signed = bytearray(header(1, code=2, step=0.5, gain=1)); signed[222:232] = struct.pack('<5H', 0, 0x1234, 0x5678, 0x9ABC, 0xDEF0)
put('REC1.DAT', b'\3\0', bytes(signed), sensor(b'SENSOR', 'Микрофон', 'Па', 0.05, 1.5, 2e-5), bytes(72),
    struct.pack('<8x16s4x', b'CHREC1'), np.array([0, 2, -4], '<i2'), b'\1')
put('REC2.DAT', header(1, code=0x35, start=1700000058, step=0.5, gain=1), sensor(b'CAL', 'Шум', 'Па', reference=0.5),
    struct.pack('<i16s20xHH37x', 81, b'PARAM', 1, 1), struct.pack('<i16s3H', 26, b'CHREC', 2, 1, 2),
    np.array([1, 10, 0.1, 100, 7], '<f4'), time=1700003658)
put('REC3.DAT', header(1, code=0x35, start=0, step=0.5, gain=1), sensor(b'CAL', 'Шум', 'В'),
    struct.pack('<i16s20xHH37x', 81, b'PARAM', 0, 1), struct.pack('<i16s2H', 26, b'CHREC', 1, 1), bytes(2),
    np.array([0.00246912, 2.5e-6], '<f4'), time=1700000060)
)");
  Copy(12);
  EXPECT_THAT(reports_, IsEmpty());
  const QString signal = "A_B 7_231115_011320/sig0001";
  const QString table = "A_B 7_231115_021418/REC2.dtn";
  const QString weak_table = "A_B 7_231115_011420/REC3.dtn";
  ASSERT_THAT(Outputs(), ElementsAre("A_B 7_231115_011320/A_B 7_231115_011320.DAT", signal + ".ana", signal + ".anp",
                                     weak_table, table));
  EXPECT_EQ(test::ReadFile(output_ + signal + ".anp"),
            platform::EncodeTextFile(
                "Микрофон\nCOMMENT\nGAIN 10.000000\nABSVOLT 0.5\nFRQ 25000.\nTMI 0\nFRL 0.00 \nFRH 100 \n"
                "FORMAT f2\nSTART  1:13:20\nDATE 15-11-2023\nCHANNEL 1\tTypeAdc 12\tNumberAdc 0\tSerial 7\n"
                "CONVERT Па\nSENSE 0.05\nAMPL 1.000000\nMAXLEVEL 2621440.000000\nDC 1.500000\n"
                "REFER 0.000020\nAFCH 0\n",
                platform::TextEncoding::kAnsi));
  EXPECT_EQ(formats::SignalHeader::Read(output_ + signal + ".anp")->Start()->toSecsSinceEpoch(), 1'700'000'000);
  EXPECT_THAT(Samples(signal + ".ana"), testing::Pointwise(testing::FloatNear(1e-6), {-1.5f, 0.5f, -5.5f}));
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

TEST_F(Download, ATableOfParametersHasTheRateOfItsType) {
  MakeFiles(R"(
put('REC1.DAT', header(1, divider=100), sensor(b'CAL', 'Шум', 'В'), struct.pack('<i16s20xHH37x', 81, b'PARAM', 0, 1),
    struct.pack('<i16s2H', 26, b'CHREC', 1, 1), bytes(2), np.ones(3, '<f4')))");
  Copy(17);
  const QString table = platform::FromAnsi(test::ReadFile(output_ + Outputs("*.dtn").value(0)));
  EXPECT_TRUE(table.contains("Частота дискретизации 1000.000000 Гц")) << qPrintable(table);
}

TEST_F(Download, AFileThatFailsIsReportedOnceAndLeavesNoSignals) {
  MakeFiles(
      "configure(1, 1); put('REC1.DAT', header(1, code=2), np.ones(5000, '<i2')); put('NORATE.DAT', header(1), b'12')");
  const auto expect_failure = [&](const QString& reason, int raw_files, const QString& name = "REC") {
    Copy(14, name);
    EXPECT_THAT(reports_, ElementsAre(testing::Truly([&](const QString& text) { return text.contains(reason); })));
    EXPECT_EQ(Outputs().size(), raw_files) << qPrintable(reason);
    EXPECT_THAT(Outputs("sig*"), IsEmpty());
    EXPECT_THAT(QDir(output_).entryList(QDir::Dirs | QDir::NoDotAndDotDot), SizeIs(raw_files)) << "empty folders";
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
  MakeFiles("put('REC2.DAT'); put('REC3.DAT', header(1)[:300])");
  for (const int channels : {0, 33}) {
    MakeFiles(QString("put('REC%1.DAT', header(%1, code=2), np.ones(99, '<i2'))").arg(channels));
    expect_failure(QString("%1 каналов").arg(channels), 1, QString("REC%1").arg(channels));
  }
  expect_failure("файл пуст", 1, "REC2");
  expect_failure("файл обрезан", 1, "REC3.");
  EXPECT_FALSE(QFile::exists(scanner_list_));
  MakeFiles("for name in ('REC0.DAT', 'REC2.DAT', 'REC3.DAT', 'REC33.DAT'): os.remove(name)");

  for (const rlim_t room : {15'000, 5'000}) {
    const auto restore = test::LimitFileSize(room);
    const QString reason = std::strerror(EFBIG);
    room > 10'512 ? expect_failure("не преобразован: " + reason, 1) : expect_failure("не скопирован: " + reason, 0);
  }
  test::WriteFile(output_.chopped(1), {});
  expect_failure(std::strerror(ENOTDIR), 0);
}

TEST_F(Download, ACopyThatAFullDiskHasCutGoesThroughWhenRepeatedAndLeavesWhatWasThere) {
  MakeFiles(R"(
configure(1, 1)
put('OLD.DAT', header(1, code=2), np.ones(99, '<i2'))
put('REC.DAT', header(1, code=2), np.full(5000, 4096, '<i2')))");
  Copy(14, "OLD");
  const QStringList old_paths = Outputs();
  const auto old_bytes = [&] {
    QByteArray bytes;
    for (const QString& path : old_paths) bytes += test::ReadFile(output_ + path);
    return bytes;
  };
  const QByteArray before = old_bytes();
  ASSERT_THAT(old_paths, SizeIs(3));
  for (const rlim_t room : {5'000, 15'000}) {  // For a part of the raw copy, and of the signal.
    const auto restore = test::LimitFileSize(room);
    Copy(14);
  }
  EXPECT_THAT(reports_, SizeIs(2));
  Copy(14);
  EXPECT_THAT(reports_, SizeIs(2));
  EXPECT_EQ(old_bytes(), before);
  QStringList samples = Outputs("*.ana");
  samples.removeOne(old_paths.filter(".ana").value(0));
  ASSERT_THAT(samples, SizeIs(1));
  EXPECT_THAT(Samples(samples[0]), testing::AllOf(SizeIs(5000), testing::Each(1)));
}

TEST_F(Download, AChannelThatIsNotInCalibrCfgComesInMillivoltsAndIsJournalled) {
  MakeFiles("configure(1, 0.01); put('REC1.DAT', header(2, code=2, step=0.002), np.array([10, 5], '<i2'))");
  Copy(14);
  const QStringList samples = Outputs("*.ana");
  ASSERT_THAT(samples, SizeIs(2));
  EXPECT_THAT(Samples(samples[0]), ElementsAre(testing::FloatEq(2)));
  EXPECT_THAT(Samples(samples[1]), ElementsAre(testing::FloatEq(10)));
  EXPECT_THAT(Lines(Outputs("*.anp")[1]), IsSupersetOf({"Sig_1_2", "CONVERT mV", "SENSE 0.001"}));
  EXPECT_EQ(test::CountInJournal("REC1.DAT"), 1);
}

TEST_F(Download, ARecordingThatTheScannerDoesNotLearnOfIsJournalled) {
  MakeFiles("configure(1, 0.01); put('REC1.DAT', header(1, code=2, step=0.002), np.array([10, 5], '<i2'))");
  ASSERT_TRUE(QDir().mkpath(scanner_list_)) << "a folder in the place of the list";
  Copy(14);
  EXPECT_THAT(Outputs("*.ana"), SizeIs(1));
  EXPECT_EQ(test::CountInJournal("Не удалось записать файл " + scanner_list_), 1);
}

TEST_F(Download, AFullCardIsToldAndKeepsNoPartOfAFile) {
  MakeFiles("put('info.adc')");
  const auto restore = test::LimitFileSize(1000);
  EXPECT_FALSE(card_link_.UploadCardFile(QByteArray(2000, 'x'), "A.BIN"));
  EXPECT_TRUE(reports_.join('|').startsWith("Файл A.BIN не записан")) << qPrintable(reports_.join('|'));
  EXPECT_THAT(QDir(card_).entryList(QDir::Files), ElementsAre("info.adc"));
}

TEST_F(Download, AnUploadReplacesNothingAlsoWhenTheCardCannotBeListed) {
  MakeFiles("put('info.adc'); put('A.BIN', b'old')");
  const QString path = test::WriteFile(test::ScratchPath("A.BIN"), "new");
  const auto upload = [&] {
    const auto list_card = [this] {
      const std::optional<CardListing> listing = card_link_.ListCard();
      return listing ? std::optional(listing->Names()) : std::nullopt;
    };
    UploadFiles(card_link_, {path}, {report_, [](const auto&) {}, list_card});
    EXPECT_EQ(test::ReadFile(card_ + "A.BIN"), "old");
    return QDir(card_).entryList(QDir::Files).size();
  };
  spoil_ = [](CardCommand& reply) { reply.length = 239'905; };
  EXPECT_EQ(upload(), 2);
  EXPECT_THAT(reports_, SizeIs(1));
  spoil_ = {};
  EXPECT_EQ(upload(), 3);
}

TEST_F(Download, AnImpossibleDirectoryAndALostUploadBlockFail) {
  spoil_ = [](CardCommand& reply) { reply.length = 239'905; };
  EXPECT_FALSE(card_link_.ListCard());
  spoil_ = {};
  lost_command_ = CommandCode::kFileData;
  EXPECT_FALSE(card_link_.UploadCardFile(QByteArray(2000, 'x'), "A.BIN"));
  EXPECT_EQ(lost_commands_, 1);
  EXPECT_THAT(reports_, ElementsAre(testing::_, QString("Function QxSendCommand(). Error = %1").arg(qxadc::kNotReady)));
}

}  // namespace
}  // namespace qelora::autolog
