#include "common/east_asian_text.h"

// In Shift-JIS kana and common kanji begin with bytes that only rare Chinese characters begin with.
// Such bytes are also quotation marks, but those don't stand side by side.
bool LooksJapanese(const std::string &bytes)
{
    int japanese = 0, characters = 0;
    bool isPair = false;
    size_t end = 0; // of the character before
    for (size_t i = 0; i + 1 < bytes.size(); ++i) {
        if ((bytes[i] & 0x80) == 0)
            continue;
        const auto first = static_cast<unsigned char>(bytes[i]);
        japanese += first >= 0x81 && first <= 0x9f;
        isPair = isPair || (characters > 0 && end == i);
        ++characters;
        end = ++i + 1; // the second byte may be a plain one
    }
    return isPair && 2 * japanese > characters;
}
