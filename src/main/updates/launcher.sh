#!/bin/sh
# Starts the installed version, and the next one after an update. One that ends badly before it has proved itself is taken back.
home= # found after the engine's start, since it takes a program
path=$PATH
data=${QUIB_USER_DATA:-${XDG_CONFIG_HOME:-${QUIB_HOME:-$HOME}/.config}/quib-vantle}
headless=
for argument; do [ "$argument" = --headless ] && headless=--headless; done

# The engine takes longest to come up, so it starts first, as the last time; early-engine.ts takes it over by its two pipes.
start_engine() {
  engine=
  [ -f "$data/engine/vantle-start" ] || return
  [ -L "$data/engine/SingletonLock" ] && return # a browser runs already, or the last one crashed
  [ -n "$headless" ] && [ -z "$QUIB_USER_DATA" ] && return # that one has data of its own
  # Two pipes: the shell hands over a text in one, whose other end can be opened too. That saves the time of a program.
  exec 8<<'.' 9<<'.'
.
.
  if [ -p /dev/fd/8 ] && [ -p /dev/fd/9 ]; then
    exec 3<&8 4>/dev/fd/9 5>/dev/fd/8 6<&9 8<&- 9<&-
  else # another shell, which took files
    pipe=$data/engine/pipe.$$
    mkfifo -m 600 "$pipe.in" "$pipe.out" || return
    exec 8<>"$pipe.in" 9<>"$pipe.out" 3<"$pipe.in" 4>"$pipe.out" 5>"$pipe.in" 6<"$pipe.out" 8>&- 9>&-
    rm -f "$pipe.in" "$pipe.out"
  fi
  (exec 5>&- 6>&- && . "$data/engine/vantle-start") </dev/null >/dev/null 2>&1 &
  engine=$!
  exec 3>&- 4>&-
}

# An update that hangs does not end by itself, and nobody could start the browser any more.
guard_update() {
  trap 'kill "$clock"; exit' TERM
  sleep 60 &
  clock=$!
  wait "$clock"
  [ -L "$home/previous" ] && [ "$version" = "$(readlink -f "$home/current")" ] && kill -KILL "$child"
}

while :; do
  start_engine
  if [ -z "$home" ]; then
    home=$(readlink -f "$0") # HOME/versions/VERSION/quib-vantle
    home=${home%/*/*/*}
  fi
  version=$(readlink -f "$home/current")
  # With the usual room for new objects, Node would tidy up just when the first window waits for it.
  PATH="$version/node_modules/node/bin:$path" QUIB_ENGINE_PID=$engine \
    node --min-semi-space-size=16 --disable-warning=ExperimentalWarning "$version/src/main/app/main.mjs" "$@" &
  child=$!
  [ -n "$engine" ] && exec 5>&- 6>&- # or the engine would outlive the program
  guard=
  if [ -L "$home/previous" ]; then
    guard_update >/dev/null 2>&1 &
    guard=$!
  fi
  trap 'kill -TERM "$child" 2>/dev/null' TERM HUP INT
  wait "$child"
  code=$?
  # A signal ends "wait" before the program has ended.
  while kill -0 "$child" 2>/dev/null; do
    wait "$child"
    code=$?
  done
  [ -n "$guard" ] && kill "$guard" 2>/dev/null
  # The codes stand in paths.ts.
  case $code in
    77) ;;
    75) set -- $headless ;;
    76) set -- $headless --background ;;
    *)
      [ "$code" -ne 0 ] && [ -L "$home/previous" ] && [ "$version" = "$(readlink -f "$home/current")" ] || exit "$code"
      ln -sfn "$(readlink "$home/current")" "$home/failed"
      mv -T "$home/previous" "$home/current"
      ;;
  esac
done
