#pragma once

#include <QString>

// Captures are processed side by side, but those that go into one folder are named and saved in the
// order in which they were pressed: their running numbers and times have to tell that order.
//
// A turn is taken when the capture is handed to its worker, and over when the object goes.
class SavingTurn
{
public:
    explicit SavingTurn(const QString &folder); // behind all that were taken for this folder
    ~SavingTurn();
    SavingTurn(const SavingTurn &) = delete;
    SavingTurn &operator=(const SavingTurn &) = delete;

    void Wait() const; // for the captures before this one

private:
    const QString m_folder;
};
