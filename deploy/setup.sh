#!/bin/sh
# Installs the Vorla Client, or puts this version in the place of the installed one:
#
#     sudo ./FILE                      for everybody, in /opt/harlen
#     ./FILE ALLUSERS=""               for yourself, in ~/.local/share/harlen
#     sudo ./FILE INSTALLDIR=FOLDER    elsewhere
#
# The copy of it beside the installed programs removes them:
#
#     sudo /opt/harlen/agent/setup --remove       SEND_FAREWELL="" keeps it from the appliance
#
# Whatever ends the installation or the machine, a complete agent is there and starts: the programs'
# folder is only ever exchanged as a whole. Whoever starts this script with -e doesn't get that, as
# from the exchange on it has to go on whatever fails.
set +e -u
umask 022
case :$PATH: in
    *:/usr/bin:*) ;;
    *) PATH=/usr/sbin:/usr/bin:/sbin:/bin:$PATH ;;  # /etc/environment can have spoilt it
esac
archive_line=@archive_line@
archive_size=@archive_size@  # a signature may follow. The copy has no archive, and 0 here

marker=3B8C36A7-A937-4B22-A96A-5857B2F22C32  # by this file installers know the folder
unwritten=''

say() {
    echo "$*" >&3  # who has started this may be gone, and the disk with the log be full
    echo "$(date '+%F %T') $*" || :
}

fail() {
    say "$*"
    exit 1
}

# put FILE COMMAND...: the file gets what the command writes, or stays as it is where that fails.
put() {
    file=$1
    shift
    # Where the folder has a default access list, umask doesn't count.
    mkdir -p "${file%/*}" && "$@" >"$file.new" && chmod go-w "$file.new" && sync "$file.new" &&
        mv -f "$file.new" "$file" && return
    rm -f "$file.new"
    unwritten="$unwritten $file"
    return 1
}

# The first of these places that can't be changed.
read_only() {
    for place in "$@"; do
        until [ -e "${place:=/}" ]; do
            place=${place%/*}
        done
        [ -w "$place" ] || { echo "$place" && return; }
    done
}

show_help() {
    sed -n '2,/^# Whatever/{/^# Whatever/!s/^# \{0,1\}//p}' <&8
}

read_arguments() {
    if [ ! -f "$0" ] || [ "$-" != "${-#*s}" ]; then  # it comes by a pipe
        echo "Save this as a file first, and run that." >&2
        exit 2
    fi
    exec 8<"$0"  # an agent that is to upgrade once more makes the file anew while this one reads it
    self=$(readlink -f "$0")  # the agent names it by a descriptor
    task=install folder='' only_me='' farewell=yes used_up='' unknown='' by_agent=''
    [ "$archive_size" != 0 ] || folder=${self%/*}
    while [ $# -gt 0 ]; do
        case $1 in
            -h | --help) show_help && exit ;;
            --remove) task=remove ;;
            --restart) task=restart ;;
            /U) by_agent=yes folder=${2-} && shift ;;
            IS_AUTO_UPDATE=*) by_agent=yes ;;
            INSTALLDIR=*) folder=${1#*=} ;;
            ALLUSERS=) only_me=yes ;;
            SEND_FAREWELL=) farewell='' ;;
            REMOVE_INSTALLER=1) used_up=$self ;;
            ALLUSERS=* | SEND_FAREWELL=* | REMOVE_INSTALLER=*) ;;
            *) unknown=$1 ;;
        esac
        shift
    done
    # What agents say, or let their appliance say, may be for another version.
    if [ -n "$unknown" ] && [ -z "$by_agent" ]; then
        echo "Nothing has changed, as this file doesn't know $unknown." >&2
        show_help
        exit 2
    fi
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
        units=$machine/etc/systemd/system
        autostart=$machine/etc/xdg/autostart
        applications=$machine/usr/share/applications
        lock=$machine/run/harlen-installer.lock
    else
        scope=user
        base=${XDG_DATA_HOME:-$HOME/.local/share}/harlen
        state=${HARLEN_HOST_ROOT:-$HOME/.local/state/harlen}
        products=$state/user/$(id -u)/products.json
        logs=''
        units=$machine${XDG_CONFIG_HOME:-$HOME/.config}/systemd/user
        autostart=$machine${XDG_CONFIG_HOME:-$HOME/.config}/autostart
        applications=$machine${XDG_DATA_HOME:-$HOME/.local/share}/applications
        lock=${XDG_RUNTIME_DIR:-$HOME/.local/state}/harlen-installer.lock
    fi
    find_programs
    other=$programs.other  # the next version, and then the last one
    spare=$programs.spare
    base=${programs%/*}
    real=$(readlink -m "$base")/${programs##*/}  # as processes name it
    # Where others can write it may be a pipe, which never ends, or a device.
    data=$(! is_agent "$programs" || is_open "$programs" ||
        sed -n 's/^appdata=//p' "$programs/settings.ini" 2>/dev/null)
    data=${data:-$base/data}
    if [ -n "$registered" ] && [ "$data" = "${registered%/*}/data" ] &&
        [ "$data" != "$base/data" ] && [ -O "$base/data" ]; then
        # It was moved with the programs, though one that ran on may have made a folder there anew.
        data=$base/data
    fi
    settings=$data/secure/settings.ini
    # One directly below "/", such as /srv, is the machine's, and a link is its administrator's.
    own=$([ -L "$base" ] || echo "$base" | grep '/.*/')
    logs=${logs:-$base}
}

