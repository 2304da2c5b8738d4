/**
 * Every outside origin, host and key in one record. The main process fills it from the environment (`readSettings`) and
 * hands it to the chrome page before its first script. An empty service origin means: start the local service.
 */
import { PUSH_GATEWAY_PATH, PUSH_SOCKET_PATH } from './push.ts';

export type SearchEngine = { id: string; name: string; prefix: string };

/** A web app included in every new dock; its icon is "icon.png" at its origin. */
export type DefaultApp = {
  appId: string;
  title: string;
  /** Ends in "/". */
  origin: string;
};

export type Settings = {
  /** Origin of the Quibnet web service, for example "https://quibnet.test". No trailing slash. */
  serviceOrigin: string;
  /** Root of the chat web app; ends in "/". */
  chatUrl: string;
  defaultApps: DefaultApp[];
  /** Origins besides the service's own domain that may use the trusted channels. */
  trustedOrigins: string[];
  /** Trusted origins that may use this machine without asking: all files, every program. */
  fullGrantOrigins: string[];
  /** A plain http page that any network lets through or answers with its own sign-in page, as in hotels. */
  networkCheck: string;
  /** Returns {lat, lon}, only as precisely as the network allows. Empty: no service is used. */
  positionService: string;
  /** Where the service sends this browser the push messages of sites and apps, and where sites get addresses for them. */
  pushStream: string;
  pushGateway: string;
  /** Where this user's devices find each other. */
  rendezvousOrigin: string;
  /** Tells devices their public address, on port 3478. Empty: no server is used. */
  stunHost: string;
  /** The web app that runs coding turns on the user's devices. */
  codingOrigin: string;
  /** Lists the command-line tools available to web apps. */
  toolManifest: string;
  /** Origin of the site where people host their code, and this browser's client id and scopes there. */
  codeHost: string;
  codeHostClient: string;
  codeHostScopes: string;
  /** Search engines in menu order; the first is the default. */
  searchEngines: SearchEngine[];
  /** Hosts of search engines, which never become apps. */
  searchHosts: string[];
  /** Sign-in pages of identity providers: a host, or a host with a path prefix. An app's sign-in stays in its tab. */
  identityProviders: string[];
  authCookie: string;
  ssoCookie: string;
  remoteSuggestEndpoint: string;
  /** Where leaked passwords are looked up by the first characters of their hash. Empty: no lookup. */
  breachRangeUrl: string;
  /** Filter lists against ads and trackers. The first one is small and nearby, and applies until the others have loaded. */
  adblockLists: string[];
  /** The vendor's site for extensions, which reports which ones have been withdrawn. */
  extensionSite: string;
  /** Without an https address and a key in PEM form, only the built-in rules apply. */
  threatListUrl: string;
  threatListPublicKey: string;
  /** Lists newer versions of this program. Without an https address and a key in PEM form, there are no updates. */
  updateFeed: string;
  updatePublicKey: string;
};

export const DEFAULT_SERVICE_ORIGIN = 'https://quibnet.test';

export const THREAT_LIST_PATH = '/threat-list.json';
export const RELEASES_PATH = '/releases';
/** With ".json" appended, the list of command-line tools; their archives are below it. */
export const TOOLS_PATH = '/-/tools';
/** The local service signs with a key that anyone can know, so it is trusted for no other service. */
const LOCAL_SERVICE_KEY = `-----BEGIN PUBLIC KEY-----
MCowBQYDK2VwAyEAMaY+pWJLW7IQ8pwlF3LXxlRs6+AomjEMkhoKC7kwA3g=
-----END PUBLIC KEY-----`;

export const homeUrl = (settings: Settings): string => `${settings.serviceOrigin}/home`;

