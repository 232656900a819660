#include <QElapsedTimer>
#include <QHeaderView>
#include <csignal>

#include "journal/faultbook/journal_window.h"
#include "journal/faultbook/mail/mailer.h"
#include "journal/faultbook/send_form.h"
#include "journal/faultbook/tests/mail_server.h"
#include "platform/named_mutex.h"
#include "server/pathctl/pathctl.h"
#include "support/home.h"

namespace qelora::faultbook {
namespace {

using testing::HasSubstr;

/// Three entries a second, across the end of a month.
void WriteJournal(int count) {
  const QDateTime start(QDate(2024, 1, 31), QTime(23, 59, 50));
  for (int number = 1; number <= count; ++number) {
    platform::ReportEvent(
        {.text = QString("%1.exe: <<x>> %2").arg("aBc"[number % 3]).arg(number), .time = start.addSecs(number / 3)});
  }
}

void Click(const QWidget& window, const char* button) {
  QTest::mouseClick(window.findChild<QPushButton*>(button), Qt::LeftButton);
}

/// Waits for a message box, answers it and returns its text.
QString Answer(QMessageBox::StandardButton button) {
  const auto box = [] { return qobject_cast<QMessageBox*>(QApplication::activeModalWidget()); };
  if (!test::WaitFor(box)) return "no message box";
  const QString text = box()->text();
  box()->button(button)->click();
  return text;
}

void Configure(const MailSettings& mail) {
  test::WriteFile(MailSettingsPath(), "host localhost\ntls 1\nport " + QByteArray::number(mail.port) + "\nlogin " +
                                          mail.login + "\npassword " + mail.password + "\nrecipient " + mail.recipient);
}

struct Journal {
  Journal() { window.show(); }

  QString Cell(int row, JournalList::Column column) const { return list.item(row, column)->text(); }
  /// The range label, the number of rows and the page buttons that can be pressed.
  QString State() const {
    QString state = window.findChild<QLabel*>("range")->text() + QString(", %1 ").arg(list.rowCount());
    for (const char* name : {"previous", "next"}) {
      if (const auto* button = window.findChild<QPushButton*>(name); button->isEnabled()) state += button->text();
    }
    return state;
  }
  void TypePageSize(const char* text) {
    page_size.selectAll();
    QTest::keyClicks(&page_size, text);
  }
  CFaultbookDlg& OpenForm() {
    Click(window, "send");
    return *window.findChildren<CFaultbookDlg*>().back();
  }

