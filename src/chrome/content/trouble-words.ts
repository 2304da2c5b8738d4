/** What the cards over pages that can't be shown say. */
import { DATE_INVALID, isCertificateError, type Trouble } from './page-trouble.ts';

const NO_PROXY = 'The proxy server can’t be reached. Check the proxy in your network settings.';
const NO_NAME = 'No server with this name was found. Check the spelling and your internet connection.';
/** Messages for the engine's error codes. An unlisted error is shown by its code. */
const REASONS: Record<number, string> = {
  [-7]: 'The server took too long to respond.',
  [-21]: 'The network changed while the page was loading.',
  [-100]: 'The server closed the connection.',
  [-101]: 'The connection was reset.',
  [-102]: 'The server refused the connection.',
  [-104]: 'Could not connect to the server.',
  [-105]: NO_NAME,
  [-106]: 'This computer is not connected to a network.',
  [-107]:
    'The server does not support secure connections. Without one, others on the network can read and change what it sends. Routers and printers at home often work this way.',
  [-109]: 'The server can’t be reached.',
  [-111]: 'The proxy server could not connect to this site.',
  [-118]: 'The server took too long to respond.',
  [-120]: NO_PROXY,
  [-130]: NO_PROXY,
  [-137]: NO_NAME,
  [-302]: 'This address is for another program, not a web page.',
  [-310]: 'The page keeps redirecting and never loads.',
  [-324]: 'The server sent nothing.',
  [-379]: 'The server responded with an error and no page.',
  [-400]: 'It is the result of a form that you sent. Reloading sends the form again.',
};

export function wordsFor(trouble: Trouble): [title: string, detail: string] {
  switch (trouble.kind) {
    case 'failed':
      return [
        "This page can't be opened",
        (trouble.code === DATE_INVALID
          ? `The server’s certificate is not valid today, ${new Date().toLocaleDateString('en-US', { dateStyle: 'long' })}. If that date is wrong, correct this computer’s clock.`
          : REASONS[trouble.code]) ??
          (isCertificateError(trouble.code)
            ? 'The server could not prove that it really is this site.'
            : `The connection failed (error ${-trouble.code}).`),
      ];
    case 'stopped':
      return ['This page was not loaded', 'Loading was stopped before anything arrived.'];
    case 'answered':
      return [
        'You have already sent this form',
        'This page was the site’s answer, which can’t be shown again. If you open its address, nothing is sent, but the form may look as if you had never sent it.',
      ];
    case 'crashed':
      return [
        'This page has crashed',
        'Something went wrong while showing it. After reloading, you can get back most of what you typed.',
      ];
    case 'unresponsive':
      return [
        'This page isn’t responding',
        'You can wait, or reload it. After reloading, you can get back most of what you typed.',
      ];
    case 'waiting':
      return ['This page is waiting for your answer', 'The same site has asked something in another tab.'];
  }
}
