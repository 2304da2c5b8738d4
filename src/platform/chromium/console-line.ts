import type { ConsoleLine } from '../contents.ts';
import type { Fields } from './connection.ts';

const LEVELS: Record<string, ConsoleLine['level']> = {
  warning: 'warn',
  error: 'error',
  info: 'info',
  debug: 'debug',
  assert: 'error',
};

export function consoleLine({ type, args, stackTrace }: Fields, mainFrame: boolean): ConsoleLine {
  const place = stackTrace?.callFrames[0];
  const text = args
    .map((value: Fields) => (value.value !== undefined ? String(value.value) : (value.description ?? value.type)))
    .join(' ');
  return {
    level: LEVELS[type] ?? 'log',
    text,
    source: place?.url ?? '',
    line: (place?.lineNumber ?? -1) + 1,
    mainFrame,
  };
}
