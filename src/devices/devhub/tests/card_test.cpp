// The memory card, judged by dosfstools and mtools.

#include <gmock/gmock.h>

#include <QFile>
#include <QSpinBox>
#include <QTabWidget>
#include <QTest>

#include "devices/devhub/pages/properties_dialog.h"
#include "devices/devhub/vinto/device_vintoau.h"
#include "platform/bytes.h"
#include "simulator/sensors/rig_board_bus.h"
#include "support/home.h"
#include "support/instrument/running_dialog.h"
#include "support/process.h"

namespace qelora::devhub::card {
namespace {

using testing::HasSubstr;

struct CardKind {
  const char* name;
  int bits;
  int kilobytes;
  int cluster_sectors = 1;
  int first_sector = 0;  ///< Of its partition, if it has one.
};

void PrintTo(const CardKind& kind, std::ostream* out) {
  *out << kind.name;
}

/// A freshly formatted image behind a simulated SPI board.
class CardImage {
 public:
  explicit CardImage(const CardKind& kind) : offset_(kind.first_sector * kSectorBytes) {
    QFile::remove(path_);
    Shell(QString("mkfs.fat -C -n RECORDER -F %1 -s %2 $IMAGE %3")
              .arg(kind.bits)
              .arg(kind.cluster_sectors)
              .arg(kind.kilobytes));
    if (offset_ == 0) return;
    QByteArray table(offset_, 0);
    table[450] = 0x0E;
    table.replace(454, 4, platform::BytesOf(kind.first_sector)).replace(510, 2, "\x55\xAA");
    test::WriteFile(path_, table + Bytes());
  }

  CardLink::BusOpener Bus() const {
    const QString rig = test::WriteFile(
        test::ScratchPath("cards.json"),
        R"({"boards": [{"kind": "rs485", "sensors": []}, {"kind": "spi", "card": "card.img", "sensors": []}]})");
    return [rig] {
      return std::make_unique<simulator::RigBoardBus>(rig, platform::SystemClock(),
                                                      [](const QString& error) { ADD_FAILURE() << qPrintable(error); });
    };
  }

  /// What a command prints. It finds the image in $IMAGE, and mtools' name for the volume in $CARD.
  std::string Shell(const QString& command) const {
    const QString names =
        QString("export LC_ALL=C.UTF-8 PATH=$PATH:/usr/sbin MTOOLS_SKIP_CHECK=1 IMAGE=%1 CARD='-i %1@@%2'; ")
            .arg(path_)
            .arg(offset_);
    test::Process shell("/bin/sh", {"-ec", names + "exec 2>&1; " + command});
    const std::optional<int> code = shell.WaitForExit();
    const std::string output = shell.ReadAll().toStdString();
    EXPECT_EQ(code, 0) << qPrintable(command) << '\n' << output;
    return output;
  }

  void ExpectClean() const {
    // It names nothing but itself and the counts when it has nothing to say.
    const std::string said =
        Shell(QString("tail -c +%1 $IMAGE > $IMAGE.volume; fsck.fat -n $IMAGE.volume").arg(offset_ + 1));
    EXPECT_EQ(std::ranges::count(said, '\n'), 2) << said;
  }

  QByteArray Bytes() const { return test::ReadFile(path_); }
  void Patch(qsizetype offset, const QByteArray& bytes) const {
    test::WriteFile(path_, Bytes().replace(offset, bytes.size(), bytes));
  }

 private:
  const QString path_ = test::ScratchPath("card.img");
  const int offset_;
};

constexpr CardKind kSmallCard{"Fat12", 12, 360};

/// Drive 0, with the volume of an image.
struct CardDrive : FatDrives {
  explicit CardDrive(const CardImage& image) : FatDrives(image.Bus()) { MountVolume(&volume, 0); }

  /// In pieces that end inside sectors.
  FatResult Write(const QString& path, const QByteArray& data = "x") {
    FatFile file;
    FatResult result = FatCreateFile(file, path);
    qsizetype written = 0;
    for (qsizetype at = 0; result == FatResult::kOk && at < data.size(); at += 7001)
      result = file.FatWrite(data.mid(at, 7001), written);
    return result == FatResult::kOk ? file.FatSync() : result;
  }