is_agent() {
    [ -e "$1/$marker" ]
}

# Whether others than the caller and root can change this folder, and let him run what they like.
# Root's group is nobody else, nor is one that has only him. An access list may name others.
is_open() {
    ls -ldn "$1" 2>/dev/null | (
        read -r mode _ owner group _ || exit
        [ "$owner" = 0 ] || [ "$owner" = "$(id -u)" ] || exit 0
        me=$(id -un)
        case $mode:$(getent group "$group") in
            ?????????[tT]*) false ;;  # they can't change what isn't theirs
            ????????w* | ?????w????+*) true ;;
            ?????w*:"$me":*: | ?????w*:"$me":*:"$me") false ;;
            ?????w*) [ "$group" != 0 ] ;;
            *) false ;;
        esac
    )
}

# An agent that is there is the one that is meant, wherever it lies.
find_programs() {
    wanted=${folder:-$base}
    [ "$wanted" = "${wanted#/}" ] || wanted=$(realpath -ms "$wanted")  # as the machine will name it
    is_agent "$wanted" || wanted=${wanted%/}/agent
    registered=$(sed -n 's|.*"LocalPackage": "\([^"]*\)/setup".*|\1|p' "$products" 2>/dev/null)
    for programs in "$registered" "$wanted" "$base/agent"; do
        if is_agent "$programs"; then
            [ -z "$folder" ] || [ "$wanted" -ef "$programs" ] ||
                fail "The agent of this machine is in $programs. Remove it there first."
            return
        fi
    done
    programs=$wanted
}

# --- The running agent

# The device and the folder on it that are a process's "/". Its link to them may be out of reach.
root_of() {
    sed -n 's|^[0-9]* [0-9]* \([^ ]* [^ ]*\) / .*|\1|p' "/proc/$1/mountinfo" | tail -n 1
}

# Whether this is the system of another machine, which is being made here.
in_chroot() {
    [ -z "$machine" ] && [ -r /proc/1/mountinfo ] && [ "$(root_of 1)" != "$(root_of self)" ]
}

has_systemd() {
    [ -z "$machine" ] && [ -d /run/systemd/system ] && ! in_chroot &&
        systemctl "--$scope" daemon-reload
}

# Lets the agent start with the machine, or no longer, also where systemd doesn't run now.
unit() {
    SYSTEMD_OFFLINE=1 systemctl "--$scope" "$1" harlen-services
}

# Those that run such a program of either version. In a container or an image of another machine
# the paths are the same, but not the root.
processes() {
    own_root=$(root_of self)
    find /proc -maxdepth 2 -name exe 2>/dev/null \
        \( -lname "$real/$1*" -o -lname "$real.other/$1*" -o -lname "$real.spare/$1*" \) |
        while IFS=/ read -r _ _ process _; do
            [ "$(root_of "$process")" != "$own_root" ] || echo "$process"
        done
}

# The agent's own. A user can run anything by that name, in a view of hers of the disks.
services() {
    for process in $(processes harlen-services); do
        ! grep -qs "^Uid:.$(id -u)[[:space:]]" "/proc/$process/status" || echo "$process"
    done
}

