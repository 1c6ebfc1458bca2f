#pragma once

#include <memory>

#include "log/outlet.h"

namespace tavlo {

// Lets a sink that may have to wait, for a server or for whoever reads a pipe, do so on a thread of
// its own. When it falls behind by more than a MiB it loses lines, and says so.
class SinkThread : public Sink {
public:
    explicit SinkThread(std::unique_ptr<Sink> sink);  // throws std::system_error
    ~SinkThread() override;                           // what it has taken is still written

    void write(Level level, std::string_view line) override;
    void wait(const host::Waiting& waiting) override;
    void leaveToParent() override { m_shared.reset(); }

private:
    struct Shared;

    std::shared_ptr<Shared> m_shared;  // with the thread
};

}  // namespace tavlo
