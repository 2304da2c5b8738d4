/** A site that people sign in to with passkeys. An independent library checks what the browser sends. */
import type { AuthenticationResponseJSON, RegistrationResponseJSON, WebAuthnCredential } from '@simplewebauthn/server';
import type { Page } from './pages.ts';

/**
 * Ties a stored public key to the name given at creation, so a later sign-in can report who it
 * belongs to.
 */
type Known = { user: string; credential: WebAuthnCredential };
/** The passkeys created here, by credential id. */
const known = new Map<string, Known>();
/** Challenges that were issued. Each works once. */
const challenges = new Set<string>();

/**
 * Each key becomes an address under /passkeys/, and the page's script posts to it by that name, so
 * the two must match. Typing `sent` as `never` lets every step declare its own body shape, at the
 * price of a cast where they are run.
 */
const steps: Record<string, (sent: never, site: { origin: string; host: string }) => unknown> = {
  async 'create-options'({ user }: { user: string }, { host }) {
    // Loaded when a step runs. The import at the top is for types only and is gone at run time.
    const { generateRegistrationOptions } = await import('@simplewebauthn/server');
    // The browser refuses a second passkey for this name on an authenticator that holds one of
    // these, and the page then shows the error's name, InvalidStateError.
    const excludeCredentials = [...known.values()]
      .filter((one) => one.user === user)
      .map(({ credential: { id } }) => ({ id }));
    return remembered(
      await generateRegistrationOptions({ rpName: 'Alpha', rpID: host, userName: user, excludeCredentials }),
    );
  },
  async create({ user, answer }: { user: string; answer: RegistrationResponseJSON }, { origin, host }) {
    const { verifyRegistrationResponse } = await import('@simplewebauthn/server');
    const { verified, registrationInfo } = await verifyRegistrationResponse({
      response: answer,
      // `delete` returns true only if the challenge was still in the set, so one call both checks
      // and spends it. It stays spent even if a later check rejects the answer.
      expectedChallenge: (challenge) => challenges.delete(challenge),
      expectedOrigin: origin,
      expectedRPID: host,
    });
    // A rejected answer brings no registration info, so nothing is stored.
    if (!registrationInfo) return { verified };
    const { credential, credentialBackedUp } = registrationInfo;
    known.set(credential.id, { user, credential });
    return { verified, credentialBackedUp };
  },
  /** Sign-in options. Without a user, anyone with a passkey may sign in. */
  async 'get-options'({ user }: { user?: string }, { host }) {
    const { generateAuthenticationOptions } = await import('@simplewebauthn/server');
    // Without a user the list is empty, which lets the browser offer any passkey it can find for
    // this host. The page's own button signs in this way.
    const allowCredentials = [...known.values()]
      .filter((one) => user && one.user === user)
      .map(({ credential: { id } }) => ({ id }));
    return remembered(await generateAuthenticationOptions({ rpID: host, allowCredentials }));
  },
  async get({ answer }: { answer: AuthenticationResponseJSON }, { origin, host }) {
    const { verifyAuthenticationResponse } = await import('@simplewebauthn/server');
    // An id not created here makes this line throw, and the caller turns that into an unverified
    // answer.
    const { user, credential } = known.get(answer.id)!;
    const { verified } = await verifyAuthenticationResponse({
      response: answer,
      expectedChallenge: (challenge) => challenges.delete(challenge),
      expectedOrigin: origin,
      expectedRPID: host,
      credential,
    });
    // The name comes from the stored record, as the request carries none. `create` returns no
    // user, so there the page falls back to its name field.
    return { verified, user };
  },
};

/**
 * Must wrap the options of both ceremonies, or their challenge would not be found at verification.
 */
function remembered<Options extends { challenge: string }>(options: Options): Options {
  challenges.add(options.challenge);
  return options;
}

export const passkeys: Record<string, Page> = {
  '/passkeys': {
    about: 'Passkeys: make one, sign in with it',
    body: `<form><input id="name" autocomplete="username webauthn" placeholder="Name"></form>
      <button id="make">Make a passkey</button> <button id="use">Sign in</button> <p id="said"></p>`,
    // The page requests passkeys the way current sites do.
    script: `const ask = async (step, sent) => (await fetch('/passkeys/' + step, { method: 'POST', body: JSON.stringify(sent) })).json();
      async function make(user) {
        const publicKey = PublicKeyCredential.parseCreationOptionsFromJSON(await ask('create-options', { user }));
        return ask('create', { user, answer: await navigator.credentials.create({ publicKey }) });
      }
      async function use(user, more = {}) {
        const publicKey = PublicKeyCredential.parseRequestOptionsFromJSON(await ask('get-options', { user }));
        globalThis.last = await navigator.credentials.get({ publicKey, ...more });
        return ask('get', { answer: last });
      }
      const say = (answer) => answer.then(({ verified, user }) => verified ? 'Hello ' + (user ?? document.getElementById('name').value) : 'No', (error) => error.name)
        .then((text) => { said.textContent = text; });
      document.getElementById('make').onclick = () => say(make(document.getElementById('name').value));
      document.getElementById('use').onclick = () => say(use());`,
  },
  ...Object.fromEntries(
    Object.entries(steps).map(([step, run]): [string, Page] => [
      `/passkeys/${step}`,
      {
        about: 'What its server says to that',
        async respond({ url, response }, { body }) {
          // The steps are async, so whatever they throw arrives here as a rejection. The status
          // stays 200 and the page reads `verified`, showing "No".
          const answer = await Promise.resolve(
            run(JSON.parse(body) as never, { origin: url.origin, host: url.hostname }),
          ).catch((error: Error) => ({ verified: false, error: error.message }));
          response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(answer));
        },
      },
    ]),
  ),
};