# Only those that run now: what else than systemd starts the agent may do so again at once.
stop_agent() {
    ! has_systemd || systemctl "--$scope" stop harlen-services
    last=$(processes harlen-)
    for process in $(services); do
        kill "$process"
    done
    waited=0
    while [ -n "$(services | grep -Fx "$last")" ] && [ "$waited" -lt 40 ]; do
        sleep 1
        waited=$((waited + 1))
    done
    # Users' trays are among them, and new ones wait some seconds for their place.
    for process in $({ services; processes harlen-client; } | grep -Fx "$last"); do
        kill -KILL "$process"
    done
    sleep 0.2  # their locks go a little later than they do
}

# What the last one was about to do doesn't hold any more, such as a removal that failed.
forget_plans() {
    [ ! -s "$settings" ] || (umask 077 && put "$settings" sed -E \
        "/^(state|uninstalled_timestamp|external_uninstall_state)=/d" "$settings")
}

start_agent() {
    chmod a+x "$programs/harlen-services"  # which a removal has taken from it
    # Without systemd the next one may be there already.
    has_systemd || [ -z "$(services | grep -vFx "$last")" ] || return 0
    forget_plans
    ! in_chroot || return 0
    # Whoever installs the agent may be what systemd lets it wait for.
    if ! has_systemd || ! systemctl "--$scope" start --no-block harlen-services; then
        "$programs/harlen-services" </dev/null >/dev/null 3>&- 8<&- 9>&- &
    fi
}

restart_agent() {
    # An agent that waits for its removal changes nothing any more, and the next would wait, too.
    ! grep -qsE "^(uninstalled|external_uninstall)_" "$settings" || forget_plans
    stop_agent
    start_agent
}

# --- Installing

# Before anything changes, also a log.
check_caller() {
    if [ "$archive_size" = 0 ]; then
        fail "This only removes the agent, with --remove. Another version is a file of its own."
    elif is_agent "$programs"; then
        is_open "$programs" || return
        [ "$programs" != "$registered" ] || open_log
        fail "Nothing has changed: others can change $programs."
    elif [ "$scope" = user ] && [ -z "$only_me" ]; then
        fail 'Run this with sudo, or with ALLUSERS="" to install it for yourself.'
    elif [ "$scope" = user ] && [ -z "$machine" ] && [ -e /var/lib/harlen/products.json ]; then
        fail "This machine has an agent for everybody. You can't have one beside it."
    elif [ "$scope" = system ] && [ -z "$machine" ]; then
        theirs=$(users_with_agents)
        [ -z "$theirs" ] || fail "Nothing is installed, as users have agents of their own, which" \
            "have to be removed first. These files tell of them:" $theirs
    fi
    check_folder
}

# A home may lie on a server that doesn't answer. Nothing ends who looks there then, nor the pipe that
# he writes to.
users_with_agents() {
    getent passwd | timeout -s KILL 10 sh -c 'while IFS=: read -r _ _ id _ _ home _; do
        file=$home/.local/state/harlen/user/$id/products.json
        [ ! -e "$file" ] || echo "$file"
    done' 2>/dev/null 3>&- | timeout -s KILL 11 cat
}

check_folder() {
    case $programs in
        [!/]*) fail "INSTALLDIR has to begin with a slash." ;;
        *[\"\\\$\`%*?[\|]* | *"
"*) fail "The folder's name may hold none of \" \\ \$ \` % * ? [ | and no line break." ;;
    esac
    [ -z "$(ls -A "$programs" 2>/dev/null)" ] ||
        fail "$programs is there, but is no agent that only you can change."
    # A removal takes it along, and what stands in there is believed.
    check_way "$data"
    [ ! -k "$base" ] && [ ! -k "$data" ] && ! is_open "$data/secure" ||
        fail "Others can change $data. Choose another folder."
    content=$(find -H "$data" -maxdepth 2 \( ! -type d -o ! -name data ! -name secure \) 2>/dev/null)
    case $content in
        '' | *"$data/secure/settings.ini"* | *"$data/secure/agent.lock"*) ;;
        *) fail "$data isn't the agent's. Choose another folder." ;;
    esac
    blocked=$(read_only "$base" "$state" "$autostart" "$units")
    [ -z "$blocked" ] || fail "Nothing is installed, as $blocked can't be written."
}

