/*
 * Turns a BBCode message into plain text by collecting what the parser reports as words and
 * leaving out its tags.
 */
#include "forms/bbcode.h"

#include "forms/bbcode_parser.h"

namespace {

using ftext::BBCodeParser;

class PlainText : public BBCodeParser::Callback {
public:
    void tag(const BBCodeParser::Tag& tag) override {
        using Tag = BBCodeParser::Tag;
        if (tag.type != Tag::Link && tag.type != Tag::BrowserLink)
            return;
        // Words in a link wait in m_link until it closes, so "Go [url]there" gives only "Go ".
        m_isInLink = !tag.isClosing;
        if (tag.isClosing)
            written += m_link;
        m_link.clear();
    }
    void text(const std::string& text) override { (m_isInLink ? m_link : written) += text; }

    std::string written;

private:
    bool m_isInLink = false;
    std::string m_link;
};

}  // namespace

std::string bbcodeToText(std::string_view message) {
    PlainText text;
    BBCodeParser parser(text);
    parser.parse(message);
    parser.finish();
    return text.written;
}
