#pragma once

#include "capture/base/widgets/title_bar.h"

#include <QHash>
#include <QJsonObject>
#include <QList>
#include <QMainWindow>
#include <QPixmap>
#include <QPointer>
#include <QTimer>
#include <array>
#include <memory>
#include <opencv2/core.hpp>

class AutoCaptureThread;
class CaptureQueue;
class CButtonsBox;
class CCheckDeviceThread;
class CGraphicsModule;
class CImageListWidget;
class CImageProThreadManager;
class CPreferenceDialog;
class CVideoFrame;
class QLabel;
class QMenu;
class QSplitter;
class QToolButton;
class QTranslator;
class ZButtonGroup;
class ZFloatButton;
class ZFunctionsContainer;
class ZOCRThreadManager;
struct OnePicture;
struct OneTaskPicture;

// The event loop ends with this code when a fresh main window is to be built.
constexpr int kRestartCode = 1000000;

// The capture application's one window. main builds it, shows it, runs the event loop and destroys
// it; a restart does so again. It owns the user's configuration document, the threads that process
// pictures and the watch over the cameras, and lives on the main thread with everything it shows.
//
// The class is spread over one source file for each theme; the groups below name them.
class VidorraQTMainWindow : public QMainWindow
{
    Q_OBJECT

public:
    // construction.cpp, layout.cpp, layout_actions.cpp
    explicit VidorraQTMainWindow(QWidget *parent = nullptr);
    ~VidorraQTMainWindow() override;          // captures under way are finished and saved first
    bool IsReady() const { return m_bReady; } // false: no configuration, the window can't be used

    // window_frame.cpp
    void show(); // maximised
    static WindowStretchRectState getCurrentStretchState() { return m_stretchRectState; }

    // configuration.cpp
    bool LoadConfig(QString strPath);
    bool SaveConfig(QString strPath);
    void UpdateConfig(QJsonObject jsConfig);
    static int CompareVersion(QString strFirst, QString strSecond, QString strSeparator);
    static QJsonObject MergeJsonObject(QJsonObject jsUpper, QJsonObject jsLower);

    // language.cpp
    int SelectLanguageForFirstTime();
    void UpdateLanguageState();
    bool SetLanguage(int iLanguage);

    // renaming.cpp
    int RenameAllImage(QList<CGraphicsModule *> modules, QJsonObject jsSettings, QString &strError);

    // device_watch.cpp
    static bool HasDeviceRunning(const int (&status)[5]);
    static bool CompareDeviceStatus(const int (&first)[5], const int (&second)[5]);

public slots:
    // configuration.cpp
    void on_settingDialog();

    // language.cpp
    void on_languageChanged();

    // capture_modes.cpp: when a capture happens, and with which rule
    void on_rulesChanged(QJsonObject jsRule);
    void on_captureImage();
    void on_captureMenuTriggered(QAction *pAction);
    void on_timingShotTimeOut();
    void on_shortCutQWE();
    void on_cutTypeChanged(int iCutType);

    // automatic_capture.cpp
    void on_autoCaptureNoNewDocumentFound();
    void on_autoCaptureNewDocumentFound();
    void on_autoCaptureDocumentIsCaptured();
    void on_autoCaptureThreadStopped();

    // capture.cpp
    void on_setFileAsImageInput();

    // finished_pictures.cpp
    void on_scalePictureFinished(int id, bool bIsMultiPage, QPixmap scalePixmap);
    void on_picturesForPicking(int id, bool bIsMultiPage);
    void on_newModuleAdded(CGraphicsModule *pModule);

    // lists.cpp
    void on_imageListChange(int index);
    void on_changeImageList();
    void on_refreshImageListByPageNumber();
    void on_importImage();
    void on_cleanModule();
    void on_deleteSelectedModule();
    void on_help();
    void on_check_tamper_proof();

    // merges.cpp
    void on_mergeTB();
    void on_mergeLF();
    void on_makeMultiPagePDF();
    void on_makeMultiPageTIF();
    void on_mergeOfd();
    void on_mergeWord();
    void on_mergeDoublePdf();
    void on_mergedImageFinish(bool bMergedOk, QJsonObject jsData);

