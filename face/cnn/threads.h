#pragma once

#include <functional>

// How many threads one convolution or product may use. One unless somebody asks for more: whoever
// runs several networks at once does better with a thread for each.
void SetThreadCount(int count);
int ThreadCount();

// Calls work for pieces [begin, end) that make up 0 to count, on as many threads as are allowed.
void ForPieces(int count, const std::function<void(int begin, int end)> &work);
