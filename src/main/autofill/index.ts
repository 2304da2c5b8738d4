/** Logins in pages: saves what is typed, fills it in when the user asks, and creates strong passwords for new accounts. */
import { LOGIN_TAKEN, LOGIN_TYPED, NAME_TYPED, SIGNUP_FIELD } from '../../shared/page-logins.ts';
import { withVault } from '../passwords/index.ts';
import { type Capability, perShell } from '../shell/index.ts';
import { Offers } from './offers.ts';
import { pageRoutes } from './routes.ts';
import { Suggestions } from './suggestions.ts';

export { loginsTaken } from './offers.ts';

const suggestions = perShell((shell) => new Suggestions(shell));

export const autofill: Capability = {
  name: 'autofill',
  start(shell) {
    const { channels } = shell.platform;
    const offers = new Offers(shell);
    using ends = new DisposableStack();
    ends.defer(channels.listen(LOGIN_TYPED, 'guest', (sender, login) => offers.typed(sender, login)));
    ends.defer(channels.listen(LOGIN_TAKEN, 'guest', (sender) => offers.taken(sender)));
    ends.defer(channels.listen(NAME_TYPED, 'guest', (sender, name) => offers.named(sender, name)));
    ends.defer(
      channels.listen(SIGNUP_FIELD, 'guest', (sender, isIn) => suggestions.of(shell).fieldChanged(sender, isIn)),
    );
    const all = ends.move();
    return () => all.dispose();
  },
  routes: {
    ...pageRoutes,
    'vantle:passwords:generate-from-suggestion': withVault((access, suggestion) =>
      suggestions.of(access.context.shell).use(access, suggestion),
    ),
  },
  // Fields in frames don't count.
  suggestPassword: async ({ shell }, guest, { frameURL }) => (frameURL ? null : suggestions.of(shell).make(guest)),
};
