#include "journal/faultbook/journal_window.h"
#include "support/speed_target.h"

namespace qelora::faultbook {
namespace {

const bench::SpeedTarget kPageTurn("faultbook: a page turn among 1000 records, painted, ms", 8, [] {
  for (int number = 0; number < 1000; ++number) {
    platform::ReportEvent({.text = QString("narrowspec.exe: Программа начала работать %1").arg(number)});
  }
  CFileReportDialog window;
  window.show();
  const double there_and_back_s = bench::Seconds([&] {
    for (const char* button : {"next", "previous"}) {
      window.findChild<QPushButton*>(button)->click();
      window.grab();
    }
  });
  return there_and_back_s * 1000 / 2;
});

}  // namespace
}  // namespace qelora::faultbook