    // ocr.cpp
    void on_doOCR(CGraphicsModule *pModule);
    void on_doOCRSelected();
    void on_ocrTaskFinished(QJsonObject jsTask, void *p);
    void on_timeoutCheckOCRMerge();
    void on_timeoutAutoHideOCRMergeTooltip();

    // renaming.cpp
    void on_renameAllImageByPageNumber();

    // device_watch.cpp
    void on_refreshDevice();
    void on_deviceChanged(int iDeviceIdx);

    // window_frame.cpp
    void on_mainSplitterMoved(int pos, int index);
    void on_timeoutSplitterMoving();

    // menus.cpp
    void on_openTempDir();
    void on_showAppInfo();
    void on_otherAppStart();

signals:
    void sg_deviceStatusChanged(); // asks the device watch to look for cameras
    void sg_useNewDevice();        // asks the preview to start what the watch has found

protected:
    bool event(QEvent *event) override;
    void timerEvent(QTimerEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void closeEvent(QCloseEvent *event) override;
    void showEvent(QShowEvent *event) override;

private:
    // construction.cpp
    void StartThreads();
    void FinishCaptures();
    // Messages never pile up: while another dialog is open, the text goes to the log alone.
    void Tell(const QString &strTitle, const QString &strText);

    // layout.cpp, layout_actions.cpp
    void SetupUI();
    void SetupTitleBar();
    QWidget *SetupListPanel();
    QWidget *SetupListToolBar();
    void SetupCaptureButtons();
    QMenu *SetupCaptureMenu();
    void SetupFloatingWidgets();
    void SetupTitleMenu();
    void AddOtherAppActions(QMenu *pMenu);
    void SetupShortCuts();
    void CreateConnect();
    void ConnectCapture();
    void ConnectLists();
    void ConnectMenus();
    void SetButtonBoxSize();

    // configuration.cpp
    bool LoadDefaultConfig();
    bool LoadStoredConfig(const QString &strPath);
    bool KeepCopy(const QString &strPath, const QString &strVersion);
    void ReadDerivedSettings();
    QJsonObject Settings(const QString &strSection) const; // an object of "config"

    // capture_modes.cpp
    void SingleShot();
    bool MinimumTimePassed(int iMilliseconds);
    void RefreshContinuousInfo(bool bHide, QString strText);
    void ShowContinuousInfo(const QString &strText);

    // capture.cpp
    bool CaptureImage(QJsonObject jsRule); // true when the capture was accepted
    bool AddImageTask(cv::Mat frame, QJsonObject jsRules);
    QString GetCustomFileNameByPopDlg();
    QString GetInputFileNameByPopDlg();

    // finished_pictures.cpp
    CGraphicsModule *NewGraphicsModule(OnePicture picture, bool bIsMultiPage);
    QList<CGraphicsModule *> NewGraphicsList(OneTaskPicture pictures);
    void PickPictures(int id, bool bIsMultiPage, int iTriesLeft);
    void ShowPictures(const OneTaskPicture &pictures, bool bCardMerge);
    CImageListWidget *ListOf(bool bIsMultiPage) const;

    // merges.cpp
    QString GetMergedFileName(const QJsonObject &jsMergeSettings);
    void MergeTwoPictures(int iMultiType, const QString &strMarginKey);
    void MergeDocument(int iMultiType, int iFileType, const QString &strPathKey,
                       const QString &strDefaultFolder);

    // card_merge.cpp
    struct CardPair
    {
        QPointer<CGraphicsModule> side[2];
        bool inMultiPageList[2];
    };
    void CheckCardMergeMode();
    void OnCardMergeMode(CGraphicsModule *pModule);
    bool QueueCardMerge(int iPair, const CardPair &pair);
    void FinishCardPair(int iPair, bool bMerged);
    void RefreshCardMergeTooltip(bool bHide, QString strText);

    // ocr.cpp
    bool DoMultiOCR(int iType, QList<CGraphicsModule *> modules);
    void DoOCRMerge(int iType);
    bool AddOCRMergeTask(QList<CGraphicsModule *> modules, int iType);
    void RefreshOCRMergeTooltip(bool bHide, QString strText, bool bAutoHide);

    // window_frame.cpp
    void SetTitleName();
    void calculateCurrentStrechRect();
    WindowStretchRectState getCurrentStretchState(QPoint cursorPos) const;
    void updateMouseStyle(WindowStretchRectState state);
    void updateWindowSize();
    void setSupportStretch(bool bSupportStretch);
    bool getSupportStretch() const { return m_bSupportStretch; }
    void AdjustFloatButtonPos();

    // What the window knows
    bool m_bReady = false;
    QString m_strConfigPath;
    QJsonObject m_jsConfig;
    QJsonObject m_jsLastRename;
    QTranslator *m_pTranslator = nullptr;        // the application's own texts
    QTranslator *m_pToolkitTranslator = nullptr; // standard buttons and dialogs
    int m_iCurrentDevice = 0;
    bool m_bIsMultiPageList = false; // the list that is shown
    bool m_bFirstShow = true;

    // Captures
    QJsonObject m_jsCurrentRule; // with the document's "config"; empty until a button is clicked
    int m_iCaptureMode = 0;      // 0 single shot, 1 automatic, 2 timed
    int m_iCaptureCount = 0;     // of the running timed or automatic run
    int m_iTimingShotInterval = 1000;
    int m_iTimeToNextShot = 0;
    bool m_bSingleSoundEffect = false;
    bool m_bContinuousSoundEffect = false;
    bool m_bCapturing = false; // a capture, perhaps with a dialog, is under way
    bool m_bFileAsInput = false;
    bool m_bClosing = false; // no new captures
    QString m_strLastInputPath;
    std::unique_ptr<CaptureQueue> m_captures; // in the order in which they were pressed

    // Identity cards
    bool m_bCardMode = false;
    int m_iCardOutputList = 0;
    int m_iLastCardPair = 0;
    CardPair m_cardPair{};               // the one being captured
    QHash<int, CardPair> m_mergingPairs; // by pair number

    // OCR merge
    QList<QPointer<CGraphicsModule>> m_ocrPages;
    int m_iOcrMergeType = 0;
    QPointer<CGraphicsModule> m_pOcrMergeModule;
    QTimer m_ocrMergeTimer;
    QTimer m_ocrMergeTooltipTimer;

    // Threads
    std::unique_ptr<CImageProThreadManager> m_taskManager;
    std::unique_ptr<ZOCRThreadManager> m_ocrManager;
    std::unique_ptr<CCheckDeviceThread> m_deviceWatch;
    AutoCaptureThread *m_pAutoCapture = nullptr;
    int m_iDeviceTimer = 0;
    int m_deviceStatus[5] = {-1, 0, 0, 0, 0};
    bool m_bCheckingDevice = false;
    bool m_bRefreshAsked = false; // by the operator: also restarts a running camera
    QTimer m_timingShotTimer;
    QTimer m_splitterTimer;
    bool m_bSplitterMoving = false;

    // Stretching the frameless window at its borders
    static WindowStretchRectState m_stretchRectState;
    std::array<QRect, 9> m_stretchRects; // by state; the first is empty
    bool m_bPressing = false;
    bool m_bSupportStretch = false;
    QRect m_pressGeometry;
    QPoint m_pressPoint, m_currentPoint;

    // Widgets; the window owns them as their parent
    TitleBar *m_pTitleBar = nullptr;
    QSplitter *m_pMainSplitter = nullptr;
    CVideoFrame *m_pVideoFrame = nullptr;
    ZButtonGroup *m_pListSelector = nullptr;
    CImageListWidget *m_pSingleList = nullptr;
    CImageListWidget *m_pMultiPageList = nullptr;
    QWidget *m_pMultiPagePanel = nullptr;
    QList<QToolButton *> m_listButtons; // the multi-page list's tool bar
    CButtonsBox *m_pDocButtons = nullptr;
    CButtonsBox *m_pPorButtons = nullptr;
    QToolButton *m_pBtnCaptureImage = nullptr;
    QToolButton *m_pBtnSetting = nullptr;
    QMenu *m_pCaptureMenu = nullptr;
    ZFunctionsContainer *m_pFunctions = nullptr;
    ZFloatButton *m_pFloatButton = nullptr;
    QLabel *m_pLabelContinuousInfo = nullptr;
    QLabel *m_pLabelCardMerge = nullptr;
    QLabel *m_pLabelOCRMerge = nullptr;
    QPointer<CPreferenceDialog> m_pPreferenceDialog;
    QAction *m_languageActions[3] = {};
    QPixmap m_emptyPicture, m_wordPicture, m_doublePdfPicture;
};
