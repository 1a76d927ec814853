#pragma once

#include <QApplication>
#include <QSize>
#include <memory>

// The main window can't be made smaller than this.
constexpr QSize kSmallestWindow(1250, 715);

// The toolkit's application, drawn as large as the desktop wants it. A small screen has no room for
// that, for instance one of 1920x1080 pixels where everything is to be twice as large: there it is
// drawn just so large that every button of the main window lies on the screen.
std::unique_ptr<QApplication> MakeApplication(int &argc, char **argv);

// How much smaller the main window has to be drawn to fit into that room; 1 where it fits. Density
// is how many pixels of the screen lie side by side in one of the room.
double ScaleThatFits(QSize room, double density);
