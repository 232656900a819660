#include <fcntl.h>
#include <sys/stat.h>

#include <QDir>
#include <QPrintPreviewDialog>
#include <QPrintPreviewWidget>
#include <chrono>
#include <csignal>
#include <cstring>
#include <thread>

#include "support/full_disk.h"
#include "support/remote/remote_window.h"
#include "viewer/recbrowse/data/table_file.h"
#include "viewer/recbrowse/shell/command_line.h"
#include "viewer/recbrowse/shell/document_files.h"
#include "viewer/recbrowse/tests/viewer.h"

namespace qelora::recbrowse {
namespace {

using test::ReadFile;
using test::ScratchPath;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr char kToneKeys[] = "FRQ 1000\nFORMAT f2\nDATE 14-12-2026\nSTART 12:30:45.123\nAFCH /curves/7.dtu";
constexpr char kTone[] = "(1 + 2 * np.sin(2 * np.pi * 50 * np.arange(10000) / 1000 + np.pi / 20)).astype('<f4')";

using Files = Viewer;

TEST_F(Files, AToneHasItsStatisticsAndIsSavedAsATableBesideItsPair) {
  const QString pair = Pair("тон ü", kToneKeys, kTone);
  const QByteArray header = ReadFile(pair);
  Open(ScratchPath("тон ü.ana"));
  EXPECT_EQ(View().windowTitle(), "тон ü.anp");
  EXPECT_THAT(Data().info_lines.mid(0, 6),
              ElementsAre("файл: " + ScratchPath("тон ü.ana"), "Начало: 14-12-2026 12:30:45.123000",
                          "Конец: 14-12-2026 12:30:55.123000", "Время записи: 10.000000с", "Частота: 1000.000000Гц",
                          "Формат: дробный по 4 байт"));
  EXPECT_EQ(Data().info_lines.last(), "файл поправок АЧХ измерительного тракта: /curves/7.dtu");
  EXPECT_EQ(Grid().Text({-2, 0}), " 14.12.2026 12:30:45.123000 + ");
  EXPECT_EQ(Grid().Text({9999, 0}), "9.999000");
  for (int row = 0; const double expected : {-0.9754, 2.9754, 1.0, 1.7321, 1.4143, 49.95}) {
    EXPECT_NEAR(Figure(row, 1), expected, 1e-4) << row;
    EXPECT_NEAR(Figure(row + 7, 1), expected, 1e-4) << row;
    ++row;
  }
  ApplyFormula(2, "sqr(<Y1>)");
  EXPECT_NEAR(Figure(2, 2), 3, 1e-4);

  const auto cells = [this] {
    QStringList texts = Data().info_lines;
    for (int row = -3; row < 10001; ++row) {
      for (int column = 0; column < 4; ++column) texts << Grid().Text({row, column}).trimmed();
    }
    return texts;
  };
  const QStringList before = cells();
  const auto x_figures = [this] { return std::array{Figure(2, 0), Figure(3, 0), Figure(4, 0)}; };
  const std::array computed_x = x_figures();
  EXPECT_EQ(test::ChooseFile([&] { Command("save").trigger(); }), ScratchPath("тон ü.dtu"));
  Command("close").trigger();
  EXPECT_FALSE(frame_->ActiveView());
  Open(ScratchPath("тон ü.dtu"));
  EXPECT_TRUE(cells() == before);
  EXPECT_THAT(x_figures(), testing::Pointwise(testing::DoubleNear(2e-6), computed_x));
  EXPECT_NEAR(Figure(5, 1), 49.95, 1e-3);
  EXPECT_EQ(ReadFile(pair), header);
  EXPECT_THAT(RecentFiles(), ElementsAre(ScratchPath("тон ü.dtu"), pair));

  test::ChooseFile([&] { Command("save_as").trigger(); }, ScratchPath("other.anp"));
  EXPECT_EQ(View().windowTitle(), "other.anp.dtu");
}

TEST_F(Files, CountsAreScaledAndSlowOrLongSignalsHaveDates) {
  Open(Pair("counts", "FORMAT i2\nABSVOLT 0,001\nGAIN 2\nSENSE 0.1\nDC 0.5", "np.full(3, 1000, '<i4')"));
  EXPECT_EQ(Grid().Text({0, 1}), "5.500000");
  EXPECT_EQ(Data().info_lines[1], "Начало: 02-02-2000 01:01:01.000000");

  Open(Pair("long", "FRQ 4\nDATE 05-03-2011\nSTART 14:07:09.25", "np.arange(14405, dtype='<i2')"));
  EXPECT_EQ(Grid().Text({1, 0}), "2011/03/05  14:07:09:500");
  EXPECT_EQ(Grid().Text({14404, 0}), "2011/03/05  15:07:10:250");
  EXPECT_EQ(Chart().AltCoords(), static_cast<int>(glchart::XMode::kDates));

  Open(Pair("slow", "FRQ 0.5\nAVERMAX 1\nAVERTIME 60\nSTART 10:00:00", "np.zeros(3, '<i2')"));
  EXPECT_THAT(Data().info_lines.mid(4, 3), ElementsAre("Частота: 0.500000Гц (1 точка на 00:00:02)",
                                                       "Время усреднения: 60.000000с", "Тип усреднения: Максимум"));
  EXPECT_TRUE(Grid().Text({2, 0}).endsWith("  10:02:00:000"));
}

TEST_F(Files, ASavedTableKeepsSmallValuesGapsAndLongerColumns) {
  const QString path = Table("dates.DTU",
                             "\xC2\xA0"
                             "12:30\nT\tA\tB\n\tВ\t\n2011/03/05  14:07:09#750\t1e-7\t-3.40282e+038\n\t\t2,5\n");
  Open(path);
  EXPECT_EQ(Grid().Text({0, 0}), "2011/03/05  14:07:09:750");
  EXPECT_EQ(Figure(2, 2), 2.5);
  Command("save").trigger();
  EXPECT_EQ(ReadFile(path),
            "\xEF\xBB\xBF\xC2\xA0"
            "12:30\r\nT\tA\tB\r\n\tВ\t\r\n2011/03/05  14:07:09#750\t1e-7\t-3.40282e+038\r\n\t\t2,5\r\n");
}

/// Files as the programs write them.
constexpr std::pair<const char*, const char*> kTables[] = {
    {"spectrum",
     "Узкополосный спектр\nSig 1\n# 3\nЧастотный диапазон - от 1Гц\nДата:   28-12-2026\nВремя:   9:05:00\n"
     "#TydeYData 1 #TypeXAxis 1 #TypeYAxis 2 #MathLX 1.000000e+000 #MathDX 1.000000e+002 #MathLY 0.000000e+000 "
     "#MathDY 1.200000e+002 #ClrFon 15724527 \n#ind 0 #ClrGrf 2105536 #LineWidth 2 \n"
     "Частота\tУровень\nГц\tдБ(1.0 мкВ)\n1.000000\t60.250000\n2.000000\t-3.40282e+038\n3.000000\t0.12345678\n"},
    {"norm",
     "#TydeYData 0 #TypeXAxis 0 #TypeYAxis 0 \n#ind 0 #ClrGrf 255 #LineWidth 2 \n#ind 3 #ClrGrf 65280 #LineWidth 1 \n"
     "Частота\tУровень\tНорма\nГц\tmV\tmV\n1\t60.25\t50\n2\t1.5\t50\n"},
    {"chart",
     "#TydeYData 0 #TypeXAxis 0 #TypeYAxis 1 #MathLX 0.000000e+000 #MathDX 1.000000e+002 #MathLY -3.000000e+000 "
     "#MathDY 5.000000e+000 #ClrFon 16777215 \n#ind 0 #ClrGrf 255 #LineWidth 1 \n#ind 1 #ClrGrf 65280 #LineWidth 1 \n"
     "a comment\nanother\n\n\n12:30:00\t1.000000\t2.000000\n12:30:01\t3.000000\t4.000000\n"},
    {"shaker",
     "Самописец\nПрибор\n#Osc 0 #Narrowspec 1 #TypeXAxis 0 #TypeYAxis 0 #TypeLine 1 #ClrFon 16777215\n"
     "#ind 0 #ClrGrf 255 #LineWidth 2\nДата==Время\tSig(скз)\nДата==Время\tg\n"
     "2026/12/28  09:05:00\t1.500000\n2026/12/28  09:05:01\t1.250000\n"},
    {"log",
     "Самописец сигналов\nЧастота дискретизации 25000.000000 Гц\nИнтервал между отсчетами 1.000000 с\n"
     "Дата:   09-03-2024\nВремя:  14:07:09\nДата==Время\tSig_1_1\tSig_1_2\t\nДата==Время\tmV\tГц\t\n"
     "2024/03/09  14:07:09\t1414.213600\t50.000000\n2024/03/09  14:07:10\tnan\t50.000000\n"},
    {"sweep",
     "Временная реализация сигнала\n12\n3,5\nЧастотный диапазон - от 0Гц до 500.000000Гц\nДата:   28-12-2026\n"
     "Время:   9:05:00\nВремя\tSig 1\tSig 2\nс\tmV\t \n0.000000\t1.000000\tnan\n0.001000\t-1.000000\t2.500000\n"},
    {"long signal",
     "Sig 1\n\nВремя\tSig 1\nс\tg\n3599.999840\t1.000000\n3599.999880\t1.500000\n3599.999920\t2.000000\n"
     "3599.999960\t2.500000\n3600.000000\t3.000000\n"},
    {"list",
     "Журнал\n\tFmin = 10 Гц\nВремя:   "
     "9:05:00\n№\tF*S1\t\n1.000000\t2.000000\n2.000000\t4.000000\n3.000000\t1.000000\n"},
    {"digits",
     "Журнал\n\nF\tA\t\nГц\tмВ\t\n1.049841e-005\t1414.213562\t\n5.000000e+001\t8.589973e+009\t\n"
     "1.049841e+002\t1.049841e-005\t\n"},
    {"commas", "a\n\nF\tA\nГц\tмВ\n0\t0,5\n1,5\t123456,789\n3\t-3,40282e+038\n"},
    {"days", "a\n\nДата\tA\nд\tмВ\n05.03.2011\t1\n06.03.2011\t2\n"},
    {"times", "a\n\nВремя\tA\nч\tмВ\n12:30\t1\n12:31\t2\n"},
    {"overflow", "a\n\nF\tA\nГц\tмВ\n1.#INF00\t-1.#IND00\n2\t1\n3\t1.#QNAN0\n"},
    {"orbit", "\n\n\n\n\n\n\n\n-0.001000\t1.000000\t2.000000\t3.000000\n0.000000\t4.000000\t5.000000\tnan\n"}};

TEST_F(Files, ATableOfAnyProgramIsSavedAsItWasButForWhatWasEdited) {
  constexpr int kEditedRow = 1;
  for (const auto& [name, text] : kTables) {
    const QString path = Table(QString(name) + ".dtu", "\xEF\xBB\xBF" + QByteArray(text).replace("\n", "\r\n"));
    Open(path);
    ASSERT_TRUE(Data().is_whole) << name;
    const int column = Data().HasDates() ? 1 : 0;
    View().Document()->EditValues([&](ResultData& data) {
      data.ObtainColumn(column).values.Set(kEditedRow, 77);
      return true;
    });
    QByteArrayList expected = QByteArray(text).split('\n');
    QByteArray& edited = expected[expected.size() - 1 - Data().LongestColumn() + kEditedRow];
    QByteArrayList cells = edited.split('\t');
    cells[column] = cells[column].contains(',') ? "77,000000" : "77.000000";
    edited = cells.join('\t');
    Command("save").trigger();
    EXPECT_EQ(ReadFile(path).mid(3).replace("\r\n", "\n"), expected.join('\n')) << name;
  }
}

TEST_F(Files, ATableWithoutATitleKeepsItsCaptionsWhereChannelsAreNamedByNumbers) {
  const QString path = Table("channels.dtu", "Корреляция\n1\t2\n\nДата:   28-12-2026\nF\tA\nмс\tg\n0\t3\n1\t4\n");
  Open(path);
  View().Document()->EditTexts([](ResultData& data) { data.info_lines[0].clear(); });
  Command("save").trigger();
  const auto table = ReadResultTable(path, [](int) {});
  ASSERT_TRUE(table);
  EXPECT_EQ(table->LongestColumn(), 2);
  EXPECT_EQ(table->columns[0].name, "F");
}

TEST_F(Files, AReportWithoutRowsKeepsItsCurves) {
  const QByteArray text =
      "\xEF\xBB\xBF#Osc 0 #Narrowspec 1\r\n#ind 0 #ClrGrf 156 #LineWidth 2\r\nВремя\tСтол\r\nс\tg\r\n";
  const QString path = Table("empty.dtu", text);
  Open(path);
  Command("save").trigger();
  EXPECT_EQ(ReadFile(path), text);
}

TEST_F(Files, TheFirstRowStaysARowWhenItsFirstColumnIsDeleted) {
  const std::pair<const char*, const char*> cases[] = {{"1\t+2.50\t7\n2\t+3.50\t8\n", "+2.50\t7\r\n+3.50\t8\r\n"},
                                                       {"1\tnan\t7\n2\t3.50\t8\n", "nan\t7\r\n3.50\t8\r\n"},
                                                       {"1\t\t7\n2\t\t8\n", "-3.40282e+038\t7\r\n\t8\r\n"}};
  for (const auto& [rows, expected] : cases) {
    const QString path = Table("first.dtu", QByteArray("a\n\nF\tA\tB\nHz\tV\tg\n") + rows);
    Open(path);
    View().Document()->EditValues([](ResultData& data) { return data.RemoveColumn(0); });
    Command("save").trigger();
    const auto table = ReadResultTable(path, [](int) {});
    ASSERT_TRUE(table);
    EXPECT_EQ(table->LongestColumn(), 2) << rows;
    EXPECT_EQ(table->columns[0].name, "A") << rows;
    EXPECT_TRUE(ReadFile(path).endsWith(QByteArray("\r\n") + expected)) << rows;
    Command("close").trigger();
  }
}

TEST_F(Files, ATableWithTextsAmongItsRowsIsSavedUnderAnotherName) {
  const QByteArray list = "F\tQ\tA\n500.00\t49.5 ± 0.06%\t  2.25 g\n______\nF\tQ\tA\n600\t50\t4\n";
  const QString path = Table("resonances.dtu", list);
  Open(path);
  EXPECT_EQ(test::ChooseFile([&] { Command("save").trigger(); }), ScratchPath("resonances_1.dtu"));
  EXPECT_EQ(ReadFile(path), list);
  EXPECT_THAT(Values(1), ElementsAre(49.5, 50));
  Command("save").trigger();
  EXPECT_EQ(View().windowTitle(), "resonances_1.dtu") << "which holds the whole table";
}

TEST_F(Files, WhatCannotBeReadOrWrittenIsTold) {
  const QString long_record = Pair("long", "FORMAT f2\nFRQ 25000", "np.zeros(0)");
  ASSERT_TRUE(QFile::resize(ScratchPath("long.ana"), 8'000'000'004));  // It takes no space.
  for (const QString& path : {ScratchPath("missing.dtu"), Table("lone.anp", "name\nFRQ 1"), Table("cut.gru", "QELORA"),
                              Table("table.txt", "1 2"), Pair("wide", "FORMAT f3", "np.zeros(3)"), long_record}) {
    EXPECT_FALSE(frame_->OpenDocument(path)) << path.toStdString();
    EXPECT_EQ(TakeMessage(),
              "Невозможно открыть файл! Возможно неправильная кодировка или более 2 000 000 000 отсчётов.");
  }
  EXPECT_TRUE(frame_->Views().empty());

  Table("UPPER.ANP", "name");
  const CRecbrowseView& upper = Open(Table("UPPER.ANA", "abcd"));
  EXPECT_EQ(Data().Length(1), 2);
  const QString path = Table("gone/table.dtu", "1 2");
  Open(path);
  ASSERT_TRUE(QDir(ScratchPath("gone")).removeRecursively());
  Command("save").trigger();
  EXPECT_TRUE(TakeMessage().startsWith("Не удалось открыть файл " + path + '\n'));
  ASSERT_TRUE(QDir().mkpath(ScratchPath("gone")));
  {
    const auto restore = test::LimitFileSize(10);
    Command("save").trigger();
    EXPECT_EQ(TakeMessage(), "Не удалось открыть файл " + path + '\n' + std::strerror(EFBIG));
  }
  EXPECT_EQ(&Open(ScratchPath("UPPER.ANP")), &upper);
}

TEST_F(Files, ATableThatIsCutWhileItIsReadIsNotTakenForWhole) {
  const QString path = Table("rewritten.dtu", QByteArray("1\t2\n").repeated(200'000));
  EXPECT_TRUE(ReadResultTable(path, [](int) {}));
  EXPECT_FALSE(ReadResultTable(path, [&](int) { QFile::resize(path, 4); }));
}

TEST_F(Files, ASmallFileThatIsBeingWrittenIsReadWhenItIsWhole) {
  const QByteArray whole = QByteArray("1\t2.5\n").repeated(300);
  const struct {
    qsizetype size;  // Of what is there at first.
    int pause_ms;
  } cases[] = {{600, 10}, {whole.size() - 3, 250}};
  for (const auto& [size, pause_ms] : cases) {
    const QString path = Table("small.dtu", whole.first(size));
    std::thread writer([&] {
      std::this_thread::sleep_for(std::chrono::milliseconds(pause_ms));
      Table("small.dtu", whole);
    });
    const std::optional<DocumentContents> contents = LoadDocument(path, [](int) {});
    writer.join();
    ASSERT_TRUE(contents);
    const Series<float>& values = contents->table.columns[1].values;
    EXPECT_EQ(values.Size(), 300);
    EXPECT_EQ(values[values.Size() - 1], 2.5) << pause_ms;
  }
}

TEST_F(Files, AFileThatIsWrittenAnewWhileItIsReadIsReadAgainAndALogThatGrowsIsNot) {
  const auto rows = [](char value) { return QByteArray("1\t?\n").replace('?', value).repeated(200'000); };
  const QString path = Table("rewritten.dtu", rows('2'));
  // Of one length, and while the second piece is read.
  const auto load = [&](int times) {
    return LoadDocument(path, [&, times](int percent) mutable {
      if (percent > 40 && percent < 90 && times-- > 0) Table("rewritten.dtu", rows(static_cast<char>('3' + times % 5)));
    });
  };
  for (const int times : {1, 2}) {
    const std::optional<DocumentContents> contents = load(times);
    ASSERT_TRUE(contents) << times;
    const Series<float>& values = contents->table.columns[1].values;
    ASSERT_EQ(values.Size(), 200'000);
    for (int row = 0; row < values.Size(); ++row) ASSERT_EQ(values[row], 3) << times << ' ' << row;
  }
  const QString stamp = FileStamp(path);
  EXPECT_FALSE(load(1000));
  EXPECT_EQ(CannotOpenText(path, stamp), "Невозможно открыть файл! Его изменяет другая программа.");

  const std::optional<DocumentContents> log = LoadDocument(path, [&](int) {
    QFile file(path);
    if (file.open(QIODevice::Append)) file.write("1\t2\n");
  });
  ASSERT_TRUE(log);
  EXPECT_GE(log->table.columns[1].values.Size(), 200'000);

  Pair("again", "FRQ 1000", "np.full(9, 1, '<i2')");
  const std::optional<DocumentContents> signal =
      LoadDocument(ScratchPath("again.anp"), [&, times = 1](int percent) mutable {
        if (percent == 10 && times-- > 0) Pair("again", "FRQ 1000\nDC 5", "np.full(9, 2, '<i2')");
      });
  ASSERT_TRUE(signal);
  EXPECT_EQ(signal->table.columns[1].values[0], 7) << "The header is as new as the samples.";
}

TEST_F(Files, APairThatIsReplacedWhileItIsReadIsReadAgain) {
  Pair("pair", "FRQ 1000", "np.full(9, 1, '<i2')");
  Pair("newer", "FRQ 1000\nDC 5", "np.full(9, 2, '<i2')");
  const auto contents = LoadDocument(ScratchPath("pair.anp"), [](int percent) {
    if (percent != 50) return;
    for (const char* extension : {".anp", ".ana"})
      std::rename(qPrintable(ScratchPath(QString("newer") + extension)),
                  qPrintable(ScratchPath(QString("pair") + extension)));
  });
  ASSERT_TRUE(contents);
  EXPECT_EQ(contents->table.columns[1].values[0], 7) << "The header is as new as the samples.";
}

TEST_F(Files, AFileThatIsOnlyTouchedWhileItIsReadOpens) {
  const QString path = Table("touched.dtu", QByteArray("1\t2\n").repeated(200'000));
  EXPECT_TRUE(LoadDocument(path, [&](int) { ::utimensat(AT_FDCWD, qPrintable(path), nullptr, 0); }));
}

TEST_F(Files, AFileThatHasChangedIsReadAgainUnlessItWasEditedHere) {
  const QString path = Pair("growing", "FRQ 1000", "np.arange(3, dtype='<i2')");
  Open(path);
  Pair("growing", "FRQ 1000", "np.arange(5, dtype='<i2')");
  Open(path);
  EXPECT_EQ(Data().Length(1), 5);
  ApplyFormula(1, "7");
  Pair("growing", "FRQ 1000", "np.arange(9, dtype='<i2')");
  Open(path);
  EXPECT_EQ(Data().Length(1), 5);
  EXPECT_EQ(frame_->Views().size(), 1);
}

TEST_F(Files, AFileThatHasChangedIsNotReplacedUnasked) {
  const QString path = Table("shared.dtu", "1\t2\n");
  Open(path);
  ApplyFormula(1, "7");
  Table("shared.dtu", "from elsewhere");
  const auto save = [&](QMessageBox::StandardButton answer) {
    EXPECT_TRUE(test::InModalDialog([&] { Command("save").trigger(); },
                                    [&](QWidget& box) { dynamic_cast<QMessageBox&>(box).button(answer)->click(); }));
  };
  save(QMessageBox::Cancel);
  EXPECT_EQ(ReadFile(path), "from elsewhere");
  EXPECT_TRUE(View().Document()->IsModified());
  save(QMessageBox::Ok);
  EXPECT_TRUE(ReadFile(path).endsWith("1.000000\t7.000000\r\n"));
  EXPECT_FALSE(View().Document()->HasChangedFile());
}

TEST_F(Files, ClosingTheLastWindowOfAnEditedDocumentOffersToSave) {
  const QString path = Table("edited.dtu", "1\t2\n");
  Open(path);
  ApplyFormula(1, "7");
  Command("new_window").trigger();
  EXPECT_TRUE(View().parentWidget()->close());
  ASSERT_TRUE(test::WaitFor([&] { return frame_->Views().size() == 1 && View().windowTitle() == "edited.dtu"; }));
  for (const auto answer : {QMessageBox::Cancel, QMessageBox::Save}) {
    ASSERT_TRUE(test::InModalDialog([&] { EXPECT_EQ(View().parentWidget()->close(), answer == QMessageBox::Save); },
                                    [&](QWidget& box) { dynamic_cast<QMessageBox&>(box).button(answer)->click(); }));
  }
  EXPECT_TRUE(ReadFile(path).endsWith("1\t7.000000\r\n"));
}

TEST_F(Files, TheWindowsCrossEndsTheProgramOnceItsQuestionIsAnswered) {
  test::RemoteWindow viewer("recbrowse", {Table("edited.dtu", "1\t2\n")});
  viewer.Press("Таблица");
  viewer.CopyTable("table");
  viewer.Press("Вставить");
  for (const char* answer : {"Отмена", "Отклонить"}) {
    ASSERT_TRUE(viewer.process().IsRunning());
    viewer.CloseWindowOf("table");
    viewer.Press(answer);
  }
  EXPECT_EQ(viewer.process().WaitForExit(), 0);
}

TEST_F(Files, AReportIsPreviewedAndPrintedFromTheCommandLine) {
  const QString pair = Pair("tone", kToneKeys, kTone);
  Open(pair);
  ASSERT_TRUE(test::InModalDialog(
      [&] { Command("preview").trigger(); },
      [](QWidget& preview) {
        EXPECT_TRUE(qobject_cast<QPrintPreviewDialog*>(&preview));
        EXPECT_TRUE(test::WaitFor([&] { return preview.findChild<QPrintPreviewWidget*>()->pageCount() == 1; }));
      }));

  const QString pdf = ScratchPath("report.pdf");
  ASSERT_EQ(test::Process("recbrowse", {"/pt", pair, pdf}).WaitForExit(), 0);
  const auto run = [](const QString& tool, const QStringList& arguments) {
    test::Process process("/usr/bin/" + tool, arguments);
    EXPECT_EQ(process.WaitForExit(), 0);
    return process.ReadAll().simplified().toStdString();
  };
  EXPECT_THAT(run("pdfinfo", {pdf}), testing::AllOf(HasSubstr("Pages: 1 "), HasSubstr("792 x 612 pts")));
  const std::string text = run("pdftotext", {"-layout", pdf, "-"});
  for (const QString& line : Data().info_lines.mid(0, 7) + QStringList{"Отчёт:", "Параметры:"}) {
    EXPECT_THAT(text, HasSubstr(line.toStdString()));
  }
  EXPECT_THAT(text, Not(HasSubstr(Data().info_lines[7].toStdString())));
  EXPECT_THAT(text, testing::ContainsRegex(R"(Дата, время печати отчета: [0-9]{2}\.[0-9]{2}\.[0-9]{4} - [0-9:]{8})"));
  run("pdftoppm", {"-r", "50", "-singlefile", pdf, ScratchPath("page")});
  const QImage page(ScratchPath("page.ppm"));
  EXPECT_EQ(page.pixel(page.width() / 2, page.height() * 6 / 10), qRgb(0xA8, 0x20, 0x20));

  EXPECT_EQ(test::Process("recbrowse", {"/pt", pair, ScratchPath("no") + "/folder.pdf"}).WaitForExit(), 1);
}

TEST(CommandLine, OnlyWholeWordsAreSwitches) {
  using Action = CommandLine::Action;
  const std::pair<QStringList, CommandLine> cases[] = {
      {{"/p/a.dtu", "/dde.anp"}, {Action::kOpen, {"/p/a.dtu", "/dde.anp"}}},
      {{"/P", "a.dtu"}, {Action::kPrint, {"a.dtu"}}},
      {{"/pt", "a.dtu", "laser", "driver", "port"}, {Action::kPrint, {"a.dtu"}, "laser"}},
      {{"/Unregserver"}, {Action::kNothing}}};
  for (const auto& [arguments, command] : cases) EXPECT_EQ(ParseCommandLine(arguments), command);
}

TEST_F(Files, TheProgramOpensItsArgumentWithoutAServerAndEndsOnRequest) {
  const QString path = Table("argument.dtu", "1 2");
  test::Process viewer("recbrowse", {path});
  ASSERT_TRUE(test::WaitFor([&] { return RecentFiles().contains(path); }));
  EXPECT_THAT(test::ProcessesInHome(), ElementsAre(viewer.Id()));
  viewer.Signal(SIGTERM);
  EXPECT_EQ(viewer.WaitForExit(), 0);
}

}  // namespace
}  // namespace qelora::recbrowse
