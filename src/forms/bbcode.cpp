#include "forms/bbcode.h"

#include <algorithm>
#include <array>

namespace {

constexpr size_t maxTagSize = 200;

bool isFormatting(std::string_view tag) {
    static constexpr auto tags =
        std::to_array<std::string_view>({"[nudge]", "[u]", "[/u]", "[i]", "[/i]", "[b]", "[/b]",
                                         "[ul]", "[/ul]", "[li]", "[/li]", "[/color]"});
    return (tag.starts_with("[color=") && tag.ends_with(']')) ||
           std::ranges::find(tags, tag) != tags.end();
}

// Of the tag or the text that comes first. A "[" within a tag opens no other, and one that isn't
// closed in time is text.
size_t firstPiece(std::string_view message) {
    if (message[0] != '[')
        return std::min(message.find('['), message.size());
    const size_t end = message.substr(0, maxTagSize).find(']');
    return end == message.npos ? std::min(maxTagSize, message.size()) : end + 1;
}

}  // namespace

std::string bbcodeToText(std::string_view message) {
    std::string text;
    std::string link;
    bool inLink = false;

    while (!message.empty()) {
        const std::string_view piece = message.substr(0, firstPiece(message));
        message.remove_prefix(piece.size());
        if (piece == "[url]" || piece == "[openurl]") {
            inLink = true;
            link.clear();
        } else if (piece == "[/url]" || piece == "[/openurl]") {
            inLink = false;
            text += link;
            link.clear();
        } else if (!isFormatting(piece)) {
            (inLink ? link : text) += piece;
        }
    }
    return text;
}
