/** Whoever needs more than the fake can do hears so, instead of waiting or getting something made up. */
export const cannot = (what: string) => (): never => {
  throw new Error(`The fake platform cannot ${what}.`);
};
export const cannotYet = (what: string) => async () => cannot(what)();
/** As messages between processes do. */
export const sent = <Value>(value: Value): Value => (value === undefined ? value : JSON.parse(JSON.stringify(value)));
