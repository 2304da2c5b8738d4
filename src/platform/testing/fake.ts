/** Tests that need more than the fake can do hear so, instead of waiting or getting something made up. */
export const cannot = (what: string) => (): never => {
  throw new Error(`The fake platform cannot ${what}.`);
};
export const cannotYet = (what: string) => async () => cannot(what)();
/** Copies the value the way a message between processes would. */
export const sent = <Value>(value: Value): Value => (value === undefined ? value : JSON.parse(JSON.stringify(value)));