export function settingsFor(serviceOrigin: string): Settings {
  const host = new URL(serviceOrigin).host;
  return {
    serviceOrigin,
    chatUrl: `https://chat.${host}/`,
    defaultApps: ['Chat', 'Notes', 'Tasks', 'Calendar', 'Drawings'].map((title) => ({
      appId: `quib-${title.toLowerCase()}`,
      title,
      origin: `https://${title.toLowerCase()}.${host}/`,
    })),
    trustedOrigins: [],
    fullGrantOrigins: [],
    networkCheck: 'http://example.com/',
    positionService: '',
    pushStream: `wss://${host}${PUSH_SOCKET_PATH}`,
    pushGateway: `${serviceOrigin}${PUSH_GATEWAY_PATH}`,
    rendezvousOrigin: serviceOrigin,
    stunHost: '',
    codingOrigin: `https://coding.${host}`,
    toolManifest: `${serviceOrigin}${TOOLS_PATH}.json`,
    codeHost: `https://code.${host}`,
    codeHostClient: 'Zq58pmwk2rTd0vbYhaNe',
    codeHostScopes: 'repo workflow read:org gist',
    searchEngines: [
      { id: 'quib-search', name: 'quibnet', prefix: `https://search.${host}/?q=` },
      { id: 'duckduckgo', name: 'DuckDuckGo', prefix: 'https://duckduckgo.com/?q=' },
      { id: 'google', name: 'Google', prefix: 'https://www.google.com/search?q=' },
      { id: 'bing', name: 'Bing', prefix: 'https://www.bing.com/search?q=' },
      { id: 'brave', name: 'Brave', prefix: 'https://search.brave.com/search?q=' },
    ],
    searchHosts: [
      `search.${host}`,
      'duckduckgo.com',
      'www.google.com',
      'google.com',
      'www.bing.com',
      'bing.com',
      'search.brave.com',
      'search.yahoo.com',
      'www.ecosia.org',
      'www.startpage.com',
      'yandex.com',
      'www.baidu.com',
    ],
    identityProviders: [
      'accounts.google.com',
      'login.microsoftonline.com',
      'appleid.apple.com',
      'github.com/login/oauth',
    ],
    authCookie: 'auth_token',
    ssoCookie: 'quib_sso',
    remoteSuggestEndpoint: '',
    breachRangeUrl: '',
    adblockLists: [
      `${serviceOrigin}/-/ads.txt`,
      'https://easylist.to/easylist/easylist.txt',
      'https://easylist.to/easylist/easyprivacy.txt',
    ],
    extensionSite: serviceOrigin,
    threatListUrl: '',
    threatListPublicKey: '',
    updateFeed: '',
    updatePublicKey: '',
  };
}

