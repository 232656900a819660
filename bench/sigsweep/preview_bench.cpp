#include <sys/resource.h>

#include <QFile>
#include <stdexcept>

#include "recording/sigsweep/preview.h"
#include "support/home.h"
#include "support/speed_target.h"

namespace qelora::sigsweep {
namespace {

const bench::SpeedTarget kPreviewMemory("sigsweep: preview of a 1 GB file, peak MB of the process", 50, [] {
  const QString folder = test::ScratchPath("record/");
  test::WriteFile(folder + "sig0001.anp", "name\nCOMMENT\nABSVOLT 1\nFRQ 25000\nFORMAT i\n");
  QFile::resize(test::WriteFile(folder + "sig0001.ana", {}), 1 << 30);
  const ServedFolders served(test::WriteFile(test::ScratchPath("list"), folder.toUtf8()));
  if (BuildPreviewRecords(folder, served, {}).at(0).record.sample_count != 1 << 29)
    throw std::runtime_error("no preview");
  rusage usage{};
  ::getrusage(RUSAGE_SELF, &usage);
  return static_cast<double>(usage.ru_maxrss) / 1024;
});

}  // namespace
}  // namespace qelora::sigsweep
