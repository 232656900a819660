#pragma once

#include <QMainWindow>
#include <QPointer>
#include <QTimer>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "frame/result_queue.h"
#include "frame/server_connection.h"
#include "generators/common/channel_dialog.h"
#include "generators/common/control/law_host.h"
#include "generators/common/control/profile_file.h"
#include "generators/common/control/shaker_info.h"
#include "generators/common/indicator_group.h"
#include "generators/common/journal.h"
#include "generators/common/program.h"
#include "generators/common/result_window.h"
#include "generators/common/transfer_fields.h"
#include "platform/keys/urgent_key.h"
#include "server/dataport/dataport.h"

class QAbstractButton;
class QGridLayout;
class QMessageBox;

namespace qelora::activex {
class CKnobctlCtrl;
}

namespace qelora::shaker {

/// The main window of every shaker program: generator, shaker, channels, projects, journal, and the run of a test from
/// the start checks to the question after an alarm. docs/shakers.md tells how a program builds on it.
///
/// A program's constructor only adds widgets; `FinishInit` connects. `Shutdown` must come before its members end.
class MainWindow : public QMainWindow, public TestSource {
  Q_OBJECT

 public:
  void FinishInit();
  /// Ends a test, silences the output, saves the settings and disconnects. Later calls do nothing.
  void Shutdown();
  bool IsClosed() const { return is_closed_; }

  void AddJournalEntry(const JournalEntry& entry);
  /// As the menu does once the user has chosen a file. Both journal their outcome.
  void OpenProject(const QString& path);
  void SaveProjectAs(const QString& name);

  TestFacts Facts() const override;
  std::vector<CHANNELINFO> ResultRows() const override;
  RecordedTest Recorded() const override { return recorded_.value_or(TestSource::Recorded()); }
  /// From the start until the law's last event has arrived.
  bool IsRunning() const override { return host_.HasLaw(); }

 protected:
  /// A button of the left column, with its entry in "Настройки". Neither acts during a test.
  struct SetupStep {
    QString picture;  ///< Its name among the resources in ":/shaker"; also the button's `objectName`.
    QString tool_tip;
    QString menu_text;  ///< Empty for no entry.
    std::function<void()> open;
    /// The condition of a start that the sign beside the button shows.
    std::function<bool()> is_ready;
    JournalEntry refusal;
    /// For an editor: whether it shows anything that is yet to be applied. Nothing starts while it is open so.
    std::function<bool()> has_edits = {};
  };

  /// It adds the steps of the shaker editor and of the device manager.
  explicit MainWindow(const Program& program);

  // For the program's constructor.

  void AddSetupStep(SetupStep step);
  /// A step that shows a dialog, which a start hides. `SetupStep::open` fills it, but not while it is open: what is
  /// being edited stays.
  void AddEditorStep(QDialog* editor, SetupStep step);
  CVibroChan* AddChannelStep(const ChannelDialogStyle& style);
  /// A button at the lower left that shows a window, and unless `menu_text` is empty an entry in "Файл". A
  /// `ResultWindow` is reloaded at each start and with each project.
  void AddResultWindow(QDialog* window, const QString& picture, const QString& menu_text);
  IndicatorGroup* AddIndicatorGroup(const QString& title);
  /// An entry of "Вид" that shows and hides the group.
  QAction* AddViewToggle(const QString& text, QWidget* group, bool is_on);
  /// `changed` is called when the user moves a bound, or turns their watch on or off.
  TransferFields AddTransferFields(const TransferFields::Style& style, const std::function<void()>& changed);

  // The program's hooks.

  /// A refused file must change nothing.
  virtual std::optional<ProfileError> LoadProfile(const QString& path) = 0;
  virtual bool SaveProfile(const QString& path) const = 0;
  /// Why this test must not start although all its steps are ready.
  virtual std::optional<JournalEntry> CheckTest() const { return {}; }
  /// Clears the results and makes the law, for the rows that `ResultRows` gives from now on.
  virtual std::unique_ptr<ControlLaw> BeginTest(const LawContext& context) = 0;
  /// What the log says of the test that has just begun, after the shaker's line.
  virtual QStringList SetupLines() const = 0;

  /// The rows that a test would have now. A program without the channel dialog gives its own.
  virtual std::vector<CHANNELINFO> TestRows() const { return channels_.TestRows(); }
  /// The names of the control channels that a test needs and that are not there.
  virtual QStringList MissingControls() const { return channels_.MissingControls(); }
  virtual QString TestName() const { return program_.test_name; }
  /// Whether the profile is still the one by which the results were measured. A project that is saved with it gives the
  /// test its name.
  virtual bool HasTestedProfile() const { return true; }
  virtual void OnTestNamed() {}
  virtual void OnResumedAfterAlarm() {}
  virtual void OnTestEnded() {}
  /// Five times a second while no test runs.
  virtual void OnIdle() {}

  // For the program's own use.

  /// A function for the law's thread, which hands its argument to `receiver` on this one, in order with the law's
  /// events.
  template <typename Result, typename Window>
  std::function<void(Result)> Receiver(void (Window::*receiver)(const Result&)) {
    return [this, receiver](Result result) {
      deliveries_.Post(
          [this, receiver, result = std::move(result)] { (static_cast<Window*>(this)->*receiver)(result); });
    };
  }
  /// Has the command run on the thread of the law that `BeginTest` made, if it is running.
  template <typename Law>
  void TellLaw(std::function<void(Law&)> command) {
    host_.Post([command = std::move(command)](ControlLaw& law) { command(static_cast<Law&>(law)); });
  }

