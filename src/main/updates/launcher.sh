#!/bin/sh
# Starts the installed version, and the next one after an update. One that ends badly before it has proved itself is taken back.
home=$(readlink -f "$(dirname "$(readlink -f "$0")")/../..")
path=$PATH
headless=
for argument; do [ "$argument" = --headless ] && headless=--headless; done

while :; do
  version=$(readlink -f "$home/current")
  PATH="$version/node_modules/node/bin:$path" \
    node --disable-warning=ExperimentalWarning "$version/src/main/app/main.mjs" "$@" &
  child=$!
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
