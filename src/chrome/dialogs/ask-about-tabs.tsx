/** Some tabs of a group as one draft for the chat. */

import { useState } from 'react';
import { host } from '#host';
import {
  type ChatExtractResult,
  MAX_CHAT_EXTRACT_TABS as MAX_GROUP_CHAT_TABS,
  safeChatExtractTargetUrl,
} from '../../shared/chat.ts';
import type { ChromeTab, TabGroup } from '../../shared/records.ts';
import { shareWithChat } from '../state/chat.ts';
import { webContentsIdOf } from '../state/refs.ts';
import { useDispatch, useGetState, useStore } from '../state/store-context.ts';
import { KINDS, questionAbout, sourceOf, type TabSource } from '../state/tab-question.ts';
import { FormEnd } from '../ui/form-end.tsx';
import { Dialog } from '../ui/overlay/index.ts';
import './dialogs.css';
import './chat-dialogs.css';

export function AskAboutTabs() {
  const id = useStore(({ ui, privateWindow, profile }) =>
    privateWindow || profile ? null : ui.groupTabChatDialog?.groupId,
  );
  const group = useStore(({ groups }) => groups.find((one) => one.id === id));
  return group ? <AskForm group={group} /> : null;
}

const without = (set: ReadonlySet<string>, id: string): ReadonlySet<string> => set.difference(new Set([id]));
const isLive = (tab: ChromeTab): boolean => !tab.hibernated && webContentsIdOf(tab.id) > 0;

function AskForm({ group: { id: groupId, title } }: { group: TabGroup }) {
  const tabs = useStore((state) => state.tabs.filter((tab) => tab.group === groupId && !tab.app));
  const dispatch = useDispatch();
  const getState = useGetState();
  const [chosen, setChosen] = useState<ReadonlySet<string>>(new Set());
  const [wanted, setWanted] = useState<ReadonlySet<string>>(new Set());
  const [previews, setPreviews] = useState<ChatExtractResult[] | null>(null);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState('');

  const picked = tabs.filter(({ id }) => chosen.has(id));
  const sources = picked.map(sourceOf).filter((source) => source !== null);
  const asked = picked.filter((tab) => wanted.has(tab.id) && isLive(tab));
  const isSeen = asked.every(({ id }) => previews?.some(({ tabId }) => tabId === id));
  const { share, included, omitted } = questionAbout(sources, asked.length > 0 ? previews : null);
  const close = () => dispatch({ ui: { groupTabChatDialog: null } });

  const change = (apply: () => void) => {
    setPreviews(null);
    setError('');
    apply();
  };
  const choose = (id: string, on: boolean) =>
    change(() => {
      setChosen(on ? chosen.union(new Set([id])) : without(chosen, id));
      if (!on) setWanted(without(wanted, id));
    });
  const want = (id: string, on: boolean) =>
    change(() => setWanted(on ? wanted.union(new Set([id])) : without(wanted, id)));

  const go = async () => {
    if (isSeen) {
      if (!share) return;
      close();
      return shareWithChat({ dispatch, getState }, share);
    }
    setBusy(true);
    setError('');
    const results = await preview(groupId, asked);
    setBusy(false);
    setPreviews(results);
    if (!results) setError('The selected page previews could not be prepared. No page text was added.');
  };

  return (
    <Dialog title={`Ask about tabs in ${title || 'group'}`} width={520} onClose={close} data-id="ask-about-tabs">
      <div className="form">
        <p className="form-note">
          Select up to 8 tabs. Titles and sanitized URLs are metadata-only. For an attached tab, you can separately
          request a bounded selected-text or page-description preview before confirming.
        </p>
        <div>
          <p className="asked-head">
            <b>Tabs</b>
            <span role="status">{picked.length} selected</span>
          </p>
          <div className="asked-tabs scrolls">
            {tabs.length === 0 ? <p className="form-note">This group has no tabs.</p> : null}
            {tabs.map((tab) => (
              <TabChoice
                key={tab.id}
                tab={tab}
                source={sourceOf(tab)}
                isChosen={chosen.has(tab.id)}
                isWanted={wanted.has(tab.id)}
                isFull={chosen.size >= MAX_GROUP_CHAT_TABS}
                isBusy={isBusy}
                preview={previews?.find(({ tabId }) => tabId === tab.id)}
                choose={choose}
                want={want}
              />
            ))}
          </div>
        </div>
        <p className="form-note">
          Other groups, history, cookies, forms, editables, passwords, frames, messages, tokens, and Chat content are
          excluded. Extraction runs only from this explicit request; dormant tabs remain metadata-only.
        </p>
        {omitted > 0 ? (
          <p role="status">
            {included} of {included + omitted} selected tabs fit in this bounded draft. {omitted} will not be included;
            shorten the titles or select fewer tabs to include them.
          </p>
        ) : null}
        <FormEnd error={error} onCancel={close}>
          <button type="button" className="button primary" disabled={isBusy || !share} onClick={() => void go()}>
            {isBusy
              ? 'Preparing preview…'
              : isSeen
                ? `Choose conversation for ${included}`
                : `Preview text for ${asked.length}`}
          </button>
        </FormEnd>
      </div>
    </Dialog>
  );
}

