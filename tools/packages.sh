# Installs the Debian packages that the build needs and that are missing. Sourced by ./play and ./test.
# FALWEN_PACKAGES adds more.
packages="$FALWEN_PACKAGES g++ cmake ninja-build pkg-config ccache lld zlib1g-dev libsdl2-dev libepoxy-dev libgl1-mesa-dri libogg-dev
    libvorbis-dev libtheora-dev libsoundtouch-dev libtomcrypt-dev libfreetype-dev libharfbuzz-dev libsqlite3-dev libgtest-dev
    espeak-ng
    fonts-inter fonts-league-spartan fonts-bebas-neue fonts-motoya-l-cedar"
installed=" $(dpkg-query -Wf '${db:Status-Status}:${Package} ' $packages 2>/dev/null || true)"
missing=$(for package in $packages; do
    case $installed in *" installed:$package "*) ;; *) echo "$package" ;; esac
done)
if [ -n "$missing" ]; then
    echo "Installing" $missing
    as_root=$([ "$(id -u)" = 0 ] || echo sudo)
    $as_root apt-get update -qq
    $as_root env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq $missing
fi
