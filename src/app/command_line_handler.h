#pragma once

#include <memory>
#include <vector>

#include "platform/command_line_args.h"

// What understands some of the options that a process is started with.
class CommandLineArgumentHandler {
public:
    virtual ~CommandLineArgumentHandler() = default;

    // Whether the argument at `index` is one of them. Moves the index to the last of its values.
    virtual bool handle(int& index, const CCmdLineArgs& arguments) = 0;
};

// Asks others one after another until one understands. It keeps none of them alive.
class CompositeCommandLineArgumentHandler : public CommandLineArgumentHandler {
public:
    void add(const std::shared_ptr<CommandLineArgumentHandler>& handler) {
        m_handlers.push_back(handler);
    }

    bool handle(int& index, const CCmdLineArgs& arguments) override {
        for (size_t i = 0; i < m_handlers.size(); ++i) {  // one may add others
            const auto handler = m_handlers[i].lock();
            if (handler && handler->handle(index, arguments))
                return true;
        }
        return false;
    }

private:
    std::vector<std::weak_ptr<CommandLineArgumentHandler>> m_handlers;
};
