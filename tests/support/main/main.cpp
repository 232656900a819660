#include <gtest/gtest.h>
#include <sys/resource.h>

#include <QApplication>
#include <QDir>
#include <QRegularExpression>
#include <optional>

#include "support/home.h"

namespace qelora::test {
namespace {

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool kHasSanitizer = true;
#else
constexpr bool kHasSanitizer = false;
#endif

/// Fails a test for the sanitizers' reports on the processes that it started, also on those whose output goes nowhere.
class SanitizerReports : public testing::EmptyTestEventListener {
 public:
  SanitizerReports() {
    // Beside the address sanitizer, that for undefined behaviour writes no file. Its abort makes the other one do so.
    AddOptions("ASAN_OPTIONS", "handle_abort=1");
    AddOptions("UBSAN_OPTIONS", "abort_on_error=1");
    AddOptions("TSAN_OPTIONS", "second_deadlock_stack=1");
  }

 private:
  void AddOptions(const char* variable, const QByteArray& options) const {
    qputenv(variable, qgetenv(variable) + ':' + options + ":log_path=" + QFile::encodeName(folder_.filePath("report")));
  }

  void OnTestEnd(const testing::TestInfo&) override {
    // No finding: the test has killed a process that was just ending, such as the server after its last client.
    const QRegularExpression killed_in_leak_search(R"(==\d+==Unable to get registers from thread \d+\.\n)");
    for (const QFileInfo& report : QDir(folder_.path()).entryInfoList(QDir::Files)) {
      const QString text = QString::fromUtf8(ReadFile(report.filePath())).remove(killed_in_leak_search);
      if (!text.isEmpty()) ADD_FAILURE() << text.toStdString();
      QFile::remove(report.filePath());
    }
  }

  QTemporaryDir folder_;
};

class HomeForEachTest : public testing::EmptyTestEventListener {
  void OnTestStart(const testing::TestInfo&) override { home_.emplace(); }

  void OnTestEnd(const testing::TestInfo&) override {
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    home_.reset();
  }

  std::optional<Home> home_;
};

/// Some tests hold all the server's clients in one process, which takes more than a user's usual 1024 open files.
void AllowAllOpenFiles() {
  rlimit limit{};
  if (::getrlimit(RLIMIT_NOFILE, &limit) != 0) return;
  limit.rlim_cur = limit.rlim_max;
  ::setrlimit(RLIMIT_NOFILE, &limit);
}

}  // namespace
}  // namespace qelora::test

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  qelora::test::AllowAllOpenFiles();
  qelora::test::UseOffscreenDisplay();
  const QApplication application(argc, argv);
  testing::TestEventListeners& listeners = testing::UnitTest::GetInstance()->listeners();
  if (qelora::test::kHasSanitizer) listeners.Append(new qelora::test::SanitizerReports);
  listeners.Append(new qelora::test::HomeForEachTest);
  return RUN_ALL_TESTS();
}
