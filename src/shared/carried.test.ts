import { expect, test } from 'vitest';
import { carries } from './carried.ts';

const REPLY = 'Dear tax office, the straße is närrisch long.\nBest, Ada';
const CODED = 'wcBMA5kQp7Zx0aYfAQf9HkU2vLr8TnE3bGdJ1oSiXcMzRtW6'.repeat(5);

test.each<[string, { sent: string | null; text?: string; typed?: string; isSaved: boolean }]>([
  ['a sign that the user is typing', { sent: '{"chat":"7f3a","typing":true}', isSaved: false }],
  ['a request without content', { sent: '', isSaved: false }],
  ['the id of a session', { sent: `{"session":"${CODED.slice(0, 64)}"}`, isSaved: false }],
  ['the whole text', { sent: JSON.stringify({ text: REPLY }), isSaved: true }],
  ['the text in ASCII', { sent: '{"text":"n\\u00e4rrisch"}', text: 'närrisch', isSaved: true }],
  ['the text with other marks', { sent: '<p>Dear <b>tax</b> office, the straße is närrisch long.</p>', isSaved: true }],
  [
    'letters by their names',
    {
      sent: '<p>Sch&ouml;ne Gr&uuml;&szlig;e, &lambda;ό&gamma;&omicron;&sigmaf;</p>',
      text: 'Schöne Grüße, λόγος',
      isSaved: true,
    },
  ],
  ['letters by their numbers', { sent: '<p>Gr&#252;&#xDF;e</p>', text: 'Grüße', isSaved: true }],
  ['the text after a letter in its middle', { sent: JSON.stringify(REPLY), typed: 'x', isSaved: true }],
  ['only the new word', { sent: '{"at":51,"insert":"Ada"}', isSaved: true }],
  ['only the new letters', { sent: '{"at":53,"insert":"da"}', typed: 'da', isSaved: true }],
  ['a text in Chinese', { sent: '{"text":"你好，世界"}', text: '你好，世界', typed: '世界', isSaved: true }],
  ['a file or a packed text', { sent: null, isSaved: true }],
  ['an encrypted text', { sent: `{"letter":"${CODED}"}`, isSaved: true }],
  ['a format, after the text was saved', { sent: '{"bold":[3,9]}', typed: '\n', isSaved: true }],
])('%s', (_what, { sent, text = REPLY, typed = REPLY, isSaved }) => {
  expect(carries(sent, text, typed)).toBe(isSaved);
});
