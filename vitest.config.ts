import { fileURLToPath } from 'node:url';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vitest/config';

// Test workers start with this program: the project's own Node, also when vitest itself was started with an older one.
process.execPath = fileURLToPath(new URL('node_modules/node/bin/node', import.meta.url));

const globalSetup = ['scripts/test-folder.ts'];

/** What is polled for comes late on a busy machine; a real fault never comes. */
const expect = { poll: { timeout: 20_000 } };

export default defineConfig({
  test: {
    projects: [
      // Rules of single modules. A test that needs a document says so in its first line: // @vitest-environment happy-dom
      {
        plugins: [react()],
        test: {
          name: 'unit',
          include: ['src/**/*.test.{ts,tsx}', 'service/**/*.test.ts', 'scripts/**/*.test.ts'],
          testTimeout: 30_000,
          hookTimeout: 60_000,
          globalSetup,
          expect,
        },
      },
      // The real application, each test with an own one. A few at a time: an engine takes about one processor while it starts.
      {
        test: {
          name: 'e2e',
          include: ['e2e/**/*.test.ts'],
          testTimeout: 240_000,
          hookTimeout: 120_000,
          maxWorkers: 4,
          sequence: { groupOrder: 1 },
          globalSetup: [...globalSetup, 'e2e/harness/setup.ts'],
          expect,
        },
      },
    ],
  },
});
