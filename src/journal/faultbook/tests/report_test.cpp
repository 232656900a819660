#include "journal/faultbook/report.h"

#include "journal/faultbook/collectors.h"
#include "journal/faultbook/journal_page.h"
#include "platform/program.h"
#include "platform/text.h"
#include "server/pathctl/suite_files.h"
#include "support/home.h"

namespace qelora::faultbook {
namespace {

using platform::EventType;
using test::ScratchPath;
using test::WriteFile;
using testing::HasSubstr;

TEST(JournalPage, IsCountedFromTheEndOfTheFile) {
  const struct {
    int held, declared, first, first_shown, shown;
  } cases[] = {{250, 250, 0, 0, 100}, {250, 250, 200, 200, 50}, {300, 250, 0, 50, 100},
               {250, 300, 0, 0, 50},  {250, 250, 300, 0, 0},    {250, 0, 0, 0, 0}};
  for (const auto& [held, declared, first, first_shown, shown] : cases) {
    QByteArray xml = "<EventReport UserName='lab' OS='' EventQuantity='" + QByteArray::number(declared) + "'>";
    for (int record = 0; record < held; ++record) xml += "<Record EventMessage='" + QByteArray::number(record) + "'/>";
    const JournalPage page =
        ReadJournalPage(WriteFile(ScratchPath("a.log"), xml + "</EventReport>"), first, 100).value();
    EXPECT_EQ(page.computer, (ReportRows{{"Имя пользователя", "lab"}}));
    ASSERT_EQ(std::ssize(page.events), shown) << held << ' ' << declared << ' ' << first;
    if (shown > 0) {
      EXPECT_EQ(page.events.front().message.toInt(), first_shown);
    }
  }
}

TEST(Collectors, DescribeTheMachineFromTheKernelsFiles) {
  WriteFile(ScratchPath("proc/cpuinfo"), "model\t\t: 7\nmodel name\t: Fast One\ncpu MHz\t\t: 5200.000\n");
  WriteFile(ScratchPath("proc/meminfo"), "MemTotal:       16252928 kB\nMemFree: 1 kB\n");
  WriteFile(ScratchPath("sys/class/drm/card1/device/uevent"), "DRIVER=i915\nPCI_ID=8086:9A49\n");
  WriteFile(ScratchPath("sys/bus/usb/devices/1-1/idVendor"), "046d\n");
  WriteFile(ScratchPath("sys/bus/usb/devices/1-2/idVendor"), "7a3c\n");
  WriteFile(ScratchPath("sys/bus/usb/devices/1-2/product"), "ADC module\n");
  const QString root = QFileInfo(ScratchPath("proc")).path() + '/';

  QStringList values;
  for (const ReportRow& row : CollectComputerRows({{1920, 1080}, 24}, root)) values << row.value;
  EXPECT_EQ(values.join('|'), "5.20 GHz|Fast One|15.50 Gb|i915 8086:9A49|1920 x 1080|24");
  const ReportRows devices = CollectDeviceRows(root);
  ASSERT_EQ(devices.size(), 1u);
  EXPECT_EQ(devices[0].label, "ADC module");
  EXPECT_THAT(devices[0].value.toStdString(),
              testing::MatchesRegex("\nДата разработки: [0-9.]+ \nВерсия драйвера ([0-9]+\\.){3}[0-9]+"));
}

TEST(Collectors, DescribeInstalledFiles) {
  EXPECT_EQ(DescribeInstalledFile(ScratchPath("none")), "-.-");
  EXPECT_EQ(DescribeInstalledFile(WriteFile(ScratchPath("text"), "text")), "");
  EXPECT_TRUE(DescribeInstalledFile(WriteFile(ScratchPath("binary"), QByteArray("\177ELF").leftJustified(2047)))
                  .endsWith("Размер файла 1 Кb"));
  const ReportRows rows = CollectFileRows();
  ASSERT_EQ(rows.size(), 17u);
  EXPECT_TRUE(rows[6].bold && rows[6].label.contains("qxadc") && rows[6].value.startsWith("Версия файла"));
}

TEST(Report, EscapesEveryValueAndIsPreviewedWithAByteOrderMark) {
  ReportData data;
  data.files = {{"<a>", "1 \n 2&", true}};
  data.events = {{EventType::kError, "Ошибка", "date\t", "a.exe", "<<x>>"},
                 {EventType::kAuditFailure, "", "", "", "中"}};
  const Report report = BuildReport(data, "<b>\nвторая", {"A&B", "", "", "<1>"});
  const std::string html = platform::FromAnsi(report.body).toStdString();
  EXPECT_THAT(html, HasSubstr("WIDTH=800><tbody></tbody></TABLE><br>Имеются"));
  EXPECT_THAT(html, HasSubstr("<TH ALIGN=LEFT>&lt;a&gt;</TH><TD><strong>1 <br> 2&amp;</strong></TD>"));
  EXPECT_THAT(html, HasSubstr("<TR style=\"color: #ff0000;\"><TD ALIGN=LEFT>Ошибка</TD><TD ALIGN=LEFT>date\t</TD>"));
  EXPECT_THAT(html, HasSubstr("&lt;&lt;x&gt;&gt;</TD></TR><TR><TD"));
  EXPECT_THAT(html, HasSubstr("<TD ALIGN=LEFT>?</TD>"));
  EXPECT_THAT(html, HasSubstr("Название организации: A&amp;B<br>"));
  EXPECT_THAT(html, testing::EndsWith("Контактный телефон: &lt;1&gt;</strong></p>"));

  const QByteArray page = test::ReadFile(WriteReportPreview(report).value());
  EXPECT_TRUE(page.startsWith("\xEF\xBB\xBF<html><head><meta "));
  EXPECT_TRUE(page.contains("<i>&lt;b&gt;<br>\r\nвторая</i>"));
}

TEST(ContactFile, KeepsItsLayoutAndIsTakenOnlyWholeAndFromThisProgram) {
  const Contact contact = {"Завод", QString(299, 'x'), "a@b", "12"};
  WriteContactFile(contact);
  const QString path = pathctl::ConfigPath("messenger.cfg");
  const QByteArray bytes = test::ReadFile(path);
  ASSERT_EQ(bytes.size(), 2704);
  EXPECT_EQ(bytes.first(304), platform::ProgramName().toLatin1().leftJustified(304, '\0'));
  EXPECT_EQ(bytes.sliced(1504, 8), QByteArray("a\0@\0b\0\0\0", 8));

  WriteFile(path, 'F' + bytes.sliced(1));
  EXPECT_EQ(ReadContactFile(), contact);
  for (const QByteArray& other : {bytes.chopped(1), bytes + '\0', 'g' + bytes.sliced(1)}) {
    WriteFile(path, other);
    EXPECT_EQ(ReadContactFile(), Contact());
  }
}

}  // namespace
}  // namespace qelora::faultbook
