#pragma once

#include <QDateTime>
#include <QObject>
#include <QString>
#include <cstdint>

namespace qelora::pathctl {

// The names that Pathctl knows. Case does not matter.
inline constexpr char kInstallLocation[] = "InstallLocation";
inline constexpr char kDirConfig[] = "DirConfig";
inline constexpr char kDirSignal[] = "DirSignal";
inline constexpr char kDirResult[] = "DirResult";
inline constexpr char kDirCorrect[] = "DirCorrect";
inline constexpr char kDirHelp[] = "DirHelp";
inline constexpr char kDirScada[] = "Dirscada";
inline constexpr char kDirScadaHelp[] = "Dirscadahelp";
inline constexpr char kDirWatchDogTimer[] = "DirWatchDogTimer";
inline constexpr char kDirSuffix[] = "DirSuffix";  ///< The name of the current recording session.

/// The name of the folders of a session that starts then: "s130304_090507".
QString SessionName(const QDateTime& start);

/// Tells every program where its folders are. It keeps no state but the registry's, so the methods are static and may
/// be called from any thread: `CPathctlCtrl::Pathctl(pathctl::kDirConfig)`.
class CPathctlCtrl : public QObject {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{81A7C169-2312-4D88-A87A-82C2FBA700E8}")
  Q_CLASSINFO("ProgID", "PATHCTL.PathctlCtrl.1")

 public:
  using QObject::QObject;

  /// The folder, ending in "/", or any other value of the suite's key; empty for an unknown name. DirConfig, DirSignal
  /// and DirResult are created if need be, the last two inside the current session's folder.
  static QString Pathctl(const QString& name);
  static QString PathctlW(const QString& name) { return Pathctl(name); }

  /// Stores a folder for this user, adding the final "/". Returns 0, or -1 and keeps the old value: for
  /// InstallLocation, DirCorrect and DirHelp, for a path of 200 characters or more, and when the write fails.
  static int QelLetPath(const QString& name, const QString& path);
  static int QelLetPathW(const QString& name, const QString& path) { return QelLetPath(name, path); }

  /// Stores a value for this user as it is given. Returns 0, or 1 for DirCorrect and DirHelp and when the write fails.
  static int QelSetPath(const QString& name, const QString& value);

  /// The name, without the folder, after the highest-numbered one: "sig11.ana" beside "sig2.ana" and "sig10.ana".
  static QString GetNextFileInDir(const QString& folder, const QString& prefix, const QString& extension);

  /// Starts a new session, named after the present time, and returns its signal folder. The old session's folders are
  /// removed if nothing was recorded.
  static QString GetNextSignals();
  static QString GetNextSignalsByDate(std::int64_t seconds_since_1970);
};

}  // namespace qelora::pathctl
