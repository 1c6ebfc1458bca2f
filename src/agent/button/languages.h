#pragma once

#include <functional>
#include <string>

namespace harlen {

// What the callback button asks the agent's NLSContext:
//
//     const Languages languages{
//         [&](const auto& locale) { return nls.systemLocaleCode(locale); },
//         [&](const auto& code) { return nls.fetchRDF(code, {}, false); },
//         [&](const auto& code) { return nls.lastDownloadedRDFFilename(code); }};
struct Languages {
    using Question = std::function<std::string(const std::string&)>;

    Question systemLocaleCode;
    Question fetchRDF;
    Question lastDownloadedRDFFilename;
};

}  // namespace harlen
