#pragma once

#include <string>
#include <string_view>

namespace ftext {

// Splits text in BBCode, such as "Call [url]123[/url] [b]now[/b]", into its tags and the words
// between them.
//
//     BBCodeParser parser(painter);
//     while (const auto piece = receive())
//         parser.parse(*piece);
//     parser.finish();
class BBCodeParser {
public:
    struct Tag {
        enum Type {
            Nudge = 1,
            Link,         // [url]
            BrowserLink,  // [openurl]
            Underline,
            Italic,
            Bold,
            List,
            ListItem,
            Color,
        };
        Type type;
        bool isClosing;
        std::string color;  // of an opening one: a name or "#" and digits; "black" for any other
        std::string text;   // as it is written
    };

    class Callback {
    public:
        virtual ~Callback() = default;
        virtual void tag(const Tag& tag) = 0;
        // Words, or something in brackets that is no tag that we know.
        virtual void text(const std::string& text) = 0;
    };

    // Which has to outlive it.
    explicit BBCodeParser(Callback& callback) : m_callback(callback) {}

    // A text may be given in pieces that end anywhere.
    void parse(std::string_view piece);
    // The text is over; what comes next begins anew.
    void finish();

private:
    void endTag();

    Callback& m_callback;
    bool m_isInTag = false;
    std::string m_pending;
};

}  // namespace ftext