# Whoever can change the way to a folder, which may lead over links, can put his own in its place.
check_way() {
    [ -n "$1" ] || return 0
    check_way "${1%/*}"
    if [ ! -L "$1" ]; then
        ! is_open "$1" || fail "Others can change $1. Choose another folder."
    elif [ ! -e "$1" ]; then
        fail "$1 leads nowhere."
    elif [ -k "${1%/*}/" ]; then  # where links may be anybody's
        fail "Others can change ${1%/*}. Choose another folder."
    else
        target=$(readlink "$1")
        case $target in
            [!/]*) target=${1%/*}/$target ;;
        esac
        check_way "$target"
    fi
}

# Until deploy.ini is gone, which may hold a key, nobody else enters the folder. The reserve is for
# what has to be written after the exchange, in case the disk fills until then.
unpack() {
    mkdir -m 700 "$other" && touch "$other/$marker" &&
        tail -n "+$archive_line" /proc/self/fd/8 | head -c "$archive_size" |
        tar -xzo --no-overwrite-dir -C "$other" &&
        head -c 1000000 /dev/zero >"$other/reserve" &&
        put "$other/setup" sed \
            "s/^archive_size=[0-9]*/archive_size=0/; $((archive_line - 1))q" /proc/self/fd/8 &&
        [ -s "$other/setup" ] && chmod 755 "$other/setup"
}

# The packages whose libraries these programs lack. Debian names the ones after the others.
packages_missing_for() {
    for program in "$@"; do
        ldd "$other/$program"
    done | sed -n 's/^[[:space:]]*\(.*\) => not found.*/\L\1/p' |
        sed 's/^libcrypto/libssl/; s/^libqt5\(core\|gui\)/libqt5widgets/; s/_/-/g
            s/\([0-9]\)\.so\./\1-/; s/\.so\.//' | sort -u
}