  /// With `counts_down` the display shows the time that is left.
  void ShowTimes(double elapsed_s, double total_s, bool counts_down = false);
  void ShowTitle();
  void ReloadResultWindows();

  /// All 0 while there is no valid file.
  const SHAKERINFO& shaker() const { return shaker_; }
  /// Whether the results are those of a test. They and its profile then stay until another starts, or a project is
  /// opened.
  bool HasTestResults() const { return !test_.rows.empty(); }
  ChannelSetup& channels() { return channels_; }
  const ChannelSetup& channels() const { return channels_; }
  glchart::CGlchartCtrl& chart() const { return *chart_; }
  /// The group of the two times, to which a program may add.
  IndicatorGroup& times() const { return *times_; }
  dataport::CDataportCtrl& data() { return data_; }
  /// Has `Program::published_channels` channels, for the program to describe.
  dataport::CDataportCtrl& publisher() { return publisher_; }
  /// Null without a generator.
  Port* port() const { return host_.port(); }

  void closeEvent(QCloseEvent* event) override;
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  struct Step {
    SetupStep setup;
    QLabel* sign;
    std::optional<bool> shown_ready = {};
  };
  struct Editor {
    QDialog* dialog;
    std::function<bool()> has_edits;
  };

  // main_window_layout.cpp
  void BuildMenus();
  void BuildLayout();
  void ShowSigns();
  void ShowRunButtons(bool is_paused);
  void ShowAbout();

  // main_window.cpp
  void ConnectGenerator();
  void FindGenerator();
  void NoteRateChange(Generator::RateChange change, const QString& success, const JournalEntry& failure);
  void ListenForEmergencyKey();
  void KeepStopWithinReach(QObject* watched, QEvent* event);
  void SwitchGenerator(const std::optional<GENERATORINFO>& output);
  void SetRates(const Rates& rates = {});
  void SetUpGenerator();
  void Tick();
  /// The server then lists the record in place of its modules, whose outputs stand still.
  bool IsRecordOpen() const { return data_.IsFileGPS() != 0; }
  void RefreshSensors();
  bool HasAccelerationChannel() const;
  void ReadShaker();
  void Launch(const QString& program);
  void PollChildProcesses();
  void JournalChannels();
  void LoseServer();

  // main_window_projects.cpp
  void RestoreProject();
  void AskAndOpenProject();
  void AskAndSaveProject();
  bool WriteProject(const QString& path);
  void SetProject(const QString& path);
  bool WriteSettings() const;

  // main_window_run.cpp
  void StartTest();
  std::vector<JournalEntry> Refusals();
  std::vector<JournalEntry> CheckChannels();
  void StopTest();
  /// Journals each emergency stop, before any other news of the test that it has ended.
  void NoteEmergencyStops();
  /// Takes in all that has happened while this thread was busy.
  void CatchUp();
  void OnLawEvent(const LawEvent& event);
  void AskResume();
  void RestoreRates();
  void DismissQuestion();
  void EndTest();
  JournalEntry OutputRateFailure(double rate_hz = kOutputRateHz) const;
  JournalEntry InputRateFailure(double rate_hz = kInputRateHz) const;

  const Program program_;
  dataport::CDataportCtrl data_;
  dataport::CDataportCtrl publisher_;
  frame::ServerConnection connection_{data_};
  Generator generator_{data_};
  bool awaits_modules_ = false;  ///< The program was started under an open record, which hides them.
  QString module_text_;
  SHAKERINFO shaker_;
  ChannelSetup channels_;
  /// The one that the results belong to, as it began; without rows for none.
  RecordedTest test_;
  /// The last test, once another project has been opened.
  std::optional<RecordedTest> recorded_;
  std::vector<qint64> children_;
  QString project_;
  QString loaded_project_;
  double elapsed_s_ = 0;
  double total_s_ = 0;
  bool is_stopping_ = false;
  bool is_closed_ = false;

  Journal journal_;
  std::vector<Step> steps_;
  std::vector<Editor> editors_;
  CVibroChan* channel_dialog_ = nullptr;
  glchart::CGlchartCtrl* chart_;
  IndicatorGroup* times_;
  activex::CKnobctlCtrl* current_time_;
  activex::CKnobctlCtrl* total_time_;
  QGridLayout* step_column_;
  QVBoxLayout* result_column_;
  QVBoxLayout* indicator_column_;
  QAbstractButton* start_button_;
  QAbstractButton* stop_button_;
  QAbstractButton* pause_button_;
  QMenu* file_menu_;
  QMenu* view_menu_;
  QMenu* settings_menu_;
  QAction* save_action_;
  QAction* exit_separator_;
  QPointer<QMessageBox> question_;
  QTimer tick_;

  frame::ResultQueue<std::function<void()>> deliveries_{frame::Delivery::kEvery, [](const auto& call) { call(); }};
  LawHost host_;
  int noted_stops_ = 0;
  int stops_before_input_ = 0;  ///< When the latest click or key came in.
  std::unique_ptr<platform::UrgentKey> emergency_key_;
};

/// The whole `main` of a shaker program. Of all of them only one runs at a time; another ends at once.
int RunProgram(int argc, char** argv, const std::function<std::unique_ptr<MainWindow>()>& make_window);

}  // namespace qelora::shaker
