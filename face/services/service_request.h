#pragma once

#include <string>
#include <string_view>
#include <vector>

// The texts that clients and services exchange: a command and its arguments, or the command again
// and its results, separated by "&&".

constexpr std::string_view kSeparator = "&&";

std::vector<std::string_view> SplitRequest(std::string_view text); // at least one, the command

template <typename... Results>
std::string MakeReply(std::string_view command, int result, const Results &...results)
{
    std::string reply(command);
    reply.append(kSeparator) += std::to_string(result);
    (reply.append(kSeparator).append(results), ...);
    return reply;
}

// The text up to the first character that isn't whole. Replies that aren't UTF-8 are not sent.
std::string_view SendableStart(std::string_view text);

// The reply to a request that the service doesn't know. It repeats no more of it than a command
// has, and only text: somebody may send a bare picture.
std::string RefuseUnknown(std::string_view request, int result);

// False unless the whole text is a number.
bool ToNumber(std::string_view text, int &number);
bool ToNumber(std::string_view text, float &number);

using ServiceBytes = std::vector<unsigned char>;

// The bytes of a file, or of the Base64 text; empty when it is neither. Files can be named in UTF-8
// or GBK.
ServiceBytes ReadPicture(std::string_view pathOrBase64);
ServiceBytes DecodeBase64(std::string_view text);
