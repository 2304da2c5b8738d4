import { describe } from 'vitest';
import { fakePlatform } from './fake-platform.ts';
import { keepsItsPromises } from './promises.ts';

describe('the fake platform', () => {
  const platform = fakePlatform();
  keepsItsPromises(() => ({
    platform,
    address: 'https://site.test/',
    ask: (...call) => platform.invoke(...call),
  }));
});
