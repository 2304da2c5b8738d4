// @vitest-environment happy-dom
import { act, Profiler } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import type { ChromeTab } from '../../shared/records.ts';
import { mkApp, mkTab } from '../state/app-model.ts';
import { createChromeStore, initialState } from '../state/store.ts';
import { StateCtx } from '../state/store-context.ts';
import { AppGrid } from './dock-grid.tsx';
import { TabList } from './tab-list.tsx';
import { TabRow, type TabRowActions } from './tab-row.tsx';
import { ToolRow, UrlButton } from './tool-row.tsx';

/**
 * Has no callbacks at all, so a press or hover on a row would fail here. All rows share this one
 * object, so it can't be a reason to rerender.
 */
const actions = {} as TabRowActions;

test('a page loading in the background rerenders only its own row', async () => {
  // React's act expects this flag. The invoke stub answers each call with null.
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true, vantle: { invoke: async () => null } });
  const app = mkApp(0, 'App', undefined, 'https://app.test/');
  // The first tab belongs to the app, and the 20 after it become the rows.
  const tabs = [
    mkTab('https://app.test/', app.id),
    ...Array.from({ length: 20 }, (_, index) => mkTab(`https://site.test/${index}`)),
  ].map((tab) => ({ ...tab, loading: false })); // a loading tab looks busy after a delay, perhaps longer than the test
  const store = createChromeStore({ ...initialState, tabs, apps: [app], activeTabId: tabs[1]!.id });
  const rendered = new Set<string>();
  // These elements are created once, outside any component, so only store changes can make them
  // render again.
  const parts = { address: <UrlButton />, tools: <ToolRow />, dock: <AppGrid />, list: <TabList /> };
  const rows = tabs
    .slice(1)
    .map(({ id }) => [id, <TabRow key={id} tabId={id} actions={actions} tabbable={false} />] as const);
  await act(async () =>
    createRoot(document.createElement('div')).render(
      <StateCtx value={store}>
        {[...Object.entries(parts), ...rows].map(([name, part]) => (
          <Profiler key={name} id={name} onRender={(id) => void rendered.add(id)}>
            {part}
          </Profiler>
        ))}
      </StateCtx>,
    ),
  );
  // Four parts and 20 rows. This shows that each profiler reports, so its silence later means
  // something.
  expect(rendered.size).toBe(24);

  rendered.clear();
  // Index 1 is the active tab, so this one is in the background.
  const { id } = tabs[7]!;
  const news: Partial<ChromeTab>[] = [
    { loading: true },
    { url: 'https://site.test/new', canGoBack: true },
    { title: 'New' },
    { favicon: 'https://site.test/icon' },
    { loading: false },
  ];
  // Each patch gets its own act, so the five changes are rendered one after another and not as one
  // batch.
  for (const patch of news) await act(async () => store.dispatch({ tabPatch: { id, patch } }));
  // A set holds the row once however often it rendered: the test checks who rerendered, not how
  // many times.
  expect([...rendered]).toEqual([id]);
});
