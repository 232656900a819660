// Precompiled for every test.

#include "printers.h"
#include "widgets.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QProcess>
#include <QSignalSpy>
#include <QTest>
