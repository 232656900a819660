#include "server/logviewctl/logviewctl.h"

#include <gtest/gtest.h>

#include <deque>
#include <map>

#include "platform/window.h"
#include "support/home.h"
#include "support/process.h"

namespace qelora::logviewctl {
namespace {

class Journal : public testing::Test {
 protected:
  void Export() {
    CLogviewctlCtrl control;
    control.SetResultDir(folder_);
    ASSERT_TRUE(control.Read());
  }

  /// What xmllint makes of the export.
  QString XPath(const QString& expression) {
    test::Process xmllint("/usr/bin/xmllint", {"--xpath", expression, folder_ + kExportFileName});
    EXPECT_EQ(xmllint.WaitForExit(), 0);
    const QString text = xmllint.ReadAll();
    return text.endsWith('\n') ? text.chopped(1) : text;
  }

  const QString folder_ = test::ScratchPath("");
};

TEST_F(Journal, ExportsTheNewestThousandOfThreeWriters) {
  std::deque<test::Process> writers;
  for (const QString name : {"a", "b", "c"}) writers.emplace_back("client_peer").WriteLine("journal " + name + " 500");
  for (test::Process& writer : writers) ASSERT_EQ(writer.ReadLine(), "0");
  Export();

  EXPECT_EQ(XPath("count(/EventReport/Record[@EventSource='client_peer.exe'][@Number=position()])"), "1000");
  EXPECT_EQ(XPath("string(/EventReport/@EventQuantity)"), "1000");
  std::map<QString, int> entries_seen;
  for (const QString& attribute : XPath("//Record/@EventMessage").split('\n')) {
    const QStringList words = attribute.section('"', 1, 1).split(' ');
    ASSERT_EQ(words.value(1).toInt(), 499 - entries_seen[words[0]]++) << "each writer's entries count down unbroken";
  }
}

TEST_F(Journal, RecordsKeepTheirFieldsWhateverTheText) {
  Export();
  EXPECT_EQ(XPath("concat(count(//Record), ' ', count(/EventReport/@*))"), "0 6");

  platform::ReportEvent({.type = EventType::kWarning, .text = "bare", .time = {QDate(2013, 3, 4), QTime(9, 5, 7)}});
  platform::ReportEvent({.text = "foreign", .source = "other"});
  CLogviewctlCtrl::AddMessage(EventType::kError, kErrorEventId, "Сбой: <\"&\x01> 中");
  Export();
  const std::pair<const char*, const char*> attributes[] = {
      {"Record[1]/@EventMessage", "Сбой: <\"&?> ?"}, {"Record[1]/@EventSource", "logviewctl_test.exe"},
      {"Record[1]/@EventID", "3221356572"},          {"Record[1]/@EventTypeName", "Сообщение об ошибке"},
      {"Record[2]/@Date", "04.03.2013 09:05:07\t"},  {"Record[2]/@EventType", "2"},
      {"Record[2]/@EventMessage", "bare"},
  };
  for (const auto& [path, value] : attributes) EXPECT_EQ(XPath(QString("string(//%1)").arg(path)), value);
  EXPECT_FALSE(CLogviewctlCtrl().Read()) << "no folder was set";
}

TEST_F(Journal, AnnouncesOnlyErrorsAndWaitsForNobody) {
  std::vector<std::uint32_t> received;
  const platform::Window window("listener", [&](const platform::Message& message) {
    received.push_back(message.id);
    return 0;
  });
  CLogviewctlCtrl::AddMessage(EventType::kInformation, kInformationEventId, "Start");
  CLogviewctlCtrl::AddMessage(EventType::kError, kErrorEventId, "Stop");
  EXPECT_TRUE(received.empty());
  platform::PostMessage(window.Id(), {platform::WM_USER});
  ASSERT_TRUE(test::WaitFor([&] { return !received.empty() && received.back() == platform::WM_USER; }));
  EXPECT_EQ(received, (std::vector{platform::RegisterWindowMessage(kErrorMessageName), platform::WM_USER}));
}

TEST(StandardTexts, AreFoundByNumberAndFilledInSafely) {
  EXPECT_EQ(CLogviewctlCtrl::LocalString(22), "Нет сервера данных");
  EXPECT_EQ(CLogviewctlCtrl::LocalString(0) + CLogviewctlCtrl::LocalString(24), "");
  EXPECT_EQ(SamplingFrequencyText(25000) + ErrorCodeText(-7), "Частота дискретизации АЦП - 25000.00 Гц. Код ошибки -7");
  EXPECT_EQ(ChannelReadingErrorText("%n%s"), "При чтении данных с канала <<%n%s>> произошла ошибка");
}

}  // namespace
}  // namespace qelora::logviewctl
