#pragma once

#include <gtest/gtest.h>

#include <QByteArray>
#include <QFile>
#include <QString>

#include "support/home.h"

namespace qelora::test {

/// Code that takes bytes from outside.
struct Reader {
  const char* name;
  /// A valid input.
  QByteArray (*sample)();
  /// Reads the bytes and uses the result as a program would. False when they were refused.
  bool (*read)(const QByteArray& bytes);
  int mutants = 300;
};

inline void PrintTo(const Reader& reader, std::ostream* out) {
  *out << reader.name;
}

/// Each table of readers instantiates this.
class Mutants : public testing::TestWithParam<Reader> {};

/// Gives the file these bytes, and returns its path.
inline QString Replace(const QString& path, const QByteArray& bytes) {
  QFile::remove(path);  // A file that is overwritten goes to the disk at once, which takes far longer.
  return WriteFile(path, bytes);
}

/// The path of a scratch file with these bytes.
inline QString AsFile(const QByteArray& bytes, const QString& name = "input") {
  return Replace(ScratchPath(name), bytes);
}

}  // namespace qelora::test
