#pragma once

#include "support/home.h"
#include "support/process.h"

namespace qelora::reader {

/// Runs numpy code that can call `channel(number, header, samples, extension, prefix)`, and returns the folder.
inline QString MakeRecord(const QString& name, const QString& code) {
  const QString folder = test::ScratchPath(name + '/');
  test::RunPython(R"(
import sys, numpy as np
def channel(number, header, samples, extension='ana', prefix=b''):
    name = '%ssig%04d.' % (sys.argv[1], number)
    open(name + 'anp', 'w', encoding='cp1251', newline='\r\n').write(header + '\n')
    open(name + extension, 'wb').write(prefix + samples.tobytes())
)" + code,
                  {folder});
  return folder;
}

/// A record of one second that starts at this time of one day.
inline QString MakeDatedRecord(const QString& name, const QByteArray& start) {
  const QString folder = test::ScratchPath(name + '/');
  test::WriteFile(folder + "sig0001.anp",
                  name.toUtf8() + "\r\nFRQ 100\r\nDATE  03-03-2013\r\nSTART  " + start + "\r\n");
  test::WriteFile(folder + "sig0001.ana", QByteArray(200, 1));
  return folder;
}

}  // namespace qelora::reader
