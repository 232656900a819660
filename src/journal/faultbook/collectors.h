#pragma once

#include <QSize>
#include <QString>

#include "journal/faultbook/report_data.h"

/// The report's rows about this machine. What cannot be found out is an empty text or a zero. Nothing here waits.
/// `root` is the folder that holds proc/ and sys/.
namespace qelora::faultbook {

struct Display {
  QSize pixels;
  int bits_per_pixel = 0;
};

/// Processor, memory and display.
ReportRows CollectComputerRows(const Display& display, const QString& root = "/");

/// Our USB modules that are plugged in, with the date and version of the program that drives them.
ReportRows CollectDeviceRows(const QString& root = "/");

/// The suite's folders and other registry values.
ReportRows CollectSettingRows();

/// The versions and sizes of the main programs and libraries.
ReportRows CollectFileRows();

/// "-.-" for a missing file, nothing for one that is no binary, else the version of this build and the file's size.
QString DescribeInstalledFile(const QString& path);

}  // namespace qelora::faultbook
