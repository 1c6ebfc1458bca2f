/*
 * Cuts BBCode into tags and words while the text arrives in pieces. Whatever isn't reported yet
 * stays in m_pending, and m_isInTag tells whether that is a tag begun with "[" or plain words.
 * parse() moves characters there, endTag() reports a bracket that closed, and finish() hands over
 * the rest as words, so it has to follow the last piece.
 */
#include "forms/bbcode_parser.h"

#include <algorithm>
#include <iterator>

#include "nls/cursor.h"

namespace ftext {
namespace {

using Tag = BBCodeParser::Tag;

constexpr size_t maxTagSize = 200;  // a "[" that nobody closes is text

constexpr std::string_view colorStart = "[color=";

constexpr struct {
    Tag::Type type;
    std::string_view opening, closing;
} tags[] = {
    {Tag::Nudge, "[nudge]", {}},
    {Tag::Link, "[url]", "[/url]"},
    {Tag::BrowserLink, "[openurl]", "[/openurl]"},
    {Tag::Underline, "[u]", "[/u]"},
    {Tag::Italic, "[i]", "[/i]"},
    {Tag::Bold, "[b]", "[/b]"},
    {Tag::List, "[ul]", "[/ul]"},
    {Tag::ListItem, "[li]", "[/li]"},
    {Tag::Color, {}, "[/color]"},
};

bool isColor(std::string_view value) {
    return value.size() >= 3 && value.size() <= 12 && std::ranges::all_of(value, [](char c) {
               return nls::isLetter(c) || nls::isDigit(c) || c == '#';
           });
}

}  // namespace

void BBCodeParser::parse(std::string_view piece) {
    while (!piece.empty()) {
        if (m_isInTag) {  // where another "[" has no meaning
            // A tag in progress is shorter than maxTagSize, so there is room for at least one
            // character and the loop moves on.
            const std::string_view room = piece.substr(0, maxTagSize - m_pending.size());
            const size_t end = room.find(']');
            const size_t taken = end == room.npos ? room.size() : end + 1;
            m_pending += piece.substr(0, taken);
            piece.remove_prefix(taken);
            // With 200 characters and no "]", the text gathered so far stays pending and goes on
            // as words.
            if (end != room.npos)
                endTag();
            else if (m_pending.size() == maxTagSize)
                m_isInTag = false;
        } else {
            const size_t words = std::min(piece.find('['), piece.size());
            m_pending += piece.substr(0, words);
            piece.remove_prefix(words);
            if (piece.empty())
                return;
            finish();
            m_isInTag = true;
            m_pending = "[";
            piece.remove_prefix(1);
        }
    }
}

void BBCodeParser::finish() {
    if (!m_pending.empty())
        m_callback.text(m_pending);
    m_pending.clear();
    m_isInTag = false;
}

void BBCodeParser::endTag() {
    // The empty entries match nothing, since m_pending holds at least "[]" here.
    const auto* known = std::ranges::find_if(tags, [this](const auto& tag) {
        return m_pending == tag.opening || m_pending == tag.closing;
    });
    // The colour is what lies between "=" and "]": "[color=#12]" gives "#12", and "[color=]" gives
    // "black".
    if (m_pending.starts_with(colorStart)) {
        const std::string color =
            m_pending.substr(colorStart.size(), m_pending.size() - colorStart.size() - 1);
        m_callback.tag({Tag::Color, false, isColor(color) ? color : "black", m_pending});
    } else if (known != std::end(tags)) {
        m_callback.tag({known->type, m_pending == known->closing, {}, m_pending});
    } else {
        m_callback.text(m_pending);
    }
    m_pending.clear();
    m_isInTag = false;
}

}  // namespace ftext
