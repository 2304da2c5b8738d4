import type { ConsoleLine } from '../contents.ts';
import type { Fields } from './connection.ts';
import { besides } from './inspection/index.ts';
import type { Target } from './page-link.ts';

const LEVELS: Record<string, ConsoleLine['level']> = {
  warning: 'warn',
  error: 'error',
  info: 'info',
  debug: 'debug',
  assert: 'error',
};

export function consoleLine({ type, args, stackTrace, timestamp }: Fields, mainFrame: boolean): ConsoleLine {
  const place = stackTrace?.callFrames[0];
  const text = args
    .map((value: Fields) => (value.value !== undefined ? String(value.value) : (value.description ?? value.type)))
    .join(' ');
  return {
    time: timestamp,
    level: LEVELS[type] ?? 'log',
    text,
    source: place?.url ?? '',
    line: (place?.lineNumber ?? -1) + 1,
    mainFrame,
  };
}

/** What the page has written to its console so far. The engine keeps the last thousand lines and sends them to every new listener. */
export async function linesSoFar({ connection, targetId }: Target): Promise<ConsoleLine[]> {
  const way = await besides(connection);
  const { sessionId } = await connection.send('Target.attachToTarget', { targetId, flatten: true }, way);
  const lines: ConsoleLine[] = [];
  connection.listen(sessionId, (method, params) => {
    if (method === 'Runtime.consoleAPICalled') lines.push(consoleLine(params, true));
  });
  try {
    await connection.send('Runtime.enable', {}, sessionId);
  } finally {
    connection.forget(sessionId);
    void connection.send('Target.detachFromTarget', { sessionId }, way);
  }
  return lines;
}
