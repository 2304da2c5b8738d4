/**
 * Replaces functions of the engine with ours. Pages check whether functions are genuine and take any other for tampering. Behind a
 * proxy, name, length, and position stay those of the engine's function, and its text is the engine's too. Nothing is used here that the
 * page could have replaced.
 */
const { apply, construct } = Reflect;
const { Proxy, WeakMap } = globalThis;
const { defineProperty, getOwnPropertyDescriptor } = Object;
const { get, set } = WeakMap.prototype;

// biome-ignore lint/suspicious/noExplicitAny: whatever the engine's function takes
type AnyFunction = (...given: any[]) => any;
type Method<Owner, Name extends keyof Owner> = Extract<Owner[Name], AnyFunction>;

/** The engine's functions, by their stand-ins; null until there is one. */
let engines: WeakMap<object, AnyFunction> | null = null;

/** Replaces a method, if the engine has it at all. `make` receives the engine's own. */
export function standIn<Owner extends object, Name extends keyof Owner>(
  owner: Owner,
  name: Name,
  make: (
    engine: Method<Owner, Name>,
  ) => (this: Owner, ...given: Parameters<Method<Owner, Name>>) => ReturnType<Method<Owner, Name>>,
): void {
  replace(owner, name, 'value', make as (engine: AnyFunction) => AnyFunction);
}

/** Like `standIn`, but for getters. */
export function standInValue<Owner extends object, Name extends keyof Owner>(
  owner: Owner,
  name: Name,
  make: (engine: (this: Owner) => Owner[Name]) => (this: Owner) => Owner[Name],
): void {
  replace(owner, name, 'get', make as (engine: AnyFunction) => AnyFunction);
}

type Watched = { Notification: Notification; MediaStream: MediaStream; MediaStreamTrackProcessor: object };

/** Calls `made` with each new object of one of the engine's classes, if the engine has the class at all. */
export function watchClass<Name extends keyof Watched>(
  name: Name,
  made: (one: Watched[Name], given: unknown[]) => void,
): void {
  const place = getOwnPropertyDescriptor(globalThis, name);
  if (!place) return;
  const engine = place.value as { prototype: object };
  const value = new Proxy(
    engine as never,
    pure({
      construct(_: object, given: unknown[], asked: AnyFunction) {
        const one = construct(engine as AnyFunction, given, asked);
        made(one, given);
        return one;
      },
    }),
  );
  keepText(value, engine as AnyFunction);
  defineProperty(globalThis, name, { ...place, value });
  defineProperty(engine.prototype, 'constructor', {
    ...getOwnPropertyDescriptor(engine.prototype, 'constructor'),
    value,
  });
}

function replace(
  owner: object,
  name: PropertyKey,
  part: 'value' | 'get',
  make: (engine: AnyFunction) => AnyFunction,
): void {
  const place = getOwnPropertyDescriptor(owner, name);
  const engine = place?.[part] as AnyFunction | undefined;
  if (!engine) return; // in plain http pages, for example
  const own = make(engine);
  const proxy = new Proxy(
    engine,
    pure({
      apply(_: AnyFunction, self: unknown, given: unknown[]) {
        if (part === 'get') apply(engine, self, given); // throws for invalid receivers, as the engine does
        return apply(own, self, given);
      },
    }),
  );
  keepText(proxy, engine);
  defineProperty(owner, name, { ...place, [part]: proxy });
}

/** A proxy's `toString()` lacks the name, unlike that of the engine's functions. */
function keepText(proxy: object, engine: AnyFunction): void {
  if (!engines) {
    engines = new WeakMap();
    standIn(
      Function.prototype,
      'toString',
      (textOf) =>
        function () {
          return apply(textOf, apply(get, engines, [this]) ?? this, []);
        },
    );
  }
  apply(set, engines, [proxy, engine]);
}

/**
 * A handler without a prototype. Otherwise, the proxy would look up its traps on `Object.prototype`, where a page could have put anything.
 */
const pure = <Handler extends object>(handler: Handler): Handler => ({ __proto__: null, ...handler });
