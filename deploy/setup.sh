#!/bin/sh
# Installs the Vorla Client, or puts this version in the place of the installed one:
#
#     sudo ./FILE                 for everybody
#     ./FILE ALLUSERS=""          for yourself
#     INSTALLDIR=FOLDER           where to, if not /opt/harlen or ~/.local/share/harlen
#
# The copy of it beside the installed programs removes them:
#
#     sudo /opt/harlen/agent/setup --remove       SEND_FAREWELL="" keeps it from the appliance
#
# The programs' folder is only ever exchanged as a whole, in one step. Whatever ends the installation
# or the machine, a complete agent is there and starts.
set -eu
umask 022
archive_line=@archive_line@
archive_size=@archive_size@  # a signature may follow

marker=3B8C36A7-A937-4B22-A96A-5857B2F22C32  # by this file installers know the folder

say() {
    echo "$*" >&3 || true  # who has started this may be gone
    echo "$(date '+%F %T') $*"
}

fail() {
    say "$*"
    exit 1
}

read_arguments() {
    self=$(readlink -f "$0")  # the agent names it by a descriptor
    folder=${self%/*}
    [ -e "$folder/$marker" ] || folder=''
    task=install only_me='' farewell=yes used_up=''
    while [ $# -gt 0 ]; do
        case $1 in
            -h | --help) sed -n '2,/^set/s/^# \{0,1\}//p' "$self" && exit ;;
            --remove) task=remove ;;
            --restart) task=restart ;;
            /U) folder=${2-} && shift ;;
            INSTALLDIR=*) folder=${1#*=} ;;
            ALLUSERS=) only_me=yes ;;
            SEND_FAREWELL=) farewell='' ;;
            REMOVE_INSTALLER=1) used_up=$self ;;
        esac
        shift
    done
}

# HARLEN_HOST_ROOT names a folder that stands for the machine, as it does for the agent.
find_places() {
    machine=${HARLEN_HOST_ROOT:+${HARLEN_HOST_ROOT%/}/system}
    if [ "$(id -u)" = 0 ]; then
        scope=system
        base=$machine/opt/harlen
        state=${HARLEN_HOST_ROOT:-/var/lib/harlen}
        products=$state/products.json
        logs=$machine/var/log
        units=/etc/systemd/system
        autostart=$machine/etc/xdg/autostart
    else
        scope=user
        base=${XDG_DATA_HOME:-$HOME/.local/share}/harlen
        state=${HARLEN_HOST_ROOT:-${XDG_STATE_HOME:-$HOME/.local/state}/harlen}
        products=$state/user/$(id -u)/products.json
        logs=$base
        units=${XDG_CONFIG_HOME:-$HOME/.config}/systemd/user
        autostart=${XDG_CONFIG_HOME:-$HOME/.config}/autostart
    fi
    programs=${folder:-$base}
    programs=${programs%/}
    [ -e "$programs/$marker" ] || programs=$programs/agent
    other=$programs.other  # the next version, and then the last one
    base=${programs%/*}
    data=$base/data
}

# --- The running agent

has_systemd() {
    [ -z "$machine" ] && [ -d /run/systemd/system ] && systemctl "--$scope" daemon-reload
}

# Those that run such a program of either version. The ones in containers aren't ours.
processes() {
    find /proc -maxdepth 2 -name exe \( -lname "$programs/$1*" -o -lname "$other/$1*" \) 2>/dev/null |
        while IFS=/ read -r _ _ process _; do
            [ "$(readlink "/proc/$process/ns/mnt")" != "$(readlink /proc/self/ns/mnt)" ] ||
                echo "$process"
        done
}

stop_agent() {
    for process in $(processes harlen-services); do
        kill "$process" || true
    done
    waited=0
    while [ -n "$(processes harlen-services)" ] && [ "$waited" -lt 40 ]; do
        sleep 1
        waited=$((waited + 1))
    done
    for process in $(processes harlen-services) $(processes harlen-client); do
        kill -KILL "$process" || true
    done
    sleep 0.2  # their locks go a little later than they do
}

start_agent() {
    settings=$data/secure/settings.ini
    if [ -e "$settings" ]; then
        # What the last one was about to do doesn't hold any more, such as a removal that failed.
        cp -p "$settings" "$settings.new"
        sed '/^state=/d; /^uninstalled_timestamp=/d; /^external_uninstall_state=/d' \
            "$settings" >"$settings.new"
        sync "$settings.new"
        mv "$settings.new" "$settings"
    fi
    if has_systemd; then
        systemctl "--$scope" start harlen-services
    else
        "$programs/harlen-services" </dev/null >/dev/null 3>&- 9>&- &
    fi
}

restart_agent() {
    stop_agent
    start_agent
}

# --- Installing

unpack() {
    rm -rf "$other"
    mkdir "$other"
    tail -n "+$archive_line" "$self" | head -c "$archive_size" | tar -xzo -C "$other" ||
        fail "This file is damaged, or the disk is full."
    touch "$other/$marker"
    head -n "$((archive_line - 1))" "$self" >"$other/setup"
    chmod 755 "$other/setup"
}

# Site, settings and names stay as they are. Only what tells of the build is new.
take_over_settings() {
    if [ -n "$replaces" ]; then
        for file in settings.ini server.lic preload-en-us.rdf; do
            cp -p "$programs/$file" "$other"
        done
    else
        for_all=$([ "$scope" = user ] || echo 1)
        printf '[General]\nappdata=%s\nis_service=%d\nsystem_install=%d\nmsi_product_code=%s\n' \
            "$data" "$for_all" "$for_all" "{$marker}" >"$other/settings.ini"
    fi
    sed -i -e '/^build_/d' -e "/\[General\]/r $other/build" "$other/settings.ini"
}

libraries_missing_for() {
    for program in "$@"; do
        ldd "$other/$program"
    done | sed -n 's/^[[:space:]]*\(.*\) => not found.*/\1/p' | sort -u | tr '\n' ' '
}

check() {
    missing=$(libraries_missing_for harlen-client harlen-services harlen-installer)
    [ -z "$missing" ] || fail "The agent needs libraries that this machine lacks: $missing"
    # This reads the settings of the site, too.
    reason=$("$other/harlen-client" --reencode-ini 2>&1) ||
        fail "Nothing has changed: this version doesn't accept the settings of the site. $reason"
    missing=$(libraries_missing_for harlen-ui.so)
}

exchange() {
    sync -f "$other"
    "$other/harlen-installer" --exchange "$programs" "$other"
    sync -f "$programs"
}

# Makes the machine know what is in the folder.
register() {
    mkdir -p "$state/trust/publishers" "$autostart" "${products%/*}"
    cp "$programs/publisher.pem" "$state/trust/publishers"
    [ -e "$base/tavlo.ini" ] || sed "s|@logs@|$logs|" "$programs/tavlo.ini" >"$base/tavlo.ini"
    [ -e "$state/services/harlen-client.json" ] || "$programs/harlen-services" install \
        harlen-client "$programs/harlen-client" --service harlen-client
    printf '{"{%s}": {"LocalPackage": "%s", "remove": ["%s", "--remove"]}}\n' \
        "$marker" "$programs/setup" "$programs/setup" >"$products"
    "$programs/harlen-client" "--installer-$scope-setup"

    if [ -z "$missing" ]; then
        sed "s|@folder@|$programs|" "$programs/harlen-ui.desktop" >"$autostart/harlen-ui.desktop"
    else
        say "Users don't see the agent, as this machine lacks libraries for it: $missing"
    fi
    if has_systemd; then
        mkdir -p "$units"
        sed "s|@folder@|$programs|" "$programs/harlen-services.service" \
            >"$units/harlen-services.service"
        systemctl "--$scope" enable harlen-services
    else
        say "Without systemd the agent runs until the machine ends. Let $programs/harlen-services" \
            "start with it."
    fi
}

# In a session of its own: the agent has to start again also when somebody ends the installer now.
restart() {
    setsid -w "$programs/setup" --restart
}

# Whether the agent runs and, if the last version did, reaches its appliance.
works() {
    waited=0
    trouble="doesn't run"
    until [ "$("$programs/harlen-services" status harlen-client 2>/dev/null)" = running ]; do
        [ "$waited" -lt 30 ] || return 1
        sleep 1
        waited=$((waited + 1))
    done
    trouble="doesn't reach its appliance"
    [ -z "$was_online" ] || "$programs/harlen-client" --verify-online
}

install_agent() {
    replaces='' was_online='' trouble="doesn't start"
    if [ -e "$programs/$marker" ]; then
        replaces=yes
    elif [ "$scope" = user ] && [ -z "$only_me" ]; then
        fail 'Run this with sudo, or with ALLUSERS="" to install it for yourself.'
    elif [ "$scope" = user ] && [ -z "$machine" ] && [ -d /var/lib/harlen ]; then
        fail "This machine has an agent for everybody. You can't have one beside it."
    fi
    # A removal takes it along.
    [ -d "$data/secure" ] || [ ! -e "$data" ] || fail "$data isn't the agent's. Choose another folder."
    unpack
    take_over_settings
    check
    # They may hold a key.
    [ -n "$replaces" ] || install -D -m 600 "$other/deploy.ini" "$data/secure/settings.ini"
    rm "$other/deploy.ini"

    if [ -n "$replaces" ]; then
        ! "$programs/harlen-client" --verify-online || was_online=yes
        exchange || fail "Nothing has changed: this file system can't exchange folders."
    else
        mv -T "$other" "$programs"
    fi
    register || true  # what is wrong stands in the log, and the agent runs without
    if restart && works; then
        say "The agent runs. Its programs are in $programs."
        [ -z "$used_up" ] || rm -f "$used_up"
    elif [ -n "$replaces" ]; then
        say "The new version $trouble. The last one takes its place again."
        exchange
        register || true
        restart
        exit 1
    else
        fail "The agent $trouble."
    fi
}

# --- Removing

remove_agent() {
    [ -e "$programs/$marker" ] || fail "There is no agent in $programs."
    if [ -n "$farewell" ] && ! "$programs/harlen-client" --farewell; then
        say "The agent doesn't run and can't tell its appliance."
    fi
    stop_agent
    if ! mv -T "$programs" "$other"; then
        start_agent
        fail "The agent can't be removed from $programs and goes on."
    fi
    "$other/harlen-client" "--installer-$scope-cleanup" || true

    if has_systemd; then
        systemctl "--$scope" disable harlen-services
        rm -f "$units/harlen-services.service"
        systemctl "--$scope" daemon-reload
    fi
    rm -f "$autostart/harlen-ui.desktop" "$products"
    if [ -n "$machine" ]; then
        rm -rf "$state/services" "$state/trust"
    else
        rm -rf "$state"
    fi
    rm -rf "$other" "$data" "$base/tavlo.ini"
    rm -f "$logs"/harlen.log* "$logs"/harlen-*.log
    rmdir "$base" || fail "There are files left in $base."
    say "The agent is removed."
}

main() {
    read_arguments "$@"
    find_places
    mkdir -p "$base" "$logs"
    exec 3>&1 >>"$logs/harlen-installer.log" 2>&1
    cd /
    trap '' HUP PIPE  # the agent may have brought the session in which somebody runs this
    if [ "$task" = restart ]; then
        restart_agent
        exit
    fi
    exec 9<"$base"
    # Who orders a removal doesn't ask again.
    flock -w "$([ "$task" = remove ] && echo 600 || echo 0)" 9 ||
        fail "Another installation is running."
    trap 'rm -rf "$other"' EXIT
    case $task in
        install) install_agent ;;
        remove) remove_agent ;;
    esac
}

main "$@"
exit