check_packages() {
    [ -n "$(ldd "$other/harlen-services")" ] ||
        fail "Nothing has changed: this file is for machines with another processor."
    ! ldd "$other/harlen-client" | grep -q 'version .* not found' ||
        fail "Nothing has changed: this file was made on a newer Debian than this machine has."
    missing=$(packages_missing_for harlen-client harlen-services harlen-installer job_runner.exe)
    [ -z "$missing" ] || fail "Nothing has changed: the agent needs the packages" $missing
    [ -e "$machine/etc/ssl/certs/ca-certificates.crt" ] || [ -n "$(setting_in "$other" CACERT)" ] ||
        say "The agent trusts no appliance without the package ca-certificates"
    missing=$(packages_missing_for harlen-pac)
    [ -z "$missing" ] || say "The agent can't run proxies' scripts without the package" $missing
    [ ! -e /etc/krb5.keytab ] ||
        ls /usr/lib/*/libldap*.so.? /usr/lib/*/sasl2/libgssapiv2.so >/dev/null ||
        say "The agent can't ask this machine's domain without the packages ldap-utils" \
            "libsasl2-modules-gssapi-mit"
    [ -e /etc/gss/mech.d/mech.ntlmssp.conf ] ||
        say "The agent can't log on to NTLM proxies without the package gss-ntlmssp"
    command -v update-desktop-database >/dev/null ||
        say "Browsers don't open support links without the package desktop-file-utils"
    windows_lack=$(packages_missing_for harlen-ui.so)
    missing=$windows_lack
    plugins=/usr/lib/*/qt5/plugins/imageformats
    ls $plugins/libqsvg.so >/dev/null || missing="$missing libqt5svg5"
    ls $plugins/libqicns.so >/dev/null || missing="$missing qt5-image-formats-plugins"
    [ -z "$missing" ] || say "Users don't see all of the agent without the packages" $missing
}

# setting_in FOLDER NAME: what the site's settings say there.
setting_in() {
    [ ! -s "$1/server.lic" ] || tr ';' '\n' <"$1/server.lic" | sed -n "/^$2=/{s///p;q}"
}

# Names and settings stay as they are. New are what tells of the build, the site as its company has
# signed it since, and what a power failure has left empty. An agent that was never connected has
# no site to keep.
take_over_site() {
    kept=settings.ini
    if [ -n "$has_history" ]; then
        kept="$kept preload-en-us.rdf"
        if [ -s "$programs/server.lic" ] &&
            [ "$(setting_in "$programs" COMPANY)" != "$(setting_in "$other" COMPANY)" ]; then
            # An agent has checked whose file this is, and the company may have a new name.
            [ -n "$by_agent" ] || kept="$kept publisher.pem"
            kept="$kept server.lic"
        fi
    fi
    for_all=$([ "$scope" = user ] || echo 1)
    put "$other/settings.ini" printf \
        '[General]\nappdata=%s\nis_service=%d\nsystem_install=%d\nmsi_product_code=%s\n' \
        "$data" "$for_all" "$for_all" "{$marker}"
    for name in $kept; do
        [ ! -s "$programs/$name" ] || put "$other/$name" cat "$programs/$name"
    done
    # The file begins with a mark whose last byte and the "[" are one character in Chinese GBK.
    # Versions before this one haven't stored which address their cluster's nodes have come with.
    put "$other/settings.ini" env LC_ALL=C sed -e '/^build_/d' -e '/^cluster_site_hosts=/d' \
        -e "s|^appdata=.*|appdata=$(escaped "$data")|" \
        -e "/\[General\]/a cluster_site_hosts=$(setting_in "$programs" HOSTS)" \
        -e "/\[General\]/r $other/build" "$other/settings.ini"
    [ -z "$unwritten" ] || fail "Nothing has changed, as these can't be written:$unwritten"
    reason=$("$other/harlen-client" --reencode-ini 2>&1) ||
        fail "Nothing has changed: this version doesn't accept the settings of the site. $reason"
}

prepare() {
    rm -rf "$other" "$spare"
    mkdir -p -m 755 "$base"
    # Where everybody can make folders, another may have been quicker.
    [ "$programs" = "$registered" ] || check_way "$base"
    reason=$(unpack 2>&1) ||
        fail "Nothing has changed: the disk is full, or this file damaged." \
            "$(echo "$reason" | head -n 1)"
    [ -x "$other/setup" ] || fail "Nothing has changed: $base is on a disk that runs no programs."
    check_packages
    take_over_site
}

# Gives the two versions each other's place. Where the file system can't, as on an overlay, there is
# none for a moment.
exchange() {
    if ! "$other/harlen-installer" --exchange "$programs" "$other"; then
        mv -T "$programs" "$spare" || return
        if ! mv -T "$other" "$programs"; then
            mv -T "$spare" "$programs"
            return 1
        fi
        mv -T "$spare" "$other" || other=$spare
    fi
    sync -f "$programs"
    return 0
}

# For a replacement by sed.
escaped() {
    echo "$1" | sed 's/&/\\&/g'
}

filled_in() {
    sed "s|@folder@|$(escaped "$programs")|; s|@logs@|$(escaped "$logs")|" "$1"
}

# Makes the machine know what is in the folder.
register() {
    unwritten=''
    put "$state/trust/publishers/publisher.pem" cat "$programs/publisher.pem"
    [ -s "$base/tavlo.ini" ] || put "$base/tavlo.ini" filled_in "$programs/tavlo.ini"
    # The programs may have been elsewhere.
    if ! grep -qsF "\"$programs/harlen-client\"" "$state/services/harlen-client.json"; then
        rm -f "$state/services/harlen-client.json"
        "$programs/harlen-services" install harlen-client "$programs/harlen-client" \
            --service harlen-client || unwritten="$unwritten $state/services"
    fi
    put "$products" printf '{"{%s}": {"LocalPackage": "%s", "remove": ["%s", "--remove"]}}\n' \
        "$marker" "$programs/setup" "$programs/setup"
    "$programs/harlen-client" "--installer-$scope-setup"
    [ -n "$windows_lack" ] || {
        put "$autostart/harlen-ui.desktop" filled_in "$programs/harlen-ui.desktop"
        # The agent does without it, so a folder that can't be written is no failure.
        (put "$applications/harlen-screen.desktop" filled_in "$programs/harlen-screen.desktop") || :
    }
    [ -z "$machine" ] || return
    if command -v systemctl >/dev/null; then
        put "$units/harlen-services.service" filled_in "$programs/harlen-services.service"
        unit enable || unwritten="$unwritten $units"
    fi
    has_systemd || [ -n "$later" ] && command -v systemctl >/dev/null ||
        say "Without systemd the agent doesn't start with the machine. Let that start" \
            "$programs/harlen-services."
}

# In a session of its own: the agent has to start again also when somebody kills the installer now.
# The script is this version's, wherever that is.
restart() {
    setsid -w "$1/setup" --restart /U "$programs"
}

# Whether the agent runs and, if the last version did, reaches its appliance.
works() {
    [ -z "$later" ] || return 0
    waited=0
    trouble="doesn't run"
    until [ "$("$programs/harlen-services" status harlen-client 2>/dev/null)" = running ]; do
        [ "$waited" -lt 30 ] || return 1
        sleep 1
        waited=$((waited + 1))
    done
    trouble="doesn't reach its appliance"
    # A node that is dead can take nearly all the time of the first.
    [ -z "$was_online" ] || "$programs/harlen-client" --verify-online ||
        reason=$("$programs/harlen-client" --verify-online) ||
        ! trouble="$trouble${reason:+: $reason}"
}

# The one to return to, unless a power failure has damaged it.
look_at_last_version() {
    [ -z "$(find "$programs" -size 0 ! -name "$marker")" ] &&
        "$programs/harlen-client" --reencode-ini || return
    can_return=yes
    [ -n "$has_history" ] && [ -z "$later" ] || return
    say "Looking whether the agent is connected, which takes up to a minute."
    ! "$programs/harlen-client" --verify-online || was_online=yes
}

take_place() {
    sync -f "$other"
    if is_agent "$programs"; then
        exchange || fail "Nothing has changed, as this file system can't exchange the versions."
    else
        mv -T "$other" "$programs" || fail "Nothing is installed, as $programs can't be made."
    fi
    trap - EXIT
    rm -f "$programs/reserve"
}

# While a removal waits for the lock, it holds another.
give_way() {
    flock -n "$lock.removal" true ||
        fail "The agent is about to be removed, as was just ordered. Install it again afterwards."
}

# What there is to know of an agent that has been installed.
report() {
    does=${later:-runs}
    sudo=$([ "$scope" = user ] || echo 'sudo ')
    anew="For this file's settings run \"$sudo$programs/setup --remove\" and install it again."
    [ -z "$unwritten" ] || fail "The agent $does, but these can't be written:$unwritten"
    case $kept in
        *server.lic) fail "The agent $does, but keeps the site of another company. $anew" ;;
    esac
    say "The agent $does${has_history:+ and keeps its settings}. Its programs are in $programs."
    [ -n "$was_online$later" ] ||
        say "${has_history:+It was not connected before. }Whether it is connected tells" \
            "\"$sudo$programs/harlen-client --verify-online\".${has_history:+ $anew}"
}

# When the agent starts, if not now.
find_start() {
    if in_chroot; then
        echo "starts with the machine that this system is for, and not in a chroot"
    elif has_systemd && [ "$(systemctl is-system-running)" = initializing ]; then
        echo "starts as soon as the machine has"
    fi
}

install_agent() {
    was_online='' can_return='' trouble="doesn't start"
    later=$(find_start)
    # Whether it has ever been connected. One whose folder is gone goes on and stores that it is, but
    # not what each stores at its start.
    has_history=$(grep -qs '^lastVersion=' "$settings" &&
        sed -n 's/^online_heartbeat=[1-9].*/yes/p' "$settings")
    trap 'rm -rf "$other"; rmdir "$data/secure" "$data" "$own"' EXIT
    trap 'exit 130' INT TERM
    prepare
    give_way
    ! is_agent "$programs" || look_at_last_version

    # Only the end of the machine may now leave a version that nobody has seen at work.
    trap '' INT QUIT TSTP
    trap : TERM
    mkdir -p -m 755 "$data" && mkdir -p -m 700 "$data/secure"
    if [ ! -s "$settings" ] || [ -z "$has_history" ] && grep -q = "$other/deploy.ini"; then
        ! is_agent "$programs" || stop_agent  # or it might write its own again
        [ ! -s "$settings" ] || rm -f "$data/secure/proxy.ini"
        if ! (umask 077 && put "$settings" cat "$other/deploy.ini"); then
            ! is_agent "$programs" || start_agent
            fail "Nothing has changed, as $settings can't be written."
        fi
    elif grep -q "^key_info=" "$other/deploy.ini"; then
        # It may have the proxy's new password, and the agent takes nothing else.
        (umask 077 && put "$data/secure/upgrade.ini" cat "$other/deploy.ini")
    fi
    rm "$other/deploy.ini" && chmod -R u=rwX,go=rX "$other"
    take_place
    register
    [ -z "$was_online" ] ||
        say "Waiting for the new version to connect, which takes up to two minutes."
    if restart "$programs" && works; then
        # What has been reported is there after a power failure, too.
        sync -f "$base" "$state" "$autostart" "$units"
        rm -rf "$other"
        [ ! "$used_up" -ef /proc/self/fd/8 ] || rm -f "$used_up"
        give_way
        report
    elif [ -n "$can_return" ]; then
        say "The new version $trouble. The last one takes its place again."
        exchange || fail "It can't. It is in $other."
        register
        restart "$other"
        sync -f "$base"
        rm -rf "$other"
        exit 1
    else
        fail "The agent $trouble.${unwritten:+ Not written:$unwritten}"
    fi
}

