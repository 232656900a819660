#include <gmock/gmock.h>

#include <QDir>
#include <QDirIterator>
#include <QImage>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <algorithm>

#include "support/home.h"
#include "support/process.h"

namespace qelora {
namespace {

using testing::IsEmpty;

QStringList Captures(const QString& file, const QString& pattern) {
  const QRegularExpression expression(pattern, QRegularExpression::MultilineOption);
  QStringList captures;
  for (const auto& match : expression.globalMatch(QString::fromUtf8(test::ReadFile(file)))) {
    captures << match.captured(1);
  }
  return captures;
}

/// The pages to which links lead from `start`, at any depth. A dead link fails the test.
QSet<QString> FollowLinks(QStringList start) {
  QSet<QString> reached;
  while (!start.isEmpty()) {
    const QFileInfo page(start.takeLast());
    if (page.suffix() != "md" || reached.contains(page.canonicalFilePath())) continue;
    reached << page.canonicalFilePath();
    for (const QString& link : Captures(page.filePath(), R"(\]\(([\w./-]+)[)#])")) {
      if (page.dir().exists(link)) {
        start << QDir::cleanPath(page.dir().filePath(link));
      } else {
        ADD_FAILURE() << qPrintable(page.filePath() + " links to " + link);
      }
    }
  }
  return reached;
}

QStringList FilesBelow(const QString& folder, const QString& pattern) {
  QStringList files;
  for (QDirIterator it(folder, {pattern}, QDir::Files, QDirIterator::Subdirectories); it.hasNext();) {
    files << it.nextFileInfo().canonicalFilePath();
  }
  return files;
}

TEST(Documents, LinksFromTheReadmeReachEveryPageAndNoneIsDead) {
  const QSet<QString> reached = FollowLinks({QELORA_SOURCES "/README.md"});
  for (const QString& page : FilesBelow(QELORA_SOURCES "/docs", "*.md")) {
    EXPECT_TRUE(reached.contains(page)) << qPrintable(page);
  }
}

/// The folder of the CMakeLists.txt that builds a file.
QString ComponentOf(const QString& file) {
  QDir folder = QFileInfo(file).dir();
  while (!folder.exists("CMakeLists.txt") && folder.cdUp()) continue;
  return folder.path();
}

// The linker alone would let through whatever a header defines, and what a linked library passes on.
TEST(Layers, ASourceIncludesOnlyItsOwnComponentAndTheLibrariesThatItLinks) {
  const QDir sources(QFileInfo(QELORA_SOURCES "/src").canonicalFilePath());
  const QStringList links = Captures(QELORA_LINKS, "^(.+)$");
  const QStringList files = FilesBelow(sources.path(), "*.cpp") + FilesBelow(sources.path(), "*.h");
  ASSERT_FALSE(files.isEmpty());
  for (const QString& file : files) {
    if (sources.relativeFilePath(file).contains("/tests/")) continue;
    const QString own = sources.relativeFilePath(ComponentOf(file));
    for (const QString& include : Captures(file, R"(^\s*#\s*include\s*([<"][^>"]+\.h)[>"])")) {
      const QString header = include.mid(1);
      if (!sources.exists(header)) {
        EXPECT_TRUE(include.startsWith('<')) << qPrintable(file + ": " + header + " does not start at src/");
        continue;
      }
      const QString used = sources.relativeFilePath(ComponentOf(sources.filePath(header)));
      EXPECT_TRUE(used == own || links.contains(own + ' ' + used))
          << qPrintable(file + " includes " + header + ", but " + used + " is no library in the LINK of " + own);
    }
  }
}

/// The row of a component in the table of layers, from the bottom. A folder that it does not name fails the test.
qsizetype LayerOf(const QString& component) {
  const QList<QStringList> layers{{"dsp", "platform"},
                                  {"formats", "qxadc"},
                                  {"drivers"},
                                  {"simulator"},
                                  {"activex", "server"},
                                  {"frame"},
                                  {"analysis", "automation", "devices", "gateways", "generators", "graphs", "journal",
                                   "measurements", "net", "recording", "registration", "sync", "viewer"}};
  const auto holds_it = [&](const QStringList& folders) { return folders.contains(component.section('/', 0, 0)); };
  const auto layer = std::ranges::find_if(layers, holds_it);
  EXPECT_NE(layer, layers.end()) << qPrintable(component + " is in no layer");
  return layer - layers.begin();
}

TEST(Layers, NoComponentLinksALibraryOfAHigherLayer) {
  // Paths that begin with ".." are tests, benchmarks and Qt.
  const QStringList links = Captures(QELORA_LINKS, R"(^(\w\S* \w\S*)$)");
  ASSERT_FALSE(links.isEmpty());
  for (const QString& folder : QDir(QELORA_SOURCES "/src").entryList(QDir::Dirs | QDir::NoDotAndDotDot))
    LayerOf(folder);
  for (const QString& link : links) {
    EXPECT_GE(LayerOf(link.section(' ', 0, 0)), LayerOf(link.section(' ', 1))) << qPrintable(link);
  }
}

// Qt would read whatever file a channel's name gives as an image. The frame keeps labels and tool tips from that, and
// its help window shows only the suite's own pages.
TEST(Texts, OnlyTheFrameMakesAnApplicationOrShowsMarkup) {
  const QString forbidden = R"(\b(QApplication \w+[({]|: public QApplication|QText(?:Edit|Browser|Document)|)"
                            R"(QStaticText|QGraphicsTextItem|\w+Html\(|RichText|MarkdownText))";
  for (const QString& file : FilesBelow(QELORA_SOURCES "/src", "*.cpp") + FilesBelow(QELORA_SOURCES "/src", "*.h")) {
    if (file.contains("/tests/") || file.contains("/src/frame/")) continue;
    EXPECT_THAT(Captures(file, forbidden), IsEmpty()) << qPrintable(file);
  }
}

// An empty part of a search path stands for the current folder, which may hold somebody's records and what came with
// them.
TEST(Programs, LoadNoLibraryFromTheFolderInWhichTheyAreStarted) {
  for (const QString& folder : {QStringLiteral(QELORA_BUILD "/bin"), QStringLiteral(QELORA_BUILD "/lib")}) {
    QStringList arguments{"-dW"};
    for (const QFileInfo& file : QDir(folder).entryInfoList(QDir::Files | QDir::Executable)) {
      arguments << file.filePath();
    }
    test::Process readelf("/usr/bin/readelf", arguments);
    ASSERT_EQ(readelf.WaitForExit(), 0);
    const QStringList paths = readelf.ReadAll().split('\n').filter("PATH)");
    ASSERT_FALSE(paths.isEmpty());
    for (const QString& path : paths) {
      EXPECT_TRUE(path.endsWith("[$ORIGIN/../lib]")) << qPrintable(path);
    }
  }
}

// What the libraries depend on is left out of the package, since finding it takes a minute.
TEST(Package, HoldsAllThatEachProgramNeedsAndNoPathOfTheBuild) {
  const QTemporaryDir folder;
  test::Process cpack(QELORA_CPACK, {"--config", (QELORA_BUILD "/CPackConfig.cmake"), "-B", folder.path(), "-D",
                                     "CPACK_DEBIAN_PACKAGE_SHLIBDEPS=OFF", "-D", "CPACK_DEBIAN_COMPRESSION_TYPE=gzip"});
  ASSERT_EQ(cpack.WaitForExit(), 0) << qPrintable(cpack.ReadAll());
  const QStringList packages = QDir(folder.path()).entryList({"qelora_*.deb"});
  ASSERT_EQ(packages.size(), 1);
  const QString root = folder.filePath("a root");
  ASSERT_EQ(test::Process("/usr/bin/dpkg-deb", {"-x", folder.filePath(packages[0]), root}).WaitForExit(), 0);

  const QStringList services{"acqserver", "mbbridge", "qxhost"};
  const QStringList categories = Captures(root + "/usr/share/qelora/qelora.menu", "<Category>(.*)</Category>");
  EXPECT_EQ(QFile::symLinkTarget(root + "/etc/xdg/menus/applications-merged/qelora.menu"),
            "/usr/share/qelora/qelora.menu");
  const QStringList programs = QDir(root + "/usr/bin").entryList(QDir::Files | QDir::Executable);
  ASSERT_GT(programs.size(), services.size());
  for (const QString& name : programs) {
    SCOPED_TRACE(qPrintable(name));
    test::Process ldd("/usr/bin/ldd", {root + "/usr/lib/qelora/bin/" + name});
    ASSERT_EQ(ldd.WaitForExit(), 0);
    const QStringList libraries = ldd.ReadAll().split('\n').filter("libqelora_");
    EXPECT_THAT(libraries, testing::Not(IsEmpty()));
    EXPECT_EQ(libraries.filter(root), libraries);
    EXPECT_TRUE(QFile::exists(root + "/usr/lib/qelora/share/qelora/docs/programs/" + name + ".md"));
    if (services.contains(name)) continue;

    const QString entry = root + "/usr/share/applications/qelora-" + name + ".desktop";
    ASSERT_TRUE(QFile::exists(entry)) << "its qelora_add_program needs a TITLE";
    EXPECT_EQ(Captures(entry, "^Exec=\"(.*)\"(?: %F)?$"), QStringList{"/usr/bin/" + name});
    EXPECT_EQ(Captures(entry, "^Categories=(.*);$"), categories);
    EXPECT_FALSE(QImage(root + Captures(entry, "^Icon=(.*)$").value(0)).isNull());
    const QString types = root + "/usr/share/mime/packages/qelora-" + name + ".xml";
    EXPECT_EQ(Captures(entry, "^MimeType=(.*);$").join(';'), Captures(types, "<mime-type type=\"(.*)\"").join(';'));
    EXPECT_EQ(Captures(entry, "( %F)$").size(), QFile::exists(types));
  }
  FollowLinks(FilesBelow(root, "*.md"));
  const QByteArray sources = QFileInfo(QELORA_SOURCES).canonicalFilePath().toUtf8() + '/';
  for (const QString& file : FilesBelow(root + "/usr", "*")) {
    EXPECT_FALSE(test::ReadFile(file).contains(sources)) << qPrintable(file);
  }
}

}  // namespace
}  // namespace qelora
