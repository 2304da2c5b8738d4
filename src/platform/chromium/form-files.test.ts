import { expect, test } from 'vitest';
import { FormFiles } from './form-files.ts';
import { RequestReports } from './request-reports.ts';

const url = 'https://a.test/export';
const named = (statusCode: number, name: string) => ({
  requestId: 'one',
  statusCode,
  headers: { 'Content-Disposition': `attachment; filename="${name}"` },
});
const response = { type: 'Document', frameId: 'main', requestId: 'one', response: { url, status: 200 } };

test.each(['before', 'after'])(
  'the file has the name from its own headers, which come %s the response',
  async (order) => {
    const sent: string[] = [];
    const files = new FormFiles(new RequestReports(async (method) => ({ sent: sent.push(method) })));
    files.receivedHeaders(named(200, 'earlier.csv')); // of no form
    files.submitted('main');
    files.receivedHeaders(named(303, 'redirect.csv'));
    if (order === 'before') files.receivedHeaders(named(200, 'Übersicht März.csv'));
    files.responded(response);
    if (order === 'after') files.receivedHeaders(named(200, 'Übersicht März.csv'));
    expect(await files.nameOf(url)).toBe('Übersicht März.csv');
    expect(files.nameOf('https://a.test/other')).toBe(null);
    expect(sent).toEqual(['Network.enable', 'Network.disable']);
  },
);
