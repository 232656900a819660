#pragma once

// What the tests ask about the records in the current home.

#include <gmock/gmock.h>

#include <QDir>
#include <cstring>
#include <vector>

#include "formats/folder_list.h"
#include "server/pathctl/suite_files.h"
#include "support/home.h"
#include "support/process.h"

namespace qelora::writer {

using pathctl::ConfigPath;

inline void WriteConfig(const QString& elements) {
  test::WriteFile(ConfigPath("writer.cfg"), ("<Writer>" + elements + "</Writer>").toUtf8());
}

/// The folders that the scanner has been told of, once there are so many.
inline QStringList WaitForRecords(qsizetype count) {
  QStringList folders;
  const bool came = test::WaitFor([&] {
    folders.clear();
    const auto list = formats::ReadFolderList(ConfigPath(formats::kFolderListName));
    for (const formats::ListedFolder& folder : list.value()) folders << folder.path;
    return folders.size() >= count;
  });
  if (!came) throw std::runtime_error("too few records were finished");
  return folders;
}

inline qint64 SampleCount(const QString& path) {
  return QFileInfo(path).size() / qint64{sizeof(float)};
}

inline std::vector<float> Samples(const QString& path) {
  const QByteArray bytes = test::ReadFile(path);
  std::vector<float> samples(bytes.size() / sizeof(float));
  std::memcpy(samples.data(), bytes.data(), samples.size() * sizeof(float));
  return samples;
}

/// The samples of the simulator's ramp that fail to rise by one count, in these sample files laid end to end.
inline std::vector<double> SamplesAfterRampBreaks(const QStringList& paths) {
  return test::PythonNumbers(R"(
import sys, numpy as np
x = np.concatenate([np.fromfile(path, '<f4') for path in sys.argv[1:]]).astype(float)
steps = np.diff(x)
rising = steps[steps > 0].mean()
print(*x[1:][(abs(steps / rising - 1) > 0.1) & (abs(steps / rising + 32767) > 0.5)]))",
                             paths);
}

inline int RampBreaks(const QStringList& paths) {
  return static_cast<int>(SamplesAfterRampBreaks(paths).size());
}

}  // namespace qelora::writer
