/*
 * Shows how quickly the inspected page loaded and responds, and which functions keep it busy. The
 * figures are read when the view opens, when another document is loaded, on Refresh and after a
 * recording. A recording asks the page for a profile over a fixed time, and its functions are
 * listed with the time spent in each. Both come through page.ask, and the texts are made with the
 * helpers of the console and network views.
 */
import { RotateCw } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import type { PagePace, Profile } from '../../../shared/inspected.ts';
import { IconButton } from '../../ui/icon-button.tsx';
import { fileOf } from './console.tsx';
import { Pairs, time } from './network.tsx';
import { useSeenPage } from './seen-page.ts';

/**
 * The button names the same five seconds in words, so the two have to be changed together.
 */
const RECORD_MS = 5000;

export function Performance() {
  const page = useSeenPage();
  const [pace, setPace] = useState<PagePace | null>(null);
  // Null before the first recording, a text when a recording failed, otherwise the result. The
  // drawing below tells them apart by type.
  const [profile, setProfile] = useState<Profile | string | null>(null);
  const [isRecording, setIsRecording] = useState(false);
  const { document } = page;
  // Stays the same function while page does, so the effect below doesn't read again at every
  // drawing. If reading fails, the last figures stay.
  const read = useCallback(
    () => page.ask<PagePace>('vitals').then(setPace, () => {}), // the page went away
    [page],
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: another page has other figures
  useEffect(() => void read(), [read, document]);
  const record = async () => {
    setIsRecording(true);
    // A failure becomes its message here, so the lines below still run and the button can be used
    // again.
    setProfile(await page.ask<Profile>('profile', { durationMs: RECORD_MS }).catch((error: Error) => error.message));
    setIsRecording(false);
    // The page went on working during the recording, so its figures may have changed.
    void read();
  };
  return (
    <div className="inspect-view" data-id="inspect-performance">
      <div className="panel-tools">
        <IconButton label="Refresh" onClick={() => void read()}>
          <RotateCw />
        </IconButton>
        <button type="button" className="button" disabled={isRecording} onClick={() => void record()}>
          {isRecording ? 'Recording…' : 'Record 5 seconds'}
        </button>
      </div>
      <div className="inspect-split">
        <div className="inspect-functions scrolls">
          {typeof profile === 'string' ? <p className="panel-empty">{profile}</p> : null}
          {profile === null ? <p className="panel-empty">Record to see what keeps the page busy.</p> : null}
          {profile && typeof profile === 'object' ? (
            <>
              {profile.functions.map(({ name, url, line, selfMs }) => (
                <div key={`${name} ${url} ${line}`} className="inspect-function">
                  <span>{time(selfMs)}</span>
                  <span className="cut">{name}</span>
                  <small className="cut">{url ? `${fileOf(url)}:${line}` : ''}</small>
                </div>
              ))}
              {profile.functions.length === 0 ? <p className="panel-empty">The page was idle.</p> : null}
            </>
          ) : null}
        </div>
        {pace ? (
          <div className="inspect-detail scrolls">
            <Pairs title="This page" pairs={pairsOf(pace)} />
          </div>
        ) : null}
      </div>
    </div>
  );
}

/**
 * Only null gives a dash, meaning there is no figure. A real 0 is shown as 0 ms.
 */
const when = (ms: number | null): string => (ms === null ? '—' : time(ms));

/**
 * The labels are the keys in Pairs, so no two may be equal. Layout shift is a plain number and not
 * a time, so it has three decimals: 0.1 becomes 0.100.
 */
const pairsOf = (pace: PagePace): [string, string][] => [
  ['First response', when(pace.ttfbMs)],
  ['First content', when(pace.fcpMs)],
  ['Largest content', when(pace.lcpMs)],
  ['Loaded', when(pace.loadMs)],
  ['Slowest response to input', when(pace.inpMs)],
  ['Layout shift', pace.cls.toFixed(3)],
  ['Long tasks', `${pace.longTaskCount} (${time(pace.longTasksMs)})`],
  ['Elements', String(pace.domNodeCount)],
  ['Script memory', pace.heapUsedMb === null ? '—' : `${pace.heapUsedMb} MB`],
];
