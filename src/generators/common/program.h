#pragma once

#include <QString>
#include <QStringList>

#include "generators/common/control/journal_entry.h"

namespace qelora::shaker {

/// The clauses of a program's test procedure that the window itself cites; 0 cites none.
struct Clauses {
  int no_analyser = 19;
  int output_rate = 20;
  int input_rate = 21;
  int no_generator = 22;
  int no_shaker = 23;
  int no_sensors = 24;
  int no_control_channel = 25;
  int log_file = 39;
  int lagging_generator = 41;
  int lost_link = 0;
  int unreadable_profile = 0;
  int outdated_profile = 0;
  int unwritable_profile = 0;
};

/// What the programs word differently.
struct Wording {
  QString already_running = "Виброиспытания уже идут!";
  QString no_control_channel = "Не выбрано ни одного контрольного канала!";
  QString pause_pressed = "Нажата кнопка \"ПАУЗА\"";
  QString pause_released = "Отжата кнопка \"ПАУЗА\"";
  /// After "Генератор 0 - прибор.", before the control channels.
  QString after_generator = " ";

  QString open_project = "Открыть проект ...";
  QString save_project = "Сохранить проект ...";
  QString save_project_as = "Сохранить проект как ...";
  QString about = "О программе ...";
  QString shaker_editor = "Параметры вибростенда";
  QString device_manager = "Параметры измерительных каналов";
  QString channel_dialog = "Параметры контроля";  ///< Empty for no entry in the menu.
};

struct ProjectFiles {
  QString extension;  ///< With its point.
  QString filter;
  QString open_title;
  QString save_title;
  /// In the template folder. The first one is opened on the example rig while no profile is remembered.
  QStringList examples;
  /// Whether they are copied into the folder of settings at the first start.
  bool copies_examples = true;
};

/// All in which one shaker program's main window differs from another's, but for its indicators and hooks.
struct Program {
  QString test_name;    ///< With which the title begins.
  QString description;  ///< For the about box.
  QString log_file;
  QString settings_file;
  bool settings_have_colors = true;
  ProjectFiles projects;

  QString clause_prefix;  ///< "п. 4.4."
  Clauses clauses = {};
  Wording wording = {};
  ServerErrorStyle server_error = {};
  Color rate_failure_color = kFaultColor;
  /// Whether a start with a lagging generator also journals the server's error -11.
  bool lag_is_server_error = false;

  int published_channels = 0;
  /// By how much the output must be faster than the inputs; 0 takes any whole multiple.
  int rate_ratio = 0;
};

}  // namespace qelora::shaker
