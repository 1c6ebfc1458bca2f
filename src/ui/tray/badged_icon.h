#pragma once

#include <QIcon>
#include <map>
#include <utility>

// Where a badge lies on an icon, and how much of its size both have.
struct BadgePlace {
    Qt::Corner corner = Qt::BottomRightCorner;
    double badgeScale = 0.5;
    double baseScale = 0.88;
};

// The icon, moved out of the way of the badge in its corner. Empty when the icon is empty or
// broken.
QIcon composeBadgedIcon(const QIcon& base, const QIcon& badge, const BadgePlace& place = {});

// The icon of something that has states: the usual one or one of the state's own, with a badge in
// the states that have one.
template <class State>
class StateIcons {
public:
    StateIcons(QIcon usual = {}) : m_usual(std::move(usual)) {}

    StateIcons& icon(State state, QIcon icon) { return store(m_icons, state, std::move(icon)); }
    StateIcons& badge(State state, QIcon badge) { return store(m_badges, state, std::move(badge)); }
    StateIcons& placeBadges(const BadgePlace& place) {
        m_place = place;
        m_composed.clear();
        return *this;
    }

    QIcon at(State state) const {
        const auto own = m_icons.find(state);
        const QIcon& base = own == m_icons.end() ? m_usual : own->second;
        const auto badge = m_badges.find(state);
        if (base.isNull() || badge == m_badges.end() || badge->second.isNull())
            return base;
        const auto [composed, isNew] = m_composed.try_emplace(state);
        if (isNew)
            composed->second = composeBadgedIcon(base, badge->second, m_place);
        return composed->second;
    }

private:
    using Icons = std::map<State, QIcon>;

    StateIcons& store(Icons& icons, State state, QIcon icon) {
        icons[state] = std::move(icon);
        m_composed.clear();
        return *this;
    }

    QIcon m_usual;
    Icons m_icons, m_badges;
    BadgePlace m_place;
    mutable Icons m_composed;
};