  CFileReportDialog window;
  JournalList& list = *window.findChild<JournalList*>();
  QLineEdit& page_size = *window.findChild<QLineEdit*>("page_size");
};

TEST(JournalWindow, PagesThroughAThousandRecordsNewestFirst) {
  WriteJournal(1000);
  Journal journal;
  EXPECT_EQ(journal.window.findChild<QLabel*>("total")->text(), "Всего 1000 событий");
  EXPECT_EQ(journal.State(), "Отображено с 1 по 100, 100 >>");
  for (int record = 0; record < 1000; ++record) {
    ASSERT_EQ(journal.Cell(record % 100, JournalList::kMessage), QString("<<x>> %1").arg(1000 - record));
    if (record % 100 == 99) Click(journal.window, "next");
  }
  EXPECT_EQ(journal.State(), "Отображено с 901 по 1000, 100 <<");
  Click(journal.window, "previous");
  WriteJournal(1);
  QTest::keyClick(&journal.list, Qt::Key_F5);
  EXPECT_EQ(journal.State(), "Отображено с 801 по 900, 100 <<>>");
  EXPECT_EQ(journal.Cell(0, JournalList::kMessage), "<<x>> 201");

  journal.TypePageSize("900");
  QTest::keyClick(&journal.list, Qt::Key_Return);
  Click(journal.window, "previous");
  EXPECT_EQ(journal.State(), "Отображено с 1 по 900, 900 >>");
}

TEST(JournalWindow, TakesAPageSizeOnEnterOrOnLeavingTheField) {
  WriteJournal(250);
  Journal journal;
  ASSERT_TRUE(QTest::qWaitForWindowActive(&journal.window, test::kPatience.count()));
  journal.page_size.setFocus();
  journal.TypePageSize("0");
  EXPECT_EQ(journal.page_size.text(), "1");
  EXPECT_EQ(journal.list.rowCount(), 100);
  journal.list.setFocus();
  EXPECT_EQ(journal.State(), "Отображено с 1 по 1, 1 >>");
  journal.TypePageSize("2147483647");
  QTest::keyClick(&journal.list, Qt::Key_Return);
  EXPECT_EQ(journal.State(), "Отображено с 1 по 250, 250 ");
  journal.TypePageSize("1/8");
  QTest::keyClick(&journal.list, Qt::Key_Return);
  EXPECT_EQ(Answer(QMessageBox::Ok), "Введите целое число.");
  EXPECT_EQ(journal.page_size.text(), "2147483647");
  EXPECT_TRUE(journal.window.isVisible());
}

TEST(JournalWindow, SortsByAHeadingInAlternateDirections) {
  WriteJournal(9);
  Journal journal;
  const QHeaderView* header = journal.list.horizontalHeader();
  for (const char* first : {"c.exe", "a.exe"}) {
    QTest::mouseClick(header->viewport(), Qt::LeftButton, {}, {header->sectionPosition(JournalList::kSource) + 20, 5});
    EXPECT_EQ(journal.Cell(0, JournalList::kSource), first);
  }
}

TEST(JournalWindow, TheLongestTypeNameFitsItsRowInANarrowWindow) {
  platform::ReportEvent({.type = platform::EventType::kSuccess, .text = "a.exe: done"});
  Journal journal;
  journal.window.resize(900, 400);
  ASSERT_TRUE(test::WaitFor([&] { return journal.list.width() < 900; }));
  const QString name = journal.Cell(0, JournalList::kType);
  ASSERT_EQ(name, "Успешное выполнение операции");
  const QRect cell = journal.list.visualItemRect(journal.list.item(0, JournalList::kType)).adjusted(3, 0, -3, 0);
  EXPECT_TRUE(cell.contains(journal.list.fontMetrics().boundingRect(cell, Qt::TextWordWrap, name)));
}

TEST(JournalWindow, SaysThatAFileIsDamagedAndOffersThatAsTheProblem) {
  WriteJournal(5);
  Journal journal;
  const QByteArray whole = test::ReadFile(journal.window.windowTitle().section(": ", 1));
  ASSERT_FALSE(whole.isEmpty());
  journal.window.OpenJournal(test::WriteFile(test::ScratchPath("cut.log"), whole.chopped(100)));
  EXPECT_EQ(journal.State(), "Отображено с 1 по 5, 0 ");
  EXPECT_EQ(journal.list.Notice(), "Открытый файл не является журналом ошибок Qelora!");
  EXPECT_EQ(journal.OpenForm().findChild<QPlainTextEdit*>()->toPlainText(), journal.list.Notice());
}

TEST(SendForm, MailsTheShownPageOverTlsAfterConsent) {
  MailServer server(MailServer::Kind::kTls);
  WriteJournal(150);
  Journal journal;
  CFaultbookDlg& form = journal.OpenForm();
  form.findChild<QLineEdit*>()->setText("Завод");
  form.findChild<QPlainTextEdit*>()->setPlainText("до\n.\nпосле");
  const auto send = [&form] {
    Click(form, "send");
    Answer(QMessageBox::Yes);
    return Answer(QMessageBox::Ok);
  };
  EXPECT_TRUE(send().endsWith(MailSettingsPath()));

  MailSettings mail = server.Settings();
  mail.password = "guess";
  Configure(mail);
  EXPECT_EQ(send(), "0x5. message failed");
  Configure(server.Settings());
  Click(form, "send");
  Answer(QMessageBox::No);
  EXPECT_TRUE(form.findChild<QPushButton*>("send")->isEnabled());
  EXPECT_EQ(send(), "Письмо отправлено успешно! Спасибо.");

  // Long lines are broken after a blank, at places that depend on the installation's path.
  const std::string text = test::RunPython(R"(
import sys, html
text = html.unescape(open(sys.argv[1], 'rb').read().decode('windows-1251'))
sys.stdout.buffer.write(text.replace(' \r\n', ' ').encode()))",
                                           {MailServer::MailPath()})
                               .toStdString();
  for (const char* piece : {"subject: Информация о возможной ошибке ПО QELORA\r\n", "<i>до<br>\r\n.<br>\r\nпосле</i>",
                            "Завод", "><<x>> 150<", "GHz", "DirSignal"}) {
    EXPECT_THAT(text, HasSubstr(piece));
  }
  EXPECT_THAT(text, testing::Not(HasSubstr("><<x>> 50<")));
}

TEST(SendForm, NamesTheReportsFileWhenNothingCanShowIt) {
  CFaultbookDlg form(ReportData(), "");
  form.show();
  const QByteArray path = qgetenv("PATH");
  qputenv("PATH", "");
  Click(form, "preview");
  qputenv("PATH", path);
  EXPECT_TRUE(Answer(QMessageBox::Ok).endsWith(pathctl::ConfigPath("faultbook.html")));
}

TEST(SendForm, ClosesWithinASecondDuringAStalledSend) {
  MailServer server(MailServer::Kind::kTls);
  MailSettings mail = server.Settings();
  mail.recipient = MailServer::kStallingRecipient;
  Configure(mail);
  // A loaded machine may hold up any one run, but not for as long as a form that waits for the server.
  constexpr int kAttempts = 3;
  constexpr std::chrono::milliseconds kLongestHoldUp = kMailTimeout / 6;
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    auto form = std::make_unique<CFaultbookDlg>(ReportData(), "");
    form->show();
    Click(*form, "send");
    Answer(QMessageBox::Yes);
    ASSERT_EQ(server.NextEvent(), "stalled");
    EXPECT_FALSE(form->findChild<QPushButton*>("preview")->isEnabled());

    QElapsedTimer timer;
    timer.start();
    QTest::keyClick(form.get(), Qt::Key_Escape);
    EXPECT_FALSE(form->isVisible());
    form.reset();
    const qint64 elapsed_ms = timer.elapsed();
    if (elapsed_ms < 1000) return;
    ASSERT_LT(elapsed_ms, kLongestHoldUp.count());
  }
  FAIL() << "every run took more than a second to close";
}

