/** What a web app waits for when it calls us, and how fast it hears a program beside a bare socket on the same machine. */
import { mkdirSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import { type WebSocket, WebSocketServer } from 'ws';
import { startApp } from '../harness/app.ts';

const CALLS = 400;
const ROUNDS = 5;
const PART = Buffer.alloc(65_536, 'x');
const PARTS = 1600;
/**
 * 65,536 bytes times 1600 is 104,857,600 bytes. The program and the socket deliver the same
 * amount, so their speeds can be compared.
 */
const SIZE = PART.length * PARTS;

export async function measureCalls(): Promise<void> {
  // Port 0 lets the system choose a free one. Compression is off, because a run of equal bytes
  // would shrink to almost nothing and make the socket look too fast.
  const sockets = new WebSocketServer({ host: '127.0.0.1', port: 0, perMessageDeflate: false });
  sockets.on('connection', (socket) => sendParts(socket, PARTS));
  await using app = await startApp({ args: ['--url=https://notes.quibnet.test/'], start: false });
  const grants = join(app.home, '.quib-browser/grants.json');
  mkdirSync(dirname(grants));
  writeFileSync(grants, JSON.stringify({ origins: { 'https://notes.quibnet.test': { process: ['bash'] } } }));
  const file = join(app.home, 'output');
  writeFileSync(file, Buffer.alloc(SIZE, 'x'));
  // The grants and the output file are written before this, so they are there when the app comes
  // up.
  await app.start();
  const page = await app.tab('notes.quibnet.test');

  const calls = await page.run<number[]>(`(async () => {
    const times = [];
    for (let count = 0; count < ${CALLS}; count++) {
      const start = performance.now();
      await QuibNative.invoke('permissions.query');
      times.push(performance.now() - start);
    }
    return times;
  })()`);
  // The clock starts before the spawn, so starting bash counts too. Bytes / 1000 / milliseconds
  // gives MB/s: 104,857,600 bytes in 500 ms are about 210.
  const program = `(async () => {
    const start = performance.now();
    const { id } = await QuibNative.invoke('process.spawn', { cmd: 'bash', args: ['-c', 'exec cat ${file}'] });
    let heard = 0;
    QuibNative.subscribe('process.stdout:' + id, ({ chunk }) => { heard += chunk.length; });
    await new Promise((resolve) => QuibNative.subscribe('process.exit:' + id, resolve));
    return heard / 1000 / (performance.now() - start);
  })()`;
  // Timed like the program above: connecting is included, and the server's closing of the socket
  // marks the end.
  const bare = `new Promise((resolve) => {
    const start = performance.now();
    const socket = new WebSocket('ws://127.0.0.1:${(sockets.address() as AddressInfo).port}');
    let heard = 0;
    socket.binaryType = 'arraybuffer';
    socket.onmessage = ({ data }) => { heard += data.byteLength; };
    socket.onclose = () => resolve(heard / 1000 / (performance.now() - start));
  })`;
  const speeds: [ours: number, bare: number][] = [];
  // The two are measured one after the other in each round, so they don't compete, and a slow
  // spell of the machine tends to hit both.
  for (let round = 0; round < ROUNDS; round++) speeds.push([await page.run(program), await page.run(bare)]);
  sockets.close();

  console.log(`call of a web app: ${middle(calls).toFixed(2)} ms (at most 1)`);
  const [ours, other] = [0, 1].map((index) => middle(speeds.map((pair) => pair[index]!))) as [number, number];
  console.log(
    `output of a program: ${ours.toFixed(0)} MB/s, a bare socket ${other.toFixed(0)}: ${(ours / other).toFixed(2)} (at least 0.5)`,
  );
}

/**
 * Sends the next part only from the callback of the last one, so the parts don't pile up in
 * memory. At 0 it closes the socket, which ends the page's measurement.
 */
function sendParts(socket: WebSocket, left: number): void {
  if (left === 0) socket.close();
  else socket.send(PART, () => sendParts(socket, left - 1));
}

/**
 * Sorts a copy and takes the middle: index 2 of 5 values. For an even count it is the upper of the
 * two, index 200 of 400. The list must not be empty.
 */
const middle = (values: number[]): number => values.toSorted((one, other) => one - other)[values.length >> 1]!;