# --- Removing

remove_agent() {
    blocked=$(read_only "$programs" "$base" "$state" "$autostart" "$units")
    blocked=${blocked:+$blocked can\'t be written}
    ! is_open "$programs" || blocked="others can change $programs"
    if [ -n "$blocked" ]; then
        restart_agent  # which may have ordered this, and waits for its end
        fail "The agent can't be removed, as $blocked. It goes on."
    fi
    if [ -n "$farewell" ] && ! in_chroot && ! "$programs/harlen-client" --farewell; then
        say "The agent doesn't run and can't tell its appliance."
    fi
    has_systemd || chmod a-x "$programs/harlen-services"  # so that nothing starts it again
    stop_agent
    # It also tidies users' homes, and one may not answer.
    timeout -s KILL 60 "$programs/harlen-client" "--installer-$scope-cleanup"
    [ -n "$machine" ] || unit disable

    # Where the data folder is a link, the one that it leads to stays, but empty.
    rmdir "$data/.cache" "$data/tmp"

    # This file goes last: until then it can be run again, whatever has ended it. Then the marker,
    # without which the folder would be in the way of the next installation.
    set -- "$data/secure" "$data/job-output" "$data"/*.rdf "$base/data" "$base/tavlo.ini" \
        "$autostart/harlen-ui.desktop" "$applications/harlen-screen.desktop" \
        "$units/harlen-services.service" "$logs"/harlen.log* "$logs"/harlen-*.log \
        "$products" "$state/services" "$state/trust"
    [ -n "$machine" ] || set -- "$@" "$state"
    rm -rf "$@"
    ! has_systemd  # it has forgotten the unit now
    rm -rf "$other" "$spare"
    find "$programs" -mindepth 1 ! -name setup ! -name "$marker" -delete
    rm "$programs/setup"
    rm -rf "$programs"
    rmdir "$own"
    rm -f "$lock" "$lock.removal"
    [ "$scope" = user ] || in_chroot || rm -rf "$machine/run/harlen"  # may be shared with an image
    left=$(ls -d "$@" "$other" "$programs" "$own" 2>/dev/null)
    [ -z "$left" ] || fail "The agent is removed, but these are left:" $left
    say "The agent is removed."
}

# For those who may do this, so that others leave no file behind.
open_log() {
    log=$logs/harlen-installer.log
    mkdir -p "$logs" && true >>"$log" && exec >>"$log" 2>&1
}

# take_lock COMMAND...: the command gets the lock's descriptor. Others can't open the files, and so
# can't hold them.
take_lock() {
    mkdir -p "${lock%/*}"
    (umask 077 && true >>"$lock" >>"$lock.removal") || fail "$lock can't be written."
    exec 9>>"$lock"
    # A removal takes the file along.
    "$@" 9 && [ "$lock" -ef /proc/self/fd/9 ] || fail "Another installation is running."
}

main() {
    read_arguments "$@"
    (: 3>&1) 2>/dev/null || exec >/dev/null  # nobody listens
    exec 3>&1 >/dev/null
    trap '' HUP PIPE  # the agent may have brought the session in which somebody runs this
    cd /
    [ -d /proc/self ] || fail "Nothing has changed, as /proc isn't mounted."
    find_places
    case $task in
        install)
            check_caller
            open_log
            take_lock flock -n
            install_agent
            ;;
        remove)
            is_agent "$programs" || fail "There is no agent of yours in $programs."
            [ "$scope" = system ] || [ -O "$programs" ] ||
                fail "Nothing is removed: this needs sudo, as the agent isn't your own."
            [ "$programs" = "$registered" ] || ! is_open "$programs" ||
                fail "Nothing is removed: others can change $programs."
            open_log
            # Who orders a removal doesn't ask again.
            take_lock flock -s "$lock.removal" flock -w 600
            remove_agent
            ;;
        restart) restart_agent ;;
    esac
}

main "$@"
exit
