#!/bin/sh
# Starts the installed version, and the next one after an update. One that ends badly before it has proved itself is taken back.
home= # found after the engine's start, since it takes four programs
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
  pipe=$data/engine/pipe.$$
  mkfifo -m 600 "$pipe.in" "$pipe.out" || return
  exec 8<>"$pipe.in" 9<>"$pipe.out" 3<"$pipe.in" 4>"$pipe.out" 5>"$pipe.in" 6<"$pipe.out" 8>&- 9>&-
  (exec 5>&- 6>&- && . "$data/engine/vantle-start") </dev/null >/dev/null 2>&1 &
  engine=$!
  exec 3>&- 4>&-
}

while :; do
  start_engine
  [ -n "$home" ] || home=$(readlink -f "$(dirname "$(readlink -f "$0")")/../..")
  version=$(readlink -f "$home/current")
  PATH="$version/node_modules/node/bin:$path" QUIB_ENGINE_PID=$engine \
    node --disable-warning=ExperimentalWarning "$version/src/main/app/main.mjs" "$@" &
  child=$!
  [ -n "$engine" ] && exec 5>&- 6>&- && rm -f "$pipe.in" "$pipe.out" # or the engine would outlive the program
  trap 'kill -TERM "$child" 2>/dev/null' TERM HUP INT
  wait "$child"
  code=$?
  # A signal ends "wait" before the program has ended.
  while kill -0 "$child" 2>/dev/null; do
    wait "$child"
    code=$?
  done
  # The codes stand in installation.ts.
  case $code in
    75) set -- $headless ;;
    76) set -- $headless --background ;;
    *)
      [ "$code" -ne 0 ] && [ -L "$home/previous" ] && [ "$version" = "$(readlink -f "$home/current")" ] || exit "$code"
      ln -sfn "$(readlink "$home/current")" "$home/failed"
      mv -T "$home/previous" "$home/current"
      ;;
  esac
done