TEST(SendForm, SavesTheBusinessCardOnClosingButNotOnEscape) {
  Journal journal;
  CFaultbookDlg& dropped = journal.OpenForm();
  QTest::keyClicks(dropped.findChild<QLineEdit*>(), "dropped\r");
  EXPECT_EQ(QApplication::activeModalWidget(), &dropped);
  QTest::keyClick(&dropped, Qt::Key_Escape);
  EXPECT_EQ(ReadContactFile(), Contact());

  QTest::keyClicks(journal.OpenForm().findChild<QLineEdit*>(), QString(310, 'k'));
  journal.window.close();
  EXPECT_EQ(CFaultbookDlg({}, {}).findChild<QLineEdit*>()->text(), QString(299, 'k'));
}

TEST(SendForm, ComesForwardForASecondStartAndExportsOnRequest) {
  Journal journal;
  CFaultbookDlg& form = journal.OpenForm();
  form.showMinimized();
  const auto instance = platform::NamedMutex::TryLock(kInstanceName);
  EXPECT_EQ(test::Process("faultbook").WaitForExit(), 0);
  EXPECT_TRUE(test::WaitFor([&] { return !form.isMinimized(); }));

  WriteJournal(1);
  platform::SendMessage(platform::FindWindow("Журнал ошибок Qelora"), {0x0402});
  EXPECT_TRUE(
      test::ReadFile(pathctl::CPathctlCtrl::Pathctl(pathctl::kDirResult) + "EventReport.log").contains("B.exe"));
}

TEST(Program, RunsOnceAndEndsOnRequest) {
  test::Process first("faultbook");
  ASSERT_TRUE(test::WaitFor([] { return !platform::EnumWindows().empty(); }));
  EXPECT_EQ(test::Process("faultbook").WaitForExit(), 0);
  EXPECT_TRUE(first.IsRunning());
  first.Signal(SIGTERM);
  EXPECT_EQ(first.WaitForExit(), 0);
}

}  // namespace
}  // namespace qelora::faultbook
