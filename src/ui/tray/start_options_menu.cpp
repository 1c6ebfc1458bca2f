#include "ui/tray/start_options_menu.h"

#include <QToolButton>

#include "ui/application.h"

StartOptionsMenu::StartOptionsMenu(ActionStartOptions& options) : m_options(options) {
    connect(this, &QMenu::aboutToShow, this, [this] { fill(); });
}

void StartOptionsMenu::attachTo(QAction* entry) {
    if (m_entry) {
        m_entry->disconnect(this);
        m_entry->setMenu(nullptr);
        updateToolButtons();
    }
    m_entry = entry;
    if (m_entry) {
        connect(m_entry, &QAction::changed, this, [this] { updateToolButtons(); });
        m_entry->setMenu(this);
    }
}

void StartOptionsMenu::updateToolButtons() {
    const auto mode = !m_entry->menu()      ? QToolButton::DelayedPopup
                      : defaultId().empty() ? QToolButton::InstantPopup
                                            : QToolButton::MenuButtonPopup;
    for (QWidget* each : m_entry->associatedWidgets())
        if (auto* button = qobject_cast<QToolButton*>(each))
            button->setPopupMode(mode);
}

void StartOptionsMenu::fill() {
    clear();
    m_group.reset();
    if (m_options.selection() == ActionStartOptions::Selection::One)
        m_group.emplace(nullptr);
    for (const ActionStartOption& option : m_options.list()) {
        if (option.label == "-")
            addSeparator();
        else
            add(option);
    }
}

void StartOptionsMenu::add(const ActionStartOption& option) {
    QAction* const entry =
        addAction(HarlApplication::graphics().iconForStartOption(option.iconName),
                  QString::fromStdString(option.label).replace('&', "&&"));
    if (!option.toolTip.empty())
        entry->setToolTip(QString::fromStdString(option.toolTip));
    if (m_group)
        m_group->addAction(entry);
    entry->setCheckable(m_group || option.checked);
    entry->setChecked(option.checked);
    entry->setEnabled(!option.disabled);
    entry->setData(QString::fromStdString(option.id));
    QFont font = entry->font();
    font.setBold(option.checked || option.id == defaultId());
    entry->setFont(font);
}
