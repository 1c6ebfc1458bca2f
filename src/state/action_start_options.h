#pragma once

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "runtime/signals.h"

struct ActionStartOption {
    std::string id;
    std::string label;  // "-": a line between others
    std::string toolTip = {};
    bool disabled = false;
    bool checked = false;
    std::string iconName = {};
};

// The ways in which an action can be started, for a user to choose one.
class ActionStartOptions {
public:
    enum class Selection {
        Free,
        One,  // of those that are checked
    };

    explicit ActionStartOptions(Selection selection = Selection::Free) : m_selection(selection) {}

    Selection selection() const { return m_selection; }

    const std::vector<ActionStartOption>& list() {
        eventRefreshRequested.emit(this);
        return m_options;
    }
    // The one that counts when the user chooses none: empty, or in the list.
    std::string defaultId() const {
        const bool isListed =
            std::ranges::find(m_options, m_defaultId, &ActionStartOption::id) != m_options.end();
        return isListed ? m_defaultId : "";
    }

    void set(std::vector<ActionStartOption> options, std::string defaultId = {}) {
        m_options = std::move(options);
        m_defaultId = std::move(defaultId);
    }

    // The list is about to be read: the last chance to set it.
    signals::signal<ActionStartOptions*> eventRefreshRequested;

private:
    const Selection m_selection;
    std::vector<ActionStartOption> m_options;
    std::string m_defaultId;
};