type TabChoiceProps = {
  tab: ChromeTab;
  source: TabSource | null;
  isChosen: boolean;
  isWanted: boolean;
  isFull: boolean;
  isBusy: boolean;
  preview?: ChatExtractResult;
  choose(id: string, on: boolean): void;
  want(id: string, on: boolean): void;
};

function TabChoice({ tab, source, isChosen, isWanted, isFull, isBusy, preview, choose, want }: TabChoiceProps) {
  const live = isLive(tab);
  return (
    <div className="asked-tab">
      <label>
        <input
          type="checkbox"
          checked={isChosen}
          disabled={isBusy || !source || (isFull && !isChosen)}
          onChange={({ target }) => choose(tab.id, target.checked)}
        />
        <span>
          <b className="cut" dir="auto">
            {source?.title ?? 'Unsupported tab'}
          </b>
          <small className="cut">{source?.url ?? 'Not an HTTP(S) page'}</small>
        </span>
      </label>
      {isChosen && source ? (
        <label className="more">
          <input
            type="checkbox"
            checked={isWanted && live}
            disabled={isBusy || !live}
            onChange={({ target }) => want(tab.id, target.checked)}
          />
          {live ? 'Include a safe page text preview' : 'Dormant tab — metadata only'}
        </label>
      ) : null}
      {preview ? <Preview {...preview} /> : null}
    </div>
  );
}

function Preview(result: ChatExtractResult) {
  if (result.status === 'included') {
    return (
      <blockquote dir="auto">
        <small>{KINDS[result.kind]}</small>
        {result.text}
      </blockquote>
    );
  }
  return (
    <p className="more">
      {result.status === 'changed'
        ? 'Page changed before the preview completed; text omitted.'
        : 'No safe selected text or page description was available; text omitted.'}
    </p>
  );
}

/** A tab whose address would have to be cleaned first is not read: it may show private content. */
async function preview(groupId: string, tabs: ChromeTab[]): Promise<ChatExtractResult[] | null> {
  const targets = tabs
    .filter(({ url }) => safeChatExtractTargetUrl(url))
    .map(({ id: tabId, url }) => ({ tabId, url, webContentsId: webContentsIdOf(tabId) }));
  const found: ChatExtractResult[] = [];
  if (targets.length > 0) {
    const allowed = await host.desktop?.ask('chat-extraction-authorize', { groupId, targets });
    if (!allowed?.ok) return null;
    const answer = await host.desktop?.ask('chat-extraction-preview', { capability: allowed.capability });
    if (!answer?.ok) return null;
    found.push(...answer.results);
  }
  return tabs.map(
    ({ id: tabId }) =>
      found.find((result) => result.tabId === tabId) ?? { tabId, status: 'unavailable', reason: 'extraction-failed' },
  );
}
