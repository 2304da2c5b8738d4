/** Runs once before the end-to-end tests: they drive the built pages. */
export { buildIfNeeded as setup } from '../../scripts/build.ts';
