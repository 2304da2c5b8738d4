/**
 * Content scripts for the very start of a document are laid into it as a function, which runs once there is an `<html>` element and
 * before the page's first script. Their declarations still have to be available to the extension's later scripts, as if they were
 * global.
 */
import { Script } from 'node:vm';

/** Empty if the scripts can't be combined; then each runs separately, a moment later. */
export function startCode(index: number, texts: readonly string[]): string {
  const code = texts.join('\n;\n');
  try {
    for (const text of texts) new Script(text);
    const names = declaredIn(code);
    const shared = names
      .map((name) => `${name}: { configurable: true, get: () => ${name}, set(...quibNext) { ${name} = quibNext[0]; } }`)
      .join();
    const whole = `globalThis.quibStarts?.(${index}, function () { Object.defineProperties(globalThis, { ${shared} });\n${code}\n});\n`;
    new Script(whole);
    return whole;
  } catch {
    return '';
  }
}

/**
 * Runs none of the code: the wrapper function returns first, with a getter for each word. Declared names exist by then or can't be read
 * yet; all others resolve outside.
 */
function declaredIn(code: string): string[] {
  const words = new Set(code.match(/[\p{ID_Start}$_][\p{ID_Continue}$]*/gu)?.filter((word) => !RESERVED.has(word)));
  const looks = [...words].map((word) => `() => ${word}`).join();
  const wrapped = new Script(
    `(function (quibOutside) { with (quibOutside) return (function () { return [${looks}];\n${code}\n})(); })`,
  );
  const nowhere = Symbol();
  const outside = new Proxy(
    {},
    { has: () => true, get: (_, name) => (typeof name === 'string' ? nowhere : undefined) },
  );
  const found: (() => unknown)[] = wrapped.runInThisContext()(outside);
  return [...words].filter((_, index) => {
    try {
      return found[index]!() !== nowhere;
    } catch {
      return true;
    }
  });
}

const RESERVED = new Set(
  `arguments await break case catch class const continue debugger default delete do else enum eval export extends false finally for
  function if implements import in instanceof interface let new null package private protected public return static super switch
  this throw true try typeof var void while with yield`.split(/\s+/),
);
