// Prints the user's manual.
//   make_manual HTML PICTURES-FOLDER FONT PDF

#include <QFile>
#include <QFileInfo>
#include <QFontDatabase>
#include <QGuiApplication>
#include <QPdfWriter>
#include <QTextDocument>
#include <QUrl>
#include <cstdio>

int main(int argc, char **argv)
{
    qputenv("QT_QPA_PLATFORM", "offscreen");
    QGuiApplication application(argc, argv);
    const QStringList arguments = application.arguments();
    QFile text(arguments.value(1));
    const int font = QFontDatabase::addApplicationFont(arguments.value(3));
    if (arguments.size() != 5 || font < 0 || !text.open(QIODevice::ReadOnly)) {
        std::fprintf(stderr, "usage: make_manual HTML PICTURES-FOLDER FONT PDF\n");
        return 1;
    }

    QTextDocument document;
    document.setDefaultFont(QFont(QFontDatabase::applicationFontFamilies(font).first()));
    document.setMetaInformation(QTextDocument::DocumentUrl,
                                QUrl::fromLocalFile(arguments[2] + "/").toString());
    document.setHtml(QString::fromUtf8(text.readAll()));

    QPdfWriter writer(arguments[4]);
    writer.setPageSize(QPageSize(QPageSize::A4));
    writer.setTitle(document.metaInformation(QTextDocument::DocumentTitle));
    document.print(&writer);
    return QFileInfo(arguments[4]).size() > 0 ? 0 : 1;
}