  FatVolume volume;
};

/// The failure that the recorder tells of; empty for none.
QString WriteSettings(vinto::device_vintoAU& recorder, const std::function<void()>& write) {
  std::optional<QString> failure;
  const QObject listener;
  QObject::connect(&recorder, &vinto::device_vintoAU::Written, &listener, [&](const QString& text) { failure = text; });
  write();
  EXPECT_TRUE(test::WaitFor([&] { return failure.has_value(); }));
  return failure.value_or("no answer");
}

class Card : public testing::TestWithParam<CardKind> {};

TEST_P(Card, TakesTheRecordersSettingsAndFilesOfManyClusters) {
  const CardImage image(GetParam());
  {
    vinto::device_vintoAU recorder(image.Bus());
    EXPECT_EQ(WriteSettings(recorder, [&] { recorder.WriteRecorderSettings({true, 100, false}); }), "");
    const std::string text = image.Shell("mtype $CARD ::config.ini");
    EXPECT_EQ(text, "[rec_param]\ncycle_rec=1\nfile_size=100\n[auto_start]\nall=0\n");
    EXPECT_EQ(text.size(), 57u);
    EXPECT_TRUE(image.Bytes().contains("CONFIG  INI\x20\x18"));
    image.ExpectClean();
    // What the recorder itself puts on the card meanwhile must survive.
    image.Shell("echo record | mcopy $CARD - ::r1.dat; mmd $CARD '::Old records'");
    recorder.WriteRecorderSettings({true, 7, true});
    recorder.WriteRecorderSettings({false, -1, true});
  }
  EXPECT_EQ(image.Shell("mtype $CARD ::config.ini; mtype $CARD ::r1.dat"),
            "[rec_param]\ncycle_rec=0\nfile_size=-1\n[auto_start]\nall=1\nrecord\n");
  image.ExpectClean();

  // On FAT12 this crosses an entry of the table that lies in two sectors.
  QByteArray numbers;
  for (int number = 0; numbers.size() < 200'000; ++number) numbers += QByteArray::number(number) + '\n';
  CardDrive drive(image);
  for (const qsizetype size : {numbers.size(), qsizetype{8192}}) {
    ASSERT_EQ(drive.Write("0:\\OLD RECORDS/Запись испытания 17.data", numbers.first(size)), FatResult::kOk);
    EXPECT_TRUE(image.Shell("mtype $CARD '::Old records/Запись испытания 17.data'") ==
                numbers.first(size).toStdString());
    image.ExpectClean();
  }
}

INSTANTIATE_TEST_SUITE_P(, Card,
                         testing::Values(kSmallCard, CardKind{"PartitionedFat16", 16, 20'000, 8, 63},
                                         CardKind{"Fat32", 32, 34'000}),
                         testing::PrintToStringParamName());

TEST(FatNames, GetShortNamesOfTheirOwnInADirectoryThatGrows) {
  const CardImage image(kSmallCard);
  image.Shell("mmd $CARD ::d");
  CardDrive drive(image);
  QStringList names{"Mixed.txt", "lower.TXT", "a+b.c", ".hidden", "été.x", "exactly13char"};
  for (int number = 1; number <= 8; ++number) names << QString("long name %1.text").arg(number);
  for (const QString& name : names) ASSERT_EQ(drive.Write("d/" + name + ". "), FatResult::kOk) << qPrintable(name);
  ASSERT_EQ(drive.Write("D/LONGNA~2.TEX", "second"), FatResult::kOk);
  EXPECT_EQ(image.Shell("mdir $CARD -b ::d"), ("::/d/" + names.join("\n::/d/") + '\n').toStdString());
  EXPECT_EQ(image.Shell("mtype $CARD '::d/long name 2.text'"), "second");
  for (const char* short_name :
       {"MIXED   TXT", "LOWER   TXT\x20\x08", "A_B~1   C  ", "HIDDEN~1   ", "\x90T\x90     X  ", "LONGNA~5TEX"}) {
    EXPECT_TRUE(image.Bytes().contains(short_name)) << short_name;
  }
  EXPECT_FALSE(image.Bytes().contains("LONGNA~6TEX"));
  image.ExpectClean();
}

TEST(FatDrive, NamesWhatIsWrongWithAPathOrTheVolume) {
  const CardImage image(kSmallCard);
  image.Shell("mmd $CARD ::d; echo x | mcopy $CARD - ::fixed; mattrib $CARD +r ::fixed");
  CardDrive drive(image);
  using enum FatResult;
  const std::pair<QString, FatResult> cases[] = {{"9:a", kInvalidDrive},
                                                 {"1:a", kNoVolume},
                                                 {"none/a", kNoPath},
                                                 {"fixed/a", kNoPath},
                                                 {"d/", kInvalidName},
                                                 {"a?b", kInvalidName},
                                                 {QString(256, 'n'), kInvalidName},
                                                 {"d", kDenied},
                                                 {"FIXED", kDenied}};
  for (const auto& [path, result] : cases) EXPECT_EQ(drive.Write(path), result) << qPrintable(path);

  FatFile file;
  ASSERT_EQ(drive.FatCreateFile(file, "a"), kOk);
  drive.MountVolume(&drive.volume, 0);
  EXPECT_EQ(file.FatSync(), kStaleFile);
  FatVolume second;
  drive.MountVolume(&second, 1);
  EXPECT_EQ(drive.Write("1:a"), kNotReady);

  image.Patch(kSectorBytes + 3, "\x02\xF0");  // The directory's cluster, 2, leads to itself.
  EXPECT_EQ(drive.Write("d/a"), kBroken);
  FatResult last = kOk;
  for (int number = 0; number < 100 && last == kOk; ++number)
    last = drive.Write(QString(200, 'n') + QString::number(number));
  EXPECT_EQ(last, kNoFile);
  image.Patch(12, "\x04");  // Sectors of 1024 bytes.
  drive.MountVolume(&drive.volume, 0);
  EXPECT_EQ(drive.Write("a"), kNoFileSystem);
}

TEST(FatGeometry, TheCountOfClustersGivesTheType) {
  const std::pair<std::uint32_t, FatType> cases[] = {
      {4085, FatType::k12}, {4086, FatType::k16}, {65'525, FatType::k16}, {65'526, FatType::k32}};
  QByteArray boot = CardImage(kSmallCard).Bytes();
  for (const auto& [clusters, type] : cases) {
    const std::uint16_t root_sectors = type != FatType::k32;
    // One reserved sector and two tables of 600.
    boot.replace(17, 4, platform::BytesOf<std::uint32_t>(16 * root_sectors))
        .replace(22, 2, platform::BytesOf<std::uint16_t>(600));
    boot.replace(32, 4, platform::BytesOf(1201 + root_sectors + clusters)).replace(44, 4, platform::BytesOf(2));
    EXPECT_EQ(ReadGeometry(platform::FromBytes<Sector>(boot), 0).value().type, type) << clusters;
  }
}

TEST(RecorderPage, WritesItsSettingsOnOkAndAFullCardIsReported) {
  const CardImage image(kSmallCard);
  object node(Kind::kRecorder, "AU", nullptr);
  node.interface = std::make_shared<vinto::device_vintoAU>(image.Bus());
  CPropertiesDlg dialog(node);
  dialog.show();
  test::Control<QTabWidget>(dialog, "pages").setCurrentIndex(1);
  auto& size = test::Control<QSpinBox>(dialog, "file size");
  EXPECT_EQ(size.text(), "Без разбивки");
  size.stepUp();
  EXPECT_EQ(size.text(), "1");
  for (const auto& [typed, shown] :
       {std::pair("100", "100"), {"1/8", "100"}, {"0", "Без разбивки"}, {"5000", "4096"}}) {
    size.selectAll();
    QTest::keyClicks(&size, typed);
    QTest::keyClick(&size, Qt::Key_Return);
    EXPECT_EQ(size.text(), shown);
  }
  test::Click(test::Control(dialog, "auto start"));
  EXPECT_EQ(WriteSettings(*node.interface, [&] { test::Click(test::Control(dialog, "ok")); }), "");
  EXPECT_EQ(image.Shell("mtype $CARD ::config.ini"), "[rec_param]\ncycle_rec=0\nfile_size=4096\n[auto_start]\nall=1\n");
  EXPECT_EQ(test::Control<QSpinBox>(CPropertiesDlg(node), "file size").value(), 4096);

  image.Shell("mdel $CARD ::config.ini");
  ASSERT_EQ(CardDrive(image).Write("filler", QByteArray(400'000, 'f')), FatResult::kOk);
  EXPECT_THAT(WriteSettings(*node.interface, [&] { node.interface->WriteRecorderSettings({}); }).toStdString(),
              HasSubstr("нет места"));
  image.ExpectClean();
}

/// A board that keeps the requests, and answers each with itself as `spoil` leaves it.
struct EchoBoard : drivers::BoardBus {
  struct Line : drivers::SpiBoard {
    explicit Line(const EchoBoard& bus) : requests(bus.requests), spoil(bus.spoil) {}
    drivers::BoardStatus Write(QByteArrayView bytes) override {
      requests << bytes.toByteArray();
      return drivers::BoardStatus::kOk;
    }
    drivers::BoardStatus Read(std::span<char> buffer) override {
      auto answer = platform::FromBytes<formats::BoardFrame>(requests.last());
      answer.data.fill('a');
      spoil(answer);
      answer.Seal();
      std::ranges::copy(platform::BytesOf(answer), buffer.begin());
      return drivers::BoardStatus::kOk;
    }
    void SetReset(bool) override {}
    std::optional<bool> IsReady() override { return true; }

    QByteArrayList& requests;
    const std::function<void(formats::BoardFrame&)>& spoil;
  };

  EchoBoard(QByteArrayList& requests, const std::function<void(formats::BoardFrame&)>& spoil)
      : requests(requests), spoil(spoil) {}
  std::vector<drivers::BoardInfo> List() override { return {{drivers::BoardKind::kSpi, {}, {}}}; }
  bool TakeChange() override { return false; }
  std::unique_ptr<drivers::SerialBoard> OpenSerial(const drivers::BoardInfo&) override { return nullptr; }
  std::unique_ptr<drivers::SpiBoard> OpenSpi(const drivers::BoardInfo&) override {
    return std::make_unique<Line>(*this);
  }

  QByteArrayList& requests;
  const std::function<void(formats::BoardFrame&)>& spoil;
};

TEST(CardFrames, CarryFourSectorsAtMostAndAnAnswerOfAnotherLengthIsRefused) {
  QByteArrayList requests;
  std::function<void(formats::BoardFrame&)> spoil = [](formats::BoardFrame&) {};
  CardLink link([&] { return std::make_unique<EchoBoard>(requests, spoil); });
  ASSERT_TRUE(link.CardOpen(0));
  ASSERT_TRUE(link.CardWriteSectors(0, QByteArray(5 * kSectorBytes, 'w'), 100));
  ASSERT_EQ(requests.size(), 2);
  EXPECT_EQ((requests[0].left(13) + requests[0].mid(2060, 4)).toHex(),
            "0000aa55000000000300000877"
            "64000000");
  EXPECT_EQ((requests[1].left(13) + requests[1].mid(2060, 4)).toHex(),
            "0000aa55010000000300000277"
            "68000000");

  for (const std::uint16_t length : {511, 2048, 4096, 512}) {
    spoil = [length](formats::BoardFrame& answer) { answer.length = length; };
    QByteArray buffer(2 * kSectorBytes, '-');
    const bool is_read = link.CardReadSectors(0, std::span(buffer).first(kSectorBytes), 0);
    EXPECT_EQ(is_read, length == kSectorBytes);
    EXPECT_EQ(buffer.count('a'), is_read ? kSectorBytes : 0);
  }
}

}  // namespace
}  // namespace qelora::devhub::card
