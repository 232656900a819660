#pragma once

#include <QString>
#include <QStringList>
#include <optional>

/// Lasting text values under keys, in two hives. Names are compared without regard to case. Any thread of any process
/// may read and write at any time.
namespace qelora::platform {

enum class Hive { kCurrentUser, kLocalMachine };

inline constexpr char kSuiteKey[] = "SOFTWARE\\QEL\\Qelora";

class RegistryKey {
 public:
  explicit RegistryKey(Hive hive, const QString& path = kSuiteKey);

  /// The machine's suite key always exists; any other from its first write on.
  bool Exists() const;

  /// The names of the key's values.
  QStringList Names() const;

  std::optional<QString> Read(const QString& name) const;
  bool Write(const QString& name, const QString& value) const;

  /// Stores the value unless the name has one, in one step, and returns the one that now holds.
  QString ReadOrStore(const QString& name, const QString& value) const;

 private:
  QString file_;
  QString path_;
  bool always_exists_;
};

}  // namespace qelora::platform
