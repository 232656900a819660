#pragma once

#include <QByteArray>
#include <QList>
#include <QString>
#include <QTemporaryDir>

namespace qelora::test {

/// An installation of its own: while it lives, QELORA_HOME and QELORA_RUNTIME name fresh folders, QELORA_DRY_RUN is
/// set and QELORA_RIG is not. Its end kills the processes that still run in it. Every test and speed target has one.
class Home {
 public:
  Home();
  ~Home();

 private:
  QTemporaryDir home_;
  QTemporaryDir runtime_;
  QByteArray outer_home_;
  QByteArray outer_runtime_;
  QByteArray outer_rig_;
};

/// The address of a desktop's bus where there is none.
inline constexpr char kNoBus[] = "disabled:";

/// Keeps this process and those it starts off the user's display and desktop. Call it before the application object is
/// made.
void UseOffscreenDisplay();

/// A path in the current home's scratch folder; the folders above it are created.
QString ScratchPath(const QString& name);

/// The other processes that run in the current home, all of them or those of one program, the oldest first.
QList<qint64> ProcessesInHome(const QString& program = {});

/// The bytes of a file; empty when it cannot be read.
QByteArray ReadFile(const QString& path);

/// Writes a file and returns its path. Throws when that fails.
QString WriteFile(const QString& path, const QByteArray& bytes);

}  // namespace qelora::test
