/*
 * Renders the translation menu for the active page: the model's status, the target languages, and
 * the rules for the page's language and site. Information about the page is requested from the
 * host again whenever the tab or target language changes. Picking a language stores it as the new
 * target if needed, runs the 'translate-page' command and closes the menu. Picking a rule only
 * changes the config, and the new rules come back through the store.
 */
import { host } from '#host';
import { Check } from 'lucide-react';
import { useEffect, useState } from 'react';
import { shownHost } from '../../shared/shown-host.ts';
import type { PageTranslationInfo } from '../../shared/bridge/translation.ts';
import type { TranslationRules } from '../../shared/records.ts';
import { normalizeTranslationRules, PAGE_TRANSLATION_TARGETS } from '../../shared/translation-rules.ts';
import { changeConfig } from '../state/config-writes.ts';
import { idInUse } from '../state/refs.ts';
import { useDispatch, useStore } from '../state/store-context.ts';
import { useCommand } from '../state/use-command.ts';
import { PaneItem } from '../ui/overlay/index.ts';
import { Note } from './panes.tsx';

type Info = PageTranslationInfo & { host: string };
/**
 * The names are keys of the translation rules, so `rule` can read and write a list by its name
 * alone.
 */
type List = 'alwaysLanguages' | 'neverLanguages' | 'alwaysSites' | 'neverSites';

/**
 * Pairs each list with the one that contradicts it, so that switching a rule on can remove the
 * value from the other list.
 */
const OPPOSITE: Record<List, List> = {
  alwaysLanguages: 'neverLanguages',
  neverLanguages: 'alwaysLanguages',
  alwaysSites: 'neverSites',
  neverSites: 'alwaysSites',
};
/**
 * Any availability without an entry here is shown as an unavailable model.
 */
const STATUS: Record<string, string> = {
  available: 'On-device model ready',
  downloadable: 'On-device model downloads when used',
  downloading: 'On-device model is downloading',
};

export function TranslationPane() {
  const rules = useStore(({ config }) => config.translationRules);
  const dispatch = useDispatch();
  const run = useCommand();
  const info = useInfo(rules.targetLanguage);

  // Lays the change over the rules of this render and normalizes the whole set before it is
  // written, so callers pass only the fields they change.
  const save = (change: Partial<TranslationRules>) => {
    changeConfig(dispatch, { translationRules: normalizeTranslationRules({ ...rules, ...change }) });
  };
  const translate = (target: string) => {
    // 'restore' shares this path but isn't a language, so it must not be stored as the target.
    if (target !== 'restore' && target !== rules.targetLanguage) save({ targetLanguage: target });
    run('translate-page', target);
    dispatch({ ui: { quibMenu: false } });
  };
  // Both lists change in one write, so a value doesn't end up in both. If 'fr' is in
  // `neverLanguages` and the user picks the always rule, it is added to `alwaysLanguages` and
  // removed from the other. Picking it again removes it, leaving no rule.
  const rule = (list: List, value: string, label: string) => {
    const isOn = rules[list].includes(value);
    const without = (entries: string[]) => entries.filter((entry) => entry !== value);
    const toggle = () =>
      save({
        [list]: isOn ? without(rules[list]) : [...rules[list], value],
        [OPPOSITE[list]]: without(rules[OPPOSITE[list]]),
      });
    return <Choice label={label} isOn={isOn} onPick={toggle} />;
  };

  // Tells null from undefined: null is an answer without information, undefined means that no
  // answer has arrived yet.
  const status = info
    ? (STATUS[info.availability] ?? 'On-device model unavailable')
    : info === null
      ? "This page's language is unknown"
      : 'Checking language and model…';
  // Empty if the language is unknown or already the target. A German page with German as target
  // therefore offers no language rules, though its site rules can still appear.
  const source = info && info.sourceLanguage !== info.targetLanguage ? info.sourceLanguage : '';
  return (
    <div data-id="translation-menu">
      <Note>
        On-device only. {status.endsWith('…') ? status : `${status}.`} Page text is never sent to Vantle or a remote
        translation service.
      </Note>
      {PAGE_TRANSLATION_TARGETS.map(({ code, label }) => (
        <Choice
          key={code}
          label={label}
          name={`Translate page to ${label}`}
          isOn={code === rules.targetLanguage}
          onPick={() => translate(code)}
        />
      ))}
      <div className="menu-rule" />
      {source ? rule('alwaysLanguages', source, `Always translate ${source.toUpperCase()}`) : null}
      {source ? rule('neverLanguages', source, `Never translate ${source.toUpperCase()}`) : null}
      {info?.host ? rule('alwaysSites', info.host, `Always translate ${shownHost(info.host)}`) : null}
      {info?.host ? rule('neverSites', info.host, `Never translate ${shownHost(info.host)}`) : null}
      {source || info?.host ? <div className="menu-rule" /> : null}
      <PaneItem onPick={() => translate('restore')}>Restore original</PaneItem>
    </div>
  );
}

type ChoiceProps = { label: string; name?: string; isOn: boolean; onPick(): void };

/**
 * The accessible name can say more than the visible label, which takes its place if no name is
 * given.
 */
const Choice = ({ label, name = label, isOn, onPick }: ChoiceProps) => (
  <PaneItem aria-label={name} checked={isOn} onPick={onPick}>
    <span className="cut pane-name">{label}</span>
    {isOn ? <Check className="menu-mark" size={14} /> : null}
  </PaneItem>
);

/** What is known about the active page's language: null for nothing, undefined while loading. */
function useInfo(targetLanguage: string): Info | null | undefined {
  const activeTabId = useStore((state) => state.activeTabId);
  const [info, setInfo] = useState<Info | null>();
  useEffect(() => {
    let isOver = false;
    // Drops the previous answer at once, so the menu doesn't show another page's language while
    // the new request is running.
    setInfo(undefined);
    const webContentsId = idInUse(activeTabId);
    // Without an id above 0 there is no page to ask about, and the information stays undefined.
    if (webContentsId > 0)
      void host.ask('page-translation-info', { webContentsId, targetLanguage }).then((answer) => {
        // An answer that arrives after a change of tab or target, or after the menu has closed,
        // belongs to an earlier request and is ignored.
        if (!isOver) setInfo(answer);
      });
    return () => {
      isOver = true;
    };
  }, [activeTabId, targetLanguage]);
  return info;
}
