#pragma once

#include "capture/base/widgets/title_bar.h"

#include <QHash>
#include <QJsonObject>
#include <QList>
#include <QMainWindow>
#include <QMessageBox>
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

// The size of a tile in both lists.
constexpr int kTileWidth = 165;
constexpr int kTileHeight = 185;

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
    void on_savePathMissing(QString strFolder);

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
    void on_newDeviceFound();
    void on_deviceChecked();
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

protected:
    bool event(QEvent *event) override;
    void timerEvent(QTimerEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void showEvent(QShowEvent *event) override;

private:
    // construction.cpp
    void StartThreads();
    void FinishCaptures();
    // Messages never pile up: while another dialog is open, the text goes to the log alone.
    void Tell(const QString &strTitle, const QString &strText,
              QMessageBox::Icon icon = QMessageBox::Information);

    // layout.cpp
    void SetupUI();
    void SetupTitleBar();
    void SetupMainSplitter();
    QWidget *SetupListPanel();
    QLayout *SetupListToolBar();
    void SetupCaptureButtons();
    QMenu *SetupCaptureMenu();
    QLayout *SetupBottomBar();
    QLayout *SetupRightColumn();
    void SetupFloatingWidgets();
    void SetButtonBoxSize();

    // layout_actions.cpp
    void SetupTitleMenu();
    void AddOtherAppActions(QMenu *pMenu);
    void SetupShortCuts();
    template <class Receiver, class Slot>
    QAction *AddAction(const QString &strText, const QStringList &keys, Receiver *pReceiver,
                       Slot slot);
    void CreateConnect();
    void ConnectLists();

    // configuration.cpp
    static int ReadConfig(const QString &strPath, QJsonObject &jsConfig); // 0: read
    bool LoadStoredConfig(const QString &strPath);
    bool LoadDefaultConfig();
    void SetDamagedConfigAside(const QString &strPath);
    bool WantsUpgrade(const QString &strVersion);
    void ApplyLoadedConfig();
    void MergeExtraConfig(const QString &strPath);
    void ReadDerivedSettings();
    QJsonObject Settings(const QString &strSection) const; // an object of "config"

    // language.cpp
    void RemoveTranslators();

    // capture_modes.cpp
    void ApplyRuleToPreview();
    void EndCaptureRun();
    bool SingleShot(); // true when the capture was accepted
    bool MinimumTimePassed(int iMilliseconds);
    void ShowCaptureModeInfo();
    void RefreshContinuousInfo(bool bHide, QString strText);

    // automatic_capture.cpp
    bool IsAutoCapturing() const;

    // capture.cpp
    bool CaptureImage(QJsonObject jsRule, bool bFromFile); // true when the capture was accepted
    bool DescribePreview(QJsonObject &jsRule);
    bool TakeFrame(cv::Mat &frame, QJsonObject &jsRule);
    bool ReadInputFile(cv::Mat &frame, QJsonObject &jsRule);
    bool QueueCapture(cv::Mat frame, QJsonObject jsRule);
    bool AddImageTask(cv::Mat frame, QJsonObject jsRules);
    QString GetCustomFileNameByPopDlg();
    QString GetInputFileNameByPopDlg();

    // finished_pictures.cpp
    CImageListWidget *ListOf(bool bIsMultiPage) const;
    CGraphicsModule *NewGraphicsModule(const OnePicture &picture);
    int AddPlaceholder(const QPixmap &pixmap, int iGroup, bool bIsMultiPage);
    void PickPictures(int id, bool bIsMultiPage, int iTriesLeft);
    CGraphicsModule *ShowPictures(const OneTaskPicture &pictures);

    // merges.cpp
    QString GetMergedFileName(const QJsonObject &jsMergeSettings);
    QString MergeFolder(const char *pathKey, const char *defaultFolder) const;
    QStringList PicturesToMerge(int iCount);
    void MergePictures(int iMultiType, int iFileType, const char *pathKey,
                       const char *defaultFolder, const char *marginKey = nullptr);

    // card_merge.cpp
    struct CardSide
    {
        QPointer<CGraphicsModule> pModule;
        bool bIsMultiPage = false; // the list that it lies in
    };
    struct CardPair
    {
        int iCardRun = 0;
        CardSide side[2];
    };
    void CheckCardMergeMode();
    void ShowCardTip(const QString &strNews = QString());
    void OnCardMergeMode(CGraphicsModule *pModule, bool bIsMultiPage, int iCardRun);
    void MergeWaitingCards();
    bool QueueCardMerge(int iPair, const CardPair &pair);
    QString CardBarcode(const CardPair &pair) const;
    bool IsMergedCardForMultiPageList() const;
    void FinishCardPair(int iPair, bool bMerged);
    void RefreshCardMergeTooltip(bool bHide, QString strText);

    // ocr.cpp
    void AddOCRTask(CGraphicsModule *pModule, QJsonObject jsTask);
    bool DoMultiOCR(int iType, QList<CGraphicsModule *> modules);
    void EnableOCRMerge(bool bEnable);
    void DoOCRMerge(int iType);
    bool AddOCRMergeTask(int iType);
    QString FinishOCRMerge(const QJsonObject &jsTask);
    void RefreshOCRMergeTooltip(bool bHide, QString strText, bool bAutoHide);

    // device_watch.cpp
    void LookForDevices();

    // window_frame.cpp
    void SetTitleName();
    void calculateCurrentStrechRect();
    WindowStretchRectState getCurrentStretchState(QPoint cursorPos) const;
    void updateMouseStyle(WindowStretchRectState state);
    void updateWindowSize();
    void setSupportStretch(bool bSupportStretch);
    bool getSupportStretch() const { return m_bSupportStretch; }
    void AdjustFloatButtonPos();
    void PlaceFloatingWidgets();

    // What the window knows
    bool m_bReady = false;
    QString m_strConfigPath;
    bool m_bKeepStoredConfig = false; // it is damaged and has no backup
    QJsonObject m_jsConfig;
    QJsonObject
        m_jsStoredConfig; // as this window last read or wrote it; empty: to be replaced whole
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
    bool m_bClosing = false;   // no new captures
    QString m_strLastInputPath;
    std::unique_ptr<CaptureQueue> m_captures; // in the order in which they were pressed

    // Identity cards. A run lasts from one choice of a card rule to the next choice of a rule.
    int m_iCardRun = 0; // 0: the current rule is none for cards
    int m_iLastCardRun = 0;
    int m_iLastCardPair = 0;
    CardPair m_cardPair; // the one being captured
    QList<CardPair> m_waitingCardPairs;
    QHash<int, CardPair> m_mergingPairs; // by pair number
    bool m_bMergingCards = false;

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
    bool m_bDeviceWatched = false; // the first tick only marks the beginning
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
    QAction *m_languageActions[3] = {};
    QPixmap m_emptyPicture, m_wordPicture, m_doublePdfPicture;
};
