#include "require.h"

#include <QDir>
#include <stdexcept>

#include "platform/event_log.h"
#include "platform/folders.h"
#include "support/home.h"
#include "support/wait.h"

namespace qelora::drill {

void Require(bool condition, const QString& failure) {
  if (condition) return;
  constexpr std::size_t kShownEntries = 20;
  QString text = failure + "\nStandard error:" + ErrorOutputOfChildren() + "\nThe journal, newest first:";
  for (const platform::EventRecord& entry : platform::ReadEvents(kShownEntries)) text += '\n' + entry.text;
  throw std::runtime_error(text.toStdString());
}

void End(const QString& program, const Child& process, int signal) {
  process.Signal(signal);
  Require(test::WaitFor([&] { return !process.IsRunning(); }), program + " does not end");
  // One that has only just been started heeds no signal yet.
  Require(process.HasDiedOf(signal) || process.HasEndedWell(),
          program + " fails as it closes, with " + process.Ending());
}

void AwaitAllEnds() {
  if (test::WaitFor([] { return test::ProcessesInHome().isEmpty(); })) return;
  QStringList left;
  for (const qint64 process : test::ProcessesInHome())
    left << QFile::symLinkTarget(QString("/proc/%1/exe").arg(process));
  Require(left.isEmpty(), "left running: " + left.join(", "));
}

void RequireCleanEnd() {
  AwaitAllEnds();
  QStringList files =
      QDir(platform::RuntimeFolder()).entryList(QDir::AllEntries | QDir::System | QDir::Hidden | QDir::NoDotAndDotDot);
  files.removeOne("windows");                                                      // This process is still its user.
  files.removeIf([](const QString& file) { return file.startsWith("remote-"); });  // Of the drill's own plugin.
  Require(files.isEmpty(), "left in the runtime folder: " + files.join(", "));
}

}  // namespace qelora::drill