/** The settings given by an environment. Unknown or malformed values are errors, since a silent default would mislead. */
export function readSettings(env: Record<string, string | undefined>): Settings {
  const origin = env.QUIB_SERVICE_ORIGIN || DEFAULT_SERVICE_ORIGIN;
  const url = URL.parse(origin);
  if (!url || url.protocol !== 'https:' || url.origin !== origin) {
    throw new Error(
      `QUIB_SERVICE_ORIGIN must be an https origin such as "${DEFAULT_SERVICE_ORIGIN}", not "${origin}".`,
    );
  }
  const list = (text: string | undefined) =>
    text
      ?.split(',')
      .map((part) => part.trim())
      .filter(Boolean);
  const base = settingsFor(origin);
  const [threatList, updates] = [
    signedSource(env.QUIB_THREAT_REPUTATION_URL, env.QUIB_THREAT_REPUTATION_PUBLIC_KEY, THREAT_LIST_PATH),
    signedSource(env.QUIB_UPDATE_FEED, env.QUIB_UPDATE_PUBLIC_KEY, RELEASES_PATH),
  ];
  return {
    ...base,
    chatUrl: env.QUIB_CHAT_URL ? chatRoot(env.QUIB_CHAT_URL) : base.chatUrl,
    trustedOrigins: list(env.QUIB_TRUSTED_ORIGINS) ?? base.trustedOrigins,
    fullGrantOrigins: list(env.QUIB_FULL_GRANT_ORIGINS) ?? base.fullGrantOrigins,
    positionService: env.QUIB_POSITION_SERVICE || '',
    pushStream: env.QUIB_PUSH_STREAM || base.pushStream,
    pushGateway: env.QUIB_PUSH_GATEWAY || base.pushGateway,
    rendezvousOrigin: env.QUIB_RENDEZVOUS_ORIGIN || base.rendezvousOrigin,
    stunHost: env.QUIB_STUN_HOST || '',
    codingOrigin: env.QUIB_CODING_ORIGIN || base.codingOrigin,
    toolManifest: env.QUIB_TOOL_MANIFEST || base.toolManifest,
    codeHost: env.QUIB_CODE_HOST || base.codeHost,
    codeHostClient: env.GITHUB_CLIENT_ID || base.codeHostClient,
    codeHostScopes: env.GITHUB_SCOPES ?? base.codeHostScopes,
    identityProviders: list(env.QUIB_IDENTITY_PROVIDERS) ?? base.identityProviders,
    adblockLists: list(env.QUIB_ADBLOCK_LISTS) ?? base.adblockLists,
    remoteSuggestEndpoint: env.QUIB_REMOTE_SUGGEST_ENDPOINT || '',
    breachRangeUrl: env.QUIB_PASSWORD_BREACH_RANGE_URL?.trim() || '',
    threatListUrl: threatList.url,
    threatListPublicKey: threatList.key,
    updateFeed: updates.url,
    updatePublicKey: updates.key,
  };

  /** Setting an address requires setting its key, too: the local service's key is public and valid for that service alone. */
  function signedSource(address: string | undefined, key: string | undefined, path: string) {
    const own = env.QUIB_SERVICE_ORIGIN ? '' : origin + path;
    const url = address ?? own;
    return { url, key: key ?? (url && url === own ? LOCAL_SERVICE_KEY : '') };
  }
}

function chatRoot(address: string): string {
  const url = URL.parse(address);
  if (url?.protocol !== 'https:') throw new Error(`QUIB_CHAT_URL must be an https address, not "${address}".`);
  return `${url.origin}${url.pathname.replace(/\/?$/, '/')}`;
}

/** The settings that determine which pages belong to the user's own apps. */
export type Trust = Pick<Settings, 'serviceOrigin' | 'trustedOrigins'>;
export const trustOf = ({ serviceOrigin, trustedOrigins }: Settings): Trust => ({ serviceOrigin, trustedOrigins });

/** The web's definition of a secure address: over https, or from a server on this machine, where apps are developed. */
export function isSecure(address: string): boolean {
  const { protocol, hostname = '' } = URL.parse(address) ?? {};
  return (
    protocol === 'https:' || (protocol === 'http:' && /^(?:(?:.+\.)?localhost|127(?:\.\d+){3}|\[::1\])$/.test(hostname))
  );
}

/** The service's own host or a subdomain of it, or a secure origin listed in the settings. */
export const isTrustedOrigin = (address: string, settings: Trust): boolean =>
  isServiceOrigin(address, settings) ||
  (settings.trustedOrigins.includes(URL.parse(address)?.origin ?? '') && isSecure(address));

/** Source of a regular expression that matches the start of every address for which `isTrustedOrigin` is true. */
export function trustedSource({ serviceOrigin, trustedOrigins }: Trust): string {
  const literal = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
  const named = trustedOrigins.map((one) => literal(new URL(one).host));
  const hosts = [`(?:[^/?#@]+\\.)?${literal(new URL(serviceOrigin).host)}`, ...named];
  return `^https?://(?:[^/?#@]*@)?(?:${hosts.join('|')})(?:[/?#]|$)`;
}

export function isServiceOrigin(address: string, { serviceOrigin }: Pick<Settings, 'serviceOrigin'>): boolean {
  const url = URL.parse(address);
  const service = new URL(serviceOrigin);
  const isWithin = url?.hostname === service.hostname || url?.hostname.endsWith(`.${service.hostname}`) === true;
  return url?.protocol === 'https:' && url.port === service.port && isWithin;
}
